// The scan for bootable things: every method on every partition of every device, until something is found.
#include "boot/standard/bootflow.h"

#include "boot/standard/bootmeth.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

void set_device(bootflow_iter *iter, udevice *dev, int method_flags) {
  iter->dev = dev;
  iter->method_flags = method_flags;
}

// Moves the scan on from the global methods to the first device.
int leave_global_phase(bootflow_iter *iter) {
  iter->num_methods = iter->first_glob_method;
  iter->doing_global = false;
  udevice *dev;
  int method_flags;
  if (bootdev_setup_iter(iter, &dev, &method_flags)) return -ENODEV;
  set_device(iter, dev, method_flags);
  return 0;
}

int next_device(bootflow_iter *iter) {
  iter->part = iter->max_part = iter->first_bootable = 0;
  udevice *dev;
  int method_flags = 0;
  int error = iter->labels ? bootdev_next_label(iter, &dev, &method_flags) : bootdev_next_prio(iter, &dev);
  if (error || device_probe(dev)) return -ENODEV;
  set_device(iter, dev, method_flags);
  return 0;
}

// Moves on to the next method, partition or device.
int advance(bootflow_iter *iter) {
  if (iter->err == -ENODEV) return -ENODEV;
  if (!iter->doing_global) iter->dev = bootdev_current(iter);
  bool device_is_done = iter->err == -ESHUTDOWN || (!iter->doing_global && !iter->dev), had_no_device = false;
  if (!device_is_done && iter->cur_method + 1 < iter->num_methods) {
    iter->method = iter->method_order[++iter->cur_method];
    return 0;
  }
  if (iter->doing_global) {
    if (int error = leave_global_phase(iter)) return error;
    had_no_device = true;
  }
  if (!iter->num_methods) return -ENODEV;
  iter->cur_method = 0;
  iter->method = iter->method_order[0];
  if (had_no_device) return 0;
  if (!device_is_done && ++iter->part <= iter->max_part) return 0;
  return next_device(iter);
}

int check(bootflow_iter *iter, bootflow *bflow) {
  if (!iter->doing_global) return bootdev_get_bootflow(iter->dev, iter, bflow);
  set_device(iter, nullptr, 0);
  return bootmeth_get_bootflow(iter->method, bflow);
}

// Continues the scan until it finds a bootflow or ends.
int search(bootflow_iter *iter, bootflow *bflow) {
  for (;;) {
    iter->err = check(iter, bflow);
    if (!iter->err) return 0;
    if (iter->err == -ENODEV) iter->err = -ESHUTDOWN;  // one medium is missing; the scan goes on with the next
    bootflow_free(bflow);
    if (int error = advance(iter)) {
      iter->err = error;
      return error;
    }
  }
}

}  // namespace

void bootflow_init(bootflow *bflow, udevice *dev, udevice *method) { *bflow = {.dev = dev, .method = method}; }

void bootflow_free(bootflow *bflow) {
  for (char **text : {&bflow->name, &bflow->subdir, &bflow->fname, &bflow->buf, &bflow->fdt_fname}) {
    free(*text);
    *text = nullptr;
  }
}

void bootflow_iter_uninit(bootflow_iter *iter) {
  free(iter->method_order);
  free(iter->labels);
}

int bootflow_scan_first(bootflow_iter *iter, bool hunts, bootflow *bflow) {
  *iter = {.hunts = hunts};
  if (bootmeth_setup_iter_order(iter)) return -ENODEV;
  iter->method = iter->method_order[iter->cur_method];
  if (!iter->doing_global) {
    udevice *dev;
    int method_flags;
    if (bootdev_setup_iter(iter, &dev, &method_flags)) return -ENODEV;
    set_device(iter, dev, method_flags);
  }
  return search(iter, bflow);
}

int bootflow_scan_next(bootflow_iter *iter, bootflow *bflow) {
  if (int error = advance(iter)) return error;
  return search(iter, bflow);
}

int bootflow_boot(bootflow *bflow) {
  if (bflow->state != BOOTFLOWST_READY) return -EPROTO;
  int error = bootmeth_boot(bflow->method, bflow);
  return error ? error : -EFAULT;  // a successful boot does not return
}

int bootflow_run_boot(bootflow_iter *, bootflow *bflow) {
  printf("** Booting bootflow '%s' with %s\n", bflow->name, bflow->method->name);
  int error = bootflow_boot(bflow);
  printf("Boot failed (err=%d)\n", error);
  return error;
}

int bootflow_iter_check_blk(const bootflow_iter *iter) {
  uclass_id id = device_get_uclass_id(dev_get_parent(iter->dev));
  return id == UCLASS_ETH || id == UCLASS_BOOTSTD || id == UCLASS_QFW ? -EPROTONOSUPPORT : 0;
}

int bootflow_iter_check_net(const bootflow_iter *iter) {
  return device_get_uclass_id(dev_get_parent(iter->dev)) == UCLASS_ETH ? 0 : -EPROTONOSUPPORT;
}

}  // namespace tarn
