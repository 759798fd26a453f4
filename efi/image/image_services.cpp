// Loading, starting, exiting and unloading images. StartImage saves its context, and Exit returns to it, however deep
// the image's calls are nested.
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "efi/core/bracket.h"
#include "efi/core/event.h"
#include "efi/device_path/device_path.h"
#include "efi/driver/driver.h"
#include "efi/image/image.h"
#include "efi/image/pe.h"
#include "efi/image/read_file.h"
#include "efi/memory/pool_owner.h"
#include "efi/runtime/runtime.h"

namespace tarn {
namespace {

// Carries an image from file to exit. efi_load_image creates a handle and loads the program into
// it, and efi_start_image accepts it only if it was authenticated. Starting stores pointers to
// local variables in the image object, through which efi_exit delivers the status before it
// resumes the saved context. Nested starts work because each call keeps the outer image, task
// priority level and global data in its own frame and restores them afterwards.
constexpr u16 kApplication = 10;

// The cast relies on the handle's object being the first member of the image object. It checks
// nothing, so callers must check the handle's type before they use the result.
efi_loaded_image_obj *image_object(efi_handle_t handle) { return reinterpret_cast<efi_loaded_image_obj *>(handle); }

efi_loaded_image *loaded_image(efi_handle_t handle) {
  return efi_interface<efi_loaded_image>(handle, efi_guid_loaded_image);
}

// Passes the exit data to the caller of StartImage. If there is no memory for it, the image exits without.
void pass_exit_data(const efi_loaded_image_obj &image, size_t size, const char16_t *data) {
  // A caller that gave no place for the data isn't told its size either.
  if (!image.exit_data) return;
  if (image.exit_data_size) *image.exit_data_size = size;
  if (!size || !data) return;
  // The data may lie in the image's own memory, which efi_exit may free next, so the caller gets a
  // copy from the pool.
  void *copy;
  if (efi_allocate_pool(EFI_BOOT_SERVICES_DATA, size, &copy) != EFI_SUCCESS) return;
  memcpy(copy, data, size);
  *image.exit_data = static_cast<char16_t *>(copy);
}

// May fail after the handle has been created. The caller then finds it in `image` and has to
// delete it.
efi_status_t create_image(efi_device_path *path, FileContents &file, efi_loaded_image_obj **image,
                          efi_loaded_image **info) {
  PoolPtr<efi_device_path> device_part, file_part;
  if (path) {
    // The split paths are temporary, because efi_setup_loaded_image makes its own copies.
    if (efi_status_t status = efi_dp_split_file_path(path, device_part.out(), file_part.out())) return status;
  }
  if (efi_status_t status = efi_setup_loaded_image(device_part.get(), file_part.get(), image, info)) return status;
  return efi_load_pe(*image, file.data, file.size, *info);
}

}  // namespace

efi_status_t efi_load_image(bool boot_policy, efi_handle_t parent, efi_device_path *path, void *source_buffer,
                            size_t source_size, efi_handle_t *image) {
  if (!image || (!path && !source_buffer) || !efi_search_obj(parent) || parent->type == EFI_OBJECT_TYPE_UNDEFINED)
    return EFI_INVALID_PARAMETER;
  FileContents file{source_buffer, source_size};
  if (!source_buffer) {
    if (efi_status_t status = read_file_by_path(boot_policy, path, &file)) return status;
  }
  efi_loaded_image_obj *object = nullptr;
  efi_loaded_image *info = nullptr;
  efi_status_t status = create_image(path, file, &object, &info);
  // Only a file that was read here is freed. A source buffer still belongs to the caller.
  if (!source_buffer) file.free();
  // An image that failed authentication keeps its handle, but efi_start_image refuses it.
  if (status == EFI_SUCCESS || status == EFI_SECURITY_VIOLATION) {
    info->parent_handle = parent;
    *image = &object->header;
  } else {
    *image = nullptr;
    if (object) (void)efi_delete_image(object, info);  // the first error is returned
  }
  return status;
}

efi_status_t efi_start_image(efi_handle_t image, size_t *exit_data_size, char16_t **exit_data) {
  if (!efi_search_obj(image) || image->type != EFI_OBJECT_TYPE_LOADED_IMAGE) return EFI_INVALID_PARAMETER;
  efi_loaded_image_obj *object = image_object(image);
  if (object->auth_status != EFI_IMAGE_AUTH_PASSED) return EFI_SECURITY_VIOLATION;
  if (!loaded_image(image)) return EFI_INVALID_PARAMETER;

  // Exit continues here with the saved context. All that is needed afterwards is therefore set before the context is
  // saved.
  jump_context context;
  efi_status_t exit_status = EFI_SUCCESS;
  const efi_handle_t outer_image = current_image;
  const size_t outer_tpl = efi_tpl;
  global_data *const caller = app_gd;
  object->exit_status = &exit_status;
  object->exit_data_size = exit_data_size;
  object->exit_data = exit_data;
  object->exit_jmp = &context;
  // The first return is zero and runs the image. When efi_exit resumes the context with 1, this
  // block is skipped and execution goes on below it.
  if (!save_context(&context)) {
    current_image = image;
    image->type = EFI_OBJECT_TYPE_STARTED_IMAGE;
    efi_status_t status = efi_call(object->entry, image, &systab);
    // An image that simply returns is treated as if it had called Exit without exit data. This
    // call comes back only if the exit is refused, and its error then becomes the result.
    exit_status = efi_exit(image, status, 0, nullptr);
  }
  app_gd = caller;
  current_image = outer_image;
  efi_tpl = outer_tpl;
  return exit_status;
}

efi_status_t efi_exit(efi_handle_t image, efi_status_t status, size_t exit_data_size, char16_t *exit_data) {
  efi_loaded_image *info = loaded_image(image);
  if (!info) return EFI_INVALID_PARAMETER;
  efi_loaded_image_obj *object = image_object(image);
  if (image->type == EFI_OBJECT_TYPE_LOADED_IMAGE) {
    (void)efi_delete_image(object, info);  // an image that is still in use stays in memory
    return EFI_SUCCESS;
  }
  // Only the innermost running image may exit. Leaving an outer one would abandon the images
  // started from it.
  if (image->type != EFI_OBJECT_TYPE_STARTED_IMAGE || image != current_image) return EFI_INVALID_PARAMETER;
  if (status != EFI_SUCCESS) pass_exit_data(*object, exit_data_size, exit_data);
  *object->exit_status = status;
  // Read before the deletion below, which may free the object. The context itself is on the stack
  // of efi_start_image and outlives it.
  jump_context *starter = object->exit_jmp;
  efi_forget_transfers(starter);
  // A driver that started successfully stays in memory, since its protocols are used after it
  // returns. Applications and failed drivers are removed.
  if (object->image_type == kApplication || status != EFI_SUCCESS) (void)efi_delete_image(object, info);
  resume_context(starter, 1);
}

efi_status_t efi_unload_image(efi_handle_t image) {
  efi_loaded_image *info = loaded_image(image);
  if (!info) return EFI_INVALID_PARAMETER;
  switch (image->type) {
    case EFI_OBJECT_TYPE_LOADED_IMAGE: break;
    case EFI_OBJECT_TYPE_STARTED_IMAGE:
      // A started image must agree to be unloaded: without an unload function it can't be asked,
      // and an error from that function keeps it loaded.
      if (!info->unload) return EFI_UNSUPPORTED;
      if (efi_status_t status = efi_call(info->unload, image)) return status;
      break;
    default: return EFI_INVALID_PARAMETER;
  }
  (void)efi_delete_image(image_object(image), info);  // an image that is still in use stays in memory
  return EFI_SUCCESS;
}

}  // namespace tarn
