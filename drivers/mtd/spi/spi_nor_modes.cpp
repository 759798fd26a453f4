// Modes that serial NOR flash chips are switched to: four data lines, long addresses, eight lines at double rate.
#include <algorithm>

#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "spi_nor_private.h"

namespace tarn {

// --- Four data lines ---

int macronix_quad_enable(spi_nor *nor) {
  int status = read_sr(nor);
  if (status < 0) return status;
  if (status & SR_QUAD_ENABLE) return 0;
  if (int error = write_enable(nor)) return error;
  if (int error = write_sr(nor, u8(status) | SR_QUAD_ENABLE)) return error;
  if (int error = spi_nor_wait_till_ready(nor)) return error;
  status = read_sr(nor);
  if (status > 0 && (status & SR_QUAD_ENABLE)) return 0;
  dev_err(nor->dev, "Macronix Quad bit not set\n");
  return -EINVAL;
}

int spansion_read_cr_quad_enable(spi_nor *nor) {
  int configuration = read_cr(nor);
  if (configuration < 0) return -EINVAL;
  if (configuration & CR_QUAD_ENABLE) return 0;
  int status = read_sr(nor);
  if (status < 0) return status;
  if (int error = write_sr_cr(nor, u8(status), u8(configuration) | CR_QUAD_ENABLE)) return error;
  configuration = read_cr(nor);
  return configuration > 0 && (configuration & CR_QUAD_ENABLE) ? 0 : -EINVAL;
}

int spansion_no_read_cr_quad_enable(spi_nor *nor) {
  int status = read_sr(nor);
  if (status < 0) return status;
  return write_sr_cr(nor, u8(status), CR_QUAD_ENABLE);
}

// --- Addresses of four bytes ---

bool spi_nor_needs_4byte_mode(const spi_nor *nor) {
  bool has_long_commands =
      (nor->info->flags & (NORF_OCTAL_DTR_READ | NORF_4B_OPCODES)) || jedec_maker_of(nor->info) == MAKER_SPANSION;
  return nor->addr_width == 4 && !has_long_commands;
}

// Clears the extended address register, so that addresses of three bytes lead to the first 16 MiB. Chips without this
// register ignore the command.
static int select_first_addresses(spi_nor *nor) {
  if (int error = write_enable(nor)) return error;
  nor->cmd_buf[0] = 0;
  int error = nor->write_reg(nor, SPINOR_OP_WREAR, nor->cmd_buf, 1);
  int disable_error = write_disable(nor);
  return error ? error : disable_error;
}

int spi_nor_set_4byte_mode(spi_nor *nor, bool on) {
  constexpr u8 kExtendedAddresses = 0x80;
  const spi_nor_opcode opcode = on ? SPINOR_OP_EN4B : SPINOR_OP_EX4B;
  switch (jedec_maker_of(nor->info)) {
    case MAKER_MICRON:
    case MAKER_MICRON_OCTAL: {
      if (int error = write_enable(nor)) return error;
      int error = nor->write_reg(nor, opcode, nullptr, 0);
      (void)write_disable(nor);  // on an error, writing just stays enabled, which does no harm
      return error;
    }
    case MAKER_WINBOND: {
      int error = nor->write_reg(nor, opcode, nullptr, 0);
      // Some chips still have the second 16 MiB selected when they leave the mode.
      return error || on ? error : select_first_addresses(nor);
    }
    case MAKER_ISSI:
    case MAKER_MACRONIX:
    case MAKER_INFINEON: return nor->write_reg(nor, opcode, nullptr, 0);
    default: nor->cmd_buf[0] = on ? kExtendedAddresses : 0; return nor->write_reg(nor, SPINOR_OP_BRWR, nor->cmd_buf, 1);
  }
}

namespace {

struct Opcodes {
  u8 with_3_bytes, with_4_bytes;
};
constexpr Opcodes kReads[] = {{0x03, 0x13}, {0x0b, 0x0c}, {0x3b, 0x3c}, {0xbb, 0xbc}, {0x6b, 0x6c}, {0xeb, 0xec},
                              {0x8b, 0x7c}, {0xcb, 0xcc}, {0x0d, 0x0e}, {0xbd, 0xbe}, {0xed, 0xee}};
constexpr Opcodes kPrograms[] = {{0x02, 0x12}, {0x32, 0x34}, {0x38, 0x3e}, {0x82, 0x84}, {0xc2, 0x8e}};
constexpr Opcodes kErases[] = {{0x20, 0x21}, {0x52, 0x5c}, {0xd8, 0xdc}};

template <size_t Count>
u8 convert(const Opcodes (&table)[Count], u8 opcode) {
  auto found = std::ranges::find(table, opcode, &Opcodes::with_3_bytes);
  return found == std::end(table) ? opcode : found->with_4_bytes;
}

}  // namespace

void spi_nor_set_4byte_opcodes(spi_nor *nor) {
  nor->read_opcode = convert(kReads, nor->read_opcode);
  nor->program_opcode = convert(kPrograms, nor->program_opcode);
  nor->erase_opcode = convert(kErases, nor->erase_opcode);
}

// --- Eight lines at double rate ---

namespace {

int write_configuration2(spi_nor *nor, u32 address, u8 value) {
  if (int error = write_enable(nor)) return error;
  spi_mem_op op = spi_nor_command(SPINOR_OP_WR_CR2);
  op.addr = {.nbytes = 4, .val = address};
  op.data = {.dir = SPI_MEM_DATA_OUT, .nbytes = 1, .buf = {.out = &value}};
  spi_nor_setup_op(nor, &op, SNOR_PROTO_1_1_1);
  return spi_mem_exec_op(nor->spi, &op);
}

int spi_nor_macronix_octal_dtr_enable(spi_nor *nor) {
  constexpr u32 kDummyCycles = 0x300, kMode = 0;
  constexpr u8 k20Cycles = 0, kOctalDtr = 2;
  if (int error = write_configuration2(nor, kDummyCycles, k20Cycles)) return error;
  if (int error = spi_nor_wait_till_ready(nor)) return error;
  nor->read_dummy = 20;
  if (int error = write_configuration2(nor, kMode, kOctalDtr)) {
    dev_err(nor->dev, "Failed to enable octal DTR mode\n");
    return error;
  }
  nor->reg_proto = SNOR_PROTO_8_8_8_DTR;
  return 0;
}

void macronix_octal_default_init(spi_nor *nor) { nor->octal_dtr_enable = spi_nor_macronix_octal_dtr_enable; }

void macronix_octal_post_sfdp(spi_nor *, spi_nor_flash_parameter *params) {
  if (params->hwcaps.mask & snor_hwcap(SNOR_CMD_READ_8_8_8_DTR))
    params->hwcaps.mask |= snor_hwcap(SNOR_CMD_PP_8_8_8_DTR);
}

int soft_reset(spi_nor *nor) {
  auto send = [nor](u8 opcode, const char *failure) {
    spi_mem_op op = spi_nor_command(opcode);
    spi_nor_setup_op(nor, &op, SNOR_PROTO_8_8_8_DTR);
    int error = spi_mem_exec_op(nor->spi, &op);
    if (error) dev_warn(nor->dev, "%s: %d\n", failure, error);
    return error;
  };
  if (int error = send(SPINOR_OP_SRSTEN, "Software reset enable failed")) return error;
  if (int error = send(SPINOR_OP_SRST, "Software reset failed")) return error;
  udelay(200);
  return 0;
}

}  // namespace

constexpr spi_nor_fixups macronix_octal_fixups = {
    .default_init = macronix_octal_default_init,
    .post_sfdp = macronix_octal_post_sfdp,
};

// --- Chips with configurable page and sector sizes ---

// Their own description gives the largest page size that can be configured, but they are delivered with the smallest.
constexpr spi_nor_fixups configurable_array_fixups = {
    .post_sfdp =
        [](spi_nor *nor, spi_nor_flash_parameter *params) {
          params->page_size = nor->info->page_size;
          params->hwcaps.mask &= ~snor_hwcap(SNOR_CMD_PP_1_1_4);
          // With an address of four bytes, S25HL and S25HS expect a mode byte after it, but S25FS256T doesn't.
          if (jedec_maker_of(nor->info) == MAKER_INFINEON && nor->info->sector_size == 256 << 10)
            params->reads[SNOR_CMD_READ_FAST].num_mode_clocks = 8;
          nor->erase = spi_nor_erase_with_small_sectors;
        },
};

// --- Restoring the initial mode ---

// A reset of the board doesn't reset the chip, but the boot ROM expects the chip in its power-on mode.
int spi_nor_remove(spi_nor *nor) {
  if (nor->info && spi_nor_needs_4byte_mode(nor)) return spi_nor_set_4byte_mode(nor, false);
  if (!nor->info || !(nor->info->flags & NORF_OCTAL_DTR_READ) || !(nor->flags & SNOR_F_SOFT_RESET)) return 0;
  if (nor->reg_proto != SNOR_PROTO_8_8_8_DTR) return 0;  // it has never left its power-on mode
  spi_nor_cmd_ext extension = nor->cmd_ext_type;
  if (extension == SPI_NOR_EXT_NONE) nor->cmd_ext_type = SPI_NOR_EXT_REPEAT;
  int error = soft_reset(nor);
  nor->cmd_ext_type = extension;
  return error;
}

}  // namespace tarn
