// Identifies a serial NOR flash chip, and selects the best commands that both the chip and the controller support.
#include <algorithm>
#include <bit>
#include <cstring>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"
#include "spi_nor_private.h"

namespace tarn {
namespace {

// The commands that may be used. Excluded are modes that change the format of all commands (2-2-2, 4-4-4, 8-8-8), and
// also 8D-8D-8D if SNOR_F_BROKEN_RESET is set.
constexpr u32 kUsable = 0xb7dddf, kUsableWithBrokenReset = 0x375ddf;

// Commands that move data over four lines. If parameters_of finds one of them in the chip's row,
// it also looks up how the quad bit is set.
constexpr u32 kAnyQuad = snor_hwcap(SNOR_CMD_READ_1_1_4) | snor_hwcap(SNOR_CMD_READ_1_4_4) |
                         snor_hwcap(SNOR_CMD_READ_4_4_4) | snor_hwcap(SNOR_CMD_READ_1_4_4_DTR) |
                         snor_hwcap(SNOR_CMD_PP_1_1_4) | snor_hwcap(SNOR_CMD_PP_1_4_4) | snor_hwcap(SNOR_CMD_PP_4_4_4);

constexpr u32 kSlowReceive = 0x800;  // a bit of spi_slave::mode

// `id` must come from the chip: not every row of the table includes the last byte.
bool has_configurable_array(const u8 (&id)[6]) {
  // Values of the sixth ID byte. Either one counts only together with the right maker byte, as
  // another maker may use the same value.
  constexpr u8 kS25fsS = 0x81, kS25hT = 0x90;
  return (id[0] == MAKER_SPANSION && id[5] == kS25fsS) || (id[0] == MAKER_INFINEON && id[5] == kS25hT);
}

// Reads six ID bytes and returns the first row whose id_len bytes match them, or null if reading
// fails or no row fits. Because the first match wins, a row with a short ID has to stand after
// longer ones that begin with the same bytes. The table ends at a row without a name.
const struct flash_info *identify(spi_nor *nor) {
  constexpr int kIdLength = 6;
  u8 id[kIdLength];
  if (nor->read_reg(nor, SPINOR_OP_RDID, id, kIdLength)) return nullptr;
  // Chips without a configurable array get the octal fixups even if they have no octal mode. That
  // just fills in octal_dtr_enable; the mode is still not chosen unless the capabilities and
  // SNOR_F_IO_MODE_EN_VOLATILE allow it.
  nor->fixups = has_configurable_array(id) ? &configurable_array_fixups : &macronix_octal_fixups;
  for (const struct flash_info *info = spi_nor_ids; info->name; info++)
    if (!memcmp(info->id, id, info->id_len)) return info;
  dev_err(nor->dev, "unrecognized JEDEC id bytes: %02x, %02x, %02x\n", id[0], id[1], id[2]);
  return nullptr;
}

// --- What the chip can do ---

int (*quad_enable_of(const struct flash_info *info))(spi_nor *nor) {
  // A null result means that no register has to be changed before four data lines are used, so
  // enter_modes skips the step.
  switch (jedec_maker_of(info)) {
    case MAKER_MACRONIX:
    case MAKER_ISSI: return macronix_quad_enable;
    case MAKER_MICRON:
    case MAKER_MICRON_OCTAL: return nullptr;
    default: return spansion_read_cr_quad_enable;
  }
}

// Sets the capability bit and the command's entry together, since best_command relies on a set bit
// having a filled entry. Mode clocks stay at zero.
void allow_read(spi_nor_flash_parameter *params, spi_nor_read_command_index command, u8 wait_states, u8 opcode,
                spi_nor_protocol proto) {
  params->hwcaps.mask |= snor_hwcap(command);
  params->reads[command] = {.num_wait_states = wait_states, .opcode = opcode, .proto = proto};
}

// Builds the parameters from the chip's row alone. They are the starting point that the SFDP
// tables then refine, and what remains in use if those can't be read.
spi_nor_flash_parameter parameters_of(const spi_nor *nor, const struct flash_info *info) {
  // The size is multiplied in 64 bits, because 256 KiB times 16384 sectors, for example, would
  // wrap to 0 in 32 bits.
  spi_nor_flash_parameter params{.size = u64(info->sector_size) * info->n_sectors, .page_size = info->page_size};
  allow_read(&params, SNOR_CMD_READ, 0, SPINOR_OP_READ, SNOR_PROTO_1_1_1);
  if (!(info->flags & NORF_NO_FAST_READ) && dev_has_ofnode(nor->dev) && dev_read_bool(nor->dev, "m25p,fast-read"))
    allow_read(&params, SNOR_CMD_READ_FAST, 8, SPINOR_OP_READ_FAST, SNOR_PROTO_1_1_1);
  if (info->flags & NORF_DUAL_READ) allow_read(&params, SNOR_CMD_READ_1_1_2, 8, SPINOR_OP_READ_1_1_2, SNOR_PROTO_1_1_2);
  if (info->flags & NORF_QUAD_READ) allow_read(&params, SNOR_CMD_READ_1_1_4, 8, SPINOR_OP_READ_1_1_4, SNOR_PROTO_1_1_4);
  if (info->flags & NORF_OCTAL_READ)
    allow_read(&params, SNOR_CMD_READ_1_1_8, 8, SPINOR_OP_READ_1_1_8, SNOR_PROTO_1_1_8);
  // The 20 wait states and the opcode are defaults, which parse_profile1 replaces if the chip has
  // that table.
  if (info->flags & NORF_OCTAL_DTR_READ)
    allow_read(&params, SNOR_CMD_READ_8_8_8_DTR, 20, SPINOR_OP_READ_FAST, SNOR_PROTO_8_8_8_DTR);

  params.hwcaps.mask |= snor_hwcap(SNOR_CMD_PP);
  params.page_programs[SNOR_CMD_PP] = {SPINOR_OP_PP, SNOR_PROTO_1_1_1};
  // The entry is filled in, but its capability bit stays clear here. macronix_octal_post_sfdp sets
  // the bit if the matching read is available.
  params.page_programs[SNOR_CMD_PP_8_8_8_DTR] = {SPINOR_OP_PP, SNOR_PROTO_8_8_8_DTR};
  // Macronix has a different command for this, which older chips only support at a slow clock.
  if ((info->flags & NORF_QUAD_READ) && jedec_maker_of(info) != MAKER_MACRONIX) {
    params.hwcaps.mask |= snor_hwcap(SNOR_CMD_PP_1_1_4);
    params.page_programs[SNOR_CMD_PP_1_1_4] = {SPINOR_OP_PP_1_1_4, SNOR_PROTO_1_1_4};
  }
  if (params.hwcaps.mask & kAnyQuad) params.quad_enable = quad_enable_of(info);
  return params;
}

// Zero means "not known" in both fields: spi_nor_default_setup then takes the sector size of the
// row, and choose_address_length its address length. The erase size must also be zero before
// parsing, because read_erases keeps a size only if it is larger than the one already there.
void forget_sfdp(spi_nor *nor) { nor->mtd.erasesize = nor->addr_width = 0; }

// Refines the row's parameters in three steps, of which the later ones win: default_init, the
// chip's SFDP tables, post_sfdp. A failure to parse SFDP isn't an error here. It leaves `params`
// as it was, and what it may have put into the erase size and address length is dropped.
void ask_chip(spi_nor *nor, const struct flash_info *info, spi_nor_flash_parameter *params) {
  if (nor->fixups->default_init) nor->fixups->default_init(nor);
  forget_sfdp(nor);
  bool may_have_sfdp = info->flags & (NORF_DUAL_READ | NORF_QUAD_READ | NORF_OCTAL_DTR_READ);
  if (may_have_sfdp && !(info->flags & NORF_SKIP_SFDP) && spi_nor_parse_sfdp(nor, params)) forget_sfdp(nor);
  if (nor->fixups->post_sfdp) nor->fixups->post_sfdp(nor, params);
}

// --- What the controller can do, too ---

bool spi_nor_check_op(spi_nor *nor, spi_mem_op op, spi_nor_protocol proto) {
  // Four address bytes are tried first. Three are enough for a chip of up to 16 MiB, but one of 32
  // MiB can't be reached with them, so there the command is refused. This needs mtd.size, which
  // fill_mtd must have set before.
  op.addr.nbytes = 4;
  spi_nor_setup_op(nor, &op, proto);
  if (spi_mem_supports_op(nor->spi, &op)) return true;
  if (nor->mtd.size > kLargestWith3Bytes) return false;
  op.addr.nbytes = 3;
  return spi_mem_supports_op(nor->spi, &op);
}

bool controller_reads(spi_nor *nor, const spi_nor_read_command &read) {
  u32 cycles = read.num_mode_clocks + read.num_wait_states;
  spi_mem_op op = spi_nor_command(read.opcode);
  // Converts clock cycles to bytes on the lines that carry the address: 8 cycles on one line are 1
  // byte, 6 cycles on four lines are 3 bytes.
  op.dummy.nbytes = u8(cycles * spi_nor_addr_width(read.proto) / 8);
  // Two bytes fill one whole clock cycle on eight lines at double rate, so the same length can be
  // tested with each protocol.
  op.data = {.dir = SPI_MEM_DATA_IN, .nbytes = 2};
  return spi_nor_check_op(nor, op, read.proto);
}

bool controller_programs(spi_nor *nor, const spi_nor_pp_command &program) {
  spi_mem_op op = spi_nor_command(program.opcode);
  op.data = {.dir = SPI_MEM_DATA_OUT, .nbytes = 2};
  return spi_nor_check_op(nor, op, program.proto);
}

// Returns the best of `count` commands that chip and controller support, or -1 if there is none. `first` is the bit of
// the first command in `capabilities`.
template <class Works>
int best_command(u32 capabilities, int first, int count, Works works) {
  // Counts down, so the order of the command enumeration is the order of preference: a higher
  // index wins if the controller supports it.
  for (int command = count - 1; command >= 0; command--)
    if (capabilities >> (first + command) & 1 && works(command)) return command;
  return -1;
}

// Chooses the read, program and erase commands and stores them in `nor`, without sending anything
// to the chip. The opcodes are still those for three address bytes where the chip has both kinds;
// choose_address_length converts them afterwards.
int spi_nor_default_setup(spi_nor *nor, const struct flash_info *info, const spi_nor_flash_parameter *params) {
  u32 capabilities = params->hwcaps.mask & (nor->flags & SNOR_F_BROKEN_RESET ? kUsableWithBrokenReset : kUsable);
  // In 8D-8D-8D mode the chip only accepts commands in this format, so both reading and programming must support it.
  constexpr u32 kOctal = snor_hwcap(SNOR_CMD_READ_8_8_8_DTR) | snor_hwcap(SNOR_CMD_PP_8_8_8_DTR);
  bool octal = (capabilities & kOctal) == kOctal && controller_reads(nor, params->reads[SNOR_CMD_READ_8_8_8_DTR]) &&
               controller_programs(nor, params->page_programs[SNOR_CMD_PP_8_8_8_DTR]);
  // Both bits go together. Otherwise best_command could pair an octal read with a program command
  // in another format, which the chip would no longer understand after the switch.
  if (!octal) capabilities &= ~kOctal;
  int read = best_command(capabilities, 0, SNOR_CMD_READ_MAX,
                          [&](int command) { return controller_reads(nor, params->reads[command]); });
  // The capability bits of the program commands start at bit 16, above those of the reads.
  int program = best_command(capabilities, 16, SNOR_CMD_PP_MAX,
                             [&](int command) { return controller_programs(nor, params->page_programs[command]); });
  if (read < 0 || program < 0) return -EINVAL;

  const spi_nor_read_command &chosen = params->reads[read];
  nor->read_opcode = chosen.opcode;
  nor->read_proto = chosen.proto;
  // From here on just the sum counts. A fast read with 8 mode clocks and 8 wait states gets 16
  // dummy cycles.
  nor->read_dummy = chosen.num_mode_clocks + chosen.num_wait_states;
  nor->program_opcode = params->page_programs[program].opcode;
  nor->write_proto = params->page_programs[program].proto;
  // Some chips of this manufacturer describe erase commands that they are not configured for.
  if (!nor->mtd.erasesize || jedec_maker_of(info) == MAKER_SPANSION) {
    // Without a known erase command, whole sectors of the row's size are erased.
    nor->erase_opcode = SPINOR_OP_SE;
    nor->mtd.erasesize = info->sector_size;
  }
  // One direction with four data lines is enough to need the quad bit. If neither has them, the
  // pointer is cleared so that enter_modes leaves the register alone.
  bool quad = spi_nor_data_width(nor->read_proto) == 4 || spi_nor_data_width(nor->write_proto) == 4;
  nor->quad_enable = quad ? params->quad_enable : nullptr;
  return 0;
}

// Must run after the commands are chosen, as it may replace their opcodes, and before enter_modes,
// which decides by addr_width whether to switch the chip.
int choose_address_length(spi_nor *nor, const struct flash_info *info) {
  if (spi_nor_is_dtr(nor->read_proto)) {
    nor->addr_width = 4;
    if (info->flags & NORF_4B_OPCODES) spi_nor_set_4byte_opcodes(nor);
    return 0;
  }
  // The length from SFDP comes first, then that of the row, then three bytes.
  if (!nor->addr_width) nor->addr_width = info->addr_width ? u8(info->addr_width) : 3;
  if (nor->addr_width == 3 && nor->mtd.size > kLargestWith3Bytes) {
    nor->addr_width = 4;
    // These chips have separate opcodes for long addresses, for example 0x6c in place of 0x6b, and
    // stay in their normal mode. For others spi_nor_needs_4byte_mode returns true, and enter_modes
    // switches the whole chip.
    if (jedec_maker_of(info) == MAKER_SPANSION || (info->flags & NORF_4B_OPCODES)) spi_nor_set_4byte_opcodes(nor);
  }
  return nor->addr_width > 4 ? -EINVAL : 0;
}

// --- Setting up ---

void fill_mtd(spi_nor *nor, const struct flash_info *info, u64 size) {
  constexpr u32 kNoErase = 0x1000;
  // These chips have an ECC for every 16 bytes, and refuse to write to them twice.
  const bool has_ecc = jedec_maker_of(info) == MAKER_INFINEON;
  mtd_info *mtd = &nor->mtd;
  // A name that is already set is kept. Otherwise numbering starts at 1: the device with sequence
  // number 0 becomes "nor1".
  if (!mtd->name) {
    snprintf(nor->mtd_name, sizeof nor->mtd_name, "%s%d", "nor", dev_seq(nor->dev) + 1);
    mtd->name = nor->mtd_name;
  }
  mtd->dev = nor->dev;
  mtd->priv = nor;
  mtd->type = MTD_NORFLASH;
  mtd->writesize = 1;
  mtd->flags = MTDF_WRITABLE | (has_ecc ? 0 : MTDF_BIT_WRITABLE) | (info->flags & NORF_NO_ERASE ? kNoErase : 0);
  mtd->size = size;
  mtd->_erase = spi_nor_erase;
  mtd->_read = spi_nor_read;
  mtd->_write = spi_nor_write;
}

bool has_block_protection(const struct flash_info *info) {
  u8 maker = jedec_maker_of(info);
  return maker == MAKER_MICRON || maker == MAKER_MICRON_OCTAL || maker == MAKER_SST || (info->flags & NORF_HAS_LOCK);
}

void fill_options(spi_nor *nor, const struct flash_info *info) {
  if (has_block_protection(info)) {
    nor->flash_lock = vxa_lock;
    nor->flash_unlock = vxa_unlock;
    nor->flash_is_unlocked = vxa_is_unlocked;
  }
  // These flags are added to those that parsing SFDP may have set before, such as
  // SNOR_F_SOFT_RESET.
  if (info->flags & NORF_USE_FSR) nor->flags |= SNOR_F_USE_FSR;
  if (info->flags & NORF_HAS_TB) nor->flags |= SNOR_F_HAS_SR_TB;
  if (info->flags & NORF_NO_CHIP_ERASE) nor->flags |= SNOR_F_NO_OP_CHIP_ERASE;
  if (info->flags & NORF_USE_CLSR) nor->flags |= SNOR_F_USE_CLSR;
}

// Not the same set as in has_block_protection: Micron chips can be locked but aren't unlocked by
// scanning, so their protection survives it.
bool locked_at_power_up(const struct flash_info *info) {
  u8 maker = jedec_maker_of(info);
  return maker == MAKER_INTEL || maker == MAKER_ATMEL || maker == MAKER_SST || (info->flags & NORF_HAS_LOCK);
}

// Sends the commands that change the chip's state. Octal mode comes first, since the register
// commands after it must already use the new format.
int enter_modes(spi_nor *nor, const struct flash_info *info) {
  bool octal = nor->read_proto == SNOR_PROTO_8_8_8_DTR && nor->write_proto == SNOR_PROTO_8_8_8_DTR;
  if (octal) {
    if (int error = nor->octal_dtr_enable(nor)) return error;
    nor->reg_proto = SNOR_PROTO_8_8_8_DTR;
  }
  // Each write of the register wears it, so it isn't written if nothing is locked.
  if (locked_at_power_up(info) && read_sr(nor)) {
    if (int error = write_enable(nor)) return error;
    // This clears the whole register, including the quad bit of those makers that keep it here
    // (SR_QUAD_ENABLE). The quad bit must therefore be set after this step.
    if (int error = write_sr(nor, 0)) return error;
    if (int error = spi_nor_wait_till_ready(nor)) return error;
  }
  if (nor->quad_enable)
    if (int error = nor->quad_enable(nor)) return error;
  return spi_nor_needs_4byte_mode(nor) ? spi_nor_set_4byte_mode(nor, true) : 0;
}

void report(const spi_nor *nor) {
  printf("SF: Detected %s with page size ", nor->name);
  print_size(nor->page_size, ", erase size ");
  print_size(nor->erase_size, ", total ");
  print_size(nor->size, "");
  puts("\n");
}

}  // namespace

// Sets up `nor` completely or returns a negative error. The order matters: the size must be known
// before commands are tested, the commands before the address length, and both before the chip is
// switched.
int spi_nor_scan(spi_nor *nor) {
  // The ID and the SFDP tables are read on one line, before a faster protocol has been chosen.
  nor->read_proto = nor->write_proto = nor->reg_proto = SNOR_PROTO_1_1_1;
  nor->read = spi_nor_read_data;
  nor->write = spi_nor_write_data;
  nor->read_reg = spi_nor_read_reg;
  nor->write_reg = spi_nor_write_reg;
  nor->setup = spi_nor_default_setup;
  const struct flash_info *info = identify(nor);
  if (!info) return -ENOENT;
  // The fixups and spi_nor_needs_4byte_mode use this pointer without a check, so it is set before
  // they run.
  nor->info = info;

  spi_nor_flash_parameter params = parameters_of(nor, info);
  ask_chip(nor, info, &params);
  fill_mtd(nor, info, params.size);
  fill_options(nor, info);
  nor->page_size = nor->mtd.writebufsize = params.page_size;
  // Plain reads remain allowed, so there is still a read command to fall back on.
  if ((info->flags & NORF_NO_FAST_READ) || (nor->spi->mode & kSlowReceive))
    params.hwcaps.mask &= ~snor_hwcap(SNOR_CMD_READ_FAST);
  // Exclude 8D-8D-8D if the chip can't be switched to it.
  if (!nor->octal_dtr_enable || !(nor->flags & SNOR_F_IO_MODE_EN_VOLATILE))
    params.hwcaps.mask &= ~(snor_hwcap(SNOR_CMD_READ_8_8_8_DTR) | snor_hwcap(SNOR_CMD_PP_8_8_8_DTR));
  nor->rdsr_dummy = params.rdsr_dummy;
  nor->rdsr_addr_nbytes = params.rdsr_addr_nbytes;

  if (int error = nor->setup(nor, info, &params)) return error;
  if (int error = choose_address_length(nor, info)) return error;
  if (int error = enter_modes(nor, info)) return error;
  nor->name = info->name;
  nor->size = u32(nor->mtd.size);
  // Taken over at the end, because spi_nor_default_setup may still replace the erase size that
  // SFDP gave.
  nor->sector_size = nor->erase_size = nor->mtd.erasesize;
  report(nor);
  return 0;
}

}  // namespace tarn
