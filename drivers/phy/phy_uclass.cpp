// The PHY class: finding the provider of a consumer's PHY, and counting the users of each port.
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/phy/generic_phy.h"
#include "drivers/power/regulator/regulator.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// A port of a provider that has been looked up, with the number of its users.
struct phy_counts {
  ulong id;
  // The two are counted apart, because a port can be initialised without being powered. A driver's
  // operation runs when its count goes from 0 to 1 or from 1 to 0; between those, only the number
  // changes.
  int power_on_count, init_count;
  list_head list;
  // Null if the provider has no "phy-supply" property.
  udevice *supply;
};

// The list head is the class's private data of the provider, so each provider has its own list of
// ports.
auto ports_of(udevice *provider) { return list_range<&phy_counts::list>(uclass_priv<list_head>(provider)); }

// Returns null if the provider has been removed since the lookup.
phy_counts *counts_of(const phy *phy) {
  if (!uclass_priv<list_head>(phy->dev)) return nullptr;
  for (phy_counts &port : ports_of(phy->dev))
    if (port.id == phy->id) return &port;
  return nullptr;
}

// `operation` selects a member of the provider's phy_ops. If the driver left it null, the step
// counts as done.
int run(phy *phy, int (*phy_ops::*operation)(struct phy *phy), const char *what) {
  auto function = driver_ops<phy_ops>(phy->dev)->*operation;
  int err = function ? function(phy) : 0;
  if (err) dev_err(phy->dev, "PHY: Failed to %s %s: %d.\n", what, phy->dev->name, err);
  return err;
}

int switch_supply(const phy *phy, udevice *supply, bool on) {
  int err = regulator_set_enable_if_allowed(supply, on);
  if (err) dev_err(phy->dev, "PHY: Failed to %s regulator %s: %d.\n", on ? "enable" : "disable", supply->name, err);
  return err;
}

// The referenced node is either a provider, or one of its ports as a subnode: then the port's number becomes the first
// argument.
int find_provider(ofnode_phandle_args *args, udevice **providerp) {
  // This error is also the result if the parent is no provider either.
  int err = uclass_get_device_by_ofnode(UCLASS_PHY, args->node, providerp);
  if (!err) return 0;
  if (uclass_get_device_by_ofnode(UCLASS_PHY, ofnode_get_parent(args->node), providerp)) return err;
  // The shift below writes one element past the current arguments, so a full array is refused.
  if (args->args_count >= OF_MAX_PHANDLE_ARGS) return -EINVAL;
  // With reg = 2, the arguments {5} become {2, 5}, and an empty list becomes {2}, which
  // translate() takes as port 2.
  for (int i = args->args_count++; i > 0; i--) args->args[i] = args->args[i - 1];
  args->args[0] = ofnode_read_u32_default(args->node, "reg", ~0u);
  return 0;
}

// Without of_xlate, at most one argument is accepted: the port's number. No argument means port 0.
int translate(phy *phy, ofnode_phandle_args *args) {
  if (auto xlate = driver_ops<phy_ops>(phy->dev)->of_xlate) return xlate(phy, args);
  if (args->args_count > 1) return -EINVAL;
  phy->id = args->args_count ? args->args[0] : 0;
  return 0;
}

// Runs on each successful lookup. Consumers of the same port must end up with the same entry,
// since the counts in it are what they share. A missing supply is accepted; other regulator errors
// fail the lookup.
int register_port(const phy *phy) {
  udevice *supply;
  int err = device_get_supply_regulator(phy->dev, "phy-supply", &supply);
  if (err && err != -ENOENT) return err;
  if (counts_of(phy)) return 0;
  auto port = HeapPtr<phy_counts>::zeroed();
  if (!port) return -ENOMEM;
  port->id = phy->id;
  port->supply = err ? nullptr : supply;
  // From here on the list owns the entry, and phy_pre_remove() frees it.
  list_add(&port.release()->list, uclass_priv<list_head>(phy->dev));
  return 0;
}

// The list must be a valid empty one before the first lookup walks it in counts_of().
int phy_pre_probe(udevice *dev) {
  INIT_LIST_HEAD(uclass_priv<list_head>(dev));
  return 0;
}

