// The clock class: looking clocks up, operating them, and applying the defaults that the device tree assigns.
#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Fills clock handles from device-tree properties, passes operations on to the driver of the
// handle's device, and applies the assigned parents and rates. A lookup stores the provider's
// device and an id in the caller's handle. Operations such as enabling or setting a rate then swap
// the handle for the record registered under that id, so that its users share one enable count and
// one cached rate. The device hierarchy serves as the clock tree: enabling goes up to the parents
// first, disabling goes up last, and forgetting rates goes down.
const clk_ops *operations(const clk *clock) { return driver_ops<clk_ops>(clock->dev); }

bool is_clock(const udevice *dev) { return dev && device_get_uclass_id(dev) == UCLASS_CLK; }

// Returns the record that all handles of this clock share, or null if the provider has none.
clk *registered_record(clk *clock) {
  // Id 0 is what default_xlate stores for a reference without argument cells, so it can't identify
  // one record in the search.
  if (!clock->id) return nullptr;
  clk *record = dev_get_clk_ptr(clock->dev);
  // The class-wide search is skipped if the handle already is the record. A failed search yields
  // null, although `record` may still point to the record of the provider's device, which has
  // another id.
  return record == clock || !clk_get_by_id(clock->id, &record) ? record : nullptr;
}

clk *record_or_handle(clk *clock) { return registered_record(clock) ?: clock; }

// Reads a reference with at most one argument cell; a provider with more needs its own of_xlate.
// Drivers register their clocks under ids from clk_provider_id, too, so the handle's id finds
// their record.
int default_xlate(clk *clock, const ofnode_phandle_args &args) {
  if (args.args_count > 1) return -EINVAL;
  clock->id = args.args_count ? clk_provider_id(clock->dev, args.args[0]) : 0;
  clock->data = 0;
  return 0;
}

int request_from_provider(ofnode_phandle_args *args, clk *clock) {
  udevice *provider;
  if (int err = uclass_get_device_by_ofnode(UCLASS_CLK, args->node, &provider)) return err;
  clock->dev = provider;
  auto xlate = operations(clock) ? operations(clock)->of_xlate : nullptr;
  if (int err = xlate ? xlate(clock, args) : default_xlate(clock, *args)) return err;
  return clk_request(provider, clock);
}

int get_by_property(ofnode node, const char *property, int index, clk *clock) {
  clock->dev = nullptr;
  ofnode_phandle_args args;
  int err = ofnode_parse_phandle_with_args(node, property, "#clock-cells", 0, index, &args);
  if (!err) err = request_from_provider(&args, clock);
  // The provider's device is stored before of_xlate and the request can fail, so it is taken out
  // again: after an error, `dev` is null.
  if (err) clock->dev = nullptr;
  return err;
}

// Rates below a changed clock may derive from it, so the walk goes down through the clock devices.
// Zero means not cached, which makes clk_get_parent_rate ask the driver again.
void forget_cached_rates(clk *clock) {
  if (!clock) return;
  clock->rate = 0;
  for (udevice &child : children(clock->dev))
    if (is_clock(&child)) forget_cached_rates(dev_get_clk_ptr(&child));
}

bool is_below(const udevice *dev, const udevice *ancestor) {
  for (; dev; dev = dev->parent)
    if (dev == ancestor) return true;
  return false;
}

// A provider's own clocks can only be set after its probe. All others must be set before the device's probe.
bool belongs_to_stage(const udevice *dev, const clk &clock, clk_defaults_stage stage) {
  // Both sides are truth values: in the PRE stage a clock of another device matches, in the other
  // stages a clock of `dev` itself. With PRE and clock.dev == dev, true == false gives false, and
  // the clock is left to a later stage.
  return (stage == CLK_DEFAULTS_PRE) == (clock.dev != dev);
}

