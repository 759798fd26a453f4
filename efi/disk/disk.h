// Block devices and partitions as UEFI handles.
#pragma once

#include "drivers/core/uclass.h"
#include "efi/api/block_io.h"
#include "efi/api/device_path.h"
#include "efi/api/file_system.h"
#include "efi/core/object.h"

namespace tarn {

struct event;

struct efi_disk_obj {
  efi_object header;
  efi_block_io ops;
  int dev_index;
  efi_block_io_media media;
  efi_device_path *dp;
  uint part;
  efi_simple_file_system_protocol *volume;
};

[[nodiscard]] efi_status_t efi_disks_register();
// Looks again for the partitions of disks that couldn't be read, because a single read error must not hide a system.
void efi_disks_try_again();
// Event listeners for devices that were probed or are removed.
[[nodiscard]] int efi_disk_probe(void *ctx, event *event);
[[nodiscard]] int efi_disk_remove(void *ctx, event *event);

bool efi_disk_is_removable(efi_handle_t handle);
efi_simple_file_system_protocol *efi_fs_from_path(const efi_device_path *full_path);
// The loader's name of the disk or partition, such as "mmc 1:2".
[[nodiscard]] efi_status_t efi_disk_get_device_name(efi_handle_t handle, char *buf, int size);

// Links a handle and a device of the loader to each other. Returns 0 or a negative error.
[[nodiscard]] int efi_link_dev(efi_handle_t handle, udevice *dev);
int efi_unlink_dev(efi_handle_t handle);

}  // namespace tarn
