// Serial NOR flash chips: identifying and configuring them, and reading, writing, erasing and protecting their
// contents. Every command is one operation of drivers/spi/spi_mem.h.
#pragma once

#include "drivers/mtd/mtd.h"
#include "drivers/spi/spi_mem.h"

namespace tarn {

struct spi_nor;

// The number of lines used for instruction, address and data, a byte each, and whether both clock edges are used (DTR).
enum spi_nor_protocol : u32 {
  SNOR_PROTO_1_1_1 = 0x10101,
  SNOR_PROTO_1_1_2 = 0x10102,
  SNOR_PROTO_1_1_4 = 0x10104,
  SNOR_PROTO_1_1_8 = 0x10108,
  SNOR_PROTO_1_2_2 = 0x10202,
  SNOR_PROTO_1_4_4 = 0x10404,
  SNOR_PROTO_1_8_8 = 0x10808,
  SNOR_PROTO_2_2_2 = 0x20202,
  SNOR_PROTO_4_4_4 = 0x40404,
  SNOR_PROTO_8_8_8 = 0x80808,
  SNOR_PROTO_DTR = 0x1000000,
  SNOR_PROTO_1_1_1_DTR = 0x1010101,
  SNOR_PROTO_1_2_2_DTR = 0x1010202,
  SNOR_PROTO_1_4_4_DTR = 0x1010404,
  SNOR_PROTO_1_8_8_DTR = 0x1010808,
  SNOR_PROTO_8_8_8_DTR = 0x1080808,
};
constexpr u8 spi_nor_inst_width(spi_nor_protocol proto) { return u8(proto >> 16); }
constexpr u8 spi_nor_addr_width(spi_nor_protocol proto) { return u8(proto >> 8); }
constexpr u8 spi_nor_data_width(spi_nor_protocol proto) { return u8(proto); }
constexpr bool spi_nor_is_dtr(spi_nor_protocol proto) { return proto & SNOR_PROTO_DTR; }

// Commands to read and to program a page. Each has a bit in spi_nor_hwcaps::mask: read commands from bit 0, program
// commands from bit 16.
enum spi_nor_read_command_index : u8 {
  SNOR_CMD_READ,
  SNOR_CMD_READ_FAST,
  SNOR_CMD_READ_1_1_1_DTR,
  SNOR_CMD_READ_1_1_2,
  SNOR_CMD_READ_1_2_2,
  SNOR_CMD_READ_2_2_2,
  SNOR_CMD_READ_1_2_2_DTR,
  SNOR_CMD_READ_1_1_4,
  SNOR_CMD_READ_1_4_4,
  SNOR_CMD_READ_4_4_4,
  SNOR_CMD_READ_1_4_4_DTR,
  SNOR_CMD_READ_1_1_8,
  SNOR_CMD_READ_1_8_8,
  SNOR_CMD_READ_8_8_8,
  SNOR_CMD_READ_1_8_8_DTR,
  SNOR_CMD_READ_8_8_8_DTR,
  SNOR_CMD_READ_MAX,
};
enum spi_nor_pp_command_index : u8 {
  SNOR_CMD_PP,
  SNOR_CMD_PP_1_1_4,
  SNOR_CMD_PP_1_4_4,
  SNOR_CMD_PP_4_4_4,
  SNOR_CMD_PP_1_1_8,
  SNOR_CMD_PP_1_8_8,
  SNOR_CMD_PP_8_8_8,
  SNOR_CMD_PP_8_8_8_DTR,
  SNOR_CMD_PP_MAX,
};
constexpr u32 snor_hwcap(spi_nor_read_command_index command) { return 1u << command; }
constexpr u32 snor_hwcap(spi_nor_pp_command_index command) { return 1u << (16 + command); }

struct spi_nor_hwcaps {
  u32 mask;
};

struct spi_nor_read_command {
  u8 num_mode_clocks, num_wait_states;
  u8 opcode;
  spi_nor_protocol proto;
};
struct spi_nor_pp_command {
  u8 opcode;
  spi_nor_protocol proto;
};

// What a chip can do, from its row in the table of chips and its own description (SFDP).
struct spi_nor_flash_parameter {
  u64 size;
  u32 page_size;
  u8 rdsr_dummy, rdsr_addr_nbytes;
  spi_nor_hwcaps hwcaps;
  spi_nor_read_command reads[SNOR_CMD_READ_MAX];
  spi_nor_pp_command page_programs[SNOR_CMD_PP_MAX];
  int (*quad_enable)(spi_nor *nor);  // may be absent
};

enum spi_nor_row_flags : u32 {
  NORF_4K_SECTORS = 0x1,
  NORF_NO_ERASE = 0x2,
  NORF_NO_FAST_READ = 0x8,
  NORF_DUAL_READ = 0x20,
  NORF_QUAD_READ = 0x40,
  NORF_USE_FSR = 0x80,    // there is a flag status register
  NORF_HAS_LOCK = 0x100,  // block protection through the status register
  NORF_HAS_TB = 0x200,    // the protected area may also be at the bottom
  NORF_4B_OPCODES = 0x800,
  NORF_NO_CHIP_ERASE = 0x1000,
  NORF_SKIP_SFDP = 0x2000,
  NORF_USE_CLSR = 0x4000,  // errors in the status register are cleared by a command
  NORF_OCTAL_READ = 0x10000,
  NORF_OCTAL_DTR_READ = 0x20000,
};

struct flash_info {
  const char *name;  // null ends the table
  u8 id[6];
  u8 id_len;
  u32 sector_size;
  u16 n_sectors;
  u16 page_size;
  u16 addr_width;  // 0: depends on the chip's size
  u32 flags;
};
// The first matching row is used.
extern const struct flash_info spi_nor_ids[];

enum spi_nor_option_flags : u32 {
  SNOR_F_USE_FSR = 0x1,
  SNOR_F_HAS_SR_TB = 0x2,
  SNOR_F_NO_OP_CHIP_ERASE = 0x4,
  SNOR_F_S3AN_ADDR_DEFAULT = 0x8,
  SNOR_F_READY_XSR_RDY = 0x10,
  SNOR_F_USE_CLSR = 0x20,
  SNOR_F_BROKEN_RESET = 0x40,
  SNOR_F_SOFT_RESET = 0x80,
  SNOR_F_IO_MODE_EN_VOLATILE = 0x100,
  SNOR_F_DTR_SWAB16 = 0x200,
};

// How the second byte of an opcode is formed in 8D-8D-8D mode.
enum spi_nor_cmd_ext : u8 { SPI_NOR_EXT_NONE, SPI_NOR_EXT_REPEAT, SPI_NOR_EXT_INVERT, SPI_NOR_EXT_HEX };

enum spi_nor_ops : u8 { SPI_NOR_OPS_READ, SPI_NOR_OPS_WRITE, SPI_NOR_OPS_ERASE, SPI_NOR_OPS_LOCK, SPI_NOR_OPS_UNLOCK };

struct sfdp_bfpt;
struct sfdp_parameter_header;

// Hooks for chips that need special handling.
struct spi_nor_fixups {
  void (*default_init)(spi_nor *nor);
  int (*post_bfpt)(spi_nor *nor, const sfdp_parameter_header *bfpt_header, const sfdp_bfpt *bfpt,
                   spi_nor_flash_parameter *params);
  void (*post_sfdp)(spi_nor *nor, spi_nor_flash_parameter *params);
};

struct spi_nor {
  mtd_info mtd;
  udevice *dev;
  spi_slave *spi;
  const struct flash_info *info;
  u8 *manufacturer_sfdp;
  u32 page_size;
  u8 addr_width;                                             // bytes
  u8 erase_opcode, read_opcode, read_dummy, program_opcode;  // dummy: clock cycles
  u8 rdsr_dummy, rdsr_addr_nbytes;                           // for reading the status in 8D-8D-8D mode
  u8 addr_mode_nbytes;
  spi_nor_protocol read_proto, write_proto, reg_proto;
  bool sst_write_second;
  u32 flags;  // spi_nor_option_flags
  u8 cmd_buf[8];
  spi_nor_cmd_ext cmd_ext_type;
  const spi_nor_fixups *fixups;

