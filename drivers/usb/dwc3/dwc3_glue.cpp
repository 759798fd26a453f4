// The driver of the wrapper: binds the controller in its role, and provides clocks, resets and a SuperSpeed PHY.
#include "dwc3_glue.h"

#include "common/heap/owner.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// What the wrappers of each vendor need, indexed by the driver data.
enum Glue : ulong { kPlain, kVexa, kTi, kImx8mp, kRockchip };
// The order must match the enum above, because the driver data is used as the index. A hook that
// isn't named is null, and callers test for that.
constexpr dwc3_glue_ops kGlues[] = {
    {},
    {.glue_configure = dwc3_vexa_glue_configure},
    {.glue_configure = dwc3_ti_glue_configure},
    {.glue_configure = dwc3_imx8mp_glue_configure},
    {.glue_get_ctrl_dev = dwc3_rk_glue_get_ctrl_dev},
};

// The empty entry at the end terminates the list.
constexpr udevice_id dwc3_glue_ids[] = {
    {"zq,vexor25-dwc3", kVexa},
    {"xlnx,zynqmp-dwc3", kPlain},
    {"xlnx,versal-dwc3", kPlain},
    {"ti,keystone-dwc3", kPlain},
    {"ti,dwc3", kTi},
    {"ti,am437x-dwc3", kTi},
    {"ti,am654-dwc3", kPlain},
    {"rockchip,rk3328-dwc3", kRockchip},
    {"rockchip,rk3399-dwc3", kPlain},
    {"rockchip,rk3568-dwc3", kRockchip},
    {"qcom,dwc3", kPlain},
    {"fsl,imx8mp-dwc3", kImx8mp},
    {"fsl,imx8mq-dwc3", kPlain},
    {"intel,tangier-dwc3", kPlain},
    {},
};

// The index comes from the entry in dwc3_glue_ids that matched and isn't checked, so each value
// used there needs a row in kGlues.
const dwc3_glue_ops &glue_ops(const udevice *dev) { return kGlues[dev_get_driver_data(dev)]; }

int dwc3_glue_bind_common(udevice *wrapper, ofnode node) {
  // A mode in the wrapper's node takes precedence over one in the controller's node.
  usb_dr_mode mode = usb_get_dr_mode(dev_ofnode(wrapper));
  if (!mode) mode = usb_get_dr_mode(node);
  const char *driver;
  switch (mode) {
    case USB_DR_MODE_PERIPHERAL:
    // A controller that could take both roles is bound as a device, in line with dwc3_dr_mode.
    case USB_DR_MODE_OTG: driver = "dwc3-generic-peripheral"; break;
    case USB_DR_MODE_HOST: driver = "dwc3-generic-host"; break;
    default: return -ENODEV;
  }
  return device_bind_driver_to_node(wrapper, driver, ofnode_get_name(node), node, nullptr);
}

int dwc3_glue_bind(udevice *wrapper) {
  // With this hook, the vendor code names the controller's node; otherwise each subnode of the
  // wrapper is taken as a controller.
  if (auto get_node = glue_ops(wrapper).glue_get_ctrl_dev) {
    ofnode node;
    if (int error = get_node(wrapper, &node)) return error;
    return dwc3_glue_bind_common(wrapper, node);
  }
  // -ENXIO skips just that subnode. Other errors end the binding, among them the -ENODEV for a
  // subnode without a usable mode.
  for (ofnode node : ofnode_subnodes(dev_ofnode(wrapper)))
    if (int error = dwc3_glue_bind_common(wrapper, node); error && error != -ENXIO) return error;
  return 0;
}

// --- Resources ---

void release_resources(dwc3_glue_data *glue) {
  reset_release_all(glue->resets.resets, glue->resets.count);
  free(glue->resets.resets);
  clk_release_all(glue->clks.clks, glue->clks.count);
  free(glue->clks.clks);
  // Both are emptied so that the counts and pointers no longer refer to what has been released.
  glue->resets = {};
  glue->clks = {};
}

