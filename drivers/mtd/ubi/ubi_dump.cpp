// Diagnostic dumps of what UBI finds damaged.
#include <algorithm>
#include <cstring>

#include "common/text/format.h"
#include "lib/error_codes.h"
#include "ubi_attach.h"

namespace tarn {
namespace {

// A whole eraseblock would keep a serial line busy for a minute.
constexpr int kLongestDump = 1024;

// Unlike ubi_err, this adds no device number, because most dumps get only a header or record and
// don't know the device.
#define dump_line(...) log_err(::tarn::LOGC_NONE, __VA_ARGS__)

// True only if the terminator is exactly where the length says. For "rootfs" and 6, strnlen may
// look at 7 characters and returns 6. For 4 it returns 5, and for 8 it returns 6, so both fail.
// The limit is tested first, which keeps the search inside the name array.
bool name_is_whole(const char *name, int length) {
  return length <= UBI_VOL_NAME_MAX && int(strnlen(name, size_t(length) + 1)) == length;
}

}  // namespace

// Prints rows of 32 bytes with their offsets and text, and silently drops what exceeds
// kLongestDump.
void ubi_dump_bytes(const void *data, int length) {
  print_hex_dump("", DUMP_PREFIX_OFFSET, 32, 1, data, size_t(std::min(length, kLongestDump)), true);
}

// `offset` counts from the start of the PEB, headers included, and not from the start of the LEB's
// data.
void ubi_dump_flash(const ubi_device *ubi, int pnum, int offset, int len) {
  // Shortened before the allocation, so that the buffer and the read stay small too.
  len = std::min(len, kLongestDump);
  auto buf = dma_buffer(size_t(len));
  // A dump is only an aid, so without memory it is left out and the caller goes on.
  if (!buf) return;
  size_t read = 0;
  // The position is calculated in 64 bits: PEB 20000 with 131072 bytes each starts at 2621440000,
  // which is too much for an int.
  int err = mtd_read(ubi->mtd, loff_t(pnum) * ubi->peb_size + offset, size_t(len), &read, buf.get());
  // -EUCLEAN means that bit-flips were corrected, so the bytes are good and worth printing. After
  // other errors the buffer is not shown.
  if (err && err != -EUCLEAN) {
    ubi_err(ubi, "ubi_dump_flash", "err %d while reading %d bytes from PEB %d:%d, read %zd bytes\n", err, len, pnum,
            offset, read);
    return;
  }
  ubi_dump_bytes(buf.get(), len);
}

// Prints the fields as they are, without checking magic or checksum, since the header may be
// damaged. The casts turn multi-byte on-flash fields into plain integers for the format string.
void ubi_dump_ec_hdr(const ubi_ec_hdr *ec_hdr) {
  dump_line("Erase counter header dump:\n");
  dump_line("\tmagic          %#08x\n", u32(ec_hdr->magic));
  dump_line("\tversion        %d\n", ec_hdr->version);
  dump_line("\tec             %llu\n", u64(ec_hdr->ec));
  dump_line("\tvid_hdr_offset %d\n", u32(ec_hdr->vid_hdr_offset));
  dump_line("\tdata_offset    %d\n", u32(ec_hdr->data_offset));
  dump_line("\timage_seq      %d\n", u32(ec_hdr->image_seq));
  dump_line("\thdr_crc        %#08x\n", u32(ec_hdr->hdr_crc));
  dump_line("erase counter header hexdump:\n");
  // The raw bytes also show what the list above leaves out.
  ubi_dump_bytes(ec_hdr, sizeof(*ec_hdr));
}

// Helps to follow the choice in ubi_compare_lebs, which depends on sqnum, copy_flag and data_size.
// The data checksum is not in the list and can be found only in the hexdump.
void ubi_dump_vid_hdr(const ubi_vid_hdr *vid_hdr) {
  dump_line("Volume identifier header dump:\n");
  dump_line("\tmagic     %08x\n", u32(vid_hdr->magic));
  dump_line("\tversion   %d\n", vid_hdr->version);
  dump_line("\tvol_type  %d\n", vid_hdr->vol_type);
  dump_line("\tcopy_flag %d\n", vid_hdr->copy_flag);
  dump_line("\tcompat    %d\n", vid_hdr->compat);
  dump_line("\tvol_id    %d\n", u32(vid_hdr->vol_id));
  dump_line("\tlnum      %d\n", u32(vid_hdr->lnum));
  dump_line("\tdata_size %d\n", u32(vid_hdr->data_size));
  dump_line("\tused_ebs  %d\n", u32(vid_hdr->used_ebs));
  dump_line("\tdata_pad  %d\n", u32(vid_hdr->data_pad));
  dump_line("\tsqnum     %llu\n", u64(vid_hdr->sqnum));
  dump_line("\thdr_crc   %08x\n", u32(vid_hdr->hdr_crc));
  dump_line("Volume identifier header hexdump:\n");
  ubi_dump_bytes(vid_hdr, sizeof(*vid_hdr));
}

// Uses printf, while the other dumps are logged as errors.
void ubi_dump_vol_info(const ubi_volume *vol) {
  printf("Volume information dump:\n");
  printf("\tvol_id          %d\n", vol->vol_id);
  printf("\treserved_pebs   %d\n", vol->reserved_pebs);
  printf("\talignment       %d\n", vol->alignment);
  printf("\tdata_pad        %d\n", vol->data_pad);
  printf("\tvol_type        %d\n", vol->vol_type);
  printf("\tname_len        %d\n", vol->name_len);
  printf("\tusable_leb_size %d\n", vol->usable_leb_size);
  printf("\tused_ebs        %d\n", vol->used_ebs);
  printf("\tused_bytes      %lld\n", vol->used_bytes);
  printf("\tlast_eb_bytes   %d\n", vol->last_eb_bytes);
  printf("\tcorrupted       %d\n", vol->corrupted);
  printf("\tupd_marker      %d\n", vol->upd_marker);
  printf("\tskip_check      %d\n", vol->skip_check);
  const char *name = vol->name;
  // If length and terminator disagree, the name may have no end, and %s could read past the array.
  // Five single characters stay within it.
  if (name_is_whole(name, vol->name_len)) printf("\tname            %s\n", name);
  else printf("\t1st 5 characters of name: %c%c%c%c%c\n", name[0], name[1], name[2], name[3], name[4]);
}

void ubi_dump_vtbl_record(const ubi_vtbl_record *r, int idx) {
  dump_line("Volume table record %d dump:\n", idx);
  dump_line("\treserved_pebs   %d\n", u32(r->reserved_pebs));
  dump_line("\talignment       %d\n", u32(r->alignment));
  dump_line("\tdata_pad        %d\n", u32(r->data_pad));
  dump_line("\tvol_type        %d\n", r->vol_type);
  dump_line("\tupd_marker      %d\n", r->upd_marker);
  dump_line("\tname_len        %d\n", u16(r->name_len));
  const char *name = r->name;
  // A record without a name ends the dump here, before the checksum line.
  if (!name[0]) {
    dump_line("\tname            NULL\n");
    return;
  }
  if (name_is_whole(name, r->name_len)) dump_line("\tname            %s\n", name);
  else dump_line("\t1st 5 characters of name: %c%c%c%c%c\n", name[0], name[1], name[2], name[3], name[4]);
  dump_line("\tcrc             %#08x\n", u32(r->crc));
}

// validate_vid_hdr prints this next to the VID header that disagrees. The vol_type here has been
// translated by volume_type(), so its number is not of the same kind as the one in the header.
void ubi_dump_av(const ubi_ainf_volume *av) {
  dump_line("Volume attaching information dump:\n");
  dump_line("\tvol_id         %d\n", av->vol_id);
  dump_line("\thighest_lnum   %d\n", av->highest_lnum);
  dump_line("\tleb_count      %d\n", av->leb_count);
  dump_line("\tcompat         %d\n", av->compat);
  dump_line("\tvol_type       %d\n", av->vol_type);
  dump_line("\tused_ebs       %d\n", av->used_ebs);
  dump_line("\tlast_data_size %d\n", av->last_data_size);
  dump_line("\tdata_pad       %d\n", av->data_pad);
}

// A `type` of 0 stands for a PEB that holds a LEB, as in ubi_add_to_av. For other values, the
// fields about the LEB are left out.
void ubi_dump_aeb(const ubi_ainf_peb *aeb, int type) {
  dump_line("eraseblock attaching information dump:\n");
  dump_line("\tec       %d\n", aeb->ec);
  dump_line("\tpnum     %d\n", aeb->pnum);
  if (type) return;
  dump_line("\tlnum     %d\n", aeb->lnum);
  dump_line("\tscrub    %d\n", aeb->scrub);
  dump_line("\tsqnum    %llu\n", aeb->sqnum);
}

}  // namespace tarn
