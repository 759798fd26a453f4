// Adapts the operating system's device tree to the module variant.
#include <algorithm>

#include <libfdt.h>

#include "common/console/log.h"
#include "lib/bytes.h"
#include "module_variant.h"

namespace tarn {
namespace {

// Truncates a property to its first `length` bytes.
void truncate_property(void *fdt, const char *path, const char *property, int length) {
  int node = fdt_path_offset(fdt, path), present;
  if (node < 0) return;
  const void *value = fdt_getprop(fdt, node, property, &present);
  u8 start[12];
  if (value && present <= length) return;
  if (value) std::copy_n(static_cast<const u8 *>(value), length, start);
  if (!value || fdt_setprop(fdt, node, property, start, length))
    log_err(LOGC_BOARD, "Cannot reconfigure %s on arm-pmu\n", property);
}

// The combined PHY serves either PCIe or USB 3.
void use_combined_phy_for_usb3(void *fdt) {
  constexpr const char *kCombinedPhy = PERIPHERAL_BUS "/phy@480c0000";
  constexpr const char *kUsbController = PERIPHERAL_BUS "/usb@48300000/usb@48300000";
  constexpr u32 kUsb3Mode = 4;

  disable_node(fdt, PERIPHERAL_BUS "/pcie@48400000");

  int phy = fdt_path_offset(fdt, kCombinedPhy);
  if (phy < 0) {
    log_err(LOGC_BOARD, "Cannot find combophy node\n");
  } else {
    int error = fdt_delprop(fdt, phy, "zq,rx_equalizer");
    if (error && error != -FDT_ERR_NOTFOUND)
      log_err(LOGC_BOARD, "Cannot delete zq,rx_equalizer property on combophy node\n");
    if (fdt_setprop_empty(fdt, phy, "zq,ssc-on")) log_err(LOGC_BOARD, "Cannot set zq,ssc-on on combophy node\n");
  }

  int usb = fdt_path_offset(fdt, kUsbController);
  if (usb < 0) return;
  if (fdt_setprop_string(fdt, usb, "maximum-speed", "super-speed"))
    log_err(LOGC_BOARD, "Cannot update maximum-speed property on dwc3 node\n");
  constexpr char kPhyNames[] = "usb2-phy\0usb3-phy";
  if (fdt_setprop(fdt, usb, "phy-names", kPhyNames, sizeof(kPhyNames)))
    log_err(LOGC_BOARD, "Cannot update phy-names property on dwc3 node\n");

  // Looked up again: the changes above moved the nodes.
  int usb2_phy = fdt_path_offset(fdt, "/usb2-phy2");
  phy = fdt_path_offset(fdt, kCombinedPhy);
  if (usb2_phy < 0 || phy < 0) {
    log_err(LOGC_BOARD, "Cannot find usb2-phy2 node\n");
    return;
  }
  be32 phys[] = {fdt_get_phandle(fdt, usb2_phy), fdt_get_phandle(fdt, phy), kUsb3Mode};
  if (fdt_setprop(fdt, fdt_path_offset(fdt, kUsbController), "phys", phys, sizeof(phys)))
    log_err(LOGC_BOARD, "Cannot update phy-names property on dwc3 node\n");
}

}  // namespace

void fit_os_tree(void *fdt, const ModuleVariant &variant) {
  remove_absent_hardware(fdt, variant);
  if (variant.has_one_core()) {
    truncate_property(fdt, "/arm-pmu", "interrupts", 12);
    truncate_property(fdt, "/arm-pmu", "interrupt-affinity", 4);
  }
  if (variant.has_usb3_instead_of_pcie()) use_combined_phy_for_usb3(fdt);
  if (!variant.has_rtc()) remove_node(fdt, PERIPHERAL_BUS "/i2c@46040000/rtc@52");
  if (!variant.has_temperature_sensor()) remove_node(fdt, PERIPHERAL_BUS "/i2c@46040000/tmp102@48");
  if (!variant.has_second_phy()) disable_second_ethernet(fdt);
}

}  // namespace tarn
