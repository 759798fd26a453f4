// Shared by the files of the serial NOR driver.
#pragma once

#include "drivers/mtd/spi/spi_nor.h"

namespace tarn {

enum spi_nor_opcode : u8 {
  SPINOR_OP_WRSR = 0x01,
  SPINOR_OP_PP = 0x02,
  SPINOR_OP_READ = 0x03,
  SPINOR_OP_WRDI = 0x04,
  SPINOR_OP_RDSR = 0x05,
  SPINOR_OP_WREN = 0x06,
  SPINOR_OP_READ_FAST = 0x0b,
  SPINOR_OP_BRWR = 0x17,
  SPINOR_OP_CLSR = 0x30,
  SPINOR_OP_PP_1_1_4 = 0x32,
  SPINOR_OP_RDCR = 0x35,
  SPINOR_OP_READ_1_1_2 = 0x3b,
  SPINOR_OP_CLFSR = 0x50,
  SPINOR_OP_RDSFDP = 0x5a,
  SPINOR_OP_SRSTEN = 0x66,
  SPINOR_OP_READ_1_1_4 = 0x6b,
  SPINOR_OP_RDFSR = 0x70,
  SPINOR_OP_WR_CR2 = 0x72,
  SPINOR_OP_READ_1_1_8 = 0x8b,
  SPINOR_OP_SRST = 0x99,
  SPINOR_OP_RDID = 0x9f,
  SPINOR_OP_AAI_WP = 0xad,
  SPINOR_OP_EN4B = 0xb7,
  SPINOR_OP_WREAR = 0xc5,
  SPINOR_OP_CHIP_ERASE = 0xc7,
  SPINOR_OP_SE = 0xd8,
  SPINOR_OP_EX4B = 0xe9,
};

enum jedec_maker : u8 {
  MAKER_SPANSION = 0x01,
  MAKER_ATMEL = 0x1f,
  MAKER_MICRON = 0x20,
  MAKER_MICRON_OCTAL = 0x2c,
  MAKER_INFINEON = 0x34,
  MAKER_INTEL = 0x89,
  MAKER_ISSI = 0x9d,
  MAKER_SST = 0xbf,
  MAKER_MACRONIX = 0xc2,
  MAKER_WINBOND = 0xef,
};
inline u8 jedec_maker_of(const struct flash_info *info) { return info->id[0]; }

constexpr u8 SR_WIP = 1 << 0, SR_WEL = 1 << 1, SR_BP = 7 << 2, SR_TB = 1 << 5, SR_SRWD = 1 << 7;
constexpr u8 SR_ERASE_ERROR = 1 << 5, SR_PROGRAM_ERROR = 1 << 6;  // if SNOR_F_USE_CLSR is set
constexpr u8 SR_QUAD_ENABLE = 1 << 6;                             // for some manufacturers
constexpr u8 CR_QUAD_ENABLE = 1 << 1;                             // for the other manufacturers
constexpr u8 FSR_PROTECTION_ERROR = 1 << 1, FSR_PROGRAM_ERROR = 1 << 4, FSR_ERASE_ERROR = 1 << 5, FSR_READY = 1 << 7;

constexpr u32 kLargestWith3Bytes = 16 << 20;

// Commands and registers.
spi_mem_op spi_nor_command(u8 opcode);
// Completes a command for a protocol: sets the bus widths, the transfer rate and the second byte of the opcode. The
// caller sets the number of bytes of each phase.
void spi_nor_setup_op(const spi_nor *nor, spi_mem_op *op, spi_nor_protocol proto);
[[nodiscard]] long spi_nor_read_data(spi_nor *nor, loff_t from, size_t len, u8 *buf);
[[nodiscard]] long spi_nor_write_data(spi_nor *nor, loff_t to, size_t len, const u8 *buf);
[[nodiscard]] int spi_nor_read_reg(spi_nor *nor, u8 opcode, u8 *buf, int len);
[[nodiscard]] int spi_nor_write_reg(spi_nor *nor, u8 opcode, const u8 *buf, int len);
[[nodiscard]] int read_sr(spi_nor *nor);
[[nodiscard]] int read_cr(spi_nor *nor);
[[nodiscard]] int write_sr(spi_nor *nor, u8 value);
[[nodiscard]] int write_sr_cr(spi_nor *nor, u8 status, u8 configuration);
[[nodiscard]] int write_enable(spi_nor *nor);
[[nodiscard]] int write_disable(spi_nor *nor);
[[nodiscard]] int spi_nor_wait_till_ready(spi_nor *nor);
[[nodiscard]] int spi_nor_wait_till_ready(spi_nor *nor, ulong timeout_ms);

// The flash memory's operations.
[[nodiscard]] int spi_nor_read(mtd_info *mtd, loff_t from, size_t len, size_t *retlen, u8 *buf);
[[nodiscard]] int spi_nor_write(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf);
[[nodiscard]] int spi_nor_erase(mtd_info *mtd, erase_info *instr);
// Erases a sector of a chip that may have small sectors in place of the first or last large one. These need an erase
// command of their own.
[[nodiscard]] int spi_nor_erase_with_small_sectors(spi_nor *nor, loff_t offset);

// Modes of the chips.
[[nodiscard]] int macronix_quad_enable(spi_nor *nor);
[[nodiscard]] int spansion_read_cr_quad_enable(spi_nor *nor);
[[nodiscard]] int spansion_no_read_cr_quad_enable(spi_nor *nor);
// Switches the chip to addresses of four bytes in all commands, or back to three bytes.
[[nodiscard]] int spi_nor_set_4byte_mode(spi_nor *nor, bool on);
bool spi_nor_needs_4byte_mode(const spi_nor *nor);
void spi_nor_set_4byte_opcodes(spi_nor *nor);
extern const spi_nor_fixups macronix_octal_fixups, configurable_array_fixups;

// Block protection.
[[nodiscard]] int vxa_lock(spi_nor *nor, loff_t ofs, u64 len);
[[nodiscard]] int vxa_unlock(spi_nor *nor, loff_t ofs, u64 len);
int vxa_is_unlocked(spi_nor *nor, loff_t ofs, u64 len);

// Reads the chip's own description (SFDP). `params` only changes if this succeeds, but the erase opcode, erase size,
// address length and options in `nor` may change even if it fails.
[[nodiscard]] int spi_nor_parse_sfdp(spi_nor *nor, spi_nor_flash_parameter *params);

}  // namespace tarn
