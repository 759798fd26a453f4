// Chooses the MAC address of a device. An address in the environment has priority. Otherwise, the address from the
// device tree or from the device itself, or a random one, is set in the environment, so that the device gets the same
// one when it is probed again. A reset loses it unless the environment is saved.
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "common/time/timing.h"
#include "drivers/core/device_read.h"
#include "drivers/misc/misc.h"
#include "drivers/net/phy/mii.h"
#include "env/env.h"
#include "env/env_attributes.h"
#include "eth_private.h"
#include "lib/error_codes.h"
#include "lib/random.h"
#include "net/eth_current.h"

namespace tarn {
namespace {

u8 *address_of(udevice *dev) { return plat<eth_pdata>(dev)->enetaddr; }

bool read_from_tree(udevice *dev, u8 *address) {
  for (const char *name : {"mac-address", "local-mac-address"})
    if (const u8 *found = dev_read_u8_array_ptr(dev, name, ARP_HLEN)) {
      memcpy(address, found, ARP_HLEN);
      return true;
    }
  nvmem_cell cell;
  u8 stored[ARP_HLEN];
  if (nvmem_cell_get_by_name(dev, "mac-address", &cell) || nvmem_cell_read(&cell, stored, sizeof stored)) return false;
  memcpy(address, stored, ARP_HLEN);
  return true;
}

void make_random(u8 *address) {
  uint seed = uint(get_ticks());
  for (int i = 0; i < ARP_HLEN; i++) address[i] = u8(rand_r(&seed));
  constexpr u8 kMulticast = 1, kLocal = 2;
  address[0] = u8((address[0] & ~kMulticast) | kLocal);
}

}  // namespace

void eth_choose_address(udevice *dev) {
  u8 *address = address_of(dev);
  const char *source = "DT";
  read_from_tree(dev, address);
  if (!is_valid_ethaddr(address)) {
    source = "ROM";
    if (auto *ops = driver_ops<eth_ops>(dev); ops->read_rom_hwaddr) ops->read_rom_hwaddr(dev);
  }
  u8 wanted[ARP_HLEN];
  eth_env_get_enetaddr_by_index("eth", dev_seq(dev), wanted);
  if (!is_zero_ethaddr(wanted)) {
    if (!is_zero_ethaddr(address) && memcmp(address, wanted, ARP_HLEN)) {
      printf("\nWarning: %s MAC addresses don't match:\n", dev->name);
      printf("Address in %s is\t\t%pM\n", source, address);
      printf("Address in environment is\t%pM\n", wanted);
    }
    memcpy(address, wanted, ARP_HLEN);
  } else {
    if (!is_valid_ethaddr(address)) {
      make_random(address);
      printf("\nWarning: %s (eth%d) using random MAC address - %pM\n", dev->name, dev_seq(dev), address);
    }
    eth_env_set_enetaddr_by_index("eth", dev_seq(dev), address);
  }
  eth_write_hwaddr(dev);
}

void eth_write_hwaddr(udevice *dev) {
  const auto *ops = driver_ops<eth_ops>(dev);
  if (!device_active(dev) || !ops->write_hwaddr || eth_mac_skip(dev_seq(dev))) return;
  if (!is_valid_ethaddr(address_of(dev))) {
    printf("\nError: %s address %pM illegal value\n", dev->name, address_of(dev));
    return;
  }
  int error = ops->write_hwaddr(dev);
  if (error && error != -ENOSYS) printf("\nWarning: %s failed to set MAC address\n", dev->name);
}

void eth_common_init() {
  bootstage_mark_name(BOOTSTAGE_ID_NET_ETH_START, "eth_common_init");
  miiphy_init();
}

namespace {

// The number comes after "eth", as in "eth1addr"; "ethaddr" is number 0.
int on_ethaddr(const char *name, const char *value, env_op op, int) {
  udevice *dev;
  if (uclass_find_device_by_seq(UCLASS_ETH, int(dectoul(name + 3, nullptr)), &dev)) return 0;
  if (op == env_op_delete) {
    memset(address_of(dev), 0, ARP_HLEN);
  } else {
    string_to_enetaddr(value, address_of(dev));
    eth_write_hwaddr(dev);
  }
  return 0;
}

}  // namespace

ENV_CALLBACK(ethaddr, on_ethaddr);

}  // namespace tarn
