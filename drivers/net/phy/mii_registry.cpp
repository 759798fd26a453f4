// See mii.h: the list of buses and the current one.
#include <cstring>

#include "common/heap/heap.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/net/phy/mii.h"
#include "drivers/net/phy/phy.h"

namespace tarn {
namespace {

constinit list_head mii_devs = {&mii_devs, &mii_devs};
mii_dev *current_mii;

auto buses() { return list_range<&mii_dev::link>(&mii_devs); }

mii_dev *find_bus(const char *name) {
  for (mii_dev &bus : buses())
    if (!strcmp(bus.name, name)) return &bus;
  return nullptr;
}

}  // namespace

void miiphy_init() {
  INIT_LIST_HEAD(&mii_devs);
  current_mii = nullptr;
}

mii_dev *mdio_alloc() {
  auto *bus = static_cast<mii_dev *>(calloc(1, sizeof(mii_dev)));
  if (bus) INIT_LIST_HEAD(&bus->link);
  return bus;
}

void mdio_free(mii_dev *bus) {
  if (!bus) return;
  for (phy_device *phy : bus->phymap) {
    if (phy) free(phy->priv);
    free(phy);
  }
  free(bus);
}

int mdio_register(mii_dev *bus) {
  if (!bus || !bus->read || !bus->write) return -1;
  if (find_bus(bus->name)) {
    printf("mdio_register: non unique device name '%s'\n", bus->name);
    return -1;
  }
  list_add_tail(&bus->link, &mii_devs);
  if (!current_mii) current_mii = bus;
  return 0;
}

int mdio_unregister(mii_dev *bus) {
  if (!bus) return 0;
  list_del(&bus->link);
  if (current_mii == bus) current_mii = nullptr;
  return 0;
}

mii_dev *miiphy_get_dev_by_name(const char *devname) {
  if (devname) return find_bus(devname);
  printf("NULL device name!\n");
  return nullptr;
}

int miiphy_set_current_dev(const char *devname) {
  mii_dev *bus = miiphy_get_dev_by_name(devname);
  if (!bus) {
    if (devname) printf("No such device: %s\n", devname);
    return 1;
  }
  current_mii = bus;
  return 0;
}

mii_dev *miiphy_get_active_dev(const char *devname) {
  if (current_mii && devname && !strcmp(current_mii->name, devname)) return current_mii;
  return miiphy_set_current_dev(devname) ? nullptr : current_mii;
}

mii_dev *mdio_get_current_dev() { return current_mii; }
const char *miiphy_get_current_dev() { return current_mii ? current_mii->name : nullptr; }

phy_device *mdio_phydev_for_ethname(const char *ethname) {
  for (mii_dev &bus : buses())
    for (phy_device *phy : bus.phymap)
      if (phy && phy->dev && !strcmp(phy->dev->name, ethname)) return phy;
  printf("%s is not a known ethernet\n", ethname);
  return nullptr;
}

void mdio_list_devices() {
  for (mii_dev &bus : buses()) {
    printf("%s:\n", bus.name);
    for (int addr = 0; addr < PHY_MAX_ADDR; addr++) {
      const phy_device *phy = bus.phymap[addr];
      if (!phy) continue;
      printf("%x - %s", addr, phy->drv->name);
      if (phy->dev) printf(" <--> %s", phy->dev->name);
      printf("\n");
    }
  }
}

void miiphy_listdev() {
  printf("MII devices: ");
  for (mii_dev &bus : buses()) printf("'%s' ", bus.name);
  printf("\n");
  if (current_mii) printf("Current device: '%s'\n", current_mii->name);
}

}  // namespace tarn
