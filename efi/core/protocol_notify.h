// Notifies applications when a protocol is installed.
#pragma once

#include "efi/core/object.h"

namespace tarn {

// A registration. Its address is the token that the application gets.
struct efi_register_notify_event {
  list_head link;
  efi_event *event;
  efi_guid_t protocol;
  list_head handles;  // with new installations that the application hasn't fetched yet
};

struct efi_protocol_notification {
  list_head link;
  efi_handle_t handle;
};

[[nodiscard]] efi_status_t efi_register_protocol_notify(const efi_guid_t *protocol, efi_event *event,
                                                        void **registration);
// Returns the registration with this token, or null.
efi_register_notify_event *find_protocol_notify(const void *registration);
// The oldest handle that the application hasn't fetched, or null.
efi_protocol_notification *pending_notification(const efi_register_notify_event &registration);
void release_notification(efi_protocol_notification *notification);

// Records the installation and signals the registered events, but leaves their notifications in the queue. With
// EFI_OUT_OF_RESOURCES, nothing is recorded.
[[nodiscard]] efi_status_t announce_protocol(efi_handle_t handle, const efi_guid_t &protocol);
void forget_protocol_notify(const efi_event *event);
void forget_notifications(efi_handle_t handle);

}  // namespace tarn
