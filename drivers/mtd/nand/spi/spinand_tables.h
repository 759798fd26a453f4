// Building blocks for the makers' tables of serial NAND chips.
#pragma once

#include <iterator>

#include "lib/error_codes.h"
#include "spinand.h"

namespace tarn {

// One bit per cell, 64 pages per block, and one LUN per target.
constexpr nand_memory_organization memory(u32 page, u32 spare, u32 blocks, u32 planes = 1, u32 targets = 1) {
  return {.bits_per_cell = 1,
          .pagesize = page,
          .oobsize = spare,
          .pages_per_eraseblock = 64,
          .eraseblocks_per_lun = blocks,
          .planes_per_lun = planes,
          .luns_per_target = 1,
          .ntargets = targets};
}

constexpr nand_ecc_req ecc_bits(u32 strength) { return {strength, 512}; }

// The upper half of the spare area contains the ECC; the lower half is free from `first_free` on.
template <u32 first_free>
constexpr mtd_ooblayout_ops kUpperHalfIsEcc = {[](mtd_info *mtd, int section, mtd_oob_region *region) {
                                                 if (section) return -ERANGE;
                                                 *region = {mtd->oobsize / 2, mtd->oobsize / 2};
                                                 return 0;
                                               },
                                               [](mtd_info *mtd, int section, mtd_oob_region *region) {
                                                 if (section) return -ERANGE;
                                                 *region = {first_free, mtd->oobsize / 2 - first_free};
                                                 return 0;
                                               }};

// For Toshiba's chips, and Winbond's with a strong ECC: a register tells the number of corrected bits.
[[nodiscard]] int tx58cxgxsxraix_ecc_get_status(spinand_device *spinand, u8 status);

// A maker's detect(). "static" because g++ 14 gives the instances for equally named tables in two files the same
// symbol.
template <const spinand_manufacturer &maker, const auto &table>
[[nodiscard]] static int detect_by_table(spinand_device *spinand) {
  if (spinand->id.data[1] != maker.id) return 0;
  int error = spinand_match_and_init(spinand, table, std::size(table), spinand->id.data[2]);
  return error ? error : 1;
}

// Commands that move data between the bus and the chip's page cache. Widths are numbers of data lines.
struct CacheReadWidths {
  u8 address, dummy, data;
};

constexpr spi_mem_op read_from_cache(u8 opcode, CacheReadWidths widths, u8 dummy_bytes) {
  return {.cmd = {.opcode = opcode},
          .addr = {.nbytes = 2, .buswidth = widths.address},
          .dummy = {.nbytes = dummy_bytes, .buswidth = widths.dummy},
          .data = {.buswidth = widths.data, .dir = SPI_MEM_DATA_IN}};
}

constexpr spi_mem_op program_load(u8 opcode, u8 data_width) {
  return {.cmd = {.opcode = opcode},
          .addr = {.nbytes = 2, .buswidth = 1},
          .data = {.buswidth = data_width, .dir = SPI_MEM_DATA_OUT}};
}

// Two of these also send the address on several lines. The number of dummy bytes for the first one depends on the
// chip.
template <u8 quad_dummy_bytes>
constexpr spi_mem_op kWideReads[] = {
    read_from_cache(0xeb, {4, 4, 4}, quad_dummy_bytes),
    read_from_cache(0x6b, {1, 1, 4}, 1),
    read_from_cache(0xbb, {2, 2, 2}, 1),
    read_from_cache(0x3b, {1, 1, 2}, 1),
    read_from_cache(0x0b, {1, 1, 1}, 1),
    read_from_cache(0x03, {1, 1, 1}, 1),
};
constexpr spi_mem_op kReads[] = {
    read_from_cache(0x6b, {1, 1, 4}, 1),
    read_from_cache(0x3b, {1, 1, 2}, 1),
    read_from_cache(0x0b, {1, 1, 1}, 1),
    read_from_cache(0x03, {1, 1, 1}, 1),
};

// Writes are for the first piece of a page, and clear the rest of the chip's cache. Updates leave the rest unchanged.
constexpr spi_mem_op kQuadWrites[] = {program_load(0x32, 4), program_load(0x02, 1)};
constexpr spi_mem_op kQuadUpdates[] = {program_load(0x34, 4), program_load(0x84, 1)};
constexpr spi_mem_op kSingleWrites[] = {program_load(0x02, 1)};
constexpr spi_mem_op kSingleUpdates[] = {program_load(0x84, 1)};

}  // namespace tarn
