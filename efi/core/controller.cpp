// Connects drivers to controllers, and disconnects them. Every call of a driver may run an application's code, which
// can change any list, so whatever is needed from a list is copied before.
#include "efi/core/controller.h"

#include <algorithm>
#include <span>

#include "common/heap/owner.h"
#include "efi/api/device_path.h"
#include "efi/api/driver_binding.h"
#include "efi/core/bracket.h"
#include "efi/memory/pool_owner.h"

namespace tarn {
namespace {

// Handles from the records of a controller's open protocols, without duplicates, in the order found.
class HandleList {
 public:
  bool reserve(size_t count) {
    handles_ = HeapPtr<efi_handle_t>::zeroed(count + 1);
    return bool(handles_);
  }
  void add(efi_handle_t handle) {
    if (std::find(begin(), end(), handle) == end()) handles_[count_++] = handle;
  }
  efi_handle_t *begin() const { return handles_.get(); }
  efi_handle_t *end() const { return begin() + count_; }
  size_t size() const { return count_; }

 private:
  HeapPtr<efi_handle_t> handles_;  // ends with a null handle
  size_t count_ = 0;
};

// Goes through the records of who has opened `protocol` on the handle or, if it is null, any protocol. For each record
// that `wanted` accepts, adds the handle that `pick` returns to the list. Returns false if memory runs out.
template <class Wanted, class Pick>
bool collect(HandleList &list, efi_handle_t handle, const efi_guid_t *protocol, Wanted wanted, Pick pick) {
  auto for_each = [&](auto action) {
    for (efi_handler &handler : protocols_of(handle)) {
      if (protocol && !(handler.guid == *protocol)) continue;
      for (auto &item : openings(&handler)) {
        if (wanted(item.info)) action(item.info);
      }
    }
  };
  size_t most = 0;
  for_each([&](auto &) { ++most; });
  if (!list.reserve(most)) return false;
  for_each([&](auto &opening) { list.add(pick(opening)); });
  return true;
}

efi_handle_t agent_of(const efi_open_protocol_info_entry &opening) { return opening.agent_handle; }
efi_handle_t controller_of(const efi_open_protocol_info_entry &opening) { return opening.controller_handle; }
bool is_child(const efi_open_protocol_info_entry &opening) {
  return opening.attributes & EFI_OPEN_PROTOCOL_BY_CHILD_CONTROLLER;
}

efi_driver_binding_protocol *open_binding(efi_handle_t driver) {
  void *interface;
  return efi_open_protocol(driver, &efi_guid_driver_binding_protocol, &interface, driver, nullptr,
                           EFI_OPEN_PROTOCOL_GET_PROTOCOL) == EFI_SUCCESS
             ? static_cast<efi_driver_binding_protocol *>(interface)
             : nullptr;
}
void close_binding(efi_handle_t driver) {
  efi_close_protocol(driver, &efi_guid_driver_binding_protocol, driver, nullptr);
}

bool efi_bind_controller(efi_handle_t controller, efi_handle_t driver, efi_device_path *path) {
  efi_driver_binding_protocol *binding = open_binding(driver);
  if (!binding) return false;
  efi_status_t status = efi_call(binding->supported, binding, controller, path);
  if (status == EFI_SUCCESS) status = efi_call(binding->start, binding, controller, path);
  close_binding(driver);
  return status == EFI_SUCCESS;
}

// Tries the drivers in `preferred` first.
bool connect_drivers(efi_handle_t controller, efi_handle_t *preferred, efi_device_path *path) {
  size_t count;
  PoolPtr<efi_handle_t> drivers;
  if (efi_locate_handle_buffer_int(BY_PROTOCOL, &efi_guid_driver_binding_protocol, nullptr, &count, drivers.out()))
    return false;
  bool connected = false;
  auto bind = [&](efi_handle_t &driver) {
    if (efi_bind_controller(controller, std::exchange(driver, nullptr), path)) connected = true;
  };
  for (; preferred && *preferred; ++preferred) {
    for (efi_handle_t &driver : std::span{drivers.get(), count}) {
      if (driver == *preferred) bind(driver);
    }
  }
  for (efi_handle_t &driver : std::span{drivers.get(), count}) {
    if (driver) bind(driver);
  }
  return connected;
}

bool connect_children(efi_handle_t controller, efi_handle_t *drivers, efi_device_path *path) {
  HandleList children;
  if (!efi_search_obj(controller) || !collect(children, controller, nullptr, is_child, controller_of)) return false;
  bool connected = false;
  for (efi_handle_t child : children) {
    if (child != controller && efi_connect_controller(child, drivers, path, true) == EFI_SUCCESS) connected = true;
  }
  return connected;
}

efi_status_t stop(efi_driver_binding_protocol *binding, efi_handle_t controller, const HandleList &children,
                  bool controller_too) {
  if (children.size() && efi_call(binding->stop, binding, controller, children.size(), children.begin()) != EFI_SUCCESS)
    return EFI_DEVICE_ERROR;
  if (controller_too && efi_call(binding->stop, binding, controller, 0, nullptr) != EFI_SUCCESS)
    return EFI_DEVICE_ERROR;
  return EFI_SUCCESS;
}

}  // namespace

efi_status_t efi_connect_controller(efi_handle_t controller, efi_handle_t *driver_images,
                                    efi_device_path *remaining_path, bool recursive) {
  if (!efi_search_obj(controller)) return EFI_INVALID_PARAMETER;
  bool connected = connect_drivers(controller, driver_images, remaining_path);
  if (recursive && connect_children(controller, driver_images, remaining_path)) connected = true;
  if (remaining_path && remaining_path->type == DEVICE_PATH_TYPE_END) connected = true;
  return connected ? EFI_SUCCESS : EFI_NOT_FOUND;
}

efi_status_t efi_disconnect_controller(efi_handle_t controller, efi_handle_t driver_image, efi_handle_t child) {
  if (!efi_search_obj(controller) || (child && !efi_search_obj(child))) return EFI_INVALID_PARAMETER;
  if (!driver_image) return efi_disconnect_all_drivers(controller, nullptr, child);

  HandleList children;
  auto of_driver = [&](auto &opening) { return opening.agent_handle == driver_image && is_child(opening); };
  if (!collect(children, controller, nullptr, of_driver, controller_of)) return EFI_OUT_OF_RESOURCES;
  bool controller_too = !child || children.size() == 1;
  if (child) {
    children = HandleList{};
    if (!children.reserve(1)) return EFI_OUT_OF_RESOURCES;
    children.add(child);
  }
  efi_driver_binding_protocol *binding = open_binding(driver_image);
  if (!binding) return EFI_INVALID_PARAMETER;
  efi_status_t status = stop(binding, controller, children, controller_too);
  close_binding(driver_image);
  return status;
}

efi_status_t efi_disconnect_all_drivers(efi_handle_t handle, const efi_guid_t *protocol, efi_handle_t child) {
  HandleList drivers;
  auto by_driver = [](auto &opening) { return opening.attributes & EFI_OPEN_PROTOCOL_BY_DRIVER; };
  if (!collect(drivers, handle, protocol, by_driver, agent_of)) return EFI_OUT_OF_RESOURCES;
  for (efi_handle_t *driver = drivers.end(); driver-- != drivers.begin();) {
    efi_status_t status = efi_disconnect_controller(handle, *driver, child);
    if (status == EFI_SUCCESS) continue;
    // Reconnects the drivers that were disconnected, as far as they still support the device.
    for (; *driver; ++driver) (void)efi_connect_controller(handle, driver, nullptr, true);
    return status;
  }
  return EFI_SUCCESS;
}

}  // namespace tarn
