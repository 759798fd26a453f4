// Accesses single pages without ECC: "nand dump" shows one, "nand biterr" flips a bit in one.
#include <algorithm>
#include <cstring>

#include "cmd/flash/nand/nand_command.h"
#include "common/console/console.h"
#include "common/dma/dma.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/mtd/nand/raw/nand_chip.h"
#include "lib/error_codes.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Moves whole NAND pages, data and spare area together, to and from memory with MTD_OPS_RAW, so
// that the bytes appear as stored, without correction. A RawPage describes one page and points
// into a buffer that the caller owns, which must outlive it and hold writesize + oobsize bytes,
// the spare area directly after the data. nand_dump reads and prints one such page. nand_biterr
// reads an entire erase block, flips one bit in memory, erases the block and writes the pages
// back, so each read has to succeed before the erase.
class RawPage {
 public:
  RawPage(mtd_info *mtd, u64 offset, u8 *buffer) : mtd_{mtd}, offset_{offset}, data{buffer} {}
  int read() { return access(mtd_read_oob); }
  int write() { return access(mtd_write_oob); }
  u8 *spare() const { return data + mtd_->writesize; }

 private:
  int access(int (*move)(mtd_info *, loff_t, mtd_oob_ops *)) {
    mtd_oob_ops ops = {
        .mode = MTD_OPS_RAW, .len = mtd_->writesize, .ooblen = mtd_->oobsize, .datbuf = data, .oobbuf = spare()};
    return move(mtd_, loff_t(offset_), &ops);
  }
  mtd_info *mtd_;
  u64 offset_;

 public:
  u8 *const data;
};

void print_bytes(const u8 *bytes, u32 count, u32 per_line) {
  for (u32 i = 0; i < count; i++) {
    // The double space marks the middle of a 16-byte line. With 8 bytes per line the remainder
    // never reaches 8, so there is no gap.
    puts(i % per_line == 0 ? "\t" : i % per_line == 8 ? "  " : " ");
    printf("%02x", bytes[i]);
    // The second test ends a last line that is shorter than per_line.
    if ((i + 1) % per_line == 0 || i + 1 == count) puts("\n");
  }
}

}  // namespace

int nand_dump(mtd_info *mtd, int flag, int argc, char *const argv[]) {
  static u64 last;
  if (argc < 3) return CMD_RET_USAGE;
  // A repeated command ignores its arguments and moves on to the next page.
  u64 offset = last + mtd->writesize;
  if (!(flag & CMDF_REPEAT)) {
    Numbers numbers{argc, argv};
    offset = numbers.hex(2);
    if (numbers.refused()) return CMD_RET_FAILURE;
  }
  // Keeping the offset from before the rounding still works for a repeat: with 0x800-byte pages,
  // 0x810 shows the page at 0x800, then 0x1010 shows the one at 0x1000.
  last = offset;
  offset -= mtd_mod_by_ws(offset, mtd);

  HeapPtr<u8> buffer = dma_buffer(mtd->writesize + mtd->oobsize);
  if (!buffer) {
    puts("No memory for page buffer\n");
    return CMD_RET_FAILURE;
  }
  RawPage page{mtd, offset, buffer.get()};
  int error = page.read();
  if (error < 0) {
    printf("Error (%d) reading page %08lx\n", error, ulong(offset));
    return CMD_RET_FAILURE;
  }
  printf("Page %08lx dump:\n", ulong(offset));
  // Skips the four letters of "dump". Only the exact suffix ".oob" leaves out the data bytes.
  if (strcmp(argv[1] + 4, ".oob")) print_bytes(page.data, mtd->writesize, 16);
  puts("OOB:\n");
  print_bytes(page.spare(), mtd->oobsize, 8);
  return CMD_RET_SUCCESS;
}

// Single bits can't be changed from 0 to 1, so the whole block is erased and written again.
int nand_biterr(mtd_info *mtd, int argc, char *const argv[]) {
  constexpr u32 kMostPages = 64;
  if (argc != 4) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  u64 offset = numbers.hex(2);
  const int bit = numbers.decimal(3);
  if (numbers.refused()) return CMD_RET_FAILURE;
  const u64 block = offset - mtd_mod_by_eb(offset, mtd);
  const u32 pages = mtd->erasesize / mtd->writesize, pitch = mtd->writesize + mtd->oobsize;
  if (pages > kMostPages) {
    puts("Too many pages in one erase block\n");
    return CMD_RET_FAILURE;
  }
  if (bit > 7) {
    puts("bit position 0 to 7 is allowed\n");
    return CMD_RET_FAILURE;
  }
  HeapPtr<u8> buffer = dma_buffer(pages * pitch);
  if (!buffer) {
    puts("No memory for page buffer\n");
    return -ENOMEM;
  }
  // Page i starts i * pitch bytes into the buffer but i * writesize bytes into the block, because
  // flash offsets don't count spare bytes.
  auto page_of = [&](u32 i) { return RawPage{mtd, block + u64(i) * mtd->writesize, buffer.get() + i * pitch}; };
  for (u32 i = 0; i < pages; i++) {
    int error = page_of(i).read();
    if (error < 0) {
      printf("Error (%d) reading page %08lx\n", error, ulong(block + u64(i) * mtd->writesize));
      return CMD_RET_FAILURE;
    }
  }

  // With 0x800-byte pages and 0x20000-byte blocks, offset 0x21805 gives in_block 0x1805, which is
  // byte 5 of page 3.
  u32 in_block = mtd_mod_by_eb(offset, mtd);
  // Refers into the buffer, so the flip below reaches the page that is written back and the final
  // message can still print the byte.
  u8 &value = page_of(in_block / mtd->writesize).data[in_block % mtd->writesize];
  value ^= u8(1 << bit);
  erase_info erase = {.mtd = mtd, .addr = block, .len = mtd->erasesize};
  if (int error = nand_erase_nand(mtd, &erase, 0)) {
    printf("Error (%d) nand_erase_nand page %08llx\n", error, block);
    return CMD_RET_FAILURE;
  }
  for (u32 i = 0; i < pages; i++) {
    RawPage page = page_of(i);
    // Leave empty pages unwritten, so that they can still be programmed.
    if (std::all_of(page.data, page.data + pitch, [](u8 byte) { return byte == 0xff; })) continue;
    if (int error = page.write()) {
      printf("Error (%d) write page %08lx\n", error, ulong(block + u64(i) * mtd->writesize));
      return CMD_RET_FAILURE;
    }
  }
  printf("Flip data at 0x%lx with xor 0x%02x (bit=%d) to value=0x%02x\n", ulong(offset), 1 << bit, bit, value);
  return CMD_RET_SUCCESS;
}

}  // namespace tarn
