// Loaded images: programs in memory, started or not.
#pragma once

#include "efi/api/image.h"
#include "efi/core/object.h"

namespace tarn {

enum efi_image_auth_status : int { EFI_IMAGE_AUTH_FAILED, EFI_IMAGE_AUTH_PASSED };

struct efi_loaded_image_obj {
  efi_object header;
  // Set by StartImage: where Exit stores the status and the exit data, and the context in which StartImage then
  // continues.
  efi_status_t *exit_status;
  size_t *exit_data_size;
  char16_t **exit_data;
  struct jump_context *exit_jmp;
  efi_image_entry entry;
  u16 image_type;  // the subsystem in the file's header
  efi_image_auth_status auth_status;
  efi_device_path *device_path, *file_path;  // the object's copies, to which the protocols refer
};

extern efi_handle_t current_image;
// Set by the self-test: ExitBootServices then leaves the loader's devices alone.
extern bool efi_st_keep_devices;

// Creates an image handle without loading an image. The paths are copied.
[[nodiscard]] efi_status_t efi_setup_loaded_image(efi_device_path *device_path, const efi_device_path *file_path,
                                                  efi_loaded_image_obj **handle, efi_loaded_image **info);
// Closes all protocols that the image has opened, deletes its handle and frees its memory. An image that is still in
// use stays in memory.
[[nodiscard]] efi_status_t efi_delete_image(efi_loaded_image_obj *image, efi_loaded_image *info);

// If EFI_SECURITY_VIOLATION is returned, the image was loaded but can't be started, and the caller has to unload it.
[[nodiscard]] efi_status_t efi_load_image(bool boot_policy, efi_handle_t parent, efi_device_path *path,
                                          void *source_buffer, size_t source_size, efi_handle_t *image);
[[nodiscard]] efi_status_t efi_start_image(efi_handle_t image, size_t *exit_data_size, char16_t **exit_data);
// Returns only if the image isn't the running one.
[[nodiscard]] efi_status_t efi_exit(efi_handle_t image, efi_status_t status, size_t exit_data_size,
                                    char16_t *exit_data);
[[nodiscard]] efi_status_t efi_unload_image(efi_handle_t image);
[[nodiscard]] efi_status_t efi_exit_boot_services(efi_handle_t image, size_t map_key);

// Prints which images are loaded, and which one contains the address `pc`.
void efi_print_image_infos(void *pc);

}  // namespace tarn
