// Reading and writing of physical eraseblocks and their two headers. A header can be valid, missing, damaged or
// inconsistent, and bit-flips in it are reported.
#include <algorithm>
#include <cstring>

#include "lib/error_codes.h"
#include "ubi_device.h"

namespace tarn {
namespace {

constexpr int kAttempts = 4;

// The cast comes before the multiplication because the product can exceed an int: PEB 20000 of
// 131072 bytes each starts at 2621440000.
loff_t flash_address(const ubi_device *ubi, int pnum, int offset) { return loff_t(pnum) * ubi->peb_size + offset; }

int refuse_ec_hdr(const ubi_device *ubi, const ubi_ec_hdr *ec_hdr) {
  ubi_err(ubi, "validate_ec_hdr", "bad EC header\n");
  ubi_dump_ec_hdr(ec_hdr);
  return -EINVAL;
}

// Expects a header whose magic and checksum already match. The mark of an incomplete image is
// tested first, since it would otherwise be reported as an incompatible version. Both offsets must
// equal those of the device, which are the ones used for all later access.
int validate_ec_hdr(const ubi_device *ubi, const ubi_ec_hdr *ec_hdr) {
  if (ec_hdr->version == UBI_VERSION_INCOMPLETE) {
    ubi_err(ubi, "validate_ec_hdr", "an image was only partly written to this partition: write it again\n");
    return -EINVAL;
  }
  if (ec_hdr->version != UBI_VERSION) {
    ubi_err(ubi, "validate_ec_hdr",
            "node with incompatible UBI version found: this UBI version is %d, image version is %d\n", UBI_VERSION,
            ec_hdr->version);
  } else if (int(ec_hdr->vid_hdr_offset) != ubi->vid_hdr_offset) {
    ubi_err(ubi, "validate_ec_hdr", "bad VID header offset %d, expected %d\n", int(ec_hdr->vid_hdr_offset),
            ubi->vid_hdr_offset);
  } else if (int(ec_hdr->data_offset) != ubi->leb_start) {
    ubi_err(ubi, "validate_ec_hdr", "bad data offset %d, expected %d\n", int(ec_hdr->data_offset), ubi->leb_start);
  } else if (ec_hdr->ec > UBI_MAX_ERASECOUNTER) {
    ubi_err(ubi, "validate_ec_hdr", "bad erase counter %lld\n", u64(ec_hdr->ec));
  } else {
    return 0;
  }
  return refuse_ec_hdr(ubi, ec_hdr);
}

bool compat_fits(int vol_id, u8 compat) {
  if (vol_id < UBI_INTERNAL_VOL_START) return compat == 0;
  return compat == UBI_COMPAT_DELETE || compat == UBI_COMPAT_RO || compat == UBI_COMPAT_PRESERVE ||
         compat == UBI_COMPAT_REJECT;
}

// All LEBs but the last must be full. With used_ebs 3, LEBs 0 and 1 need data_size equal to room,
// LEB 2 may be shorter, and LEB 3 is refused. That the last one isn't too long is checked by
// fault_of().
const char *fault_of_static_leb(int lnum, int data_size, int used_ebs, int room) {
  if (!used_ebs) return "zero used_ebs\n";
  if (!data_size) return "zero data_size\n";
  if (lnum < used_ebs - 1 && data_size != room) return "bad data_size\n";
  if (lnum > used_ebs - 1) return "too high lnum\n";
  return nullptr;
}

// An ordinary write to a dynamic volume records neither length nor checksum, as more data may
// follow later. Only a copy has them, and it needs at least one byte of data.
const char *fault_of_dynamic_leb(const ubi_vid_hdr *hdr) {
  if (hdr->copy_flag) {
    if (!hdr->data_size) return "zero data_size of copy\n";
  } else {
    if (hdr->data_crc) return "non-zero data CRC\n";
    if (hdr->data_size) return "non-zero data_size\n";
  }
  return hdr->used_ebs ? "bad used_ebs\n" : nullptr;
}

const char *fault_of(const ubi_device *ubi, const ubi_vid_hdr *hdr) {
  int vol_id = int(hdr->vol_id), lnum = int(hdr->lnum), data_size = int(hdr->data_size);
  int used_ebs = int(hdr->used_ebs), data_pad = int(hdr->data_pad);
  if (hdr->copy_flag > 1) return "bad copy_flag\n";
  // The fields are unsigned on flash, so values above 0x7fffffff turn negative in an int. One test
  // of the smallest covers all five, and the comparisons below can rely on it.
  if (std::min({vol_id, lnum, data_size, used_ebs, data_pad}) < 0) return "negative values\n";
  if (vol_id >= UBI_MAX_VOLUMES && vol_id < UBI_INTERNAL_VOL_START) return "bad vol_id\n";
  if (!compat_fits(vol_id, hdr->compat)) return "bad compat\n";
  if (hdr->vol_type != UBI_VID_DYNAMIC && hdr->vol_type != UBI_VID_STATIC) return "bad vol_type\n";
  if (data_pad >= ubi->leb_size / 2) return "bad data_pad\n";
  int room = ubi->leb_size - data_pad;
  const char *fault = hdr->vol_type == UBI_VID_STATIC ? fault_of_static_leb(lnum, data_size, used_ebs, room)
                                                      : fault_of_dynamic_leb(hdr);
  // The condition is everything before the question mark: a fault found earlier is kept, and null
  // is returned if there is none and the data fits.
  return fault || data_size <= room ? fault : "bad data_size\n";
}

int validate_vid_hdr(const ubi_device *ubi, const ubi_vid_hdr *vid_hdr) {
  const char *fault = fault_of(ubi, vid_hdr);
  if (!fault) return 0;
  ubi_err(ubi, "validate_vid_hdr", "%s", fault);
  ubi_err(ubi, "validate_vid_hdr", "bad VID header\n");
  ubi_dump_vid_hdr(vid_hdr);
  return -EINVAL;
}

template <class Header>
u32 header_crc(const Header *header) {
  return crc32_le(UBI_CRC32_INIT, header, offsetof(Header, hdr_crc));
}

// Classifies a header by its magic and checksum, before its fields are checked. `read_result` is the result of reading
// it.
template <class Header>
int classify(const Header *header, u32 magic, int read_result, bool verbose, void (*dump)(const Header *)) {
  bool damaged = read_result == -EBADMSG;
  if (header->magic != magic) {
    // Data that could not be corrected says nothing about whether the PEB was erased, so this
    // comes before the search for 0xff.
    if (damaged) return UBI_IO_BAD_HDR_EBADMSG;
    if (ubi_check_pattern(header, 0xff, sizeof(Header))) return read_result ? UBI_IO_FF_BITFLIPS : UBI_IO_FF;
    if (verbose) dump(header);
    return UBI_IO_BAD_HDR;
  }
  if (header_crc(header) != header->hdr_crc) {
    if (verbose) dump(header);
    // Any trouble while reading counts here, even corrected bit-flips, unlike above, where only
    // -EBADMSG does.
    return read_result ? UBI_IO_BAD_HDR_EBADMSG : UBI_IO_BAD_HDR;
  }
  // This is also reached after -EBADMSG: if the checksum matches, the header itself is intact. The
  // callers then report UBI_IO_BITFLIPS.
  return 0;
}

// -EBADMSG is included because ubi_io_read() returns it only if all requested bytes were
// delivered.
bool has_content(int read_result) { return !read_result || read_result == UBI_IO_BITFLIPS || read_result == -EBADMSG; }

}  // namespace

// The magic and checksum are valid on purpose, so that the header passes classify() and is refused
// for its version. With a wrong checksum it would merely count as damaged.
ubi_ec_hdr ubi_incomplete_mark() {
  ubi_ec_hdr mark = {.magic = UBI_EC_HDR_MAGIC, .version = UBI_VERSION_INCOMPLETE};
  mark.hdr_crc = header_crc(&mark);
  return mark;
}

int ubi_io_read(const ubi_device *ubi, void *buf, int pnum, int offset, int len) {
  // If nothing is read, an older header in the buffer must not look valid.
  *static_cast<u8 *>(buf) ^= 0xff;
  size_t read = 0;
  int err = 0;
  for (int attempt = 0; attempt < kAttempts; attempt++) {
    read = 0;
    err = mtd_read(ubi->mtd, flash_address(ubi, pnum, offset), size_t(len), &read, static_cast<u8 *>(buf));
    if (!err) return 0;
    // The data was corrected and is complete, so there is no retry. Any other error is retried, up
    // to kAttempts reads in total.
    if (err == -EUCLEAN) return UBI_IO_BITFLIPS;
  }
  ubi_err(ubi, "ubi_io_read", "error %d%s while reading %d bytes from PEB %d:%d, read %zd bytes\n", err,
          err == -EBADMSG ? " (ECC error)" : "", len, pnum, offset, read);
  // A partial read must not pass as damaged but present data: if 512 of 2048 bytes arrive with
  // -EBADMSG, the result is -EIO.
  return err == -EBADMSG && read < size_t(len) ? -EIO : err;
}

int ubi_io_write(ubi_device *ubi, const void *buf, int pnum, int offset, int len) {
  if (ubi->ro_mode) {
    ubi_err(ubi, "ubi_io_write", "read-only mode\n");
    return -EROFS;
  }
  UbiOwnChange own;
  size_t written = 0;
  int err = mtd_write(ubi->mtd, flash_address(ubi, pnum, offset), size_t(len), &written, static_cast<const u8 *>(buf));
  if (!err) return 0;
  ubi_err(ubi, "ubi_io_write", "error %d while writing %d bytes to PEB %d:%d, written %zd bytes\n", err, len, pnum,
          offset, written);
  ubi_dump_flash(ubi, pnum, offset, len);
  return err;
}

// A negative result is an error and not a bad PEB, so callers must look at the sign.
int ubi_io_is_bad(const ubi_device *ubi, int pnum) {
  if (!ubi->bad_allowed) return 0;
  int bad = mtd_block_isbad(ubi->mtd, flash_address(ubi, pnum, 0));
  if (bad < 0) ubi_err(ubi, "ubi_io_is_bad", "error %d while checking if PEB %d is bad\n", bad, pnum);
  return bad;
}

int ubi_io_mark_bad(ubi_device *ubi, int pnum) {
  if (ubi->ro_mode) {
    ubi_err(ubi, "ubi_io_mark_bad", "read-only mode\n");
    return -EROFS;
  }
  if (!ubi->bad_allowed) return 0;
  UbiOwnChange own;
  int err = mtd_block_markbad(ubi->mtd, flash_address(ubi, pnum, 0));
  if (err) ubi_err(ubi, "ubi_io_mark_bad", "cannot mark PEB %d bad, error %d\n", pnum, err);
  return err;
}

// Reads, classifies by magic and checksum, and only then checks the fields, so that random bytes
// are not reported as an incompatible image. On 0 and UBI_IO_BITFLIPS the header can be used.
int ubi_io_read_ec_hdr(const ubi_device *ubi, int pnum, ubi_ec_hdr *ec_hdr, bool verbose) {
  int read_result = ubi_io_read(ubi, ec_hdr, pnum, 0, sizeof(*ec_hdr));
  if (!has_content(read_result)) return read_result;
  if (int found = classify(ec_hdr, UBI_EC_HDR_MAGIC, read_result, verbose, ubi_dump_ec_hdr)) return found;
  if (int err = validate_ec_hdr(ubi, ec_hdr)) {
    ubi_err(ubi, "ubi_io_read_ec_hdr", "validation failed for PEB %d\n", pnum);
    return err;
  }
  return read_result ? UBI_IO_BITFLIPS : 0;
}

int ubi_io_read_vid_hdr(const ubi_device *ubi, int pnum, ubi_vid_hdr *vid_hdr, bool verbose) {
  int read_result = ubi_io_read(ubi, vid_hdr, pnum, ubi->vid_hdr_offset, sizeof(*vid_hdr));
  if (!has_content(read_result)) return read_result;
  if (int found = classify(vid_hdr, UBI_VID_HDR_MAGIC, read_result, verbose, ubi_dump_vid_hdr)) return found;
  if (int err = validate_vid_hdr(ubi, vid_hdr)) {
    ubi_err(ubi, "ubi_io_read_vid_hdr", "validation failed for PEB %d\n", pnum);
    return err;
  }
  return read_result ? UBI_IO_BITFLIPS : 0;
}

// The caller sets the erase counter; the checksum comes last because it covers everything before
// it. ec_hdr_alsize bytes are written, so the buffer must be that long, even if this is more than
// the structure.
int ubi_io_write_ec_hdr(ubi_device *ubi, int pnum, ubi_ec_hdr *ec_hdr) {
  ec_hdr->magic = UBI_EC_HDR_MAGIC;
  ec_hdr->version = UBI_VERSION;
  ec_hdr->vid_hdr_offset = u32(ubi->vid_hdr_offset);
  ec_hdr->data_offset = u32(ubi->leb_start);
  ec_hdr->image_seq = ubi->image_seq;
  ec_hdr->hdr_crc = header_crc(ec_hdr);
  return ubi_io_write(ubi, ec_hdr, pnum, 0, ubi->ec_hdr_alsize);
}

// The header must lie inside a larger buffer, with vid_hdr_shift bytes before it, since whole
// write units go to flash. If the header belongs at offset 2560 and its unit starts at 2048, the
// write begins 512 bytes before `vid_hdr`.
int ubi_io_write_vid_hdr(ubi_device *ubi, int pnum, ubi_vid_hdr *vid_hdr) {
  vid_hdr->magic = UBI_VID_HDR_MAGIC;
  vid_hdr->version = UBI_VERSION;
  vid_hdr->hdr_crc = header_crc(vid_hdr);
  const u8 *unit = reinterpret_cast<const u8 *>(vid_hdr) - ubi->vid_hdr_shift;
  return ubi_io_write(ubi, unit, pnum, ubi->vid_hdr_aloffset, ubi->vid_hdr_alsize);
}

bool ubi_check_pattern(const void *buf, u8 patt, int size) {
  auto *bytes = static_cast<const u8 *>(buf);
  // Compares the buffer with itself shifted by a word: comparing aligned memory is many times faster than checking each
  // byte.
  const int start = std::min(size, int(sizeof(u64)));
  // For 64 bytes, the first 8 are compared with the pattern, then bytes 0 to 55 with bytes 8 to
  // 63, so each byte equals the one 8 places before it. Up to 8 bytes, the first test covers
  // everything and memcmp() gets length 0.
  return std::all_of(bytes, bytes + start, [=](u8 byte) { return byte == patt; }) &&
         !memcmp(bytes, bytes + start, size_t(size - start));
}

// Trailing 0xff bytes need no writing, as erased flash reads the same. With units of 2048 bytes, a
// last other byte at index 2048 gives length 2049 and a result of 4096; a buffer full of 0xff
// gives 0.
int ubi_calc_data_len(const ubi_device *ubi, const void *buf, int length) {
  auto *bytes = static_cast<const u8 *>(buf);
  while (length && bytes[length - 1] == 0xff) length--;
  return align_up(length, ubi->min_io_size);
}

}  // namespace tarn
