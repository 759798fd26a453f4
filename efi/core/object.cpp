// The handle database: objects and the protocols installed on them.
#include "efi/core/object.h"

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "efi/core/controller.h"
#include "efi/core/event.h"
#include "efi/core/protocol_notify.h"

namespace tarn {

constinit list_head efi_obj_list = {&efi_obj_list, &efi_obj_list};
constinit efi_handle_t efi_root = nullptr;

namespace {

// Removes the records of those openings that don't prevent the protocol from being uninstalled.
void drop_harmless_openings(efi_handler *handler) {
  for (auto &item : openings(handler)) {
    if (item.info.attributes == EFI_OPEN_PROTOCOL_BY_HANDLE_PROTOCOL ||
        item.info.attributes == EFI_OPEN_PROTOCOL_GET_PROTOCOL ||
        item.info.attributes == EFI_OPEN_PROTOCOL_TEST_PROTOCOL)
      drop_opening(&item);
  }
}

bool is_in_use(efi_handle_t handle) {
  bool is_open = false;
  for (efi_handler &handler : protocols_of(handle)) {
    drop_harmless_openings(&handler);
    is_open |= !list_empty(&handler.open_infos);
  }
  return is_open;
}

void release_handler(efi_handler *handler) {
  list_del(&handler->link);
  free(handler);
}

}  // namespace

void drop_opening(efi_open_protocol_info_item *opening) {
  list_del(&opening->link);
  free(opening);
}

efi_status_t efi_create_handle(efi_handle_t *handle) {
  auto object = HeapPtr<efi_object>::zeroed();
  if (!object) return EFI_OUT_OF_RESOURCES;
  *handle = object.release();
  efi_add_handle(*handle);
  return EFI_SUCCESS;
}

void efi_add_handle(efi_handle_t handle) {
  if (!handle) return;
  INIT_LIST_HEAD(&handle->protocols);
  list_add_tail(&handle->link, &efi_obj_list);
}

efi_handle_t efi_search_obj(efi_handle_t handle) {
  if (!handle) return nullptr;
  for (efi_object &object : all_handles()) {
    if (&object == handle) return handle;
  }
  return nullptr;
}

efi_status_t efi_search_protocol(efi_handle_t handle, const efi_guid_t *protocol, efi_handler **handler) {
  if (!protocol || !efi_search_obj(handle)) return EFI_INVALID_PARAMETER;
  for (efi_handler &candidate : protocols_of(handle)) {
    if (!(candidate.guid == *protocol)) continue;
    if (handler) *handler = &candidate;
    return EFI_SUCCESS;
  }
  return EFI_NOT_FOUND;
}

efi_status_t efi_add_protocol(efi_handle_t handle, const efi_guid_t *protocol, void *interface) {
  if (efi_search_protocol(handle, protocol, nullptr) != EFI_NOT_FOUND) return EFI_INVALID_PARAMETER;
  auto handler = HeapPtr<efi_handler>::zeroed();
  if (!handler) return EFI_OUT_OF_RESOURCES;
  handler->guid = *protocol;
  handler->protocol_interface = interface;
  INIT_LIST_HEAD(&handler->open_infos);
  if (efi_status_t status = announce_protocol(handle, handler->guid)) return status;
  list_add_tail(&handler.release()->link, &handle->protocols);
  efi_process_event_queue();
  return EFI_SUCCESS;
}

efi_status_t efi_uninstall_protocol(efi_handle_t handle, const efi_guid_t *protocol, void *interface, bool preserve) {
  efi_handler *handler;
  if (efi_status_t status = efi_search_protocol(handle, protocol, &handler)) return status;
  if (handler->protocol_interface != interface) return EFI_NOT_FOUND;
  efi_guid_t guid = *protocol;
  if (efi_disconnect_all_drivers(handle, &guid, nullptr) != EFI_SUCCESS) return EFI_ACCESS_DENIED;
  // The drivers have run their own code, which may have uninstalled the protocol.
  if (efi_status_t status = efi_search_protocol(handle, &guid, &handler)) return status;
  drop_harmless_openings(handler);
  if (!list_empty(&handler->open_infos)) {
    (void)efi_connect_controller(handle, nullptr, nullptr, true);  // reconnects the drivers that accept it
    return EFI_ACCESS_DENIED;
  }
  release_handler(handler);
  if (!preserve && list_empty(&handle->protocols)) efi_purge_handle(handle);
  return EFI_SUCCESS;
}

void efi_purge_handle(efi_handle_t handle) {
  forget_notifications(handle);
  list_del(&handle->link);
  free(handle);
}

// Drivers are disconnected first, because that runs their own code. After that, no other code runs between checking
// that no protocol is in use and removing all of them.
efi_status_t efi_withdraw_handle(efi_handle_t handle) {
  efi_status_t status =
      efi_search_obj(handle) ? efi_disconnect_all_drivers(handle, nullptr, nullptr) : EFI_INVALID_PARAMETER;
  // The drivers may have deleted the handle.
  if (status == EFI_SUCCESS && (!efi_search_obj(handle) || is_in_use(handle))) {
    (void)efi_connect_controller(handle, nullptr, nullptr, true);  // reconnects the drivers that accept it
    status = EFI_ACCESS_DENIED;
  }
  if (status != EFI_SUCCESS) {
    log_err(LOGC_EFI, "Handle %p has protocols installed. Unable to delete\n", handle);
    return status;
  }
  for (efi_handler &handler : protocols_of(handle)) release_handler(&handler);
  forget_notifications(handle);
  list_del(&handle->link);
  return EFI_SUCCESS;
}

efi_status_t efi_delete_handle(efi_handle_t handle) {
  efi_status_t status = efi_withdraw_handle(handle);
  if (status == EFI_SUCCESS) free(handle);
  return status;
}

}  // namespace tarn