int set_default_parents(udevice *dev, clk_defaults_stage stage) {
  int count = dev_count_phandle_with_args(dev, "assigned-clock-parents", "#clock-cells", 0);
  for (int i = 0; i < count; ++i) {
    clk parent{}, clock{};
    int err = clk_get_by_indexed_prop(dev, "assigned-clock-parents", i, &parent);
    if (err == -ENOENT) continue;  // an empty entry
    if (err) return err;
    err = clk_get_by_indexed_prop(dev, "assigned-clocks", i, &clock);
    if (err == -EPROBE_DEFER) continue;
    if (err) return err;
    if (!belongs_to_stage(dev, clock, stage)) continue;
    err = clk_set_parent(&clock, &parent);
    if (err < 0 && err != -ENOSYS) return err;
  }
  return 0;
}

// Whether an error from setting the rate means that the clock's rate can't be changed at all; the device has to use it
// as it is. The secure firmware may deny changes or not support them.
bool is_fixed(int error) { return error == -ENOSYS || error == -EACCES || error == -EOPNOTSUPP; }

int set_default_rates(udevice *dev, clk_defaults_stage stage) {
  int size = dev_read_size(dev, "assigned-clock-rates");
  // The cast keeps the division signed: an error such as -22 becomes -5 and leaves below like an
  // empty property, while a size of 12 gives 3 rates.
  int count = size / int(sizeof(u32));
  if (count <= 0) return 0;
  auto rates = HeapPtr<u32>::zeroed(count);
  if (!rates) return -ENOMEM;
  int result = dev_read_u32_array(dev, "assigned-clock-rates", rates.get(), count);
  if (result) return result;

  for (int i = 0; i < count; ++i) {
    if (!rates[i]) continue;
    clk clock{};
    result = clk_get_by_indexed_prop(dev, "assigned-clocks", i, &clock);
    if (result == -EPROBE_DEFER) result = 0;
    else if (!result && belongs_to_stage(dev, clock, stage)) {
      ulong rate = clk_set_rate(&clock, rates[i]);
      // A rate and a negative error share one ulong. For a fixed clock there is a warning and the
      // loop goes on; another error ends it and leaves the remaining clocks untouched.
      if (clk_rate_is_error(rate)) {
        dev_warn(dev, "failed to set rate on clock index %d (%ld) (error = %d)\n", i, clock.id, int(rate));
        if (!is_fixed(int(rate))) return int(rate);
      }
    }
  }
  return result < 0 ? result : 0;
}

int clk_post_probe(udevice *dev) {
  (void)clk_set_defaults(dev, CLK_DEFAULTS_POST);  // on failure, the clocks keep their present rates
  return 0;
}

}  // namespace

int clk_get_by_index(udevice *dev, int index, clk *clock) {
  return clk_get_by_index_nodev(dev_ofnode(dev), index, clock);
}

int clk_get_by_index_nodev(ofnode node, int index, clk *clock) { return get_by_property(node, "clocks", index, clock); }

int clk_get_by_name(udevice *dev, const char *name, clk *clock) {
  return clk_get_by_name_nodev(dev_ofnode(dev), name, clock);
}

int clk_get_by_name_nodev(ofnode node, const char *name, clk *clock) {
  clock->dev = nullptr;
  int index = name ? ofnode_stringlist_search(node, "clock-names", name) : 0;
  return index < 0 ? index : clk_get_by_index_nodev(node, index, clock);
}

int clk_get_by_indexed_prop(udevice *dev, const char *prop_name, int index, clk *clock) {
  return get_by_property(dev_ofnode(dev), prop_name, index, clock);
}

int clk_get_bulk(udevice *dev, clk_bulk *bulk) {
  *bulk = {};
  int count = dev_count_phandle_with_args(dev, "clocks", "#clock-cells", 0);
  if (count <= 0) return count;
  auto clocks = HeapPtr<clk>::zeroed(count);
  if (!clocks) return -ENOMEM;
  for (int i = 0; i < count; ++i) {
    int err = clk_get_by_index(dev, i, &clocks[i]);
    if (!err) continue;
    // Nothing was enabled here, so nothing may be disabled: others may use these clocks.
    while (i--) clk_free(&clocks[i]);
    return err;
  }
  *bulk = {clocks.release(), uint(count)};
  return 0;
}