int phy_pre_remove(udevice *dev) {
  for (phy_counts &port : ports_of(dev)) {
    list_del(&port.list);
    free(&port);
  }
  return 0;
}

bool present(const phy *phy) { return phy && phy->dev; }

constexpr log_category_t kCategory = log_category_t(UCLASS_PHY);

// Starts all PHYs in order. If one fails, `undo` is called for those before it.
int start_all(phy_bulk *bulk, int (*start)(phy *phy), int (*undo)(phy *phy), const char *what) {
  // If the PHY at index 2 fails, `undo` runs for 1 and then for 0. The failed one is left out, as
  // it has taken no count. Errors from `undo` are dropped in favour of the first one.
  for (uint i = 0; i < bulk->count; i++) {
    int err = start(&bulk->phys[i]);
    if (!err) continue;
    log_err(kCategory, "Can't %s PHY%d\n", what, i);
    while (i--) undo(&bulk->phys[i]);
    return err;
  }
  return 0;
}

// Goes on after a failure, so that the remaining PHYs are stopped too. The error codes are merged
// bit by bit: -19 and -22 give -17. Test the result for zero, not for a certain code.
int stop_all(phy_bulk *bulk, int (*stop)(phy *phy)) {
  int result = 0;
  for (uint i = 0; i < bulk->count; i++) result |= stop(&bulk->phys[i]);
  return result;
}

}  // namespace

int generic_phy_get_by_index_nodev(ofnode node, int index, phy *phy) {
  *phy = {};
  ofnode_phandle_args args;
  if (int err = ofnode_parse_phandle_with_args(node, "phys", "#phy-cells", 0, index, &args)) return err;
  // Filled in step by step and copied out at the end. If a step fails, the caller's handle keeps a
  // null `dev`, and later operations on it do nothing.
  struct phy found {};
  if (int err = find_provider(&args, &found.dev)) return err;
  if (int err = translate(&found, &args)) return err;
  if (int err = register_port(&found)) return err;
  *phy = found;
  return 0;
}

int generic_phy_get_by_index(udevice *dev, int index, phy *phy) {
  return generic_phy_get_by_index_nodev(dev_ofnode(dev), index, phy);
}

int generic_phy_get_by_name(udevice *dev, const char *phy_name, phy *phy) {
  // Leaves the handle without a PHY if the name isn't found.
  phy->dev = nullptr;
  int index = dev_read_stringlist_search(dev, "phy-names", phy_name);
  return index < 0 ? index : generic_phy_get_by_index(dev, index, phy);
}

int generic_phy_init(phy *phy) {
  if (!present(phy)) return 0;
  phy_counts *port = counts_of(phy);
  // Starting a PHY fails if its provider is gone, whereas generic_phy_exit() and
  // generic_phy_power_off() then return success.
  if (!port) return -ENODEV;
  if (!port->init_count)
    if (int err = run(phy, &phy_ops::init, "init")) return err;
  // Counted after the driver has succeeded, so that the next call tries again after a failure.
  port->init_count++;
  return 0;
}

int generic_phy_exit(phy *phy) {
  if (!present(phy)) return 0;
  phy_counts *port = counts_of(phy);
  // Calls without a matching init are accepted, and the count can't drop below zero.
  if (!port || !port->init_count) return 0;
  if (port->init_count == 1)
    if (int err = run(phy, &phy_ops::exit, "exit")) return err;
  port->init_count--;
  return 0;
}

int generic_phy_power_on(phy *phy) {
  if (!present(phy)) return 0;
  phy_counts *port = counts_of(phy);
  if (!port) return -ENODEV;
  if (!port->power_on_count) {
    // The supply comes first, as the driver's operation may need it. If that operation fails, the
    // supply is switched off again and no user is counted.
    if (int err = switch_supply(phy, port->supply, true)) return err;
    if (int err = run(phy, &phy_ops::power_on, "power on")) {
      switch_supply(phy, port->supply, false);
      return err;
    }
  }
  port->power_on_count++;
  return 0;
}

