// Notifies applications when a protocol is installed.
#include "efi/core/protocol_notify.h"

#include "common/heap/owner.h"
#include "efi/core/event.h"

namespace tarn {
namespace {

constinit list_head efi_register_notify_events = {&efi_register_notify_events, &efi_register_notify_events};

auto registrations() { return list_range<&efi_register_notify_event::link>(&efi_register_notify_events); }
auto notifications(const efi_register_notify_event &registration) {
  return list_range<&efi_protocol_notification::link>(&registration.handles);
}

void forget(const efi_register_notify_event &registration, efi_handle_t handle) {
  for (efi_protocol_notification &notification : notifications(registration)) {
    if (notification.handle == handle) release_notification(&notification);
  }
}

}  // namespace

efi_status_t efi_register_protocol_notify(const efi_guid_t *protocol, efi_event *event, void **registration) {
  if (!protocol || !event || !registration) return EFI_INVALID_PARAMETER;
  auto item = HeapPtr<efi_register_notify_event>::zeroed();
  if (!item) return EFI_OUT_OF_RESOURCES;
  item->event = event;
  item->protocol = *protocol;
  INIT_LIST_HEAD(&item->handles);
  list_add_tail(&item->link, &efi_register_notify_events);
  *registration = item.release();
  return EFI_SUCCESS;
}

efi_register_notify_event *find_protocol_notify(const void *registration) {
  for (efi_register_notify_event &item : registrations()) {
    if (&item == registration) return &item;
  }
  return nullptr;
}

efi_protocol_notification *pending_notification(const efi_register_notify_event &registration) {
  if (list_empty(&registration.handles)) return nullptr;
  return container_of<&efi_protocol_notification::link>(registration.handles.next);
}

void release_notification(efi_protocol_notification *notification) {
  list_del(&notification->link);
  free(notification);
}

efi_status_t announce_protocol(efi_handle_t handle, const efi_guid_t &protocol) {
  for (efi_register_notify_event &item : registrations()) {
    if (!(item.protocol == protocol)) continue;
    auto notification = HeapPtr<efi_protocol_notification>::zeroed();
    if (!notification) {
      for (efi_register_notify_event &earlier : registrations()) {
        if (earlier.protocol == protocol) forget(earlier, handle);
      }
      return EFI_OUT_OF_RESOURCES;
    }
    notification->handle = handle;
    list_add_tail(&notification.release()->link, &item.handles);
  }
  for (efi_register_notify_event &item : registrations()) {
    if (!(item.protocol == protocol) || efi_is_event(item.event) != EFI_SUCCESS) continue;
    item.event->is_signaled = false;
    efi_mark_signaled(item.event);
  }
  return EFI_SUCCESS;
}

void forget_protocol_notify(const efi_event *event) {
  for (efi_register_notify_event &item : registrations()) {
    if (item.event != event) continue;
    for (efi_protocol_notification &notification : notifications(item)) release_notification(&notification);
    list_del(&item.link);
    free(&item);
  }
}

void forget_notifications(efi_handle_t handle) {
  for (efi_register_notify_event &item : registrations()) forget(item, handle);
}

}  // namespace tarn
