// Each active block device and partition of the loader has a UEFI handle.
#include "efi/disk/disk.h"

#include "common/console/log.h"
#include "common/events/event.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "efi/device_path/device_path.h"
#include "efi/disk/disk_io.h"
#include "efi/file_system/file_system.h"
#include "efi/memory/pool_owner.h"
#include "fs/fs.h"
#include "lib/error_codes.h"

namespace tarn {

namespace {

// Disks that were removed, but that programs may still access.
constinit list_head gone_disks = {&gone_disks, &gone_disks};

// The last disk with repeated read errors. Its other partitions aren't read twice, because that would take too long.
constinit const blk_desc *dying_disk = nullptr;

// The disk or partition that a handle is created for. A whole disk has partition number 0.
struct Extent {
  blk_desc *desc;
  uint part = 0;
  const disk_partition *info = nullptr;
  efi_handle_t disk = nullptr;  // for a partition: the handle of its disk

  bool is_system_partition() const { return info && info->bootable & PART_EFI_SYSTEM_PARTITION; }
  lbaint_t blocks() const { return info ? info->size : desc->lba; }
};

efi_device_path *path_of(const Extent &extent) {
  if (!extent.info) return efi_dp_from_part(extent.desc, 0);
  const auto *disk = efi_interface<efi_device_path>(extent.disk, efi_guid_device_path);
  PoolPtr<efi_device_path> node{efi_dp_part_node(extent.desc, int(extent.part))};
  return disk && node ? efi_dp_append_node(disk, node.get()) : nullptr;
}

void describe(efi_disk_obj &disk, const Extent &extent) {
  disk.part = extent.part;
  disk.dev_index = extent.desc->devnum;
  disk.ops = block_io_disk_template;
  disk.ops.media = &disk.media;
  disk.media = {.media_id = 1,
                .removable_media = extent.desc->removable != 0,
                .media_present = true,
                .logical_partition = extent.info != nullptr,
                .block_size = u32(extent.desc->blksz),
                .io_align = u32(extent.desc->blksz),
                .last_block = extent.blocks() - 1};
}

bool has_file_system(const Extent &extent) {
  if (!extent.info && extent.desc->part_type != PART_TYPE_UNKNOWN) return false;
  auto volume = fs::open(extent.desc, int(extent.part));
  if (volume || volume.error() != -EIO || dying_disk == extent.desc) return volume.has_value();
  // Try again, because a single read error must not hide the file system.
  const bool found = fs::open(extent.desc, int(extent.part)).has_value();
  if (!found) dying_disk = extent.desc;
  return found;
}

efi_status_t install_protocols(efi_disk_obj &disk, const Extent &extent) {
  efi_handle_t handle = &disk.header;
  const efi_guid_t *marker = extent.is_system_partition() ? &efi_system_partition_guid : nullptr;
  efi_status_t status = efi_install_multiple_protocol_interfaces(
      &handle, &efi_guid_device_path, disk.dp, &efi_block_io_guid, &disk.ops, marker, nullptr, nullptr);
  if (status != EFI_SUCCESS || !has_file_system(extent)) return status;
  status = efi_create_simple_file_system(extent.desc, int(extent.part), disk.dp, &disk.volume);
  return status != EFI_SUCCESS ? status : efi_add_protocol(handle, &efi_simple_file_system_protocol_guid, disk.volume);
}

// While a program is running, it may use interfaces of disks that were removed.
bool program_is_running() {
  for (efi_object &object : all_handles()) {
    if (object.type == EFI_OBJECT_TYPE_STARTED_IMAGE) return true;
  }
  return false;
}

void free_gone_disks() {
  if (program_is_running()) return;
  for (efi_object &object : list_range<&efi_object::link>(&gone_disks)) {
    auto *disk = reinterpret_cast<efi_disk_obj *>(&object);
    if (disk->volume && !efi_free_simple_file_system(disk->volume)) continue;
    list_del(&object.link);
    if (disk->dp) efi_free_pool(disk->dp);
    free(disk);
  }
}

efi_status_t delete_disk(efi_disk_obj *disk) {
  if (efi_status_t status = efi_withdraw_handle(&disk->header)) return status;
  disk->media.media_present = false;
  if (disk->volume) efi_end_simple_file_system(disk->volume);
  list_add_tail(&disk->header.link, &gone_disks);
  free_gone_disks();
  return EFI_SUCCESS;
}

efi_status_t efi_disk_add_dev(const Extent &extent, efi_disk_obj **result) {
  auto owner = HeapPtr<efi_disk_obj>::zeroed();
  if (!owner) return EFI_OUT_OF_RESOURCES;
  efi_disk_obj *disk = owner.release();
  efi_add_handle(&disk->header);
  describe(*disk, extent);
  disk->dp = path_of(extent);
  efi_status_t status = disk->dp ? install_protocols(*disk, extent) : EFI_OUT_OF_RESOURCES;
  if (status != EFI_SUCCESS) {
    delete_disk(disk);
    return status;
  }
  *result = disk;
  return EFI_SUCCESS;
}

efi_handle_t handle_of(udevice *dev) {
  void *handle;
  return dev_tag_get_ptr(dev, DM_TAG_EFI, &handle) ? nullptr : static_cast<efi_handle_t>(handle);
}

int tie(efi_disk_obj *disk, udevice *dev) {
  int error = efi_link_dev(&disk->header, dev);
  if (error) delete_disk(disk);
  return error;
}

// Errors are only reported, because the other partitions must still be added.
void add_partition(udevice *dev) {
  const auto &part = *plat<disk_part>(dev);
  udevice *parent = dev_get_parent(dev);
  const Extent extent{.desc = uclass_plat<blk_desc>(parent),
                      .part = uint(part.partnum),
                      .info = &part.gpt_part_info,
                      .disk = handle_of(parent)};
  efi_disk_obj *disk;
  if (!extent.blocks() || efi_disk_add_dev(extent, &disk) != EFI_SUCCESS || tie(disk, dev))
    log_err(LOGC_EFI, "Adding partition for %s failed\n", dev->name);
}

// Adds the partitions that have no handle yet.
void add_partitions(udevice *disk) {
  for (udevice &child : children(disk)) {
    if (device_get_uclass_id(&child) == UCLASS_PARTITION && device_active(&child) && !handle_of(&child))
      add_partition(&child);
  }
}

int add_disk(udevice *dev) {
  const Extent extent{.desc = uclass_plat<blk_desc>(dev)};
  if (!extent.blocks()) {
    log_notice(LOGC_EFI, "Disk %s not ready\n", dev->name);
    return -EIO;
  }
  if (dying_disk == extent.desc) dying_disk = nullptr;  // it may be another disk now
  efi_disk_obj *disk;
  efi_status_t status = efi_disk_add_dev(extent, &disk);
  if (status == EFI_SUCCESS) return tie(disk, dev);
  if (status == EFI_NOT_READY) return 0;
  log_err(LOGC_EFI, "Adding disk for %s failed (err=%ld/%#lx)\n", dev->name, long(status), ulong(status));
  return -EIO;
}

// Disks that are provided by applications have handles already.
bool belongs_to_application(const udevice *dev) { return uclass_plat<blk_desc>(dev)->uclass_id == UCLASS_EFI_LOADER; }

bool is_loaders_disk(const efi_object &handle) {
  if (!handle.dev) return false;
  const uclass_id id = device_get_uclass_id(handle.dev);
  return id == UCLASS_PARTITION || (id == UCLASS_BLK && !belongs_to_application(handle.dev));
}

// Before a system starts, discards the records of what programs have opened on the loader's disks. Otherwise these
// devices would stay active, and could access memory that already belongs to the system. The programs aren't notified,
// because they may no longer exist.
int release_disks(void *, event *) {
  for (efi_object &handle : all_handles()) {
    if (!is_loaders_disk(handle)) continue;
    for (efi_handler &handler : protocols_of(&handle)) {
      for (auto &item : openings(&handler)) drop_opening(&item);
    }
  }
  return 0;
}
EVENT_LISTENER(EVT_SYSTEM_STARTS, release_disks);

int remove_handle(udevice *dev) {
  efi_handle_t handle = handle_of(dev);
  if (device_get_uclass_id(dev) == UCLASS_BLK && belongs_to_application(dev)) return efi_unlink_dev(handle);
  if (delete_disk(reinterpret_cast<efi_disk_obj *>(handle)) != EFI_SUCCESS) return -EBUSY;
  return dev_tag_del(dev, DM_TAG_EFI);
}

}  // namespace

// The partitions of a new disk are probed before the disk gets its handle, so they are added together with it.
// Partitions that are found later, as after a new partition table, are added one by one. So are those of an
// application's disk, whose handle is older than its device.
int efi_disk_probe(void *, event *event) {
  udevice *dev = event->data.dm.dev;
  const uclass_id id = device_get_uclass_id(dev);
  if (id == UCLASS_PARTITION && handle_of(dev_get_parent(dev))) add_partition(dev);
  if (id != UCLASS_BLK) return 0;
  if (!belongs_to_application(dev))
    if (int error = add_disk(dev)) return error;
  if (handle_of(dev)) add_partitions(dev);
  return 0;
}

int efi_disk_remove(void *, event *event) {
  udevice *dev = event->data.dm.dev;
  const uclass_id id = device_get_uclass_id(dev);
  if ((id != UCLASS_BLK && id != UCLASS_PARTITION) || !handle_of(dev)) return 0;
  int error = 0;
  // Partitions are removed before the disk itself. If a removal fails, they are added again, with new handles.
  if (id == UCLASS_BLK) {
    for (udevice &child : children(dev)) {
      if (!error && handle_of(&child)) error = remove_handle(&child);
    }
  }
  if (!error) error = remove_handle(dev);
  if (error && id == UCLASS_BLK) add_partitions(dev);
  return error;
}

void efi_disks_try_again() {
  for (udevice &dev : devices(UCLASS_BLK))
    // Errors are ignored, because the next call tries again.
    if (device_active(&dev) && uclass_plat<blk_desc>(&dev)->partitions_missing) (void)blk_probe(&dev);
}

efi_status_t efi_disks_register() {
  efi_disks_try_again();
  uclass_probe_all(UCLASS_BLK);
  return EFI_SUCCESS;
}

int efi_link_dev(efi_handle_t handle, udevice *dev) {
  if (int error = dev_tag_set_ptr(dev, DM_TAG_EFI, handle)) return error;
  handle->dev = dev;
  return 0;
}

int efi_unlink_dev(efi_handle_t handle) {
  int error = dev_tag_del(handle->dev, DM_TAG_EFI);
  if (!error) handle->dev = nullptr;
  return error;
}

}  // namespace tarn
