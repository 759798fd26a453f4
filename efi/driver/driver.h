// Drivers of the loader that serve controllers which an application made.
#pragma once

#include "efi/api/driver_binding.h"

namespace tarn {

struct efi_driver_binding_extended_protocol;
struct udevice;

struct efi_driver_ops {
  const efi_guid_t *protocol, *child_protocol;
  efi_status_t (*init)(efi_driver_binding_extended_protocol *binding);
  efi_status_t (*bind)(efi_driver_binding_extended_protocol *binding, efi_handle_t handle, void *interface);
  bool (*is_at_work)(const udevice *dev);  // the application's code runs for it just now
};
struct efi_driver_binding_extended_protocol {
  efi_driver_binding_protocol bp;
  const efi_driver_ops *ops;
};

[[nodiscard]] efi_status_t efi_driver_init();
// Nobody waits any more for those transfers of applications' disks that lie deeper in the stack than this.
void efi_forget_transfers(const void *stack);

}  // namespace tarn
