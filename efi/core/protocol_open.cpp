// Records of who has opened which protocol. Drivers and exclusive users keep other drivers from opening it.
#include "common/heap/owner.h"
#include "efi/core/controller.h"
#include "efi/core/object.h"
#include "efi/memory/pool_owner.h"

namespace tarn {
namespace {

constexpr u32 kByDriver = EFI_OPEN_PROTOCOL_BY_DRIVER, kExclusive = EFI_OPEN_PROTOCOL_EXCLUSIVE;

bool may_open(efi_handle_t handle, efi_handle_t agent, efi_handle_t controller, u32 attributes) {
  switch (attributes) {
    case EFI_OPEN_PROTOCOL_BY_HANDLE_PROTOCOL:
    case EFI_OPEN_PROTOCOL_GET_PROTOCOL:
    case EFI_OPEN_PROTOCOL_TEST_PROTOCOL: return true;
    case EFI_OPEN_PROTOCOL_BY_CHILD_CONTROLLER:
      return controller != handle && efi_search_obj(controller) && efi_search_obj(agent);
    case kByDriver:
    case kByDriver | kExclusive: return efi_search_obj(controller) && efi_search_obj(agent);
    case kExclusive: return efi_search_obj(agent);
    default: return false;
  }
}

bool is_installed(const efi_handler *handler) {
  for (efi_object &object : all_handles()) {
    for (efi_handler &other : protocols_of(&object)) {
      if (&other == handler) return true;
    }
  }
  return false;
}

// Disconnects the drivers that have opened the protocol but not exclusively. Returns false if one can't be
// disconnected, or if the protocol was uninstalled.
bool disconnect_drivers(efi_handler *handler) {
  for (;;) {
    efi_open_protocol_info_item *driver = nullptr;
    for (auto &item : openings(handler)) {
      if (item.info.attributes == kByDriver) {
        driver = &item;
        break;
      }
    }
    if (!driver) return true;
    efi_handle_t controller = driver->info.controller_handle, agent = driver->info.agent_handle;
    if (efi_disconnect_controller(controller, agent, nullptr) != EFI_SUCCESS) return false;
    if (!is_installed(handler)) return false;  // the driver has uninstalled the protocol
    // A driver that reports success but keeps the protocol open would cause an endless loop.
    for (auto &item : openings(handler)) {
      if (&item == driver && item.info.agent_handle == agent && item.info.attributes == kByDriver) return false;
    }
  }
}

efi_status_t make_room(efi_handler *handler, efi_handle_t agent, u32 attributes) {
  bool by_driver = false, exclusively = false;
  for (auto &item : openings(handler)) {
    if (item.info.agent_handle == agent) {
      if (attributes & kByDriver && item.info.attributes == attributes) return EFI_ALREADY_STARTED;
    } else if (item.info.attributes & kByDriver) {
      by_driver = true;
    }
    if (item.info.attributes & kExclusive) exclusively = true;
  }
  if (attributes & kExclusive) return exclusively || !disconnect_drivers(handler) ? EFI_ACCESS_DENIED : EFI_SUCCESS;
  return attributes & kByDriver && (exclusively || by_driver) ? EFI_ACCESS_DENIED : EFI_SUCCESS;
}

efi_status_t record(efi_handler *handler, const efi_open_protocol_info_entry &opening) {
  efi_open_protocol_info_item *found = nullptr;
  for (auto &item : openings(handler)) {
    if (item.info.agent_handle == opening.agent_handle && item.info.controller_handle == opening.controller_handle &&
        item.info.attributes == opening.attributes)
      found = &item;
  }
  if (!found) {
    found = HeapPtr<efi_open_protocol_info_item>::zeroed().release();
    if (!found) return EFI_OUT_OF_RESOURCES;
    found->info = opening;
    list_add_tail(&found->link, &handler->open_infos);
  }
  ++found->info.open_count;
  return EFI_SUCCESS;
}

}  // namespace

efi_status_t efi_protocol_open(efi_handler *handler, void **interface, efi_handle_t agent, efi_handle_t controller,
                               u32 attributes) {
  const bool returns_interface = attributes != EFI_OPEN_PROTOCOL_TEST_PROTOCOL;
  if (agent) {
    if (returns_interface) *interface = nullptr;
    if (efi_status_t status = make_room(handler, agent, attributes)) return status;
    if (efi_status_t status = record(handler, {agent, controller, attributes, 0})) return status;
  }
  if (returns_interface) *interface = handler->protocol_interface;
  return EFI_SUCCESS;
}

efi_status_t efi_open_protocol(efi_handle_t handle, const efi_guid_t *protocol, void **interface, efi_handle_t agent,
                               efi_handle_t controller, u32 attributes) {
  if (!handle || !protocol || (!interface && attributes != EFI_OPEN_PROTOCOL_TEST_PROTOCOL))
    return EFI_INVALID_PARAMETER;
  if (!may_open(handle, agent, controller, attributes)) return EFI_INVALID_PARAMETER;
  efi_handler *handler;
  efi_status_t status = efi_search_protocol(handle, protocol, &handler);
  if (status != EFI_SUCCESS) return status == EFI_NOT_FOUND ? EFI_UNSUPPORTED : status;
  return efi_protocol_open(handler, interface, agent, controller, attributes);
}

efi_status_t efi_close_protocol(efi_handle_t handle, const efi_guid_t *protocol, efi_handle_t agent,
                                efi_handle_t controller) {
  if (!efi_search_obj(agent) || (controller && !efi_search_obj(controller))) return EFI_INVALID_PARAMETER;
  efi_handler *handler;
  if (efi_status_t status = efi_search_protocol(handle, protocol, &handler)) return status;
  efi_status_t status = EFI_NOT_FOUND;
  for (auto &item : openings(handler)) {
    if (item.info.agent_handle != agent || item.info.controller_handle != controller) continue;
    list_del(&item.link);
    free(&item);
    status = EFI_SUCCESS;
  }
  return status;
}

efi_status_t efi_open_protocol_information(efi_handle_t handle, const efi_guid_t *protocol,
                                           efi_open_protocol_info_entry **entries, size_t *count) {
  if (!entries || !count) return EFI_INVALID_PARAMETER;
  efi_handler *handler;
  if (efi_status_t status = efi_search_protocol(handle, protocol, &handler)) return status;
  *entries = nullptr;
  *count = 0;
  for (auto &item : openings(handler)) *count += item.info.open_count != 0;
  if (!*count) return EFI_SUCCESS;
  void *buffer;
  if (efi_status_t status = efi_allocate_pool(EFI_BOOT_SERVICES_DATA, *count * sizeof **entries, &buffer))
    return status;
  efi_open_protocol_info_entry *next = *entries = static_cast<efi_open_protocol_info_entry *>(buffer);
  for (auto &item : openings(handler)) {
    if (item.info.open_count) *next++ = item.info;
  }
  return EFI_SUCCESS;
}

}  // namespace tarn