  int (*setup)(spi_nor *nor, const struct flash_info *info, const spi_nor_flash_parameter *params);
  int (*prepare)(spi_nor *nor, spi_nor_ops op);
  void (*unprepare)(spi_nor *nor, spi_nor_ops op);
  int (*read_reg)(spi_nor *nor, u8 opcode, u8 *buf, int len);
  int (*write_reg)(spi_nor *nor, u8 opcode, const u8 *buf, int len);
  long (*read)(spi_nor *nor, loff_t from, size_t len, u8 *buf);       // the bytes read, or an error
  long (*write)(spi_nor *nor, loff_t to, size_t len, const u8 *buf);  // the bytes written, or an error
  int (*erase)(spi_nor *nor, loff_t offs);                            // null: by `erase_opcode`
  int (*flash_lock)(spi_nor *nor, loff_t ofs, u64 len);
  int (*flash_unlock)(spi_nor *nor, loff_t ofs, u64 len);
  int (*flash_is_unlocked)(spi_nor *nor, loff_t ofs, u64 len);
  int (*quad_enable)(spi_nor *nor);
  int (*octal_dtr_enable)(spi_nor *nor);
  int (*ready)(spi_nor *nor);  // null: by the status registers

  void *priv;
  char mtd_name[11];
  const char *name;
  u32 size, sector_size, erase_size;
};

// Identifies the chip and switches it to its best mode. The caller sets `dev` and `spi` before.
[[nodiscard]] int spi_nor_scan(spi_nor *nor);
// Leaves modes that the next user of the chip would not expect.
[[nodiscard]] int spi_nor_remove(spi_nor *nor);
[[nodiscard]] int spi_flash_cmd_get_sw_write_prot(spi_nor *nor);

}  // namespace tarn
