// Installing and uninstalling several protocols at once: all of them or none.
#include "efi/core/multiple_protocols.h"

#include <cstdarg>

#include "efi/api/device_path.h"
#include "efi/core/object.h"

namespace tarn {
namespace {

bool path_exists(efi_device_path *path) {
  efi_handle_t owner;
  return efi_locate_device_path(&efi_guid_device_path, &path, &owner) == EFI_SUCCESS &&
         path->type == DEVICE_PATH_TYPE_END;
}

efi_status_t install(efi_handle_t *handle, const efi_guid_t *protocol, void *interface) {
  if (*protocol == efi_guid_device_path && interface && path_exists(static_cast<efi_device_path *>(interface)))
    return EFI_ALREADY_STARTED;
  return efi_install_protocol_interface(handle, protocol, EFI_NATIVE_INTERFACE, interface);
}

const efi_guid_t *next_protocol(ProtocolPairs &pairs) { return va_arg(pairs.list, const efi_guid_t *); }

}  // namespace

efi_status_t efi_install_protocol_interface(efi_handle_t *handle, const efi_guid_t *protocol, int interface_type,
                                            void *interface) {
  if (!handle || !protocol || interface_type != EFI_NATIVE_INTERFACE) return EFI_INVALID_PARAMETER;
  if (*handle) return efi_add_protocol(*handle, protocol, interface);
  efi_handle_t created;
  if (efi_status_t status = efi_create_handle(&created)) return status;
  efi_status_t status = efi_add_protocol(created, protocol, interface);
  if (status == EFI_SUCCESS) *handle = created;
  else efi_delete_handle(created);
  return status;
}

efi_status_t install_protocols(efi_handle_t *handle, ProtocolPairs &pairs) {
  if (!handle) return EFI_INVALID_PARAMETER;
  const efi_handle_t given = *handle;
  ProtocolPairs again;
  va_copy(again.list, pairs.list);
  efi_status_t status = EFI_SUCCESS;
  int installed = 0;
  while (const efi_guid_t *protocol = next_protocol(pairs)) {
    status = install(handle, protocol, va_arg(pairs.list, void *));
    if (status != EFI_SUCCESS) break;
    ++installed;
  }
  if (status != EFI_SUCCESS) {
    // Removes what was installed. A handle that the caller has passed is kept, one that was created here is deleted
    // with its last protocol. Errors are ignored, because the first one is returned.
    for (; installed; --installed) {
      const efi_guid_t *protocol = next_protocol(again);
      (void)efi_uninstall_protocol(*handle, protocol, va_arg(again.list, void *), given);
    }
    *handle = given;
  }
  va_end(again.list);
  return status;
}

efi_status_t uninstall_protocols(efi_handle_t handle, ProtocolPairs &pairs) {
  if (!handle) return EFI_INVALID_PARAMETER;
  ProtocolPairs again;
  va_copy(again.list, pairs.list);
  efi_status_t status = EFI_SUCCESS;
  int uninstalled = 0;
  const efi_guid_t *protocol = next_protocol(pairs);
  while (protocol) {
    void *interface = va_arg(pairs.list, void *);
    const efi_guid_t *next = next_protocol(pairs);
    status = efi_uninstall_protocol(handle, protocol, interface, next);
    if (status != EFI_SUCCESS) break;
    ++uninstalled;
    protocol = next;
  }
  // Reinstalls the protocols that were removed, as far as possible. Errors are ignored, because the caller gets one
  // anyway.
  for (; status != EFI_SUCCESS && uninstalled; --uninstalled) {
    protocol = next_protocol(again);
    (void)efi_add_protocol(handle, protocol, va_arg(again.list, void *));
  }
  va_end(again.list);
  return status == EFI_SUCCESS ? EFI_SUCCESS : EFI_INVALID_PARAMETER;
}

efi_status_t efi_install_multiple_protocol_interfaces(efi_handle_t *handle, ...) {
  ProtocolPairs pairs;
  va_start(pairs.list, handle);
  efi_status_t status = install_protocols(handle, pairs);
  va_end(pairs.list);
  return status;
}

efi_status_t efi_uninstall_multiple_protocol_interfaces(efi_handle_t handle, ...) {
  ProtocolPairs pairs;
  va_start(pairs.list, handle);
  efi_status_t status = uninstall_protocols(handle, pairs);
  va_end(pairs.list);
  return status;
}

}  // namespace tarn
