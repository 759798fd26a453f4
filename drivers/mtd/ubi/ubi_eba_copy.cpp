// Copying a LEB to another physical eraseblock, for wear levelling.
#include <cstring>

#include "lib/error_codes.h"
#include "ubi_device.h"

namespace tarn {
namespace {

// Whether a failed read becomes MOVE_TARGET_RD_ERR: it is the target PEB's fault, not that of missing memory or a
// failing bus. The codes for damaged headers already equal MOVE_TARGET_RD_ERR and MOVE_TARGET_WR_ERR.
bool is_error_sane(int err) {
  return err != -EIO && err != -ENOMEM && err != -ETIMEDOUT && err != UBI_IO_BAD_HDR && err != UBI_IO_BAD_HDR_EBADMSG;
}

// Bit-flips count as a failure although the data was corrected, because the target was written
// only a moment ago.
int result_of_reading_back(int err) {
  if (!err) return 0;
  if (err == UBI_IO_BITFLIPS) return MOVE_TARGET_BITFLIPS;
  return is_error_sane(err) ? MOVE_TARGET_RD_ERR : err;
}

int result_of_writing(int err) { return err == -EIO ? MOVE_TARGET_WR_ERR : err; }

// Ordinary ids are the index itself. Of the internal ids only the first exists, at index
// vtbl_slots: with 128 slots, 0x7fffefff gives index 128, but 0x7ffff000 gives 129 and so nullptr.
ubi_volume *volume_of(const ubi_device *ubi, const ubi_vid_hdr *vid_hdr) {
  int vol_id = int(vid_hdr->vol_id);
  int index = vol_id < UBI_INTERNAL_VOL_START ? vol_id : ubi->vtbl_slots + (vol_id - UBI_INTERNAL_VOL_START);
  bool exists = vol_id < UBI_INTERNAL_VOL_START ? index < ubi->vtbl_slots : index == ubi->vtbl_slots;
  return exists ? ubi->volumes[index] : nullptr;
}

}  // namespace

int ubi_eba_copy_leb(ubi_device *ubi, int from, int to, ubi_vid_hdr *vid_hdr) {
  int lnum = int(vid_hdr->lnum);
  ubi_volume *vol = volume_of(ubi, vid_hdr);
  // If the LEB was unmapped or rewritten elsewhere in the meantime, a copy would bring old
  // contents back. The range check must come before the table access.
  if (!vol || lnum >= vol->reserved_pebs || vol->eba_tbl[lnum] != from) return MOVE_CANCEL_RACE;

  bool is_static = vid_hdr->vol_type == UBI_VID_STATIC;
  int data_size = is_static ? int(vid_hdr->data_size) : ubi->leb_size - int(vid_hdr->data_pad);
  int unit_size = is_static ? align_up(data_size, ubi->min_io_size) : data_size;
  int err = ubi_io_read_data(ubi, ubi->peb_buf, from, 0, unit_size);
  if (err && err != UBI_IO_BITFLIPS) return MOVE_SOURCE_RD_ERR;
  // A dynamic LEB is read whole, then trailing 0xff bytes are dropped. If nothing is left, only a
  // header is written.
  if (!is_static) data_size = unit_size = ubi_calc_data_len(ubi, ubi->peb_buf, data_size);

  u32 crc = crc32_le(UBI_CRC32_INIT, ubi->peb_buf, size_t(data_size));
  if (data_size) {
    vid_hdr->copy_flag = 1;
    vid_hdr->data_size = u32(data_size);
    vid_hdr->data_crc = crc;
  }
  vid_hdr->sqnum = ubi->global_sqnum++;
  if ((err = ubi_io_write_vid_hdr(ubi, to, vid_hdr))) return result_of_writing(err);
  if ((err = ubi_io_read_vid_hdr(ubi, to, vid_hdr, true))) return result_of_reading_back(err);

  if (data_size) {
    if ((err = ubi_io_write_data(ubi, ubi->peb_buf, to, 0, unit_size))) return result_of_writing(err);
    // Otherwise a read that delivers nothing would leave the source data here, and the checksum
    // would match.
    memset(ubi->peb_buf, 0xff, size_t(unit_size));
    if ((err = ubi_io_read_data(ubi, ubi->peb_buf, to, 0, unit_size))) return result_of_reading_back(err);
    if (crc32_le(UBI_CRC32_INIT, ubi->peb_buf, size_t(data_size)) != crc) return -EINVAL;
  }
  // The mapping changes only after the copy is verified, so each earlier return leaves the LEB at
  // `from`.
  vol->eba_tbl[lnum] = to;
  return 0;
}

}  // namespace tarn
