// The forms of installing protocols that the table of boot services needs beside those of object.h.
#pragma once

#include <cstdarg>

#include "efi/core/object.h"

namespace tarn {

[[nodiscard]] efi_status_t efi_install_protocol_interface(efi_handle_t *handle, const efi_guid_t *protocol,
                                                          int interface_type, void *interface);

// GUIDs and interfaces in turn, ended by a null GUID.
struct ProtocolPairs {
  va_list list;
};
[[nodiscard]] efi_status_t install_protocols(efi_handle_t *handle, ProtocolPairs &pairs);
[[nodiscard]] efi_status_t uninstall_protocols(efi_handle_t handle, ProtocolPairs &pairs);

}  // namespace tarn
