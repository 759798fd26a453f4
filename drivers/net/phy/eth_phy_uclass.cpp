// See eth_phy.h.
#include <cstring>

#include "common/console/log.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/gpio/gpio.h"
#include "drivers/net/phy/eth_phy.h"
#include "drivers/net/phy/mii.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Manages the child devices that stand for the PHYs on a MAC's MDIO bus. Binding creates a child
// for each node below the MAC's "mdio" node. When a child is probed, its reset line and delays are
// read first, and then the line is pulsed. The child also holds a pointer to the bus: the owning
// MAC stores it there, and another MAC finds it through its "phy-handle".
struct eth_phy_device_priv {
  mii_dev *mdio_bus;
  gpio_desc reset_gpio;
  u32 reset_assert_delay, reset_deassert_delay;  // in microseconds
};

constexpr char kDriver[] = "eth_phy_generic_drv";

ofnode find_mdio_node(const udevice *eth_dev) {
  // Only the first four characters are compared, so "mdio", "mdio0" and "mdio-bus" all match, and
  // the first such node wins.
  for (ofnode node : ofnode_subnodes(dev_ofnode(eth_dev)))
    if (!strncmp(ofnode_get_name(node), "mdio", 4)) return node;
  return ofnode_null();
}

int eth_phy_of_to_plat(udevice *dev) {
  auto *phy = uclass_priv<eth_phy_device_priv>(dev);
  int error = gpio_request_by_name(dev, "reset-gpios", 0, &phy->reset_gpio, GDF_OUT);
  // -ENOENT means that the PHY has no reset line, which is allowed. The descriptor is then not
  // valid, and resets do nothing.
  if (error && error != -ENOENT) return error;
  phy->reset_assert_delay = dev_read_u32_default(dev, "reset-assert-us", 0);
  phy->reset_deassert_delay = dev_read_u32_default(dev, "reset-deassert-us", 0);
  // The second pair of properties counts only if both delays are 0. With "reset-assert-us" = 10
  // alone, the other delay stays 0 even if "reset-post-delay-us" is set.
  if (!phy->reset_assert_delay && !phy->reset_deassert_delay) {
    phy->reset_assert_delay = dev_read_u32_default(dev, "reset-delay-us", 0);
    phy->reset_deassert_delay = dev_read_u32_default(dev, "reset-post-delay-us", 0);
  }
  return 0;
}

int eth_phy_pre_probe(udevice *dev) {
  eth_phy_reset(dev, 1);
  eth_phy_reset(dev, 0);
  return 0;
}

int eth_phy_remove(udevice *dev) {
  gpio_desc *line = &uclass_priv<eth_phy_device_priv>(dev)->reset_gpio;
  return dm_gpio_is_valid(line) ? dm_gpio_free(dev, line) : 0;
}

}  // namespace

int eth_phy_binds_nodes(udevice *eth_dev) {
  ofnode bus = find_mdio_node(eth_dev);
  if (!ofnode_valid(bus)) return -ENXIO;
  // Stops at the first failure; children bound before it stay bound.
  for (ofnode node : ofnode_subnodes(bus))
    if (int error = device_bind_driver_to_node(eth_dev, kDriver, ofnode_get_name(node), node, nullptr)) return error;
  return 0;
}

mii_dev *eth_phy_get_mdio_bus(udevice *eth_dev) {
  udevice *phy;
  if (uclass_get_device_by_phandle(UCLASS_ETH_PHY, eth_dev, "phy-handle", &phy)) return nullptr;
  // A PHY below this MAC is on the MAC's own bus, so there is nothing to share.
  if (dev_get_parent(phy) == eth_dev) return nullptr;
  mii_dev *bus = uclass_priv<eth_phy_device_priv>(phy)->mdio_bus;
  if (bus) log_notice(UCLASS_ETH_PHY, "Get shared mii bus on %s\n", eth_dev->name);
  else log_notice(UCLASS_ETH_PHY, "Can't get shared mii bus on %s\n", eth_dev->name);
  return bus;
}

// Storing a bus probes the children and skips those that fail. Clearing it doesn't probe, as an
// inactive child has no pointer to clear.
int eth_phy_set_mdio_bus(udevice *eth_dev, mii_dev *mdio_bus) {
  for (udevice &child : children(eth_dev)) {
    if (device_get_uclass_id(&child) != UCLASS_ETH_PHY) continue;
    // The class's data exists only once the device has been probed.
    if (mdio_bus ? device_probe(&child) : !device_active(&child)) continue;
    mii_dev *&bus = uclass_priv<eth_phy_device_priv>(&child)->mdio_bus;
    // A bus that is already stored is kept, whereas null replaces any pointer, so that none is
    // left to a bus that is gone.
    if (!bus || !mdio_bus) bus = mdio_bus;
  }
  return 0;
}

void eth_phy_reset(udevice *dev, int value) {
  const auto *phy = uclass_priv<eth_phy_device_priv>(dev);
  if (!dm_gpio_is_valid(&phy->reset_gpio)) return;
  dm_gpio_set_value(&phy->reset_gpio, value);
  // The wait follows the change of the line, so the assert delay is the time the PHY is held in
  // reset.
  if (u32 delay = value ? phy->reset_assert_delay : phy->reset_deassert_delay) udelay(delay);
}

UCLASS_DRIVER(eth_phy_generic) = {
    .name = "eth_phy_generic",
    .id = UCLASS_ETH_PHY,
    .pre_probe = eth_phy_pre_probe,
    .per_device_auto = sizeof(eth_phy_device_priv),
};

DRIVER(eth_phy_generic_drv) = {
    .name = kDriver,
    .id = UCLASS_ETH_PHY,
    .remove = eth_phy_remove,
    .of_to_plat = eth_phy_of_to_plat,
};

}  // namespace tarn
