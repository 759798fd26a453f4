// Loaded images: programs in memory, started or not.
#pragma once

#include "efi/api/image.h"
#include "efi/core/object.h"

namespace tarn {

enum efi_image_auth_status : int { EFI_IMAGE_AUTH_FAILED, EFI_IMAGE_AUTH_PASSED };

struct efi_loaded_image_obj {
  efi_object header;
  // Where the running StartImage waits for the status, the exit data and the control.
  efi_status_t *exit_status;
  size_t *exit_data_size;
  char16_t **exit_data;
  struct jump_context *exit_jmp;
  efi_image_entry entry;
  u16 image_type;  // the subsystem in the file's header
  efi_image_auth_status auth_status;
  efi_device_path *device_path, *file_path;  // own copies of what the protocols show
};

extern efi_handle_t current_image;
// Set by the self-test: ExitBootServices then leaves the loader's devices alone.
extern bool efi_st_keep_devices;

// An image handle without an image. It keeps copies of the paths.
[[nodiscard]] efi_status_t efi_setup_loaded_image(efi_device_path *device_path, const efi_device_path *file_path,
                                                  efi_loaded_image_obj **handle, efi_loaded_image **info);
// Gives back the image's memory and all that it opened.
[[nodiscard]] efi_status_t efi_delete_image(efi_loaded_image_obj *image, efi_loaded_image *info);

// With EFI_SECURITY_VIOLATION the image is loaded all the same, but can't be started: the caller unloads it.
[[nodiscard]] efi_status_t efi_load_image(bool boot_policy, efi_handle_t parent, efi_device_path *path,
                                          void *source_buffer, size_t source_size, efi_handle_t *image);
[[nodiscard]] efi_status_t efi_start_image(efi_handle_t image, size_t *exit_data_size, char16_t **exit_data);
// Returns only when the image isn't the one that is running.
[[nodiscard]] efi_status_t efi_exit(efi_handle_t image, efi_status_t status, size_t exit_data_size,
                                    char16_t *exit_data);
[[nodiscard]] efi_status_t efi_unload_image(efi_handle_t image);
[[nodiscard]] efi_status_t efi_exit_boot_services(efi_handle_t image, size_t map_key);

// Which images are loaded, and in which one an address lies.
void efi_print_image_infos(void *pc);

}  // namespace tarn
