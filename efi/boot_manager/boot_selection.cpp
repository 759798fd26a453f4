// Chooses the program to boot: the option in BootNext, once, then those in BootOrder until one can be loaded.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/boot_manager/initrd.h"
#include "efi/device_path/device_path.h"
#include "efi/disk/disk.h"
#include "efi/image/image.h"
#include "efi/memory/pool_owner.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

constexpr char kDefaultProgram[] = "/EFI/BOOT/BOOTAA64.EFI";

// If secure boot rejects an image, efi_load_image() returns an error and the loaded image, which must be unloaded.
efi_status_t load(efi_device_path *path, efi_handle_t *handle) {
  *handle = nullptr;
  efi_status_t status = efi_load_image(true, efi_root, path, nullptr, 0, handle);
  if (status != EFI_SUCCESS && *handle) {
    (void)efi_unload_image(*handle);  // never fails for an image that hasn't run
    *handle = nullptr;
  }
  return status;
}

void unload(efi_handle_t *handle) {
  if (efi_unload_image(*handle) != EFI_SUCCESS) log_err(LOGC_EFI, "Unloading image failed\n");
  *handle = nullptr;
}

// Tries the file on each removable or each fixed volume.
efi_status_t try_load_from_file_path(efi_handle_t *fs_handles, size_t num, const efi_device_path *fp,
                                     efi_handle_t *handle, bool removable) {
  for (size_t i = 0; i < num; i++) {
    if (efi_disk_is_removable(fs_handles[i]) != removable) continue;
    auto *device = efi_interface<efi_device_path>(fs_handles[i], efi_guid_device_path);
    if (!device) continue;
    PoolPtr<efi_device_path> path{efi_dp_append(device, fp)};
    if (path && load(path.get(), handle) == EFI_SUCCESS) return EFI_SUCCESS;
  }
  return EFI_NOT_FOUND;
}

efi_status_t load_from_any_volume(const efi_device_path *fp, efi_handle_t *handle) {
  PoolPtr<efi_handle_t> volumes;
  size_t count;
  if (efi_locate_handle_buffer_int(BY_PROTOCOL, &efi_simple_file_system_protocol_guid, nullptr, &count,
                                   volumes.out()) != EFI_SUCCESS)
    return EFI_NOT_FOUND;
  efi_status_t status = try_load_from_file_path(volumes.get(), count, fp, handle, true);
  return status == EFI_SUCCESS ? status : try_load_from_file_path(volumes.get(), count, fp, handle, false);
}

efi_status_t load_path(efi_device_path *path, efi_handle_t *handle) {
  if (efi_dp_is(path, DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH))
    return load_from_any_volume(path, handle);
  efi_device_path *rest = nullptr;
  efi_handle_t volume = efi_dp_find_obj(path, &efi_simple_file_system_protocol_guid, &rest);
  if (!volume || !rest || !efi_dp_is_end(rest)) return load(path, handle);
  PoolPtr<efi_device_path> program{
      efi_dp_from_file(efi_interface<efi_device_path>(volume, efi_guid_device_path), kDefaultProgram)};
  return program ? load(program.get(), handle) : EFI_OUT_OF_RESOURCES;
}

// Passes the option's data to the program as its load options: a copy, because `stored` is freed before the program
// runs.
efi_status_t pass_options(const StoredOption &stored, efi_handle_t handle, void **load_options) {
  *load_options = nullptr;
  size_t size = stored.optional_size;
  if (!size || efi_is_auto_generated(stored.option.optional_data, size)) return EFI_SUCCESS;
  auto options = HeapPtr<u8>::zeroed(size);
  if (!options) return EFI_OUT_OF_RESOURCES;
  memcpy(options.get(), stored.option.optional_data, size);
  efi_status_t status = efi_set_load_options(handle, size, options.get());
  if (status == EFI_SUCCESS) *load_options = options.release();
  return status;
}

