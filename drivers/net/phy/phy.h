// Ethernet transceivers (PHYs): finding one on its bus, the table of their drivers, and what a MAC driver calls:
//
//   phy_device *phy = phy_connect(bus, addr, dev, interface);
//   phy_config(phy);                                           // once
//   phy_startup(phy);                                          // waits for the link: phy->link, speed, duplex
#pragma once

#include "devicetree/ofnode.h"
#include "drivers/net/phy/mii.h"
#include "lib/containers/linker_list.h"

namespace tarn {

struct udevice;
struct phy_driver;

// What a PHY can do, and what it offers to its partner.
enum phy_capability : u32 {
  SUPPORTED_10baseT_Half = 0x1,
  SUPPORTED_10baseT_Full = 0x2,
  SUPPORTED_100baseT_Half = 0x4,
  SUPPORTED_100baseT_Full = 0x8,
  SUPPORTED_1000baseT_Half = 0x10,
  SUPPORTED_1000baseT_Full = 0x20,
  SUPPORTED_Autoneg = 0x40,
  SUPPORTED_TP = 0x80,
  SUPPORTED_AUI = 0x100,
  SUPPORTED_MII = 0x200,
  SUPPORTED_FIBRE = 0x400,
  SUPPORTED_BNC = 0x800,
  SUPPORTED_Pause = 0x2000,
  SUPPORTED_Asym_Pause = 0x4000,
  SUPPORTED_1000baseX_Half = 0x200000,
  SUPPORTED_1000baseX_Full = 0x400000,
};
constexpr u32 PHY_10BT_FEATURES = SUPPORTED_10baseT_Half | SUPPORTED_10baseT_Full;
constexpr u32 PHY_100BT_FEATURES = SUPPORTED_100baseT_Half | SUPPORTED_100baseT_Full;
constexpr u32 PHY_1000BT_FEATURES = SUPPORTED_1000baseT_Half | SUPPORTED_1000baseT_Full;
constexpr u32 PHY_DEFAULT_FEATURES = SUPPORTED_Autoneg | SUPPORTED_TP | SUPPORTED_MII;
constexpr u32 PHY_BASIC_FEATURES = PHY_10BT_FEATURES | PHY_100BT_FEATURES | PHY_DEFAULT_FEATURES;
constexpr u32 PHY_GBIT_FEATURES = PHY_BASIC_FEATURES | PHY_1000BT_FEATURES;
static_assert(PHY_GBIT_FEATURES == 0x2ff);

enum phy_duplex : int { DUPLEX_HALF, DUPLEX_FULL, DUPLEX_UNKNOWN = -1 };
enum phy_autoneg : int { AUTONEG_DISABLE, AUTONEG_ENABLE };
constexpr u32 PHY_FLAG_BROKEN_RESET = 1;  // the PHY has no working software reset
constexpr u32 PHY_FIXED_ID = 0xa5a55a5a;  // a fixed link without a PHY

struct phy_device {
  mii_dev *bus;
  const phy_driver *drv;
  void *priv;    // the driver's data, on the heap; freed with the bus
  udevice *dev;  // the Ethernet device that uses it
  ofnode node;
  int speed;  // 10, 100 or 1000
  int duplex;
  int link;
  int port;
  phy_interface_t interface;
  u32 advertising, supported;
  u32 mmds;
  int autoneg;
  int addr;
  int pause, asym_pause;
  u32 phy_id;
  bool is_c45;
  u32 flags;
};

// A PHY is driven by the first entry whose `uid` matches the PHY's ID in all bits of `mask`.
struct phy_driver {
  const char *name;
  u32 uid, mask;
  u32 mmds;
  u32 features;
  int (*probe)(phy_device *phydev);
  int (*config)(phy_device *phydev);
  int (*startup)(phy_device *phydev);
  int (*shutdown)(phy_device *phydev);
  int (*readext)(phy_device *phydev, int addr, int devad, int reg);
  int (*writeext)(phy_device *phydev, int addr, int devad, int reg, u16 val);
  int (*read_mmd)(phy_device *phydev, int devad, int reg);
  int (*write_mmd)(phy_device *phydev, int devad, int reg, u16 val);
  ulong data;
};
LINKER_LIST(phy_driver, phy_driver)
#define PHY_DRIVER(entry) LINKER_LIST_ENTRY(::tarn::phy_driver, phy_driver, entry)

phy_device *phy_connect(mii_dev *bus, int addr, udevice *dev, phy_interface_t interface);  // addr -1: any address
phy_device *phy_find_by_mask(mii_dev *bus, u32 phy_mask);
phy_device *phy_device_create(mii_dev *bus, int addr, u32 phy_id, bool is_c45);

int phy_reset(phy_device *phydev);
[[nodiscard]] int phy_set_supported(phy_device *phydev, u32 max_speed);
[[nodiscard]] int phy_config(phy_device *phydev);
[[nodiscard]] int phy_startup(phy_device *phydev);
int phy_shutdown(phy_device *phydev);

int phy_read(phy_device *phydev, int devad, int reg);
int phy_write(phy_device *phydev, int devad, int reg, u16 val);
int phy_read_mmd(phy_device *phydev, int devad, int reg);
int phy_write_mmd(phy_device *phydev, int devad, int reg, u16 val);

inline bool phy_interface_is_rgmii(const phy_device *phydev) {
  return phydev->interface >= PHY_INTERFACE_MODE_RGMII && phydev->interface <= PHY_INTERFACE_MODE_RGMII_TXID;
}

// These work with any PHY, as they only use the standard registers.
[[nodiscard]] int genphy_config(phy_device *phydev);
int genphy_config_aneg(phy_device *phydev);
[[nodiscard]] int genphy_restart_aneg(phy_device *phydev);
[[nodiscard]] int genphy_update_link(phy_device *phydev);
[[nodiscard]] int genphy_parse_link(phy_device *phydev);
[[nodiscard]] int genphy_startup(phy_device *phydev);
int genphy_shutdown(phy_device *phydev);

}  // namespace tarn
