// The protocol through which drivers are asked whether they support a controller, and told to start or stop using it.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct efi_device_path;

struct efi_driver_binding_protocol {
  efi_status_t (*supported)(efi_driver_binding_protocol *self, efi_handle_t controller, efi_device_path *remaining);
  efi_status_t (*start)(efi_driver_binding_protocol *self, efi_handle_t controller, efi_device_path *remaining);
  efi_status_t (*stop)(efi_driver_binding_protocol *self, efi_handle_t controller, size_t child_count,
                       efi_handle_t *children);
  u32 version;
  efi_handle_t image_handle, driver_binding_handle;
};

inline constexpr efi_guid_t efi_guid_driver_binding_protocol = "18a031ab-b443-4d1a-a5c0-0c09261e9f71"_guid;

}  // namespace tarn
