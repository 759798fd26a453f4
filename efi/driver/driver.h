// Drivers of the loader that serve controllers created by applications.
#pragma once

#include "efi/api/driver_binding.h"

namespace tarn {

struct efi_driver_binding_extended_protocol;
struct udevice;

struct efi_driver_ops {
  const efi_guid_t *protocol, *child_protocol;
  efi_status_t (*init)(efi_driver_binding_extended_protocol *binding);
  efi_status_t (*bind)(efi_driver_binding_extended_protocol *binding, efi_handle_t handle, void *interface);
  bool (*is_at_work)(const udevice *dev);  // whether a transfer is in progress
};
struct efi_driver_binding_extended_protocol {
  efi_driver_binding_protocol bp;
  const efi_driver_ops *ops;
};

[[nodiscard]] efi_status_t efi_driver_init();
// Called when a program exits: forgets the transfers of applications' disks whose stack frames are below this address,
// because no code waits for them any more.
void efi_forget_transfers(const void *stack);

}  // namespace tarn
