// The handle database: objects, the protocols installed on them, and records of who opened which protocol. The loader
// calls these functions directly, applications through the wrappers in boot_services.cpp.
#pragma once

#include "efi/api/boot_services.h"
#include "lib/containers/list.h"

namespace tarn {

struct udevice;

enum efi_object_type : int {
  EFI_OBJECT_TYPE_UNDEFINED,
  EFI_OBJECT_TYPE_Q_TARN_FIRMWARE,
  EFI_OBJECT_TYPE_LOADED_IMAGE,
  EFI_OBJECT_TYPE_STARTED_IMAGE,
};

// Larger objects have this as their first member, so that their address is the handle.
struct efi_object {
  list_head link;
  list_head protocols;
  efi_object_type type;
  udevice *dev;
};

struct efi_handler {
  list_head link;
  efi_guid_t guid;
  void *protocol_interface;
  list_head open_infos;
};

struct efi_open_protocol_info_item {
  list_head link;
  efi_open_protocol_info_entry info;
};

extern list_head efi_obj_list;
inline auto all_handles() { return list_range<&efi_object::link>(&efi_obj_list); }
inline auto protocols_of(efi_handle_t handle) { return list_range<&efi_handler::link>(&handle->protocols); }
inline auto openings(efi_handler *handler) {
  return list_range<&efi_open_protocol_info_item::link>(&handler->open_infos);
}
void drop_opening(efi_open_protocol_info_item *opening);  // without notifying a driver
// The firmware's own handle, with the protocols that exist only once.
extern efi_handle_t efi_root;

[[nodiscard]] efi_status_t efi_create_handle(efi_handle_t *handle);
void efi_add_handle(efi_handle_t handle);
// Returns the handle if it is valid, otherwise null.
efi_handle_t efi_search_obj(efi_handle_t handle);
// Uninstalls all protocols and frees the object, which must be heap memory. If a protocol is in use, everything is kept
// and an error returned.
efi_status_t efi_delete_handle(efi_handle_t handle);
// Like efi_delete_handle(), but doesn't free the object.
[[nodiscard]] efi_status_t efi_withdraw_handle(efi_handle_t handle);
void efi_purge_handle(efi_handle_t handle);

[[nodiscard]] efi_status_t efi_search_protocol(efi_handle_t handle, const efi_guid_t *protocol, efi_handler **handler);
[[nodiscard]] efi_status_t efi_add_protocol(efi_handle_t handle, const efi_guid_t *protocol, void *interface);
// If `preserve` is set, the handle is kept even without any protocols.
[[nodiscard]] efi_status_t efi_uninstall_protocol(efi_handle_t handle, const efi_guid_t *protocol, void *interface,
                                                  bool preserve);
// The arguments are pairs of GUID and interface, terminated by a null GUID pointer. If one fails, the others are
// undone.
[[nodiscard]] efi_status_t efi_install_multiple_protocol_interfaces(efi_handle_t *handle, ...);
[[nodiscard]] efi_status_t efi_uninstall_multiple_protocol_interfaces(efi_handle_t handle, ...);

[[nodiscard]] efi_status_t efi_protocol_open(efi_handler *handler, void **interface, efi_handle_t agent,
                                             efi_handle_t controller, u32 attributes);
[[nodiscard]] efi_status_t efi_open_protocol(efi_handle_t handle, const efi_guid_t *protocol, void **interface,
                                             efi_handle_t agent, efi_handle_t controller, u32 attributes);
efi_status_t efi_close_protocol(efi_handle_t handle, const efi_guid_t *protocol, efi_handle_t agent,
                                efi_handle_t controller);

[[nodiscard]] efi_status_t efi_locate_handle(efi_locate_search_type type, const efi_guid_t *protocol, void *key,
                                             size_t *size, efi_handle_t *buffer);
[[nodiscard]] efi_status_t efi_locate_protocol(const efi_guid_t *protocol, void *registration, void **interface);
[[nodiscard]] efi_status_t efi_locate_device_path(const efi_guid_t *protocol, efi_device_path **path,
                                                  efi_handle_t *device);
// `*buffer` is set to pool memory, which the caller frees.
[[nodiscard]] efi_status_t efi_locate_handle_buffer_int(efi_locate_search_type type, const efi_guid_t *protocol,
                                                        void *key, size_t *count, efi_handle_t **buffer);

// The interface of a protocol on a handle, without recording that it was opened; null if there is none.
template <class Interface>
Interface *efi_interface(efi_handle_t handle, const efi_guid_t &protocol) {
  efi_handler *handler;
  if (efi_search_protocol(handle, &protocol, &handler) != EFI_SUCCESS) return nullptr;
  return static_cast<Interface *>(handler->protocol_interface);
}

}  // namespace tarn
