// Image handles: creating them, deleting them together with all that the images have opened, and listing them.
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "efi/device_path/device_path.h"
#include "efi/image/image.h"
#include "efi/image/leftovers.h"
#include "efi/memory/pool_owner.h"
#include "efi/runtime/runtime.h"

namespace tarn {

// An image consists of a handle object, which owns the device paths, and a separate information
// record, which is installed on the handle as a protocol. efi_setup_loaded_image builds both and
// gives them up to the caller only when everything has succeeded. efi_delete_image takes them
// apart again, in an order that keeps the program's memory valid as long as something may still
// call into it.
constinit efi_handle_t current_image = nullptr;
constinit bool efi_st_keep_devices = false;

namespace {

efi_status_t copy_paths(efi_loaded_image_obj *image, efi_loaded_image *info, efi_device_path *device,
                        const efi_device_path *file) {
  // The record and the object share this one copy, which is freed through the object in release().
  if (file && !(image->file_path = efi_dp_dup(file))) return EFI_OUT_OF_RESOURCES;
  info->file_path = image->file_path;
  if (!device) return EFI_SUCCESS;
  efi_device_path *rest;
  info->device_handle = efi_dp_find_obj(device, nullptr, &rest);
  // The object keeps the full path of device and file, while the record's path names only the
  // file. Without a device there is no full path, and the protocol is installed with a null
  // interface.
  image->device_path = efi_dp_append(device, file);
  return image->device_path ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES;
}

efi_status_t install_protocols(efi_loaded_image_obj *image, efi_loaded_image *info) {
  if (efi_status_t status = efi_add_protocol(&image->header, &efi_guid_loaded_image_device_path, image->device_path))
    return status;
  return efi_add_protocol(&image->header, &efi_guid_loaded_image, info);
}

// Deletes the handle, and frees its device paths.
efi_status_t release(efi_loaded_image_obj *image) {
  // The paths are read first, because deleting the handle may free the object. If the deletion
  // fails, the owners give them up again, since the remaining protocols still refer to them.
  PoolPtr<efi_device_path> device_path{image->device_path}, file_path{image->file_path};
  efi_status_t status = efi_delete_handle(&image->header);
  if (status != EFI_SUCCESS) {
    device_path.release();
    file_path.release();
  }
  return status;
}

}  // namespace

efi_status_t efi_setup_loaded_image(efi_device_path *device_path, const efi_device_path *file_path,
                                    efi_loaded_image_obj **handle, efi_loaded_image **info) {
  *handle = nullptr;
  *info = nullptr;
  auto record = HeapPtr<efi_loaded_image>::zeroed();
  auto image = HeapPtr<efi_loaded_image_obj>::zeroed();
  if (!record || !image) return EFI_OUT_OF_RESOURCES;
  image->header.type = EFI_OBJECT_TYPE_LOADED_IMAGE;
  record->revision = EFI_LOADED_IMAGE_PROTOCOL_REVISION;
  record->system_table = &systab;
  // From here on the object is in the list of handles, so on failure it has to go through
  // release() instead of being freed by its owner.
  efi_add_handle(&image->header);
  efi_status_t status = copy_paths(image.get(), record.get(), device_path, file_path);
  if (status == EFI_SUCCESS) status = install_protocols(image.get(), record.get());
  if (status != EFI_SUCCESS) {
    printf("ERROR: Failure to install protocols for loaded image\n");
    release(image.release());
    return status;
  }
  *handle = image.release();
  *info = record.release();
  return EFI_SUCCESS;
}

// The handle is deleted before the image's memory is freed, because a driver that gets disconnected from it may be in
// the image.
efi_status_t efi_delete_image(efi_loaded_image_obj *image, efi_loaded_image *info) {
  close_openings_of(&image->header);
  // If the handle can't be deleted, the record and the program's memory are left alone, because
  // they are still in use.
  if (efi_status_t status = release(image)) return status;
  // The base is null if loading failed before the program got memory. If leftovers can't be
  // removed, the pages stay allocated, and only the record is freed.
  if (info->image_base && forget_leftovers(info->image_base, info->image_size) == EFI_SUCCESS)
    efi_free_pages(reinterpret_cast<u64>(info->image_base), efi_size_in_pages(info->image_size));
  free(info);
  return EFI_SUCCESS;
}

void efi_print_image_infos(void *pc) {
  for (efi_object &object : all_handles()) {
    auto *info = efi_interface<efi_loaded_image>(&object, efi_guid_loaded_image);
    if (!info || !info->image_size) continue;  // the self-test has no image
    // The last address is inclusive: base 0x1000 with size 0x200 gives 0x11ff, and a `pc` of
    // 0x1010 is printed as offset 0x10.
    auto *base = static_cast<char *>(info->image_base), *last = base + info->image_size - 1;
    printf("UEFI image");
    printf(" [0x%p:0x%p]", base, last);
    if (pc && pc >= base && pc <= last) printf(" pc=0x%zx", size_t(static_cast<char *>(pc) - base));
    if (info->file_path) printf(" '%pD'", info->file_path);
    printf("\n");
  }
}

}  // namespace tarn
