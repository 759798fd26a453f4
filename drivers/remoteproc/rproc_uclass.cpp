// The class of auxiliary processors.
#include <cstring>

#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/remoteproc/remoteproc.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

const dm_rproc_ops *operations(const udevice *dev) { return driver_ops<dm_rproc_ops>(dev); }

bool is_name_taken(const udevice *dev, const char *name) {
  for (udevice &other : devices(dev->uclass)) {
    const char *taken = uclass_plat<dm_rproc_uclass_pdata>(&other)->name;
    if (&other != dev && taken && !strcmp(taken, name)) return true;
  }
  return false;
}

int rproc_pre_probe(udevice *dev) {
  auto data = uclass_plat<dm_rproc_uclass_pdata>(dev);
  auto given = static_cast<const dm_rproc_uclass_pdata *>(dev_get_plat(dev));
  if (!dev_has_ofnode(dev) && given) *data = *given;
  else *data = {.name = dev_read_string(dev, "remoteproc-name"), .mem_type = RPROC_INTERNAL_MEMORY_MAPPED};
  if (!data->name) data->name = dev->name;
  if (is_name_taken(dev, data->name)) return -EINVAL;
  auto ops = operations(dev);
  return ops && ops->load && ops->start ? 0 : -EINVAL;
}

int rproc_post_probe(udevice *dev) {
  auto ops = operations(dev);
  if (!ops) return -EINVAL;
  return ops->init ? ops->init(dev) : 0;
}

int run_operation(int id, int (*dm_rproc_ops::*operation)(udevice *)) {
  udevice *dev;
  if (int error = uclass_get_device_by_seq(UCLASS_REMOTEPROC, id, &dev)) return error;
  auto function = operations(dev)->*operation;
  return function ? function(dev) : -ENOSYS;
}

}  // namespace

bool rproc_is_initialized() {
  for (udevice &dev : devices(UCLASS_REMOTEPROC))
    if (!device_active(&dev)) return false;
  return true;
}

int rproc_init() {
  if (rproc_is_initialized()) return -EINVAL;
  for (udevice &dev : devices(UCLASS_REMOTEPROC))
    if (int error = device_probe(&dev)) return error;
  return 0;
}

int rproc_dev_init(int id) {
  udevice *dev;
  return uclass_get_device_by_seq(UCLASS_REMOTEPROC, id, &dev);
}

int rproc_load(int id, ulong addr, ulong size) {
  udevice *dev;
  if (int error = uclass_get_device_by_seq(UCLASS_REMOTEPROC, id, &dev)) return error;
  return operations(dev)->load(dev, addr, size);
}

int rproc_start(int id) { return run_operation(id, &dm_rproc_ops::start); }
int rproc_stop(int id) { return run_operation(id, &dm_rproc_ops::stop); }
int rproc_reset(int id) { return run_operation(id, &dm_rproc_ops::reset); }
int rproc_ping(int id) { return run_operation(id, &dm_rproc_ops::ping); }
int rproc_is_running(int id) { return run_operation(id, &dm_rproc_ops::is_running); }

UCLASS_DRIVER(rproc) = {
    .name = "remoteproc",
    .id = UCLASS_REMOTEPROC,
    .pre_probe = rproc_pre_probe,
    .post_probe = rproc_post_probe,
    .per_device_plat_auto = sizeof(dm_rproc_uclass_pdata),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