clk *devm_clk_get(udevice *dev, const char *id) {
  auto clock = HeapPtr<clk>::zeroed();
  if (!clock) return error_pointer<clk>(-ENOMEM);
  if (int err = clk_get_by_name(dev, id, clock.get())) return error_pointer<clk>(err);
  return clock.release();
}

int clk_get_by_id(ulong id, clk **clkp) {
  uclass *uc;
  if (int err = uclass_get(UCLASS_CLK, &uc)) return err;
  for (udevice &dev : devices(uc)) {
    clk *record = dev_get_clk_ptr(&dev);
    if (!record || record->id != id) continue;
    *clkp = record;
    return 0;
  }
  return -ENOENT;
}

int clk_request(udevice *dev, clk *clock) {
  if (!clock) return 0;
  clock->dev = dev;
  const clk_ops *ops = operations(clock);
  return ops && ops->request ? ops->request(clock) : 0;
}

int clk_free(clk *clock) {
  if (!clk_valid(clock)) return 0;
  const clk_ops *ops = operations(clock);
  return ops && ops->rfree ? ops->rfree(clock) : 0;
}

clk *dev_get_clk_ptr(udevice *dev) { return uclass_priv<clk>(dev); }

ulong clk_get_rate(clk *clock) {
  if (!clk_valid(clock)) return 0;
  clock = record_or_handle(clock);
  const clk_ops *ops = operations(clock);
  return ops && ops->get_rate ? ops->get_rate(clock) : ulong(-ENOSYS);
}

clk *clk_get_parent(clk *clock) {
  if (!clk_valid(clock)) return nullptr;
  udevice *parent = dev_get_parent(clock->dev);
  clk *record = is_clock(parent) ? dev_get_clk_ptr(parent) : nullptr;
  return record ? record : error_pointer<clk>(-ENODEV);
}

s64 clk_get_parent_rate(clk *clock) {
  if (!clk_valid(clock)) return 0;
  clk *parent = clk_get_parent(clock);
  if (is_error(parent)) return -ENODEV;
  const clk_ops *ops = operations(parent);
  if (!ops || !ops->get_rate) return -ENOSYS;
  // Without a cached rate, clk_get_rate may come back here through clk_generic_get_rate, one level
  // up each time, until a driver knows its own rate. Errors are not cached.
  if (parent->rate && !(parent->flags & CLK_RATE_UNCACHED)) return parent->rate;
  ulong rate = clk_get_rate(parent);
  if (!clk_rate_is_error(rate)) parent->rate = rate;
  return rate;
}

ulong clk_generic_get_rate(clk *clock) { return clk_get_parent_rate(clock); }

ulong clk_set_rate(clk *clock, ulong rate) {
  if (!clk_valid(clock)) return 0;
  auto can_set = [](const clk *each) { return operations(each) && operations(each)->set_rate; };
  clock = record_or_handle(clock);
  if (!can_set(clock)) {
    // A clock that can't set its rate may hand the request to its direct parent, but no further.
    // The gate ck_ker_ltdc is such a clock.
    if (!(clock->flags & CLK_RATE_FROM_PARENT)) return -ENOSYS;
    clock = clk_get_parent(clock);
    if (is_error(clock)) return -ENODEV;
    if (!can_set(clock)) return -ENOSYS;
  }
  // Dropped before the driver acts, so that no old rate outlives the change. The walk starts at
  // the clock that changes, which may be the parent, and so reaches that one's other children,
  // too.
  forget_cached_rates(clock);
  return operations(clock)->set_rate(clock, rate);
}

