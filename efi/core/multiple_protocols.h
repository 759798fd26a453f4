// Installing protocols, for the table of boot services. Other code uses the functions in object.h.
#pragma once

#include <cstdarg>

#include "efi/core/object.h"

namespace tarn {

[[nodiscard]] efi_status_t efi_install_protocol_interface(efi_handle_t *handle, const efi_guid_t *protocol,
                                                          int interface_type, void *interface);

// Alternating GUIDs and interfaces, terminated by a null GUID pointer.
struct ProtocolPairs {
  va_list list;
};
[[nodiscard]] efi_status_t install_protocols(efi_handle_t *handle, ProtocolPairs &pairs);
[[nodiscard]] efi_status_t uninstall_protocols(efi_handle_t handle, ProtocolPairs &pairs);

}  // namespace tarn
