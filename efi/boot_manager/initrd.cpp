// Provides the initial RAM disk that is named in a boot option to the Linux kernel being started, which looks for it at
// a fixed device path.
#include "efi/boot_manager/initrd.h"

#include "common/console/log.h"
#include "drivers/core/device.h"
#include "efi/api/image.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/core/bracket.h"
#include "efi/core/object.h"
#include "efi/device_path/device_path.h"
#include "efi/file_system/file_system.h"
#include "efi/memory/pool_owner.h"

namespace tarn {
namespace {

struct efi_initrd_dp {
  efi_device_path_vendor vendor;
  efi_device_path end;
};
constexpr efi_initrd_dp kMark = {
    {{DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_VENDOR_PATH, sizeof(efi_device_path_vendor)},
     efi_lf2_initrd_guid},
    {DEVICE_PATH_TYPE_END, DEVICE_PATH_SUB_TYPE_END, sizeof(efi_device_path)}};
constinit efi_initrd_dp dp_lf2_handle = kMark;  // not constant, because programs may write to it

efi_handle_t efi_initrd_handle;

// The RAM disk's file, which is closed at the end of the scope.
class OpenInitrd {
 public:
  explicit OpenInitrd(efi_device_path *path) : file_{efi_file_from_path(path)} {
    if (!file_) log_err(LOGC_EFI, "Can't find initrd specified in Boot####\n");
  }
  ~OpenInitrd() {
    if (file_) efi_call(file_->close, file_);
  }
  efi_file_handle *get() const { return file_; }

 private:
  efi_file_handle *file_;
};

efi_status_t read_file(efi_file_handle *file, size_t *buffer_size, void *buffer) {
  u64 size;
  if (efi_status_t status = efi_file_size(file, &size)) return status;
  bool fits = buffer && *buffer_size >= size;
  *buffer_size = size;
  return fits ? efi_call(file->read, file, buffer_size, buffer) : EFI_BUFFER_TOO_SMALL;
}

efi_status_t efi_load_file2_initrd(efi_load_file_protocol *self, efi_device_path *file_path, bool boot_policy,
                                   size_t *buffer_size, void *buffer);
constinit efi_load_file_protocol efi_lf2_protocol = {efi_service<efi_load_file2_initrd>};

efi_status_t efi_load_file2_initrd(efi_load_file_protocol *self, efi_device_path *file_path, bool boot_policy,
                                   size_t *buffer_size, void *buffer) {
  if (self != &efi_lf2_protocol || !buffer_size || !file_path ||
      !efi_dp_is(file_path, DEVICE_PATH_TYPE_END, DEVICE_PATH_SUB_TYPE_END))
    return EFI_INVALID_PARAMETER;
  if (boot_policy) return EFI_UNSUPPORTED;
  PoolPtr<efi_device_path> path{efi_get_dp_from_boot(&efi_lf2_initrd_guid)};
  if (!path) return EFI_INVALID_PARAMETER;
  OpenInitrd initrd{path.get()};
  return initrd.get() ? read_file(initrd.get(), buffer_size, buffer) : EFI_NOT_FOUND;
}

}  // namespace

efi_device_path *efi_initrd_option_path(const efi_device_path *file) { return efi_dp_append(&kMark.vendor.dp, file); }

efi_status_t efi_initrd_register() {
  // Removes the RAM disk's handle of a boot option that was tried before. Errors are ignored: if the handle still
  // exists, the installation below fails.
  (void)efi_initrd_deregister();
  PoolPtr<efi_device_path> path{efi_get_dp_from_boot(&efi_lf2_initrd_guid)};
  if (!path) return EFI_SUCCESS;  // the option has no RAM disk
  if (!OpenInitrd{path.get()}.get()) return EFI_NOT_FOUND;
  return efi_install_multiple_protocol_interfaces(&efi_initrd_handle, &efi_guid_device_path, &dp_lf2_handle,
                                                  &efi_guid_load_file2_protocol, &efi_lf2_protocol, nullptr);
}

efi_status_t efi_initrd_deregister() {
  if (!efi_initrd_handle) return EFI_SUCCESS;
  efi_handle_t handle = std::exchange(efi_initrd_handle, nullptr);
  return efi_uninstall_multiple_protocol_interfaces(handle, &efi_guid_device_path, &dp_lf2_handle,
                                                    &efi_guid_load_file2_protocol, &efi_lf2_protocol, nullptr);
}

}  // namespace tarn
