// Loads the RAM disk of its boot option in the same way as Linux, and prints its contents.
#include "efi/api/boot_services.h"
#include "efi/api/console.h"
#include "efi/api/device_path.h"
#include "efi/api/image.h"
#include "efi/api/system_table.h"

using namespace tarn;

// Finds the Load File 2 protocol by a vendor path with the GUID of Linux's initrd, then calls
// load_file three times: without a buffer to learn the size, with one byte too few, and with the
// full size. The error numbers 1 to 3 stand for the search, the size and the loading.
extern "C" efi_status_t efi_main(efi_handle_t, efi_system_table *system) {
  efi_boot_services *boot = system->boottime;
  struct {
    efi_device_path_vendor vendor;
    efi_device_path end;
  } name = {
      {{DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_VENDOR_PATH, sizeof name.vendor}, efi_lf2_initrd_guid},
      {DEVICE_PATH_TYPE_END, DEVICE_PATH_SUB_TYPE_END, sizeof name.end}};
  efi_device_path *path = &name.vendor.dp;
  efi_handle_t device;
  void *interface, *buffer;
  // The search moves `path` past the part that matched, here to the end node, and load_file gets
  // this remainder.
  if (boot->locate_device_path(&efi_guid_load_file2_protocol, &path, &device) ||
      boot->handle_protocol(device, &efi_guid_load_file2_protocol, &interface))
    return EFI_ERROR_BIT | 1;
  auto *file = static_cast<efi_load_file_protocol *>(interface);
  size_t size = 0;
  if (file->load_file(file, path, false, &size, nullptr) != EFI_BUFFER_TOO_SMALL ||
      boot->allocate_pool(EFI_LOADER_DATA, size, &buffer))
    return EFI_ERROR_BIT | 2;
  size_t less = size - 1;
  // The short attempt must correct the size as well as fail: with 100 bytes, `less` goes in as 99
  // and must come back as 100.
  if (file->load_file(file, path, false, &less, buffer) != EFI_BUFFER_TOO_SMALL || less != size ||
      file->load_file(file, path, false, &size, buffer))
    return EFI_ERROR_BIT | 3;
  for (size_t i = 0; i < size; ++i) {
    const char16_t text[] = {static_cast<const char *>(buffer)[i], 0};
    system->con_out->output_string(system->con_out, text);
  }
  return EFI_SUCCESS;
}
