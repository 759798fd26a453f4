// Makes device paths from the loader's names of devices, such as "mmc 0:1", "Net" or "Uart".
#include <cstring>

#include "drivers/block/partitions/part.h"
#include "efi/device_path/device_path.h"
#include "efi/image/boot_source.h"
#include "efi/memory/pool_owner.h"

namespace tarn {
namespace {

efi_status_t device_by_name(const char *dev, const char *devnr, efi_device_path **path) {
  if (!strcmp(dev, "Mem") || !strcmp(dev, "hostfs")) {
    void *image;
    size_t size;
    efi_get_image_parameters(&image, &size);
    *path = efi_dp_from_mem(EFI_RESERVED_MEMORY_TYPE, reinterpret_cast<u64>(image), size);
  } else if (!strcmp(dev, "Net")) {
    *path = efi_dp_from_eth();
  } else if (!strcmp(dev, "Uart")) {
    *path = efi_dp_from_uart();
  } else {
    blk_desc *desc;
    disk_partition info;
    int part = part_get_info_by_dev_and_name_or_num(dev, devnr, &desc, &info, 1);
    if (part < 0 || !desc) return EFI_INVALID_PARAMETER;
    *path = efi_dp_from_part(desc, part);
  }
  return *path ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES;
}

}  // namespace

efi_status_t efi_dp_from_name(const char *dev, const char *devnr, const char *path, efi_device_path **device,
                              efi_device_path **file) {
  if (path && !file) return EFI_INVALID_PARAMETER;
  PoolPtr<efi_device_path> device_path;
  if (efi_status_t status = device_by_name(dev, devnr, device_path.out())) return status;
  if (path) {
    *file = efi_dp_from_file(device_path.get(), path);
    if (!*file) return EFI_OUT_OF_RESOURCES;
  }
  if (device) *device = device_path.release();
  return EFI_SUCCESS;
}

}  // namespace tarn
