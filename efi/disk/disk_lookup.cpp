// Looks up the disk of a handle or device path, and its properties.
#include <cstring>

#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "efi/device_path/device_path.h"
#include "efi/disk/disk.h"
#include "efi/memory/pool_owner.h"

namespace tarn {

// Answers questions about a disk from what is attached to its handle: installed protocols give the
// removable flag and the file system, the linked loader device gives the name. A device path is
// first resolved to such a handle. Results aren't cached, so each call sees the handle's present
// state.
bool efi_disk_is_removable(efi_handle_t handle) {
  auto *disk = efi_interface<efi_block_io>(handle, efi_block_io_guid);
  return disk && disk->media && disk->media->removable_media;
}

efi_simple_file_system_protocol *efi_fs_from_path(const efi_device_path *full_path) {
  PoolPtr<efi_device_path> device, file;
  if (efi_dp_split_file_path(full_path, device.out(), file.out()) != EFI_SUCCESS) return nullptr;
  efi_handle_t handle = efi_dp_find_obj(device.get(), nullptr, nullptr);
  return efi_interface<efi_simple_file_system_protocol>(handle, efi_simple_file_system_protocol_guid);
}

efi_status_t efi_disk_get_device_name(efi_handle_t handle, char *buf, int size) {
  if (!handle || !buf || size <= 0 || !handle->dev) return EFI_INVALID_PARAMETER;
  udevice *dev = handle->dev;
  const bool is_partition = device_get_uclass_id(dev) == UCLASS_PARTITION;
  if (!is_partition && device_get_uclass_id(dev) != UCLASS_BLK) return EFI_INVALID_PARAMETER;
  // The descriptor belongs to the whole disk, so a partition takes it from its parent and adds
  // only its own number.
  const auto *desc = uclass_plat<blk_desc>(is_partition ? dev_get_parent(dev) : dev);
  const char *interface = blk_get_uclass_name(desc->uclass_id);
  int length = is_partition ? snprintf(buf, size_t(size), "%s %d:%u", interface, desc->devnum,
                                       uint(plat<disk_part>(dev)->partnum))
                            : snprintf(buf, size_t(size), "%s %d", interface, desc->devnum);
  // snprintf returns the length of the full name without its terminator: "mmc 1:2" has 7
  // characters, so a `size` of 7 fails and 8 is enough.
  return length < 0 || length >= size ? EFI_INVALID_PARAMETER : EFI_SUCCESS;
}

}  // namespace tarn
