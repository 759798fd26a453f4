// Cells: named areas of storage devices. Devices that use them refer to them in their device-tree node.
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/misc/misc.h"
#include "drivers/rtc/rtc.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// A cell's parent is the device, or a layout node inside it.
ofnode provider_node(ofnode cell) {
  ofnode parent = ofnode_get_parent(cell);
  return ofnode_device_is_compatible(parent, "fixed-layout") ? ofnode_get_parent(parent) : parent;
}

int get_provider(ofnode node, udevice **devp) {
  for (uclass_id id : {UCLASS_I2C_EEPROM, UCLASS_MISC, UCLASS_RTC}) {
    int error = uclass_get_device_by_ofnode(id, node, devp);
    if (error != -ENODEV && error != -EPFNOSUPPORT) return error;
  }
  return -ENODEV;
}

int transfer_result(int moved, size_t size) {
  if (moved < 0) return moved;
  return size_t(moved) == size ? 0 : -EIO;
}

}  // namespace

int nvmem_cell_get_by_index(udevice *dev, int index, nvmem_cell *cell) {
  ofnode_phandle_args args;
  if (int error = dev_read_phandle_with_args(dev, "nvmem-cells", nullptr, 0, index, &args)) return error;
  if (int error = get_provider(provider_node(args.node), &cell->nvmem)) return error;
  fdt_size_t size = FDT_SIZE_T_NONE;
  fdt_addr_t offset = ofnode_get_addr_size_index_notrans(args.node, 0, &size);
  if (offset == FDT_ADDR_T_NONE || size == FDT_SIZE_T_NONE) return -EINVAL;
  cell->offset = offset;
  cell->size = size;
  return 0;
}

int nvmem_cell_get_by_name(udevice *dev, const char *name, nvmem_cell *cell) {
  int index = dev_read_stringlist_search(dev, "nvmem-cell-names", name);
  return index < 0 ? index : nvmem_cell_get_by_index(dev, index, cell);
}

int nvmem_cell_read(nvmem_cell *cell, void *buf, size_t size) {
  if (size != cell->size) return -EINVAL;
  switch (device_get_uclass_id(cell->nvmem)) {
    case UCLASS_MISC: return transfer_result(misc_read(cell->nvmem, cell->offset, buf, size), size);
    case UCLASS_RTC: return dm_rtc_read(cell->nvmem, cell->offset, buf, size);
    default: return -ENOSYS;
  }
}

int nvmem_cell_write(nvmem_cell *cell, const void *buf, size_t size) {
  if (size != cell->size) return -EINVAL;
  switch (device_get_uclass_id(cell->nvmem)) {
    case UCLASS_MISC: return transfer_result(misc_write(cell->nvmem, cell->offset, buf, size), size);
    case UCLASS_RTC: return dm_rtc_write(cell->nvmem, cell->offset, buf, size);
    default: return -ENOSYS;
  }
}

}  // namespace tarn
