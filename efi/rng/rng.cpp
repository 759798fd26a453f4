// Random numbers for applications, from the board's generator.
#include "efi/rng/rng.h"

#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/rng/rng.h"
#include "efi/core/bracket.h"
#include "efi/core/object.h"

namespace tarn {
namespace {

efi_status_t platform_get_rng_device(udevice **dev) {
  // Looks up the first generator anew at each call. Any error becomes EFI_DEVICE_ERROR.
  return uclass_get_device(UCLASS_RNG, 0, dev) ? EFI_DEVICE_ERROR : EFI_SUCCESS;
}

efi_status_t rng_getinfo(efi_rng_protocol *self, size_t *algorithm_list_size, efi_guid_t *algorithm_list) {
  if (!self || !algorithm_list_size) return EFI_INVALID_PARAMETER;
  // Calling without a list, or with one too small, is how an application asks for the size: it is
  // stored in both cases, before the error is returned.
  bool fits = algorithm_list && *algorithm_list_size >= sizeof *algorithm_list;
  *algorithm_list_size = sizeof *algorithm_list;
  if (!fits) return EFI_BUFFER_TOO_SMALL;
  *algorithm_list = efi_rng_algorithm_raw;
  return EFI_SUCCESS;
}

efi_status_t getrng(efi_rng_protocol *self, efi_guid_t *algorithm, size_t length, u8 *value) {
  if (!self || !value || !length) return EFI_INVALID_PARAMETER;
  udevice *dev;
  // No algorithm means the default, which is the raw one. Another algorithm and a missing device
  // give the same result.
  if ((algorithm && *algorithm != efi_rng_algorithm_raw) || platform_get_rng_device(&dev) != EFI_SUCCESS)
    return EFI_UNSUPPORTED;
  // Only a negative result counts as a failure.
  return dm_rng_read(dev, value, length) < 0 ? EFI_DEVICE_ERROR : EFI_SUCCESS;
}

constinit efi_rng_protocol efi_rng_protocol_instance = {efi_service<rng_getinfo>, efi_service<getrng>};

}  // namespace

efi_status_t efi_rng_register() {
  udevice *dev;
  if (platform_get_rng_device(&dev) != EFI_SUCCESS) {
    log_warning(LOGC_EFI, "Missing RNG device for EFI_RNG_PROTOCOL\n");
    // A board without a generator is no error: the protocol is just not installed, and the caller
    // can go on.
    return EFI_SUCCESS;
  }
  efi_status_t status = efi_add_protocol(efi_root, &efi_guid_rng_protocol, &efi_rng_protocol_instance);
  if (status != EFI_SUCCESS) log_err(LOGC_EFI, "Cannot install EFI_RNG_PROTOCOL\n");
  return status;
}

}  // namespace tarn
