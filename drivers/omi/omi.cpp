// See omi.h. The type of the connected flash decides which protocol driver is bound to the interface's node.
#include "omi.h"

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/core/syscon.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr phys_size_t kLargestWindow = 0x10000000;
constexpr ulong kFifoTimeoutUs = 30'000, kCommandTimeoutUs = 1'000'000, kBusyTimeoutUs = 100'000;

int read_window(udevice *dev) {
  auto *omi = plat<vexa_omi_plat>(dev);
  ofnode_phandle_args args;
  if (int error = dev_read_phandle_with_args(dev, "memory-region", nullptr, 0, 0, &args)) {
    dev_info(dev, "memory-region property not found (%d)\n", error);
    return 0;
  }
  resource window;
  if (int error = ofnode_read_resource(args.node, 0, &window)) {
    dev_err(dev, "Can't get mmap base address(%d)\n", error);
    return error;
  }
  omi->mm_base = window.start;
  omi->mm_size = resource_size(&window);
  if (omi->mm_size <= kLargestWindow) return 0;
  dev_err(dev, "Incorrect memory-map size: %lld Bytes\n", s64(omi->mm_size));
  return -EINVAL;
}

int read_delay_block(udevice *dev) {
  auto *omi = plat<vexa_omi_plat>(dev);
  omi->regmap = syscon_regmap_lookup_by_phandle(dev, "zq,syscfg-dlyb");
  if (is_error(omi->regmap)) {
    dev_err(dev, "Can't find zq,syscfg-dlyb property\n");
    return pointer_error(omi->regmap);
  }
  int error = dev_read_u32_index(dev, "zq,syscfg-dlyb", 1, &omi->dlyb_base);
  if (error) dev_err(dev, "Can't read delay block base address\n");
  return error;
}

int vexa_omi_of_to_plat(udevice *dev) {
  auto *omi = plat<vexa_omi_plat>(dev);
  omi->regs_base = dev_read_addr(dev);
  if (omi->regs_base == FDT_ADDR_T_NONE) {
    dev_err(dev, "Can't get regs base address\n");
    return -ENOENT;
  }
  if (int error = read_window(dev)) return error;
  if (int error = clk_get_by_index(dev, 0, &omi->clk)) {
    dev_err(dev, "Failed to get clock\n");
    return error;
  }
  ScopeExit free_clock{[&] { clk_free(&omi->clk); }};
  int error = reset_get_bulk(dev, &omi->rst_ctl);
  if (error && error != -ENOENT) {
    dev_err(dev, "Failed to get reset\n");
    return error;
  }
  omi->clock_rate = clk_get_rate(&omi->clk);
  if (!omi->clock_rate || clk_rate_is_error(omi->clock_rate)) return -EINVAL;
  if (int error = read_delay_block(dev)) return error;
  free_clock.dismiss();
  return 0;
}

int vexa_omi_bind(udevice *dev) {
  auto *omi = plat<vexa_omi_plat>(dev);
  int hyperflashes = 0, spi_flashes = 0, all = 0;
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    all++;
    omi->jedec_flash |= ofnode_device_is_compatible(node, "jedec-flash");
    if (ofnode_device_is_compatible(node, "cfi-flash") || ofnode_device_is_compatible(node, "jedec-flash"))
      hyperflashes++;
    if (ofnode_device_is_compatible(node, "jedec,spi-nor") || ofnode_device_is_compatible(node, "spi-nand"))
      spi_flashes++;
  }
  if (!all) {
    dev_err(dev, "Missing flash node\n");
    return -ENODEV;
  }
  if (all != hyperflashes + spi_flashes) {
    dev_warn(dev, "Unknown flash type\n");
    return -ENODEV;
  }
  if ((hyperflashes && spi_flashes) || hyperflashes > 1) {
    dev_err(dev, "Flash node configuration not supported\n");
    return -EINVAL;
  }
  const char *name = spi_flashes ? "vexa_ospi" : "vexa_hyperbus";
  const driver *protocol = lists_driver_lookup_name(name);
  if (!protocol) {
    dev_err(dev, "Cannot find driver '%s'\n", name);
    return -ENOENT;
  }
  udevice *child;
  return device_bind(dev, protocol, ofnode_get_name(dev_ofnode(dev)), nullptr, dev_ofnode(dev), &child);
}

// Returns the largest access size that the buffer's alignment and the remaining length allow.
u8 next_piece(const u8 *buffer, u32 left) {
  if (left == 1 || ulong(buffer) & 1) return 1;
  return left < 4 || ulong(buffer) & 2 ? 2 : 4;
}

