// The SoC's USB host block: an EHCI controller and its OHCI companion, whose nodes are below that of the block.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/core/syscon.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Sets the polarity of the block's overcurrent and VBUS enable signals in a system configuration
// register. The property "zq,syscfg" names the register map in its first cell and the register's
// offset in the second, hence index 1. An error in either lookup ends the probe before anything is
// written.
int vexa_usbh_probe(udevice *dev) {
  regmap *map = syscon_regmap_lookup_by_phandle(dev, "zq,syscfg");
  if (is_error(map)) {
    dev_err(dev, "no zq,syscfg node found(%ld)\n", long(pointer_error(map)));
    return pointer_error(map);
  }
  u32 offset;
  if (int err = dev_read_u32_index(dev, "zq,syscfg", 1, &offset)) {
    dev_err(dev, "can't get usbhcr offset(%d)\n", err);
    return err;
  }
  constexpr u32 kOvercurrentLow = 1 << 0, kVbusEnableLow = 1 << 1;
  u32 polarity = 0;
  if (dev_read_bool(dev, "zq,vbusen-active-low")) polarity |= kVbusEnableLow;
  if (dev_read_bool(dev, "zq,ovrcur-active-low")) polarity |= kOvercurrentLow;
  // The mask names both bits, so a missing property clears its bit: with only
  // "zq,vbusen-active-low", the two bits become 2.
  int err = regmap_update_bits(map, offset, kVbusEnableLow | kOvercurrentLow, polarity);
  if (err) dev_err(dev, "err setting syscfg_usbhcr_reg(%d)\n", err);
  return err;
}

constexpr udevice_id vexa_usbh_ids[] = {{"zq,vexor25-usbh"}, {"zq,vexor21-usbh"}, {}};

}  // namespace

DRIVER(vexa_usbh_glue) = {
    .name = "vexa-usbh-glue",
    .id = UCLASS_NOP,
    .of_match = vexa_usbh_ids,
    .bind = dm_scan_fdt_dev,
    .probe = vexa_usbh_probe,
};

}  // namespace tarn
