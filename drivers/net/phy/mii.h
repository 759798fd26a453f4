// The MDIO buses, over which the registers of Ethernet transceivers (PHYs) are read and written. Buses are identified
// by name. One of them is the current bus, which the shell's commands use.
#pragma once

#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

struct phy_device;

constexpr int PHY_MAX_ADDR = 32;
constexpr int MII_REGISTERS = 32;
constexpr int MDIO_DEVAD_NONE = -1;  // for clause 22 accesses, which have no device address

struct mii_dev {
  list_head link;
  char name[32];
  void *priv;
  int (*read)(mii_dev *bus, int addr, int devad, int reg);  // the value, or a negative error
  int (*write)(mii_dev *bus, int addr, int devad, int reg, u16 val);
  int (*reset)(mii_dev *bus);
  phy_device *phymap[PHY_MAX_ADDR];  // by address; only those found so far
  u32 phy_mask;
};

void miiphy_init();  // forgets all buses
mii_dev *mdio_alloc();
void mdio_free(mii_dev *bus);  // also frees the PHYs found on it
[[nodiscard]] int mdio_register(mii_dev *bus);
int mdio_unregister(mii_dev *bus);

mii_dev *miiphy_get_dev_by_name(const char *devname);
[[nodiscard]] int miiphy_set_current_dev(const char *devname);
mii_dev *miiphy_get_active_dev(const char *devname);
mii_dev *mdio_get_current_dev();
const char *miiphy_get_current_dev();
phy_device *mdio_phydev_for_ethname(const char *ethname);
void mdio_list_devices();
void miiphy_listdev();

// Access a register of a PHY on the named bus, which also becomes the current bus. Return 0, or 1 on failure.
[[nodiscard]] int miiphy_read(const char *devname, u8 addr, u8 reg, u16 *value);
[[nodiscard]] int miiphy_write(const char *devname, u8 addr, u8 reg, u16 value);

// Information about a PHY and its link, from the standard registers.
constexpr int HALF = 22, FULL = 44;
[[nodiscard]] int miiphy_info(const char *devname, u8 addr, uint *oui, u8 *model, u8 *rev);
int miiphy_speed(const char *devname, u8 addr);   // in Mbit/s: 10 or 100, as faster links aren't recognised
int miiphy_duplex(const char *devname, u8 addr);  // HALF or FULL
int miiphy_is_1000base_x(const char *devname, u8 addr);

}  // namespace tarn
