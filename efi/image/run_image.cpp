// Starting programs that are in memory.
#include "efi/image/run_image.h"

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/charset.h"
#include "drivers/core/device.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/boot_manager/initrd.h"
#include "efi/console/console.h"
#include "efi/device_path/device_path.h"
#include "efi/image/boot_source.h"
#include "efi/image/image.h"
#include "efi/image/pe.h"
#include "efi/memory/held_pages.h"
#include "efi/memory/pool_owner.h"
#include "efi/network/network.h"
#include "efi/setup/setup.h"
#include "env/env.h"

namespace tarn {
namespace {

constexpr ulong kWatchdogSeconds = 300;

efi_status_t load_and_run(efi_device_path *path, void *source, size_t size, HeldPages &held) {
  efi_handle_t image = nullptr;
  efi_status_t status = efi_load_image(false, efi_root, path, source, size, &image);
  held.release();  // the program has been copied
  if (status != EFI_SUCCESS) {
    log_err(LOGC_EFI, "Loading image failed\n");
    if (image) (void)efi_unload_image(image);  // never fails for an image that hasn't run
    return status;
  }
  char16_t *options;
  status = efi_env_set_load_options(image, "bootargs", &options);
  if (status == EFI_SUCCESS) return do_bootefi_exec(image, options);
  (void)efi_unload_image(image);  // never fails for an image that hasn't run
  return status;
}

// Runs a program of unknown origin. Its device path describes the memory that it was loaded from.
efi_status_t run_from_memory(void *source, size_t size, HeldPages &held) {
  PoolPtr<efi_device_path> path{efi_dp_from_mem(EFI_RESERVED_MEMORY_TYPE, reinterpret_cast<u64>(source), size)};
  if (!path) return EFI_OUT_OF_RESOURCES;
  efi_handle_t device = nullptr;
  efi_status_t status = efi_install_multiple_protocol_interfaces(&device, &efi_guid_device_path, path.get(), nullptr);
  if (status != EFI_SUCCESS) return status;
  log_info(LOGC_EFI, "Booting %pD\n", path.get());
  status = load_and_run(path.get(), source, size, held);
  efi_status_t removed = efi_uninstall_multiple_protocol_interfaces(device, &efi_guid_device_path, path.get(), nullptr);
  if (removed != EFI_SUCCESS) path.release();  // it is still in use
  return status != EFI_SUCCESS ? status : removed;
}

efi_status_t start_under_watchdog(efi_handle_t handle) {
  if (efi_status_t status = efi_set_watchdog(kWatchdogSeconds)) {
    log_err(LOGC_EFI, "ERROR: Failed to set watchdog timer\n");
    return status;
  }
  size_t exit_data_size = 0;
  PoolPtr<char16_t> exit_data;
  efi_status_t status = efi_start_image(handle, &exit_data_size, exit_data.out());
  if (status != EFI_SUCCESS) {
    log_err(LOGC_EFI, "## Application failed, r = %lu\n", efi_error_number(status));
    if (exit_data) log_err(LOGC_EFI, "## %.*ls\n", int(exit_data_size / sizeof(char16_t)), exit_data.get());
  }
  return status;
}

}  // namespace

efi_status_t efi_run_image(void *source_buffer, size_t source_size) {
  HeldPages held{source_buffer, efi_pe_needed_size(source_buffer, source_size)};
  BootPaths paths = efi_boot_paths();
  if (!paths.device || !paths.file) return run_from_memory(source_buffer, source_size, held);
  PoolPtr<efi_device_path> path{efi_dp_append(paths.device, paths.file)};
  if (!path) return EFI_OUT_OF_RESOURCES;
  log_info(LOGC_EFI, "Booting %pD\n", paths.file);
  return load_and_run(path.get(), source_buffer, source_size, held);
}

efi_status_t efi_env_set_load_options(efi_handle_t handle, const char *env_var, char16_t **load_options) {
  *load_options = nullptr;
  const char *text = env_get(env_var);
  if (!text) return EFI_SUCCESS;
  HeapPtr<char16_t> options{efi_convert_string(text)};
  if (!options) return EFI_OUT_OF_RESOURCES;
  efi_status_t status = efi_set_load_options(handle, u16_strsize(options.get()), options.get());
  if (status == EFI_SUCCESS) *load_options = options.release();
  return status;
}

efi_status_t do_bootefi_exec(efi_handle_t handle, void *load_options) {
  HeapPtr<u8> options{static_cast<u8 *>(load_options)};
  efi_setup_console_size();
  switch_to_non_secure_mode();
  efi_status_t status = start_under_watchdog(handle);
  if (efi_initrd_deregister() != EFI_SUCCESS) log_err(LOGC_EFI, "Failed to remove loadfile2 for initrd\n");
  efi_net_end_use();
  (void)efi_set_watchdog(0);  // stopping it never fails
  return status;
}

}  // namespace tarn
