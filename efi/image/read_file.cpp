// Reads files from a file system, or through a protocol that an application provides.
#include "efi/image/read_file.h"

#include "common/heap/owner.h"
#include "efi/api/image.h"
#include "efi/core/bracket.h"
#include "efi/device_path/device_path.h"
#include "efi/file_system/file_system.h"

namespace tarn {
namespace {

efi_status_t allocate(FileContents *file, size_t size) {
  u64 address = 0;
  if (efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_BOOT_SERVICES_DATA, efi_size_in_pages(size), &address))
    return EFI_OUT_OF_RESOURCES;
  *file = {reinterpret_cast<void *>(address), size};
  return EFI_SUCCESS;
}

efi_status_t read_from_file_system(efi_device_path *path, FileContents *file) {
  efi_file_handle *handle = efi_file_from_path(path);
  if (!handle) return EFI_NOT_FOUND;
  ScopeExit close{[&] { efi_call(handle->close, handle); }};
  u64 size;
  if (efi_status_t status = efi_file_size(handle, &size)) return status;
  if (!size) return EFI_LOAD_ERROR;
  if (efi_status_t status = allocate(file, size)) return status;
  size_t done = size;
  efi_status_t status = efi_call(handle->read, handle, &done, file->data);
  if (status == EFI_SUCCESS && done != size) status = EFI_DEVICE_ERROR;
  if (status != EFI_SUCCESS) file->free();
  return status;
}

efi_load_file_protocol *load_file_protocol(efi_handle_t device, bool boot_policy) {
  auto *protocol = efi_interface<efi_load_file_protocol>(device, efi_guid_load_file_protocol);
  return protocol || boot_policy ? protocol
                                 : efi_interface<efi_load_file_protocol>(device, efi_guid_load_file2_protocol);
}

efi_status_t read_from_protocol(efi_load_file_protocol *protocol, efi_device_path *rest, bool boot_policy,
                                FileContents *file) {
  size_t size = 0;
  auto load = [&](void *buffer) { return efi_call(protocol->load_file, protocol, rest, boot_policy, &size, buffer); };
  efi_status_t status = load(nullptr);
  if (status != EFI_BUFFER_TOO_SMALL) return status == EFI_SUCCESS ? EFI_LOAD_ERROR : status;
  if ((status = allocate(file, size))) return status;
  status = load(file->data);
  if (status == EFI_SUCCESS && size > file->size) status = EFI_LOAD_ERROR;
  if (status != EFI_SUCCESS) file->free();
  return status;
}

}  // namespace

efi_status_t read_file_by_path(bool boot_policy, efi_device_path *path, FileContents *file) {
  efi_device_path *rest;
  efi_handle_t device = efi_dp_find_obj(path, nullptr, &rest);
  if (!device) return EFI_NOT_FOUND;
  if (efi_search_protocol(device, &efi_simple_file_system_protocol_guid, nullptr) == EFI_SUCCESS)
    return read_from_file_system(path, file);
  efi_load_file_protocol *protocol = load_file_protocol(device, boot_policy);
  return protocol ? read_from_protocol(protocol, rest, boot_policy, file) : EFI_NOT_FOUND;
}

}  // namespace tarn
