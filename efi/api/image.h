// The protocol that tells a program about its own image, and those that load files without a file system.
#pragma once

#include "efi/api/memory.h"
#include "efi/api/types.h"

namespace tarn {

struct efi_device_path;
struct efi_system_table;

using efi_image_entry = efi_status_t (*)(efi_handle_t image, efi_system_table *system_table);

struct efi_loaded_image {
  u32 revision;
  efi_handle_t parent_handle;
  efi_system_table *system_table;
  efi_handle_t device_handle;
  efi_device_path *file_path;
  void *reserved;
  u32 load_options_size;
  void *load_options;
  void *image_base;
  u64 image_size;
  efi_memory_type image_code_type, image_data_type;
  efi_status_t (*unload)(efi_handle_t image);
};
static_assert(sizeof(efi_loaded_image) == 96);
constexpr u32 EFI_LOADED_IMAGE_PROTOCOL_REVISION = 0x1000;

// Load File and Load File 2 have the same structure.
struct efi_load_file_protocol {
  efi_status_t (*load_file)(efi_load_file_protocol *self, efi_device_path *file_path, bool boot_policy,
                            size_t *buffer_size, void *buffer);
};

inline constexpr efi_guid_t efi_guid_loaded_image = "5b1b31a1-9562-11d2-8e3f-00a0c969723b"_guid;
inline constexpr efi_guid_t efi_guid_loaded_image_device_path = "bc62157e-3e33-4fec-9920-2d3b36d750df"_guid;
inline constexpr efi_guid_t efi_guid_load_file_protocol = "56ec3091-954c-11d2-8e3f-00a0c969723b"_guid;
inline constexpr efi_guid_t efi_guid_load_file2_protocol = "4006c0c1-fcb3-403e-996d-4a6c8724e06d"_guid;
inline constexpr efi_guid_t efi_lf2_initrd_guid = "5568e427-68fc-4f3d-ac74-ca555231cc68"_guid;

}  // namespace tarn
