// Block devices and partitions as UEFI handles.
#pragma once

#include <optional>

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

// An EFI system partition. The one where the variables are is the first that was found, until their file is read, which
// decides between several. When it goes, the next one that comes takes its place.
struct SystemPartition {
  enum uclass_id uclass_id;  // UCLASS_INVALID: none
  int devnum;
  u8 part;

  // Whether the store of variables has what is in the file there.
  enum { NOT_READ, UNREADABLE, READ } variables = NOT_READ;
  bool room_was_kept = false;  // for the variables of the firmware; or at least it was tried

  bool is(const SystemPartition &other) const {
    return uclass_id == other.uclass_id && devnum == other.devnum && part == other.part;
  }
};
extern SystemPartition efi_system_partition;
// Whether the handle is a partition of the disk that it lies on.
bool efi_is_beside_variables(const efi_object &handle);
// Those that are there, in the order in which they came; none behind the last. Reading one can take others away.
std::optional<SystemPartition> efi_system_partition_at(uint index);

[[nodiscard]] efi_status_t efi_disks_register();
// Looks again for the partitions of disks that couldn't be read: a single error must not hide a system.
void efi_disks_try_again();
// Listeners for devices that come and go.
[[nodiscard]] int efi_disk_probe(void *ctx, event *event);
[[nodiscard]] int efi_disk_remove(void *ctx, event *event);

bool efi_disk_is_removable(efi_handle_t handle);
efi_simple_file_system_protocol *efi_fs_from_path(const efi_device_path *full_path);
// The loader's name of the disk or partition, such as "mmc 1:2".
[[nodiscard]] efi_status_t efi_disk_get_device_name(efi_handle_t handle, char *buf, int size);

// Ties a handle and a device of the loader to each other. 0 or a negative error.
[[nodiscard]] int efi_link_dev(efi_handle_t handle, udevice *dev);
int efi_unlink_dev(efi_handle_t handle);

}  // namespace tarn