int enable_clocks(udevice *dev, dwc3_glue_data *glue) {
  int error = clk_get_bulk(dev, &glue->clks);
  // A wrapper without clocks is fine: the count stays 0, and take_resources then tries the
  // controller's node.
  if (error == -ENOSYS || error == -ENOENT) return 0;
  if (!error) error = clk_enable_bulk(&glue->clks);
  if (error) {
    free(glue->clks.clks);  // none of them is enabled
    glue->clks = {};
  }
  return error;
}

int deassert_resets(udevice *dev, dwc3_glue_data *glue) {
  int error = reset_get_bulk(dev, &glue->resets);
  if (error == -ENOTSUPP || error == -ENOENT) return 0;
  // If deasserting fails, the resets stay in glue, and the guard in dwc3_glue_probe releases them.
  return error ? error : reset_deassert_bulk(&glue->resets);
}

// Enables the clocks and deasserts the resets of the wrapper or, if it has none, those of the controller inside it.
int take_resources(udevice *wrapper, dwc3_glue_data *glue) {
  if (int error = enable_clocks(wrapper, glue)) return error;
  if (int error = deassert_resets(wrapper, glue)) return error;
  udevice *child = nullptr;
  // Only the first controller is asked, and clocks and resets are decided separately: a wrapper
  // with clocks but no resets uses its own clocks and the controller's resets.
  device_find_first_child(wrapper, &child);
  if (!child) return 0;
  if (!glue->clks.count)
    if (int error = enable_clocks(child, glue)) return error;
  return glue->resets.count ? 0 : deassert_resets(child, glue);
}

int get_superspeed_phy(udevice *wrapper, phy *phy) {
  int error = generic_phy_get_by_name(wrapper, "usb3-phy", phy);
  // The PHY is optional. If there is none, the handle is emptied and the probe goes on with it.
  if (error == -ENOENT || error == -ENODATA || error == -EINVAL) {
    *phy = {};
    return 0;
  }
  return error ? error : generic_phy_init(phy);
}

int dwc3_glue_probe(udevice *wrapper) {
  auto *glue = plat<dwc3_glue_data>(wrapper);
  phy usb3_phy{};
  if (int error = get_superspeed_phy(wrapper, &usb3_phy)) return error;
  glue->regs = dev_read_addr_size_index(wrapper, 0, &glue->size);

  // Covers a failure of the resources or of the PHY's power, and is dismissed once both are on.
  // The PHY is initialised before this point, so its exit belongs here.
  ScopeExit undo{[&] {
    release_resources(glue);
    generic_phy_exit(&usb3_phy);
  }};
  if (int error = take_resources(wrapper, glue)) return error;
  if (int error = generic_phy_power_on(&usb3_phy)) return error;
  undo.dismiss();

  // The vendor's hook runs last, when the wrapper's clocks are on, its resets are lifted and its
  // register address is known. It is called once per controller, with indexes 0, 1 and so on in
  // the order of the children.
  auto configure = glue_ops(wrapper).glue_configure;
  int index = 0;
  for (udevice &child : children(wrapper))
    if (configure) configure(wrapper, index++, dwc3_dr_mode(&child));
  return 0;
}

int dwc3_glue_remove(udevice *wrapper) {
  release_resources(plat<dwc3_glue_data>(wrapper));
  return 0;
}

}  // namespace

usb_dr_mode dwc3_dr_mode(const udevice *dev) {
  // The device's own node is asked first, then its parent's. If neither has a mode, the result is
  // 0, which dwc3_generic_of_to_plat rejects.
  usb_dr_mode mode = usb_get_dr_mode(dev_ofnode(dev));
  if (!mode) mode = usb_get_dr_mode(dev_ofnode(dev->parent));
  return mode == USB_DR_MODE_OTG ? USB_DR_MODE_PERIPHERAL : mode;  // recent controllers know only the two roles
}

DRIVER(dwc3_generic_wrapper) = {
    .name = "dwc3-generic-wrapper",
    .id = UCLASS_NOP,
    .of_match = dwc3_glue_ids,
    .bind = dwc3_glue_bind,
    .probe = dwc3_glue_probe,
    .remove = dwc3_glue_remove,
    .plat_auto = sizeof(dwc3_glue_data),
};

}  // namespace tarn
