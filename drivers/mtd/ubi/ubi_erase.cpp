// Erasing physical eraseblocks, and the torture test that decides whether a doubtful one has gone bad.
#include <cstring>

#include "lib/error_codes.h"
#include "ubi_device.h"

namespace tarn {
namespace {

constexpr int kAttempts = 4;

int do_sync_erase(ubi_device *ubi, int pnum) {
  UbiOwnChange own;
  int err = 0;
  for (int attempt = 0; attempt < kAttempts; attempt++) {
    erase_info instr{};
    instr.mtd = ubi->mtd;
    instr.addr = u64(pnum) * ubi->peb_size;
    instr.len = u64(ubi->peb_size);
    err = mtd_erase(ubi->mtd, &instr);
    if (!err && instr.state != MTD_ERASE_FAILED) return 0;
  }
  if (err) {
    ubi_err(ubi, "do_sync_erase", "cannot erase PEB %d, error %d\n", pnum, err);
    return err;
  }
  ubi_err(ubi, "do_sync_erase", "cannot erase PEB %d\n", pnum);
  return -EIO;
}

// Reads a PEB that was just erased or written. If it already needs error correction, it is bad.
int read_back(ubi_device *ubi, int pnum) {
  int err = ubi_io_read(ubi, ubi->peb_buf, pnum, 0, ubi->peb_size);
  if (err != UBI_IO_BITFLIPS && err != -EBADMSG) return err;
  ubi_err(ubi, "torture_peb", "read problems on freshly erased PEB %d, must be bad\n", pnum);
  return -EIO;
}

int torture_peb(ubi_device *ubi, int pnum) {
  constexpr u8 kPatterns[] = {0xa5, 0x5a, 0x00};
  for (u8 pattern : kPatterns) {
    if (int err = do_sync_erase(ubi, pnum)) return err;
    if (int err = read_back(ubi, pnum)) return err;
    if (!ubi_check_pattern(ubi->peb_buf, 0xff, ubi->peb_size)) {
      ubi_err(ubi, "torture_peb", "erased PEB %d, but a non-0xFF byte found\n", pnum);
      return -EIO;
    }
    memset(ubi->peb_buf, pattern, size_t(ubi->peb_size));
    if (int err = ubi_io_write(ubi, ubi->peb_buf, pnum, 0, ubi->peb_size)) return err;
    memset(ubi->peb_buf, ~pattern, size_t(ubi->peb_size));
    if (int err = read_back(ubi, pnum)) return err;
    if (!ubi_check_pattern(ubi->peb_buf, pattern, ubi->peb_size)) {
      ubi_err(ubi, "torture_peb", "pattern %x checking failed for PEB %d\n", pattern, pnum);
      return -EIO;
    }
  }
  return int(std::size(kPatterns));
}

bool header_present(int read_result) {
  return read_result != UBI_IO_FF && read_result != UBI_IO_BAD_HDR && read_result != UBI_IO_BAD_HDR_EBADMSG;
}

// An interrupted erase of NOR flash can leave valid headers before damaged data, so the headers are invalidated first.
// Chips that refuse to write to the same place twice have to do without.
int nor_erase_prepare(ubi_device *ubi, int pnum) {
  static const u8 kZeros[4] = {};
  UbiVidHeader vid_hdr{ubi};
  if (!vid_hdr) return -ENOMEM;
  auto invalidate = [&](int offset) {
    UbiOwnChange own;
    size_t written;
    return mtd_write(ubi->mtd, loff_t(pnum) * ubi->peb_size + offset, sizeof(kZeros), &written, kZeros);
  };
  int err = 0;
  ubi_ec_hdr ec_hdr;
  if (header_present(ubi_io_read_ec_hdr(ubi, pnum, &ec_hdr, false))) err = invalidate(0);
  if (!err && header_present(ubi_io_read_vid_hdr(ubi, pnum, vid_hdr.get(), false))) {
    err = invalidate(ubi->vid_hdr_aloffset);
  }
  if (!err) return 0;
  ubi_err(ubi, "nor_erase_prepare", "cannot invalidate PEB %d, write returned %d\n", pnum, err);
  ubi_dump_flash(ubi, pnum, 0, ubi->peb_size);
  return -EIO;
}

}  // namespace

int ubi_io_sync_erase(ubi_device *ubi, int pnum, bool torture) {
  if (ubi->ro_mode) {
    ubi_err(ubi, "ubi_io_sync_erase", "read-only mode\n");
    return -EROFS;
  }
  if (ubi->nor_flash && (ubi->mtd->flags & MTDF_BIT_WRITABLE)) {
    if (int err = nor_erase_prepare(ubi, pnum)) return err;
  }
  int erasures = torture ? torture_peb(ubi, pnum) : 0;
  if (erasures < 0) return erasures;
  if (int err = do_sync_erase(ubi, pnum)) return err;
  return erasures + 1;
}

}  // namespace tarn
