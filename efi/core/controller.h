// Connecting drivers to controllers, and disconnecting them.
#pragma once

#include "efi/core/object.h"

namespace tarn {

[[nodiscard]] efi_status_t efi_connect_controller(efi_handle_t controller, efi_handle_t *driver_images,
                                                  efi_device_path *remaining_path, bool recursive);
[[nodiscard]] efi_status_t efi_disconnect_controller(efi_handle_t controller, efi_handle_t driver_image,
                                                     efi_handle_t child);
// Disconnects all drivers that have opened the protocol, or any protocol if `protocol` is null.
[[nodiscard]] efi_status_t efi_disconnect_all_drivers(efi_handle_t handle, const efi_guid_t *protocol,
                                                      efi_handle_t child);

[[nodiscard]] efi_status_t efi_open_protocol_information(efi_handle_t handle, const efi_guid_t *protocol,
                                                         efi_open_protocol_info_entry **entries, size_t *count);

}  // namespace tarn
