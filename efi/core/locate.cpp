// Finding handles and protocols.
#include "efi/core/locate.h"

#include "efi/core/protocol_notify.h"
#include "efi/device_path/device_path.h"
#include "efi/memory/pool_owner.h"

namespace tarn {
namespace {

bool carries(efi_handle_t handle, const efi_guid_t *protocol) {
  return !protocol || efi_search_protocol(handle, protocol, nullptr) == EFI_SUCCESS;
}

// Stores the size that is needed in `*size`, and checks whether the caller's buffer was large enough.
efi_status_t check_room(size_t count, size_t *size, efi_handle_t *buffer) {
  if (!count) return EFI_NOT_FOUND;
  if (!size) return EFI_INVALID_PARAMETER;
  size_t room = *size;
  *size = count * sizeof *buffer;
  if (room < *size) return EFI_BUFFER_TOO_SMALL;
  return buffer ? EFI_SUCCESS : EFI_INVALID_PARAMETER;
}

efi_status_t locate_announced(void *key, size_t *size, efi_handle_t *buffer) {
  efi_register_notify_event *registration = find_protocol_notify(key);
  if (!registration) return EFI_INVALID_PARAMETER;
  efi_protocol_notification *oldest = pending_notification(*registration);
  if (efi_status_t status = check_room(oldest ? 1 : 0, size, buffer)) return status;
  *buffer = oldest->handle;
  release_notification(oldest);
  return EFI_SUCCESS;
}

// Finds the first handle with the protocol or, with a registration, the oldest handle that was announced to it.
efi_handler *find_handler(const efi_guid_t &protocol, efi_register_notify_event *registration) {
  efi_handler *handler;
  if (registration) {
    efi_protocol_notification *oldest = pending_notification(*registration);
    if (!(registration->protocol == protocol) || !oldest) return nullptr;
    efi_handle_t handle = oldest->handle;
    release_notification(oldest);
    return efi_search_protocol(handle, &protocol, &handler) == EFI_SUCCESS ? handler : nullptr;
  }
  for (efi_object &object : all_handles()) {
    if (efi_search_protocol(&object, &protocol, &handler) == EFI_SUCCESS) return handler;
  }
  return nullptr;
}

}  // namespace

efi_status_t efi_locate_handle(efi_locate_search_type type, const efi_guid_t *protocol, void *key, size_t *size,
                               efi_handle_t *buffer) {
  switch (type) {
    case ALL_HANDLES: protocol = nullptr; break;
    case BY_REGISTER_NOTIFY: return locate_announced(key, size, buffer);
    case BY_PROTOCOL:
      if (protocol) break;
      [[fallthrough]];
    default: return EFI_INVALID_PARAMETER;
  }
  size_t count = 0;
  for (efi_object &object : all_handles()) count += carries(&object, protocol);
  if (efi_status_t status = check_room(count, size, buffer)) return status;
  for (efi_object &object : all_handles()) {
    if (carries(&object, protocol)) *buffer++ = &object;
  }
  return EFI_SUCCESS;
}

efi_status_t efi_locate_handle_buffer_int(efi_locate_search_type type, const efi_guid_t *protocol, void *key,
                                          size_t *count, efi_handle_t **buffer) {
  if (!count || !buffer) return EFI_INVALID_PARAMETER;
  *count = 0;
  *buffer = nullptr;
  size_t size = 0;
  efi_status_t status = efi_locate_handle(type, protocol, key, &size, nullptr);
  if (status != EFI_BUFFER_TOO_SMALL) return status;
  void *memory;
  status = efi_allocate_pool(EFI_BOOT_SERVICES_DATA, size, &memory);
  if (status != EFI_SUCCESS) return status;
  *buffer = static_cast<efi_handle_t *>(memory);
  status = efi_locate_handle(type, protocol, key, &size, *buffer);
  if (status == EFI_SUCCESS) *count = size / sizeof **buffer;
  return status;
}

efi_status_t efi_locate_protocol(const efi_guid_t *protocol, void *registration, void **interface) {
  if (!protocol || !interface) return EFI_INVALID_PARAMETER;
  efi_register_notify_event *item = registration ? find_protocol_notify(registration) : nullptr;
  if (registration && !item) return EFI_INVALID_PARAMETER;
  efi_handler *handler = find_handler(*protocol, item);
  *interface = handler ? handler->protocol_interface : nullptr;
  return handler ? EFI_SUCCESS : EFI_NOT_FOUND;
}

efi_status_t efi_locate_device_path(const efi_guid_t *protocol, efi_device_path **path, efi_handle_t *device) {
  if (!protocol || !path || !*path) return EFI_INVALID_PARAMETER;
  size_t matched;
  efi_handle_t found = efi_dp_find_longest(*path, protocol, &matched);
  if (!found) return EFI_NOT_FOUND;
  if (!device) return EFI_INVALID_PARAMETER;
  *device = found;
  *path = reinterpret_cast<efi_device_path *>(reinterpret_cast<u8 *>(*path) + matched);
  return EFI_SUCCESS;
}

efi_status_t efi_protocols_per_handle(efi_handle_t handle, efi_guid_t ***protocols, size_t *count) {
  if (!handle || !protocols || !count || !efi_search_obj(handle)) return EFI_INVALID_PARAMETER;
  *protocols = nullptr;
  *count = 0;
  for ([[maybe_unused]] efi_handler &handler : protocols_of(handle)) ++*count;
  if (!*count) return EFI_SUCCESS;
  void *memory;
  if (efi_status_t status = efi_allocate_pool(EFI_BOOT_SERVICES_DATA, *count * sizeof **protocols, &memory))
    return status;
  efi_guid_t **next = *protocols = static_cast<efi_guid_t **>(memory);
  for (efi_handler &handler : protocols_of(handle)) *next++ = &handler.guid;
  return EFI_SUCCESS;
}

}  // namespace tarn