efi_status_t announce(u16 n, const StoredOption &stored, efi_handle_t handle, void **load_options) {
  efi_status_t status =
      efi_set_variable_int(u"BootCurrent", &efi_global_variable_guid,
                           EFI_VARIABLE_BOOTSERVICE_ACCESS | EFI_VARIABLE_RUNTIME_ACCESS, sizeof n, &n, false);
  if (status == EFI_SUCCESS) status = efi_initrd_register();
  if (status != EFI_SUCCESS) return status;
  log_info(LOGC_EFI, "Booting: %ls\n", stored.option.label);
  return pass_options(stored, handle, load_options);
}

efi_status_t try_load_entry(u16 n, efi_handle_t *handle, void **load_options) {
  OptionName name;
  efi_create_indexed_name(name, sizeof name, "Boot", n);
  StoredOption stored = efi_read_boot_option(name);
  if (!stored.value) return EFI_LOAD_ERROR;
  if (stored.status != EFI_SUCCESS) {
    log_warning(LOGC_EFI, "Invalid load option for %ls\n", name);
    return stored.status;
  }
  if (!(stored.option.attributes & LOAD_OPTION_ACTIVE)) return EFI_LOAD_ERROR;
  efi_status_t status = load_path(stored.option.file_path, handle);
  if (status != EFI_SUCCESS) {
    log_warning(LOGC_EFI, "Loading %ls '%ls' failed\n", name, stored.option.label);
    return status;
  }
  status = announce(n, stored, *handle, load_options);
  if (status != EFI_SUCCESS) unload(handle);
  return status;
}

// Returns the number in BootNext, and deletes the variable even if it is invalid: it counts for only one boot.
std::optional<u16> take_boot_next() {
  efi_status_t status;
  auto next = efi_read_boot_number(u"BootNext", &status);
  if (!next && status != EFI_SUCCESS && status != EFI_BUFFER_TOO_SMALL) return std::nullopt;
  if (!next) log_err(LOGC_EFI, "BootNext must be 16-bit integer\n");
  if (efi_set_variable_int(u"BootNext", &efi_global_variable_guid, 0, 0, nullptr, false) == EFI_SUCCESS) return next;
  log_err(LOGC_EFI, "Deleting BootNext failed\n");
  return std::nullopt;
}

}  // namespace

efi_status_t efi_bootmgr_load(efi_handle_t *handle, void **load_options) {
  *handle = nullptr;
  *load_options = nullptr;
  if (auto next = take_boot_next()) {
    if (try_load_entry(*next, handle, load_options) == EFI_SUCCESS) return EFI_SUCCESS;
    log_warning(LOGC_EFI, "Loading from BootNext failed, falling back to BootOrder\n");
  }
  size_t size;
  HeapPtr<u16> order{static_cast<u16 *>(efi_get_var(u"BootOrder", &efi_global_variable_guid, &size))};
  if (!order) {
    log_info(LOGC_EFI, "BootOrder not defined\n");
    return EFI_NOT_FOUND;
  }
  efi_status_t status = EFI_NOT_FOUND;
  for (size_t i = 0; i < size / sizeof(u16) && status != EFI_SUCCESS; i++)
    status = try_load_entry(order[i], handle, load_options);
  return status;
}

efi_status_t efi_set_load_options(efi_handle_t handle, size_t size, void *load_options) {
  auto *image = efi_interface<efi_loaded_image>(handle, efi_guid_loaded_image);
  if (!image) return EFI_INVALID_PARAMETER;
  image->load_options = load_options;
  image->load_options_size = u32(size);
  return EFI_SUCCESS;
}

efi_device_path *efi_get_dp_from_boot(const efi_guid_t *guid) {
  auto current = efi_read_boot_number(u"BootCurrent");
  if (!current) return nullptr;
  OptionName name;
  efi_create_indexed_name(name, sizeof name, "Boot", *current);
  StoredOption stored = efi_read_boot_option(name);
  return stored.status == EFI_SUCCESS ? efi_dp_from_lo(&stored.option, guid) : nullptr;
}

}  // namespace tarn