bool wait_for(Mmio regs, const Bit<u32> &flag, bool value, ulong timeout_us) {
  return regs.get(flag) == value || wait_until([&] { return regs.get(flag) == value; }, timeout_us);
}

bool is_calibrating(udevice *omi_dev) { return priv<vexa_omi_priv>(omi_dev)->is_calibrating; }

constexpr udevice_id vexa_omi_ids[] = {{"zq,vexor25-omi"}, {}};

}  // namespace

int vexa_omi_start(udevice *omi_dev, const char *what) {
  auto *omi = plat<vexa_omi_plat>(omi_dev);
  if (int error = clk_enable(&omi->clk)) {
    dev_err(omi_dev, "failed to enable %s\n", what);
    return error;
  }
  (void)reset_assert_bulk(&omi->rst_ctl);  // on failure, the interface is used without a reset
  udelay(2);
  int error = reset_deassert_bulk(&omi->rst_ctl);
  if (error) clk_disable(&omi->clk);
  return error;
}

void vexa_omi_read_fifo(void *val, phys_addr_t fifo, u8 len) {
  Mmio data{fifo};
  switch (len) {
    case 1: *static_cast<u8 *>(val) = data.read(Reg8{0}); break;
    case 2: *static_cast<u16 *>(val) = data.read(Reg16{0}); break;
    case 4: *static_cast<u32 *>(val) = data.read(Reg32{0}); break;
  }
}

void vexa_omi_write_fifo(void *val, phys_addr_t fifo, u8 len) {
  Mmio data{fifo};
  switch (len) {
    case 1: data.write(Reg8{0}, *static_cast<u8 *>(val)); break;
    case 2: data.write(Reg16{0}, *static_cast<u16 *>(val)); break;
    case 4: data.write(Reg32{0}, *static_cast<u32 *>(val)); break;
  }
}

int vexa_omi_tx_poll(udevice *omi_dev, void *buf, u32 len, bool read) {
  Mmio regs = omi_regs(omi_dev);
  auto *move = read ? vexa_omi_read_fifo : vexa_omi_write_fifo;
  for (u8 *buffer = static_cast<u8 *>(buf); len;) {
    if (!regs.get(Omi::fifo_ready) && !wait_for(regs, Omi::fifo_ready, true, kFifoTimeoutUs)) {
      if (!is_calibrating(omi_dev)) dev_err(omi_dev, "fifo timeout (len:%d stat:%#x)\n", len, regs.read(Omi::sr));
      return -ETIMEDOUT;
    }
    u8 piece = next_piece(buffer, len);
    move(buffer, regs.base() + Omi::data, piece);
    buffer += piece;
    len -= piece;
    if (len % kOmiServiceInterval == 0) schedule();
  }
  return 0;
}

int vexa_omi_wait_cmd(udevice *omi_dev) {
  Mmio regs = omi_regs(omi_dev);
  int error = wait_for(regs, Omi::complete, true, kCommandTimeoutUs) ? 0 : -ETIMEDOUT;
  u32 status = regs.read(Omi::sr);
  if (!error && Omi::transfer_error.in(status)) error = -EIO;
  if (error && !is_calibrating(omi_dev))
    dev_err(omi_dev, "%s (stat:%#x)\n", error == -EIO ? "transfer error" : "cmd timeout", status);
  regs.write(Omi::clear, Omi::clear_error | Omi::clear_complete);
  return error ? error : vexa_omi_wait_for_not_busy(omi_dev);
}

int vexa_omi_wait_for_not_busy(udevice *omi_dev) {
  Mmio regs = omi_regs(omi_dev);
  if (wait_for(regs, Omi::busy, false, kBusyTimeoutUs)) return 0;
  dev_err(omi_dev, "busy timeout (stat:%#x)\n", regs.read(Omi::sr));
  return -ETIMEDOUT;
}

int vexa_omi_abort(udevice *omi_dev) {
  Mmio regs = omi_regs(omi_dev);
  regs.set(Omi::abort, true);
  return wait_for(regs, Omi::abort, false, kOmiAbortTimeoutUs) ? 0 : -ETIMEDOUT;
}

DRIVER(vexa_omi) = {
    .name = "vexa-omi",
    .id = UCLASS_NOP,
    .of_match = vexa_omi_ids,
    .bind = vexa_omi_bind,
    .of_to_plat = vexa_omi_of_to_plat,
    .priv_auto = sizeof(vexa_omi_priv),
    .plat_auto = sizeof(vexa_omi_plat),
};

}  // namespace tarn