int clk_set_parent(clk *clock, clk *parent) {
  if (!clk_valid(clock)) return 0;
  clock = record_or_handle(clock);
  if (clk_valid(parent)) parent = record_or_handle(parent);
  const clk_ops *ops = operations(clock);
  if (!ops || !ops->set_parent) return -ENOSYS;
  // The driver goes first, so that after an error the device hierarchy stays as it was. Parent
  // lookups read that hierarchy, hence the move below.
  if (int err = ops->set_parent(clock, parent)) return err;
  // Clocks of one provider may share its device, which can't become its own child.
  if (!clk_valid(parent) || is_below(parent->dev, clock->dev)) return 0;
  return device_reparent(clock->dev, parent->dev);
}

int clk_enable(clk *clock) {
  if (!clk_valid(clock)) return 0;
  clk *record = registered_record(clock);
  if (record) {
    // A running clock is counted without touching its parent: after two calls, this record has a
    // count of 2 but has added just 1 to its parent's.
    if (record->enable_count > 0) {
      ++record->enable_count;
      return 0;
    }
    udevice *parent = dev_get_parent(record->dev);
    if (is_clock(parent)) {
      if (int err = clk_enable(dev_get_clk_ptr(parent))) {
        printf("Enable %s failed\n", parent->name);
        return err;
      }
    }
  }
  clk *target = record ?: clock;
  const clk_ops *ops = operations(target);
  if (ops && ops->enable) {
    if (int err = ops->enable(target)) {
      printf("Enable %s failed\n", clock->dev->name);
      return err;
    }
  }
  if (record) ++record->enable_count;
  return 0;
}

int clk_disable(clk *clock) {
  if (!clk_valid(clock)) return 0;
  clk *record = registered_record(clock);
  if (record) {
    if (record->flags & CLK_CRITICAL) return 0;
    if (!record->enable_count) {
      printf("clk %s already disabled\n", record->dev->name);
      return 0;
    }
    if (--record->enable_count > 0) return 0;
  }
  clk *target = record ?: clock;
  const clk_ops *ops = operations(target);
  if (ops && ops->disable)
    if (int err = ops->disable(target)) return err;
  // In clk_enable, only a registered clock took a use of its parent, so only such a clock gives
  // one back. For others, the null parent ends the call.
  udevice *parent = record ? dev_get_parent(record->dev) : nullptr;
  if (!is_clock(parent)) return 0;
  int err = clk_disable(dev_get_clk_ptr(parent));
  if (err) printf("Disable %s failed\n", parent->name);
  return err;
}

int clk_enable_bulk(clk_bulk *bulk) {
  for (uint i = 0; i < bulk->count; ++i) {
    int err = clk_enable(&bulk->clks[i]);
    // A clock that can't be switched doesn't stop the others. On another error at position i, the
    // clocks from i - 1 down to 0 are disabled again.
    if (err >= 0 || err == -ENOSYS) continue;
    while (i--) clk_disable(&bulk->clks[i]);
    return err;
  }
  return 0;
}

// Meant for handles that were enabled: it disables before it frees, so on clocks that were merely
// looked up it would take a use away from others. An error stops it with the remaining clocks
// still held.
int clk_release_all(clk *clks, int count) {
  for (int i = 0; i < count; ++i) {
    if (!clk_valid(&clks[i])) continue;
    int err = clk_disable(&clks[i]);
    if (err && err != -ENOSYS) return err;
    clk_free(&clks[i]);
  }
  return 0;
}

int clk_set_defaults(udevice *dev, clk_defaults_stage stage) {
  if (!dev_has_ofnode(dev)) return 0;
  if (!(gd->flags & GD_FLG_RELOC) && stage != CLK_DEFAULTS_POST_FORCE) return 0;
  // Parents go first, because the rate has to be set on the parent that the clock then has.
  if (int err = set_default_parents(dev, stage)) return err;
  return set_default_rates(dev, stage);
}

UCLASS_DRIVER(clk) = {.name = "clk", .id = UCLASS_CLK, .post_probe = clk_post_probe};

}  // namespace tarn
