// Physical layers of serial buses such as USB. A consumer finds its PHY through its device-tree node; several may share
// a port of one, which is initialised and powered from the first that wants it to the last that gives it up.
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

// A consumer's handle. Without a provider there is no PHY, and every operation succeeds without effect.
struct phy {
  udevice *dev;
  ulong id;  // the port of the provider
};

// `phys` is on the heap and belongs to the consumer.
struct phy_bulk {
  phy *phys;
  uint count;
};

// What a provider does for each of its ports; any slot may be empty.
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

// Looks the PHY up, initialises it and powers it on; and the way back.
[[nodiscard]] int generic_setup_phy(udevice *dev, phy *phy, int index);
int generic_shutdown_phy(phy *phy);

// All PHYs of a consumer. One without any gets an empty set.
[[nodiscard]] int generic_phy_get_bulk(udevice *dev, phy_bulk *bulk);
[[nodiscard]] int generic_phy_init_bulk(phy_bulk *bulk);
int generic_phy_exit_bulk(phy_bulk *bulk);
[[nodiscard]] int generic_phy_power_on_bulk(phy_bulk *bulk);
int generic_phy_power_off_bulk(phy_bulk *bulk);
[[nodiscard]] int generic_phy_set_mode_bulk(phy_bulk *bulk, phy_mode mode, int submode);

}  // namespace tarn
