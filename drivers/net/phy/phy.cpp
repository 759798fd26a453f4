// See phy.h: finding a PHY and its driver, and access to its registers.
#include "drivers/net/phy/phy.h"

#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/net/phy/mii_registers.h"
#include "lib/error_codes.h"

namespace tarn {

PHY_DRIVER(genphy) = {
    .name = "Generic PHY",
    .uid = 0xffffffff,
    .mask = 0xffffffff,
    .features = PHY_GBIT_FEATURES | SUPPORTED_AUI | SUPPORTED_FIBRE | SUPPORTED_BNC,
    .config = genphy_config,
    .startup = genphy_startup,
    .shutdown = genphy_shutdown,
};

namespace {

const phy_driver *find_driver(u32 phy_id) {
  for (const phy_driver &drv : phy_driver_entries())
    if (!((phy_id ^ drv.uid) & drv.mask)) return &drv;
  return &phy_driver_entry_genphy;
}

// Without a PHY at the address, reads return all ones or zeros.
bool is_phy_id(u32 id) { return id && (id & 0x1fffffff) != 0x1fffffff; }

bool read_id(mii_dev *bus, int addr, int devad, u32 *id) {
  int high = bus->read(bus, addr, devad, MII_PHYSID1);
  if (high < 0) return false;
  int low = bus->read(bus, addr, devad, MII_PHYSID2);
  if (low < 0) return false;
  *id = u32(high) << 16 | u32(low);
  return true;
}

phy_device *search(mii_dev *bus, u32 phy_mask, int devad) {
  for (int addr = 0; addr < PHY_MAX_ADDR; addr++) {
    u32 id;
    if (phy_mask >> addr & 1 && read_id(bus, addr, devad, &id) && is_phy_id(id))
      return phy_device_create(bus, addr, id, devad != MDIO_DEVAD_NONE);
  }
  return nullptr;
}

phy_device *get_phy_device_by_mask(mii_dev *bus, u32 phy_mask) {
  for (int addr = 0; addr < PHY_MAX_ADDR; addr++)
    if (phy_mask >> addr & 1 && bus->phymap[addr]) return bus->phymap[addr];
  // First with clause 22 accesses, then with the device addresses that a clause 45 PHY may have.
  for (int devad : {MDIO_DEVAD_NONE, 1, 2, 3, 4, 30})
    if (phy_device *phy = search(bus, phy_mask, devad)) return phy;
  return nullptr;
}

}  // namespace

phy_device *phy_device_create(mii_dev *bus, int addr, u32 phy_id, bool is_c45) {
  auto phy = HeapPtr<phy_device>::zeroed();
  if (!phy) {
    printf("Failed to allocate PHY device for %s:%d\n", bus ? bus->name : "(null bus)", addr);
    return nullptr;
  }
  const phy_driver *drv = find_driver(phy_id);
  *phy = {
      .bus = bus,
      .drv = drv,
      .node = ofnode_null(),
      .duplex = DUPLEX_UNKNOWN,
      .interface = PHY_INTERFACE_MODE_NA,
      .advertising = drv->features,
      .supported = drv->features,
      .mmds = drv->mmds,
      .autoneg = AUTONEG_ENABLE,
      .addr = addr,
      .phy_id = phy_id,
      .is_c45 = is_c45,
  };
  if (drv->probe && drv->probe(phy.get())) {
    printf("%s, PHY probe failed\n", drv->name);
    return nullptr;
  }
  if (bus && addr >= 0 && addr < PHY_MAX_ADDR && phy_id != PHY_FIXED_ID) bus->phymap[addr] = phy.get();
  return phy.release();
}

phy_device *phy_find_by_mask(mii_dev *bus, u32 phy_mask) {
  if (bus->reset) {
    bus->reset(bus);
    mdelay(15);
  }
  return get_phy_device_by_mask(bus, phy_mask);
}

phy_device *phy_connect(mii_dev *bus, int addr, udevice *dev, phy_interface_t interface) {
  u32 mask = addr < 0 ? ~0u : addr < PHY_MAX_ADDR ? 1u << addr : 0;
  phy_device *phy = phy_find_by_mask(bus, mask);
  if (!phy) {
    printf("Could not get PHY for %s: addr %d\n", bus->name, addr);
    return nullptr;
  }
  phy_reset(phy);
  if (phy->dev && phy->dev != dev)
    printf("%s:%d is connected to %s.  Reconnecting to %s\n", bus->name, phy->addr, phy->dev->name, dev->name);
  phy->dev = dev;
  phy->interface = interface;
  return phy;
}

int phy_reset(phy_device *phydev) {
  if (phydev->flags & PHY_FLAG_BROKEN_RESET) return 0;
  if (phy_write(phydev, MDIO_DEVAD_NONE, MII_BMCR, BMCR_RESET) < 0) return -1;
  int control = phy_read(phydev, MDIO_DEVAD_NONE, MII_BMCR);
  for (int left = 500; control & BMCR_RESET && left > 0; left--) {
    control = phy_read(phydev, MDIO_DEVAD_NONE, MII_BMCR);
    if (control < 0) return -1;
    mdelay(1);
  }
  if (!(control & BMCR_RESET)) return 0;
  puts("PHY reset timed out\n");
  return -1;
}

int phy_set_supported(phy_device *phydev, u32 max_speed) {
  u32 speeds = PHY_10BT_FEATURES;
  switch (max_speed) {
    case 1000: speeds |= PHY_1000BT_FEATURES; [[fallthrough]];
    case 100: speeds |= PHY_100BT_FEATURES; [[fallthrough]];
    case 10: break;
    default: return -ENOTSUPP;
  }
  phydev->supported = (phydev->supported & PHY_DEFAULT_FEATURES) | speeds;
  return 0;
}

int phy_config(phy_device *phydev) { return phydev->drv->config ? phydev->drv->config(phydev) : 0; }
int phy_startup(phy_device *phydev) { return phydev->drv->startup ? phydev->drv->startup(phydev) : 0; }
int phy_shutdown(phy_device *phydev) { return phydev->drv->shutdown ? phydev->drv->shutdown(phydev) : 0; }

// --- Registers ---

int phy_read(phy_device *phydev, int devad, int reg) {
  mii_dev *bus = phydev->bus;
  return bus && bus->read ? bus->read(bus, phydev->addr, devad, reg) : -1;
}

int phy_write(phy_device *phydev, int devad, int reg, u16 val) {
  mii_dev *bus = phydev->bus;
  return bus && bus->write ? bus->write(bus, phydev->addr, devad, reg, val) : -1;
}

namespace {

bool is_mmd_address(int devad, int reg) { return devad <= 32 && reg >= 0 && reg <= 0xffff; }

// The clause 45 registers of a 10-gigabit PHY are accessed directly over the bus.
bool is_direct(const phy_device *phydev, int devad) {
  constexpr u32 k10GigabitFeatures = 0x12ff;
  return devad <= 0 || (phydev->drv->features & k10GigabitFeatures) == k10GigabitFeatures;
}

int select_mmd_register(phy_device *phydev, int devad, int reg) {
  if (int error = phy_write(phydev, MDIO_DEVAD_NONE, MII_MMD_CTRL, u16(devad))) return error;
  if (int error = phy_write(phydev, MDIO_DEVAD_NONE, MII_MMD_DATA, u16(reg))) return error;
  return phy_write(phydev, MDIO_DEVAD_NONE, MII_MMD_CTRL, u16(devad | MMD_ACCESS_DATA));
}

}  // namespace

int phy_read_mmd(phy_device *phydev, int devad, int reg) {
  if (!is_mmd_address(devad, reg)) return -EINVAL;
  if (phydev->drv->read_mmd) return phydev->drv->read_mmd(phydev, devad, reg);
  if (is_direct(phydev, devad)) return phy_read(phydev, devad, reg);
  if (int error = select_mmd_register(phydev, devad, reg)) return error;
  return phy_read(phydev, MDIO_DEVAD_NONE, MII_MMD_DATA);
}

int phy_write_mmd(phy_device *phydev, int devad, int reg, u16 val) {
  if (!is_mmd_address(devad, reg)) return -EINVAL;
  if (phydev->drv->write_mmd) return phydev->drv->write_mmd(phydev, devad, reg, val);
  if (is_direct(phydev, devad)) return phy_write(phydev, devad, reg, val);
  if (int error = select_mmd_register(phydev, devad, reg)) return error;
  return phy_write(phydev, MDIO_DEVAD_NONE, MII_MMD_DATA, val);
}

}  // namespace tarn
