// The reset class: looking reset lines up and switching them, one at a time or as a set.
#include "common/heap/owner.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device_read.h"
#include "drivers/reset/reset.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Operation = int (*)(reset_ctl *ctl);

int run(Operation reset_ops::*operation, reset_ctl *ctl) {
  auto function = driver_ops<reset_ops>(ctl->dev)->*operation;
  return function ? function(ctl) : 0;
}

int run_on_all(Operation reset_ops::*operation, reset_ctl_bulk *bulk) {
  for (uint i = 0; i < bulk->count; i++) {
    if (int ret = run(operation, &bulk->resets[i]); ret < 0) return ret;
  }
  return 0;
}

int translate(reset_ctl *ctl, ofnode_phandle_args *args) {
  if (auto xlate = driver_ops<reset_ops>(ctl->dev)->of_xlate) return xlate(ctl, args);
  if (args->args_count != 1) return -EINVAL;
  ctl->id = args->args[0];
  return 0;
}

}  // namespace

int reset_get_by_index_nodev(ofnode node, int index, reset_ctl *ctl) {
  *ctl = {};
  ofnode_phandle_args args;
  if (int ret = ofnode_parse_phandle_with_args(node, "resets", "#reset-cells", 0, index, &args)) return ret;
  udevice *provider;
  if (int ret = uclass_get_device_by_ofnode(UCLASS_RESET, args.node, &provider)) return ret;
  ctl->dev = provider;
  int ret = translate(ctl, &args);
  if (!ret) ret = run(&reset_ops::request, ctl);
  if (ret) ctl->dev = nullptr;
  return ret;
}

int reset_get_by_index(udevice *dev, int index, reset_ctl *ctl) {
  return reset_get_by_index_nodev(dev_ofnode(dev), index, ctl);
}

int reset_get_by_name(udevice *dev, const char *name, reset_ctl *ctl) {
  ctl->dev = nullptr;
  int index = name ? dev_read_stringlist_search(dev, "reset-names", name) : 0;
  return index < 0 ? index : reset_get_by_index(dev, index, ctl);
}

int reset_get_bulk(udevice *dev, reset_ctl_bulk *bulk) {
  *bulk = {};
  int count = dev_count_phandle_with_args(dev, "resets", "#reset-cells", 0);
  if (count <= 0) return count;
  auto resets = HeapPtr<reset_ctl>::zeroed(count);
  if (!resets) return -ENOMEM;
  for (int i = 0; i < count; i++) {
    if (int ret = reset_get_by_index(dev, i, &resets[i]); ret < 0) {
      reset_release_all(resets.get(), i);
      return ret;
    }
  }
  *bulk = {.resets = resets.release(), .count = uint(count)};
  return 0;
}

int reset_free(reset_ctl *ctl) { return run(&reset_ops::rfree, ctl); }
int reset_assert(reset_ctl *ctl) { return run(&reset_ops::rst_assert, ctl); }
int reset_deassert(reset_ctl *ctl) { return run(&reset_ops::rst_deassert, ctl); }
int reset_assert_bulk(reset_ctl_bulk *bulk) { return run_on_all(&reset_ops::rst_assert, bulk); }
int reset_deassert_bulk(reset_ctl_bulk *bulk) { return run_on_all(&reset_ops::rst_deassert, bulk); }

int reset_pulse(reset_ctl *ctl, ulong microseconds) {
  (void)reset_assert(ctl);  // a device that can't be reset works all the same
  udelay(microseconds);
  return reset_deassert(ctl);
}

int reset_release_all(reset_ctl *ctls, int count) {
  for (int i = 0; i < count; i++) {
    if (!ctls[i].dev) continue;
    if (int ret = reset_free(&ctls[i])) return ret;
  }
  return 0;
}

UCLASS_DRIVER(reset) = {.name = "reset", .id = UCLASS_RESET};

}  // namespace tarn
