// PHYs, the physical layers of serial buses such as USB. Consumers find their PHY through their device-tree nodes.
// Several consumers can share a port of a PHY: it is initialised and powered for the first one, and stays so until the
// last one releases it.
#pragma once

#include "drivers/core/device.h"

namespace tarn {

struct ofnode_phandle_args;

enum phy_mode : int {
  PHY_MODE_INVALID,
  PHY_MODE_USB_HOST,
  PHY_MODE_USB_HOST_LS,
  PHY_MODE_USB_HOST_FS,
  PHY_MODE_USB_HOST_HS,
  PHY_MODE_USB_HOST_SS,
  PHY_MODE_USB_DEVICE,
  PHY_MODE_USB_DEVICE_LS,
  PHY_MODE_USB_DEVICE_FS,
  PHY_MODE_USB_DEVICE_HS,
  PHY_MODE_USB_DEVICE_SS,
  PHY_MODE_USB_OTG,
  PHY_MODE_UFS_HS_A,
  PHY_MODE_UFS_HS_B,
  PHY_MODE_PCIE,
  PHY_MODE_ETHERNET,
  PHY_MODE_MIPI_DPHY,
  PHY_MODE_SATA,
  PHY_MODE_LVDS,
  PHY_MODE_DP,
};

// A consumer's handle. If `dev` is null, there is no PHY, and every operation succeeds without effect.
struct phy {
  udevice *dev;
  ulong id;  // the port of the provider
};

// `phys` is on the heap. The consumer must free it, even if generic_phy_get_bulk() fails.
struct phy_bulk {
  phy *phys;
  uint count;
};

// A provider's operations, for each of its ports. Any of them may be null.
struct phy_ops {
  int (*of_xlate)(struct phy *phy, ofnode_phandle_args *args);
  int (*init)(struct phy *phy);
  int (*exit)(struct phy *phy);
  int (*reset)(struct phy *phy);
  int (*power_on)(struct phy *phy);
  int (*power_off)(struct phy *phy);
  int (*configure)(struct phy *phy, void *params);
  int (*set_mode)(struct phy *phy, phy_mode mode, int submode);
  int (*set_speed)(struct phy *phy, int speed);
};

[[nodiscard]] int generic_phy_get_by_index(udevice *dev, int index, phy *phy);
[[nodiscard]] int generic_phy_get_by_index_nodev(ofnode node, int index, phy *phy);
[[nodiscard]] int generic_phy_get_by_name(udevice *dev, const char *phy_name, phy *phy);

[[nodiscard]] int generic_phy_init(phy *phy);
int generic_phy_exit(phy *phy);
[[nodiscard]] int generic_phy_power_on(phy *phy);
int generic_phy_power_off(phy *phy);
[[nodiscard]] int generic_phy_set_mode(phy *phy, phy_mode mode, int submode);

// generic_setup_phy() looks up the PHY, initialises it and powers it on; generic_shutdown_phy() reverses that.
[[nodiscard]] int generic_setup_phy(udevice *dev, phy *phy, int index);
int generic_shutdown_phy(phy *phy);

// Operations on all PHYs of a consumer. The set is empty if the consumer has none.
[[nodiscard]] int generic_phy_get_bulk(udevice *dev, phy_bulk *bulk);
[[nodiscard]] int generic_phy_init_bulk(phy_bulk *bulk);
int generic_phy_exit_bulk(phy_bulk *bulk);
[[nodiscard]] int generic_phy_power_on_bulk(phy_bulk *bulk);
int generic_phy_power_off_bulk(phy_bulk *bulk);
[[nodiscard]] int generic_phy_set_mode_bulk(phy_bulk *bulk, phy_mode mode, int submode);

}  // namespace tarn
