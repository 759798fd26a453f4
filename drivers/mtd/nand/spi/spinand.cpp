// Identifies a serial NAND chip, sets it up, and registers it as a flash memory.
#include "drivers/mtd/nand/spi/spinand.h"

#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/panic/bug.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

// Probing resets the chip, reads its ID and asks the manufacturers in turn until one recognises
// it. The matching table entry supplies the sizes, the ECC data and the commands, and with the
// sizes known, the buffers are allocated, each die is configured and unlocked, and the memory is
// registered. Register accesses go through the shared `scratchbuf`. `cur_target` and `cfg_cache`
// mirror the state of the chip, so a die must be selected, and its configuration read into the
// cache, before that configuration is changed.
#define spinand_log(spinand, level, format, ...)                                                  \
  log_message(UCLASS_MTD, level, "spi-nand: %s %s: " format, (spinand)->slave->dev->driver->name, \
              (spinand)->slave->dev->name __VA_OPT__(, ) __VA_ARGS__)

namespace tarn {
namespace {

constexpr ulong kLongestOperationMs = 399;
constexpr uint kNoTarget = ~0u;  // any may be selected when the loader starts

constexpr const spinand_manufacturer *spinand_manufacturers[] = {
    &gigadevice_spinand_manufacturer, &macronix_spinand_manufacturer, &micron_spinand_manufacturer,
    &toshiba_spinand_manufacturer,    &winbond_spinand_manufacturer,
};

// Returns the best command with which the controller can transfer a whole page with its spare area, in pieces if
// necessary.
const spi_mem_op *spinand_select_op_variant(spinand_device *spinand, const spinand_op_variants &variants) {
  const nand_memory_organization &memorg = spinand->base.memorg;
  // Works on a copy of the command. The controller may shorten each piece, and the rest is tried
  // again: with a limit of 1024, 2112 bytes go as 1024, 1024 and 64. The last piece is checked as
  // well, since it can have another size.
  auto carries_page = [&](spi_mem_op op) {
    for (u32 left = memorg.pagesize + memorg.oobsize; left; left -= op.data.nbytes) {
      op.data.nbytes = left;
      if (spi_mem_adjust_op_size(spinand->slave, &op) || !spi_mem_supports_op(spinand->slave, &op)) return false;
    }
    return true;
  };
  // The first command that works is taken, so the tables must list them in order of preference.
  for (uint i = 0; i < variants.nops; i++)
    if (carries_page(variants.ops[i])) return &variants.ops[i];
  return nullptr;
}

int spinand_reset_op(spinand_device *spinand) {
  spi_mem_op op = {.cmd = {.opcode = 0xff}};
  if (int error = spi_mem_exec_op(spinand->slave, &op)) return error;
  // The chip is busy until the reset is done, and can give its ID only then.
  return spinand_wait(spinand, nullptr);
}

int spinand_read_id_op(spinand_device *spinand) {
  spi_mem_op op = {.cmd = {.opcode = 0x9f},
                   .data = {.buswidth = 1,
                            .dir = SPI_MEM_DATA_IN,
                            .nbytes = sizeof spinand->id.data,
                            .buf = {.in = spinand->scratchbuf}}};
  if (int error = spi_mem_exec_op(spinand->slave, &op)) return error;
  memcpy(spinand->id.data, spinand->scratchbuf, sizeof spinand->id.data);
  spinand->id.len = sizeof spinand->id.data;
  return 0;
}

int spinand_manufacturer_detect(spinand_device *spinand) {
  for (const spinand_manufacturer *manufacturer : spinand_manufacturers) {
    int result = manufacturer->ops->detect(spinand);
    // Negative is a failure that ends the search, 0 means another manufacturer, and a positive
    // number means that the chip is recognised.
    if (result < 0) return result;
    if (!result) continue;
    spinand->manufacturer = manufacturer;
    return 0;
  }
  return -ENOTSUPP;
}

int spinand_detect(spinand_device *spinand) {
  if (int error = spinand_reset_op(spinand)) return error;
  if (int error = spinand_read_id_op(spinand)) return error;
  if (int error = spinand_manufacturer_detect(spinand)) {
    const u8 *id = spinand->id.data;
    spinand_log(spinand, LOGL_ERR, "unknown raw ID %02x %02x %02x %02x\n", id[0], id[1], id[2], id[3]);
    return error;
  }
  const nand_memory_organization &memorg = spinand->base.memorg;
  // `spinand_select_target` calls the function without a check if there is more than one die.
  if (memorg.ntargets > 1 && !spinand->select_target) {
    spinand_log(spinand, LOGL_ERR, "SPI NANDs with more than one die must implement ->select_target()\n");
    return -EINVAL;
  }
  spinand_log(spinand, LOGL_INFO, "%s SPI NAND was found.\n", spinand->manufacturer->name);
  spinand_log(spinand, LOGL_INFO, "%llu MiB, block size: %zu KiB, page size: %zu, OOB size: %u\n",
              nanddev_size(&spinand->base) >> 20, size_t(nanddev_eraseblock_size(&spinand->base) >> 10),
              size_t(memorg.pagesize), memorg.oobsize);
  return 0;
}

template <class Action>
int for_each_target(spinand_device *spinand, Action action) {
  // Runs `action` with each die selected and stops at the first failure. After success, the last
  // die is still selected.
  for (uint target = 0; target < spinand->base.memorg.ntargets; target++) {
    if (int error = spinand_select_target(spinand, target)) return error;
    if (int error = action(target)) return error;
  }
  return 0;
}

int spinand_init_cfg_cache(spinand_device *spinand) {
  // `spinand_upd_cfg` works from this cache, so it must be filled from the chip before any update.
  return for_each_target(
      spinand, [&](uint target) { return spinand_read_reg_op(spinand, kSpinandConfig, &spinand->cfg_cache[target]); });
}

int spinand_init_quad_enable(spinand_device *spinand) {
  auto &templates = spinand->op_templates;
  bool quad = false;
  // One command with four data lines is enough to need the bit. If none was chosen, the bit is
  // cleared.
  for (const spi_mem_op *op : {templates.read_cache, templates.write_cache, templates.update_cache})
    quad |= op->data.buswidth == 4;
  return for_each_target(spinand, [&](uint) {
    if (spinand->flags & SPINAND_HAS_QE_FLAG)
      if (int error = spinand_upd_cfg(spinand, kConfigQuadEnable, quad ? kConfigQuadEnable : 0)) return error;
    // While this bit is set, accesses go to the one-time programmable area instead of the normal
    // pages.
    return spinand_upd_cfg(spinand, kConfigOtpEnable, 0);
  });
}

int spinand_manufacturer_init(spinand_device *spinand) {
  auto *init = spinand->manufacturer->ops->init;
  int error = init ? init(spinand) : 0;
  if (error) spinand_log(spinand, LOGL_ERR, "Failed to initialize the SPI NAND chip (err = %d)\n", error);
  return error;
}

void spinand_manufacturer_cleanup(spinand_device *spinand) {
  if (auto *cleanup = spinand->manufacturer->ops->cleanup) cleanup(spinand);
}

int spinand_lock_block(spinand_device *spinand, u8 lock) {
  // With 0, no block is protected any more. The register is written for each die separately.
  return for_each_target(spinand, [&](uint) { return spinand_write_reg_op(spinand, kSpinandBlockLock, lock); });
}

int spinand_noecc_ooblayout_ecc(mtd_info *, int, mtd_oob_region *) { return -ERANGE; }
int spinand_noecc_ooblayout_free(mtd_info *, int section, mtd_oob_region *region) {
  // A single section, bytes 2 to 63, for chips that bring no layout of their own.
  if (section) return -ERANGE;
  *region = {.offset = 2, .length = 62};
  return 0;
}
constexpr mtd_ooblayout_ops spinand_noecc_ooblayout = {spinand_noecc_ooblayout_ecc, spinand_noecc_ooblayout_free};

int register_mtd(spinand_device *spinand) {
  mtd_info *mtd = spinand->base.mtd;
  spinand_install_mtd_hooks(mtd);
  mtd->ooblayout = spinand->eccinfo.ooblayout ? spinand->eccinfo.ooblayout : &spinand_noecc_ooblayout;
  int available = mtd_ooblayout_count_freebytes(mtd);
  if (available < 0) return available;
  mtd->oobavail = u32(available);
  // With these, UBI moves data before too many of its bits have flipped.
  mtd->ecc_strength = spinand->base.eccreq.strength;
  mtd->ecc_step_size = spinand->base.eccreq.step_size;
  // Three quarters of the strength, rounded up: 8 gives 6, 4 gives 3 and 1 gives 1, so it is 0
  // only if the strength is.
  mtd->bitflip_threshold = (3 * mtd->ecc_strength + 3) / 4;
  return add_mtd_device(mtd);
}

int set_up_chip(spinand_device *spinand) {
  // Makes the first selection take effect, even if it is for die 0.
  spinand->cur_target = kNoTarget;
  if (int error = spinand_init_cfg_cache(spinand)) return error;
  if (int error = spinand_init_quad_enable(spinand)) return error;
  if (int error = spinand_manufacturer_init(spinand)) return error;
  ScopeExit undo{[&] { spinand_manufacturer_cleanup(spinand); }};
  if (int error = spinand_lock_block(spinand, 0)) return error;
  // The loops above leave the last die selected.
  int error = spinand_select_target(spinand, 0);
  if (error) return error;
  error = nanddev_init(&spinand->base, &spinand_ops, nullptr);
  if (!error) error = register_mtd(spinand);
  if (error) nanddev_cleanup(&spinand->base);
  else undo.dismiss();
  return error;
}

int spinand_probe(udevice *dev) {
  static uint next_number;
  constexpr size_t kLongestName = 20;
  auto *spinand = priv<spinand_device>(dev);
  mtd_info *mtd = uclass_priv<mtd_info>(dev);
  mtd->priv = spinand;
  mtd->dev = dev;
  spinand->base.mtd = mtd;
  spinand->slave = parent_priv<spi_slave>(dev);

  auto name = HeapPtr<char>::zeroed(kLongestName);
  // The ID is the longest thing read into it here; registers take one byte.
  auto scratch = HeapPtr<u8>::zeroed(sizeof spinand->id.data);
  if (!name || !scratch) return -ENOMEM;
  snprintf(name.get(), kLongestName, "spi-nand%d", next_number++);
  mtd->name = name.get();
  spinand->scratchbuf = scratch.get();
  // Gives the sizes for the buffers below, so those can't be allocated earlier.
  if (int error = spinand_detect(spinand)) return error;

  const nand_memory_organization &memorg = spinand->base.memorg;
  auto data = HeapPtr<u8>::zeroed(memorg.pagesize + memorg.oobsize);
  auto configuration = HeapPtr<u8>::zeroed(memorg.ntargets);
  if (!data || !configuration) return -ENOMEM;
  spinand->databuf = data.get();
  // Page and spare area are one block, with the spare area directly behind the page: with a page
  // of 2048 bytes, it starts at byte 2048.
  spinand->oobbuf = data.get() + memorg.pagesize;
  spinand->cfg_cache = configuration.get();
  if (int error = set_up_chip(spinand)) return error;

  // The device owns them now.
  name.release();
  scratch.release();
  data.release();
  configuration.release();
  return 0;
}

int spinand_get_cfg(spinand_device *spinand, u8 *cfg) {
  // `kNoTarget` is larger than any number of dies, so this also catches a call before the first
  // selection.
  if (warn_on(spinand->cur_target >= spinand->base.memorg.ntargets)) return -EINVAL;
  *cfg = spinand->cfg_cache[spinand->cur_target];
  return 0;
}

}  // namespace

int spinand_match_and_init(spinand_device *spinand, const spinand_info *table, uint table_size, u8 devid) {
  for (const spinand_info *info = table; info != table + table_size; info++) {
    if (info->devid != devid) continue;
    // The choice of commands below needs the page and spare sizes, so this comes first.
    spinand->base.memorg = info->memorg;
    spinand->base.eccreq = info->eccreq;
    spinand->eccinfo = info->eccinfo;
    spinand->flags = info->flags;
    spinand->select_target = info->select_target;
    auto &templates = spinand->op_templates;
    templates.read_cache = spinand_select_op_variant(spinand, info->op_variants.read_cache);
    templates.write_cache = spinand_select_op_variant(spinand, info->op_variants.write_cache);
    templates.update_cache = spinand_select_op_variant(spinand, info->op_variants.update_cache);
    // All three are needed. If one is missing, later table entries with the same ID are not tried.
    return templates.read_cache && templates.write_cache && templates.update_cache ? 0 : -ENOTSUPP;
  }
  return -ENOTSUPP;
}

// Leaves `val` unchanged on failure.
int spinand_read_reg_op(spinand_device *spinand, u8 reg, u8 *val) {
  spi_mem_op op = {.cmd = {.opcode = 0x0f},
                   .addr = {.nbytes = 1, .buswidth = 1, .val = reg},
                   .data = {.buswidth = 1, .dir = SPI_MEM_DATA_IN, .nbytes = 1, .buf = {.in = spinand->scratchbuf}}};
  if (int error = spi_mem_exec_op(spinand->slave, &op)) return error;
  *val = *spinand->scratchbuf;
  return 0;
}

// Does not update `cfg_cache`, so changes of the configuration register go through
// `spinand_upd_cfg`.
int spinand_write_reg_op(spinand_device *spinand, u8 reg, u8 val) {
  *spinand->scratchbuf = val;
  spi_mem_op op = {.cmd = {.opcode = 0x1f},
                   .addr = {.nbytes = 1, .buswidth = 1, .val = reg},
                   .data = {.buswidth = 1, .dir = SPI_MEM_DATA_OUT, .nbytes = 1, .buf = {.out = spinand->scratchbuf}}};
  return spi_mem_exec_op(spinand->slave, &op);
}

int spinand_upd_cfg(spinand_device *spinand, u8 mask, u8 val) {
  u8 old;
  if (int error = spinand_get_cfg(spinand, &old)) return error;
  // Bits outside `mask` keep their value: 0x11 with mask 0x01 and value 0 gives 0x10.
  u8 changed = (old & ~mask) | val;
  if (changed == old) return 0;
  if (int error = spinand_write_reg_op(spinand, kSpinandConfig, changed)) return error;
  // Comes after the write has succeeded, so that the cache matches the chip.
  spinand->cfg_cache[spinand->cur_target] = changed;
  return 0;
}

int spinand_select_target(spinand_device *spinand, uint target) {
  if (warn_on(target >= spinand->base.memorg.ntargets)) return -EINVAL;
  if (spinand->cur_target == target) return 0;
  // A single die has nothing to switch, and `select_target` may be null.
  if (spinand->base.memorg.ntargets > 1)
    if (int error = spinand->select_target(spinand, target)) return error;
  // Set for a single die too, because `spinand_get_cfg` checks it.
  spinand->cur_target = target;
  return 0;
}

int spinand_write_enable_op(spinand_device *spinand) {
  // The chip ignores a program or erase command that isn't preceded by this.
  spi_mem_op op = {.cmd = {.opcode = 0x06}};
  return spi_mem_exec_op(spinand->slave, &op);
}

int spinand_wait(spinand_device *spinand, u8 *status) {
  u8 value;
  ulong start = get_timer(0);
  bool late;
  do {
    // The time is taken before the status is read. If something delays the loop, a chip that has
    // finished meanwhile still counts as ready.
    late = get_timer(start) > kLongestOperationMs;
    if (int error = spinand_read_reg_op(spinand, kSpinandStatus, &value)) return error;
  } while (value & kStatusBusy && !late);
  // Also stored after a timeout, but not if reading the register failed.
  if (status) *status = value;
  return value & kStatusBusy ? -ETIMEDOUT : 0;
}

constexpr udevice_id spinand_ids[] = {{"spi-nand"}, {}};
DRIVER(spi_nand) = {
    .name = "spi_nand",
    .id = UCLASS_MTD,
    .of_match = spinand_ids,
    .probe = spinand_probe,
    .priv_auto = sizeof(spinand_device),
};

}  // namespace tarn
