/*
 * Simulates a flash chip behind an mtd_info, whose callbacks find their object through of() and
 * pass the call on. Bytes are kept in `data`; erasing sets them to 0xff and writing can only clear
 * bits. Each unit written, block erased and block marked bad first asks powered(), so a power cut
 * can fall between two of them. Misuse is gathered in `violations`, which the destructor requires
 * to be empty, so it shows even if the caller ignores the error.
 */
#include "fake_flash.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "devicetree/ofnode.h"
#include "lib/error_codes.h"

namespace tarn {

FakeFlash::FakeFlash(const std::string &name, Geometry geometry)
    : data(size_t(geometry.block) * geometry.blocks, 0xff), name_(name) {
  bool nand = geometry.type == MTD_NANDFLASH;
  mtd.type = geometry.type;
  mtd.flags = MTDF_WRITABLE | (nand ? 0 : MTDF_BIT_WRITABLE);
  mtd.size = data.size();
  mtd.erasesize = geometry.block;
  mtd.writesize = mtd.writebufsize = geometry.page;
  mtd.ecc_strength = nand ? 4 : 0;
  mtd.name = name_.data();
  mtd.priv = this;
  mtd.flash_node = ofnode_null();
  mtd._read = [](mtd_info *mtd, loff_t from, size_t len, size_t *retlen, u8 *buf) {
    return of(mtd).read(from, len, retlen, buf);
  };
  mtd._write = [](mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf) {
    return of(mtd).write(to, len, retlen, buf);
  };
  mtd._erase = [](mtd_info *mtd, erase_info *instr) { return of(mtd).erase(instr); };
  if (nand) {
    mtd._block_isbad = [](mtd_info *mtd, loff_t ofs) { return int(of(mtd).bad_blocks.contains(ofs / mtd->erasesize)); };
    mtd._block_markbad = [](mtd_info *mtd, loff_t ofs) {
      if (!of(mtd).powered()) return -EIO;
      of(mtd).bad_blocks.insert(ofs / mtd->erasesize);
      return 0;
    };
  }
  registered_ = !add_mtd_device(&mtd);
}

FakeFlash::~FakeFlash() {
  EXPECT_EQ(violations, "");
  if (registered_) EXPECT_EQ(del_mtd_device(&mtd), 0);
}

// operations_left counts down to 0, where the next operation fails. kOff then marks that an
// interrupted operation was already half done; other negative values mean no limit.
constexpr long kOff = -2;

bool FakeFlash::powered() {
  if (!operations_left || operations_left == kOff) return false;
  if (operations_left > 0) operations_left--;
  operations++;
  return true;
}

// Returns true once: for the operation that the power cut interrupts, if it is to be half done.
bool FakeFlash::tears() { return torn && !operations_left && (operations_left = kOff); }

int FakeFlash::read(u64 from, size_t len, size_t *retlen, u8 *buf) {
  if (from > data.size() || len > data.size() - from) {
    violations += "read beyond the end\n";
    return -EINVAL;
  }
  // Copied before the search for unreadable pages, so buf is filled even if -EBADMSG follows.
  std::copy_n(data.begin() + from, len, buf);
  *retlen = len;
  bytes_read += len;
  for (u64 page : unreadable_pages) {
    // An overlap of one byte is enough: with pages of 2048 bytes, a read of 100 bytes at 4096 hits
    // the page at 4096 but not the one at 2048.
    if (page + mtd.writesize > from && page < from + len) return -EBADMSG;
  }
  // The result is a number of corrected bitflips; a weak block reports as many as can be
  // corrected. Only the block of the first byte counts.
  return weak_blocks.contains(from / mtd.erasesize) ? mtd.ecc_strength : bitflips;
}

int FakeFlash::write(u64 to, size_t len, size_t *retlen, const u8 *buf) {
  const u32 unit = mtd.writesize >> mtd.subpage_sft;
  if (to > data.size() || len > data.size() - to || to % unit || len % unit) {
    violations += "write of " + std::to_string(len) + " bytes at " + std::to_string(to) + "\n";
    return -EINVAL;
  }
  // *retlen counts finished units only, so after an error it tells how far the write came.
  for (*retlen = 0; *retlen < len; *retlen += unit) {
    u64 page = to + *retlen;
    if (!powered() || worn_blocks.contains(page / mtd.erasesize)) {
      if (!tears()) return -EIO;
      // Only the first half gets programmed. On NAND the page then stays unreadable until erase()
      // removes it from the set.
      for (u32 i = 0; i < unit / 2; i++) data[page + i] &= buf[*retlen + i];
      if (mtd.type == MTD_NANDFLASH) unreadable_pages.insert(page);
      return -EIO;
    }
    for (u32 i = 0; i < unit; i++) {
      // A byte of NAND may only be programmed once. Writing 0xff leaves it unchanged.
      if (mtd.type == MTD_NANDFLASH && data[page + i] != 0xff && buf[*retlen + i] != 0xff) {
        violations += "page at " + std::to_string(page) + " written twice\n";
        return -EIO;
      }
      // Such a chip accepts only the same value again in a byte that is no longer 0xff.
      if (writes_once && data[page + i] != 0xff && buf[*retlen + i] != data[page + i]) return -EIO;
      // 0xf0 overwritten with 0x3c becomes 0x30.
      data[page + i] &= buf[*retlen + i];
    }
  }
  return 0;
}

int FakeFlash::erase(erase_info *instr) {
  if (instr->addr % mtd.erasesize || instr->len % mtd.erasesize || instr->addr + instr->len > data.size()) {
    violations += "erase of " + std::to_string(instr->len) + " bytes at " + std::to_string(instr->addr) + "\n";
    return -EINVAL;
  }
  for (u64 at = instr->addr; at < instr->addr + instr->len; at += mtd.erasesize) {
    if (!powered() || worn_blocks.contains(at / mtd.erasesize)) {
      // A torn erase leaves the old bytes in the first half of the block.
      if (tears()) std::fill_n(data.begin() + at + mtd.erasesize / 2, mtd.erasesize / 2, 0xff);
      instr->fail_addr = at;
      instr->state = MTD_ERASE_FAILED;
      return -EIO;
    }
    std::fill_n(data.begin() + at, mtd.erasesize, 0xff);
    std::erase_if(unreadable_pages, [=, this](u64 page) { return page / mtd.erasesize == at / mtd.erasesize; });
  }
  instr->state = MTD_ERASE_DONE;
  return 0;
}

}  // namespace tarn