int generic_phy_power_off(phy *phy) {
  if (!present(phy)) return 0;
  phy_counts *port = counts_of(phy);
  if (!port || !port->power_on_count) return 0;
  if (port->power_on_count == 1)
    if (int err = run(phy, &phy_ops::power_off, "power off")) return err;
  // The reverse of power-on: the PHY first, then its supply. If the driver fails, count and supply
  // stay as they are. A regulator failure is logged but not returned.
  if (!--port->power_on_count) switch_supply(phy, port->supply, false);
  return 0;
}

// Modes aren't counted: for a shared port, the last call decides.
int generic_phy_set_mode(phy *phy, phy_mode mode, int submode) {
  if (!present(phy)) return 0;
  auto set_mode = driver_ops<phy_ops>(phy->dev)->set_mode;
  return set_mode ? set_mode(phy, mode, submode) : 0;
}

int generic_setup_phy(udevice *dev, phy *phy, int index) {
  if (!phy) return 0;
  if (int err = generic_phy_get_by_index(dev, index, phy)) return err;
  if (int err = generic_phy_init(phy)) return err;
  int err = generic_phy_power_on(phy);
  // Gives back the count taken by generic_phy_init().
  if (err) generic_phy_exit(phy);
  return err;
}

int generic_shutdown_phy(phy *phy) {
  if (!present(phy)) return 0;
  // If powering off fails, the PHY stays initialised.
  if (int err = generic_phy_power_off(phy)) return err;
  return generic_phy_exit(phy);
}

int generic_phy_get_bulk(udevice *dev, phy_bulk *bulk) {
  *bulk = {};
  ofnode node = dev_ofnode(dev);
  // The consumer may be a child of the node that lists the PHYs, so the parent is tried next.
  if (!ofnode_get_property(node, "phys")) node = ofnode_get_parent(node);
  if (!ofnode_valid(node) || !ofnode_get_property(node, "phys")) {
    log_err(kCategory, "%s : no phys property\n", __func__);
    return 0;
  }
  int count = ofnode_count_phandle_with_args(node, "phys", "#phy-cells", 0);
  if (count < 1) {
    log_err(kCategory, "%s : no phys found %d\n", __func__, count);
    return count;
  }
  auto phys = HeapPtr<phy>::zeroed(count);
  if (!phys) return -ENOMEM;
  bulk->phys = phys.release();
  // `count` grows with each success: if the second of three lookups fails, it is 1, and the bulk
  // operations touch just that valid handle.
  for (int i = 0; i < count; i++, bulk->count++) {
    int err = generic_phy_get_by_index_nodev(node, i, &bulk->phys[i]);
    if (!err) continue;
    log_err(kCategory, "Failed to get PHY%d for %s\n", i, dev->name);
    return err;
  }
  return 0;
}

int generic_phy_init_bulk(phy_bulk *bulk) { return start_all(bulk, generic_phy_init, generic_phy_exit, "init"); }
int generic_phy_exit_bulk(phy_bulk *bulk) { return stop_all(bulk, generic_phy_exit); }
int generic_phy_power_on_bulk(phy_bulk *bulk) {
  return start_all(bulk, generic_phy_power_on, generic_phy_power_off, "power on");
}
int generic_phy_power_off_bulk(phy_bulk *bulk) { return stop_all(bulk, generic_phy_power_off); }

// Stops at the first error. PHYs before it keep the new mode, as there is no old one to go back
// to.
int generic_phy_set_mode_bulk(phy_bulk *bulk, phy_mode mode, int submode) {
  for (uint i = 0; i < bulk->count; i++) {
    int err = generic_phy_set_mode(&bulk->phys[i], mode, submode);
    if (!err) continue;
    log_err(kCategory, "Can't set mode on PHY%d\n", i);
    return err;
  }
  return 0;
}

// The private data per provider is the list head that ports_of() walks.
UCLASS_DRIVER(phy) = {
    .name = "phy",
    .id = UCLASS_PHY,
    .pre_probe = phy_pre_probe,
    .pre_remove = phy_pre_remove,
    .per_device_auto = sizeof(list_head),
};

}  // namespace tarn
