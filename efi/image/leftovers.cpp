// Programs may exit without cleaning up. Anything they leave behind that refers to their code or data has to be removed
// before their memory is freed.
#include "efi/image/leftovers.h"

#include "drivers/core/device.h"
#include "efi/api/driver_binding.h"
#include "efi/console/console.h"
#include "efi/core/event.h"
#include "efi/core/object.h"
#include "efi/memory/given_up.h"
#include "efi/setup/setup.h"

namespace tarn {
namespace {

// Discards all openings except those by drivers, which have to be disconnected.
void drop_other_openings(efi_handler *handler) {
  for (auto &item : openings(handler)) {
    if (!(item.info.attributes & EFI_OPEN_PROTOCOL_BY_DRIVER)) drop_opening(&item);
  }
}

// A disk that is provided by the program may have partitions, whose protocols may be open, too.
void release_partitions(const udevice *disk) {
  for (efi_object &object : all_handles()) {
    if (!object.dev || dev_get_parent(object.dev) != disk) continue;
    for (efi_handler &handler : protocols_of(&object)) drop_other_openings(&handler);
  }
}

efi_status_t uninstall(efi_handle_t handle, efi_handler *handler) {
  drop_other_openings(handler);
  if (handle->dev) release_partitions(handle->dev);
  const efi_guid_t guid = handler->guid;
  return efi_uninstall_protocol(handle, &guid, handler->protocol_interface, false);
}

// Uninstalls the first protocol that refers to the memory. The next search must start again, because uninstalling may
// delete the handle and others.
efi_status_t uninstall_one(const GivenUpMemory &memory, bool *found) {
  for (efi_object &object : all_handles()) {
    for (efi_handler &handler : protocols_of(&object)) {
      if (!memory.holds_interface(handler.protocol_interface)) continue;
      *found = true;
      return uninstall(&object, &handler);
    }
  }
  *found = false;
  return EFI_SUCCESS;
}

}  // namespace

void close_openings_of(efi_handle_t agent) {
  for (efi_object &object : all_handles()) {
    for (efi_handler &handler : protocols_of(&object)) {
      for (auto &item : openings(&handler)) {
        if (item.info.agent_handle == agent) drop_opening(&item);
      }
    }
  }
}

efi_status_t forget_leftovers(const void *image, u64 size) {
  const GivenUpMemory memory{image, size};
  efi_close_events(memory);
  efi_forget_keys(memory);
  efi_forget_configuration_tables(memory);
  for (efi_object &object : all_handles()) {
    if (memory.holds_interface(efi_interface<void>(&object, efi_guid_driver_binding_protocol)))
      close_openings_of(&object);
  }
  efi_status_t status;
  bool found;
  do status = uninstall_one(memory, &found);
  while (found && status == EFI_SUCCESS);
  return status;
}

}  // namespace tarn
