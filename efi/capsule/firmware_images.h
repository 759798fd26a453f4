// Private to this folder: the image descriptors of an instance of the firmware management protocol. The instance may
// belong to an application, and use an older version of the descriptor.
#pragma once

#include "efi/api/capsule.h"
#include "efi/core/bracket.h"
#include "efi/memory/pool_owner.h"

namespace tarn {

class FirmwareImages {
 public:
  [[nodiscard]] efi_status_t read(efi_firmware_management_protocol *fmp) {
    size_t size = 0;
    efi_status_t status = ask(fmp, &size);
    if (status != EFI_BUFFER_TOO_SMALL) return EFI_INVALID_PARAMETER;
    images_.reset(static_cast<u8 *>(efi_alloc(size)));
    if (!images_) return EFI_OUT_OF_RESOURCES;
    status = ask(fmp, &size);
    size_t least = version_ < EFI_FIRMWARE_IMAGE_DESCRIPTOR_VERSION
                       ? offsetof(efi_firmware_image_descriptor, hardware_instance)
                       : sizeof(efi_firmware_image_descriptor);
    bool fits = step_ >= least && count_ <= size / step_;
    return status != EFI_SUCCESS ? status : fits || !count_ ? EFI_SUCCESS : EFI_INVALID_PARAMETER;
  }

  u32 version() const { return version_; }
  size_t count() const { return count_; }
  const efi_firmware_image_descriptor &operator[](size_t index) const {
    return *reinterpret_cast<const efi_firmware_image_descriptor *>(images_.get() + index * step_);
  }

 private:
  [[nodiscard]] efi_status_t ask(efi_firmware_management_protocol *fmp, size_t *size) {
    u32 package_version;
    PoolPtr<char16_t> package_name;
    return efi_call(fmp->get_image_info, fmp, size, reinterpret_cast<efi_firmware_image_descriptor *>(images_.get()),
                    &version_, &count_, &step_, &package_version, package_name.out());
  }

  PoolPtr<u8> images_;
  u32 version_ = 0;
  u8 count_ = 0;
  size_t step_ = 0;
};

}  // namespace tarn
