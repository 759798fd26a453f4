// The mapping of LEBs to physical eraseblocks (PEBs), and all operations on LEBs. A LEB without a PEB reads as erased.
// New contents are written to a free PEB, and to another one if that fails. If they can't be written at all, the device
// becomes read-only.
#include <algorithm>
#include <cstring>

#include "lib/error_codes.h"
#include "ubi_attach.h"

namespace tarn {
namespace {

constexpr int kAttempts = 4;
constexpr int kEbaReserve = 1;  // for changing a LEB while the old content is still there

int read_only_after(ubi_device *ubi, int err) {
  ubi->ro_mode = true;
  return err;
}

void fill_vid_hdr(const ubi_volume *vol, int lnum, ubi_vid_hdr *hdr) {
  hdr->vol_type = vol->vol_type == UBI_STATIC_VOLUME ? UBI_VID_STATIC : UBI_VID_DYNAMIC;
  hdr->vol_id = u32(vol->vol_id);
  hdr->lnum = u32(lnum);
  hdr->compat = vol->vol_id == UBI_LAYOUT_VOLUME_ID ? UBI_COMPAT_REJECT : 0;
  hdr->data_pad = u32(vol->data_pad);
}

void fill_data(ubi_vid_hdr *hdr, const void *buf, int len) {
  hdr->data_size = u32(len);
  hdr->data_crc = crc32_le(UBI_CRC32_INIT, buf, size_t(len));
}

// Writes header and data to a free PEB. Returns its number, or a negative error number.
int write_new_peb(ubi_device *ubi, ubi_vid_hdr *hdr, const void *buf, int offset, int len) {
  for (int attempt = 1;; attempt++) {
    int pnum = ubi_wl_get_peb(ubi);
    if (pnum < 0) return pnum;
    hdr->sqnum = ubi->global_sqnum++;
    int err = ubi_io_write_vid_hdr(ubi, pnum, hdr);
    if (!err && len) err = ubi_io_write_data(ubi, buf, pnum, offset, len);
    if (!err) return pnum;
    if (err != -EIO || !ubi->bad_allowed) return read_only_after(ubi, err);
    if (int put = ubi_wl_put_peb(ubi, int(hdr->vol_id), int(hdr->lnum), pnum, true)) return read_only_after(ubi, put);
    if (attempt == kAttempts) return read_only_after(ubi, err);
  }
}

int map_to_new_peb(ubi_device *ubi, ubi_volume *vol, ubi_vid_hdr *hdr, const void *buf, int offset, int len) {
  int pnum = write_new_peb(ubi, hdr, buf, offset, len);
  if (pnum < 0) return pnum;
  int old = std::exchange(vol->eba_tbl[hdr->lnum], pnum);
  return old < 0 ? 0 : ubi_wl_put_peb(ubi, vol->vol_id, int(hdr->lnum), old, false);
}

// After a failed write to a LEB, tries to copy its existing data and the new data to another PEB. Sets `*hopeless` if
// the existing data can't be read.
int copy_with(ubi_device *ubi, int from, int to, ubi_vid_hdr *hdr, const void *buf, int offset, int len,
              bool *hopeless) {
  *hopeless = true;
  int err = ubi_io_read_vid_hdr(ubi, from, hdr, true);
  if (err && err != UBI_IO_BITFLIPS) return err < 0 ? err : -EIO;
  if (offset) {
    err = ubi_io_read_data(ubi, ubi->peb_buf, from, 0, offset);
    if (err && err != UBI_IO_BITFLIPS) return err;
  }
  memcpy(ubi->peb_buf + offset, buf, size_t(len));
  *hopeless = false;
  fill_data(hdr, ubi->peb_buf, offset + len);
  hdr->copy_flag = 1;  // until this copy is complete, the old PEB remains valid
  hdr->sqnum = ubi->global_sqnum++;
  err = ubi_io_write_vid_hdr(ubi, to, hdr);
  return err ? err : ubi_io_write_data(ubi, ubi->peb_buf, to, 0, offset + len);
}

// Moves a LEB to another PEB after new data could not be written to its own. If the old PEB can't be returned to wear
// levelling, the device becomes read-only, but the written data is valid.
int recover_peb(ubi_device *ubi, ubi_volume *vol, int lnum, const void *buf, int offset, int len) {
  UbiVidHeader hdr{ubi};
  if (!hdr) return -ENOMEM;
  for (int attempt = 1;; attempt++) {
    int to = ubi_wl_get_peb(ubi);
    if (to < 0) return to;
    int from = vol->eba_tbl[lnum];
    bool hopeless;
    int err = copy_with(ubi, from, to, hdr.get(), buf, offset, len, &hopeless);
    if (!err) {
      vol->eba_tbl[lnum] = to;
      (void)ubi_wl_put_peb(ubi, vol->vol_id, lnum, from, true);
      return 0;
    }
    int put = ubi_wl_put_peb(ubi, vol->vol_id, lnum, to, true);
    if (put || hopeless || attempt == kAttempts) return err;
  }
}

// Reads the checksum of a static volume's LEB from its header. Returns 0, UBI_IO_BITFLIPS or a negative error number.
int read_data_crc(ubi_device *ubi, int pnum, u32 *crc) {
  UbiVidHeader hdr{ubi};
  if (!hdr) return -ENOMEM;
  int err = ubi_io_read_vid_hdr(ubi, pnum, hdr.get(), true);
  *crc = hdr->data_crc;
  switch (err) {
    case UBI_IO_BAD_HDR:
    case UBI_IO_BAD_HDR_EBADMSG: return -EBADMSG;
    case UBI_IO_FF:
    case UBI_IO_FF_BITFLIPS: return read_only_after(ubi, -EINVAL);
    default: return err;
  }
}

}  // namespace

int ubi_eba_read_leb(ubi_device *ubi, ubi_volume *vol, int lnum, void *buf, int offset, int len, bool check) {
  int pnum = vol->eba_tbl[lnum];
  if (pnum < 0) {
    memset(buf, 0xff, size_t(len));
    return 0;
  }
  bool is_static = vol->vol_type == UBI_STATIC_VOLUME;
  check &= is_static;
  bool scrub = false;
  for (;;) {
    u32 crc = 0;
    int err = check ? read_data_crc(ubi, pnum, &crc) : 0;
    if (err < 0) return err;
    if (err) scrub = true;

    err = ubi_io_read_data(ubi, buf, pnum, offset, len);
    if (err && err != UBI_IO_BITFLIPS && !(err == -EBADMSG && is_static)) return err;
    if (err) scrub = true;
    if (err == -EBADMSG && !check) {
      check = true;  // only the checksum tells whether the data is damaged
      continue;
    }
    if (check && crc32_le(UBI_CRC32_INIT, buf, size_t(len)) != crc) return -EBADMSG;
    return scrub ? ubi_wl_scrub_peb(ubi, pnum) : 0;
  }
}

int ubi_eba_write_leb(ubi_device *ubi, ubi_volume *vol, int lnum, const void *buf, int offset, int len) {
  if (ubi->ro_mode) return -EROFS;
  int pnum = vol->eba_tbl[lnum];
  if (pnum >= 0) {
    int err = ubi_io_write_data(ubi, buf, pnum, offset, len);
    if (err == -EIO && ubi->bad_allowed) err = recover_peb(ubi, vol, lnum, buf, offset, len);
    return err ? read_only_after(ubi, err) : 0;
  }
  UbiVidHeader hdr{ubi};
  if (!hdr) return -ENOMEM;
  fill_vid_hdr(vol, lnum, hdr.get());
  return map_to_new_peb(ubi, vol, hdr.get(), buf, offset, len);
}

int ubi_eba_write_leb_st(ubi_device *ubi, ubi_volume *vol, int lnum, const void *buf, int len, int used_ebs) {
  if (ubi->ro_mode) return -EROFS;
  UbiVidHeader hdr{ubi};
  if (!hdr) return -ENOMEM;
  fill_vid_hdr(vol, lnum, hdr.get());
  fill_data(hdr.get(), buf, len);
  hdr->used_ebs = u32(used_ebs);
  return map_to_new_peb(ubi, vol, hdr.get(), buf, 0, align_up(len, ubi->min_io_size));
}

int ubi_eba_atomic_leb_change(ubi_device *ubi, ubi_volume *vol, int lnum, const void *buf, int len) {
  if (ubi->ro_mode) return -EROFS;
  if (!len) {
    int err = ubi_eba_unmap_leb(ubi, vol, lnum);
    return err ? err : ubi_eba_write_leb(ubi, vol, lnum, nullptr, 0, 0);
  }
  UbiVidHeader hdr{ubi};
  if (!hdr) return -ENOMEM;
  fill_vid_hdr(vol, lnum, hdr.get());
  fill_data(hdr.get(), buf, len);
  hdr->copy_flag = 1;
  return map_to_new_peb(ubi, vol, hdr.get(), buf, 0, len);
}

int ubi_eba_unmap_leb(ubi_device *ubi, ubi_volume *vol, int lnum) {
  if (ubi->ro_mode) return -EROFS;
  int pnum = std::exchange(vol->eba_tbl[lnum], -1);
  return pnum < 0 ? 0 : ubi_wl_put_peb(ubi, vol->vol_id, lnum, pnum, false);
}

int ubi_eba_init(ubi_device *ubi, ubi_attach_info *ai) {
  ubi->global_sqnum = ai->max_sqnum + 1;
  for (int i = 0; i <= ubi->vtbl_slots; i++) {
    ubi_volume *vol = ubi->volumes[i];
    if (!vol) continue;
    vol->eba_tbl = ubi_new_eba_table(vol->reserved_pebs);
    if (!vol->eba_tbl) return -ENOMEM;
    ubi_ainf_volume *av = ubi_find_av(ai, vol->vol_id);
    if (!av) continue;
    for (const ubi_ainf_peb &aeb : ubi_pebs_of(av)) vol->eba_tbl[aeb.lnum] = aeb.pnum;
  }
  if (ubi->avail_pebs < kEbaReserve) {
    ubi_err(ubi, "ubi_eba_init", "no enough physical eraseblocks (%d, need %d)\n", ubi->avail_pebs, kEbaReserve);
    if (ubi->corr_peb_count) ubi_err(ubi, "ubi_eba_init", "%d PEBs are corrupted and not used\n", ubi->corr_peb_count);
    return -ENOSPC;
  }
  ubi->avail_pebs -= kEbaReserve;
  ubi->rsvd_pebs += kEbaReserve;
  if (ubi->bad_allowed) {
    ubi_calculate_reserved(ubi);
    ubi_update_reserved(ubi);
  }
  return 0;
}

}  // namespace tarn
