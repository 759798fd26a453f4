// Parses a capsule, and passes each payload to the protocol instance that handles this type of firmware. Capsules come
// from disks and applications, so all offsets and sizes are checked.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "efi/api/signature.h"
#include "efi/capsule/capsule.h"
#include "efi/capsule/firmware_images.h"
#include "efi/core/object.h"
#include "efi/fwu/metadata.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using ItemHeader = efi_firmware_management_capsule_image_header;

// Codes without a case of their own, not only -ENOMEM, become EFI_OUT_OF_RESOURCES.
efi_status_t fwu_to_efi_error(int err) {
  switch (err) {
    case 0: return EFI_SUCCESS;
    case -EINVAL: return EFI_INVALID_PARAMETER;
    case -ENODEV: return EFI_NOT_FOUND;
    case -EIO:
    case -ERANGE: return EFI_DEVICE_ERROR;
    default: return EFI_OUT_OF_RESOURCES;
  }
}

efi_status_t not_enough_data() {
  log_err(LOGC_EFI, "Capsule does not have enough data\n");
  return EFI_INVALID_PARAMETER;
}

efi_status_t revert_firmware() {
  int error = fwu_revert_boot_index();
  if (error) log_err(LOGC_EFI, "Failed to revert the FWU boot index\n");
  return fwu_to_efi_error(error);
}

// The body of an accept capsule starts with the GUID of the image type to accept. The accept bit
// is set in the bank that is running, which may differ from the active bank in the metadata.
efi_status_t accept_firmware(ByteView image_type) {
  Reader in{image_type};
  auto type = in.take<efi_guid_t>();
  if (!type) return not_enough_data();
  uint active;
  if (int error = fwu_get_active_index(&active)) {
    log_err(LOGC_EFI, "Unable to get the active_index from the FWU metadata\n");
    return fwu_to_efi_error(error);
  }
  const uint running = fwu_get_data()->boot_index;
  if (int error = fwu_accept_image(&*type, running)) {
    log_err(LOGC_EFI, "Unable to set the Accept bit for the image %pUs\n", &*type);
    return fwu_to_efi_error(error);
  }
  // This boot may have exceeded the trial limit, which has made the other bank active again. The operating system
  // accepted the firmware before this boot, so the running bank becomes the active one.
  if (active != running)
    if (int error = fwu_set_active_index(running)) return fwu_to_efi_error(error);
  // This comes last, when the accept bit and the active index are already in place. Any error here
  // is reported as a device error.
  return fwu_state_machine_updates(false, running) ? EFI_DEVICE_ERROR : EFI_SUCCESS;
}

// Type and index must match exactly, but a hardware instance of 0 on either side matches any
// instance. A capsule that asks for 2 fits images with instance 2 or 0, and not one with instance
// 1.
bool is_for(const efi_firmware_image_descriptor &image, const ItemHeader &item) {
  if (image.image_type_id != item.update_image_type_id || image.image_index != item.update_image_index) return false;
  u64 wanted = item.update_hardware_instance, instance = image.hardware_instance;
  return !wanted || !instance || wanted == instance;
}

// Returns the first instance with a matching image. Instances that can't be read, or that use
// another descriptor version, are passed over, because is_for() needs the hardware instance, which
// older descriptors lack.
efi_firmware_management_protocol *find_fmp(const efi_handle_t *handles, size_t count, const ItemHeader &item) {
  for (size_t i = 0; i < count; i++) {
    auto *fmp = efi_interface<efi_firmware_management_protocol>(handles[i], efi_guid_firmware_management_protocol);
    FirmwareImages images;
    if (!fmp || images.read(fmp) != EFI_SUCCESS || images.version() != EFI_FIRMWARE_IMAGE_DESCRIPTOR_VERSION) continue;
    for (size_t image = 0; image < images.count(); image++)
      if (is_for(images[image], item)) return fmp;
  }
  log_err(LOGC_EFI, "FMP driver not found for firmware type %pUs, hardware instance %lld\n", &item.update_image_type_id,
          u64{item.update_hardware_instance});
  return nullptr;
}

// Skips the authentication header of an image, which isn't verified. The image may have its own signatures.
efi_status_t skip_authentication(ByteView *image) {
  Reader in{*image};
  auto header = in.take<efi_firmware_image_authentication>();
  if (!header) return EFI_INVALID_PARAMETER;
  // The length covers the certificate with its own header, but not the monotonic count before it,
  // which is added below. With a length of 1000, the image starts after 1008 bytes. The sum is
  // made in 64 bits, so a length close to 4 GiB can't wrap round and pass the size check.
  u64 length = u64{header->auth_info.hdr.dwLength};
  if (length <= sizeof header->auth_info) return EFI_INVALID_PARAMETER;
  length += sizeof header->monotonic_count;
  if (length > image->size()) return not_enough_data();
  *image = image->subspan(length);
  return EFI_SUCCESS;
}

// Called only after an image has been written. On trial the accept bit is cleared, so that the
// operating system has to accept the image later; otherwise the image counts as accepted at once.
efi_status_t mark_image(const efi_guid_t &type, uint bank, bool on_trial) {
  int error = on_trial ? fwu_clear_accept_image(&type, bank) : fwu_accept_image(&type, bank);
  if (error) log_err(LOGC_EFI, "Unable to %s the accept bit for the image %pUs\n", on_trial ? "clear" : "set", &type);
  return fwu_to_efi_error(error);
}

// What all payloads of one capsule share. The handles are borrowed from
// efi_capsule_update_firmware(), which keeps them until the last payload is done.
struct Update {
  const efi_handle_t *handles;
  size_t handle_count;
  uint bank;
  bool on_trial;
};

// The offset counts from the start of the body, where the capsule's inner header lies, and not
// from the end of the offset list.
efi_status_t apply_item(const Update &update, ByteView body, u64 offset) {
  // This must come before subspan(), whose behaviour is undefined for an offset beyond the end.
  if (offset > body.size()) return not_enough_data();
  Reader in{body.subspan(offset)};
  auto item = in.take<ItemHeader>();
  if (!item) return not_enough_data();
  if (item->version != 3) return EFI_UNSUPPORTED;
  auto image = in.take(item->update_image_size);
  auto vendor_code = image ? in.take(item->update_vendor_code_size) : std::nullopt;
  // This covers the image, too: if the image didn't fit, the vendor code was never taken and is
  // empty as well.
  if (!vendor_code) return not_enough_data();

  auto *fmp = find_fmp(update.handles, update.handle_count, *item);
  if (!fmp) return EFI_UNSUPPORTED;
  // `image` shrinks to what follows the authentication header, so set_image() gets only the
  // firmware itself.
  if (item->image_capsule_support & CAPSULE_SUPPORT_AUTHENTICATION)
    if (efi_status_t status = skip_authentication(&*image); status != EFI_SUCCESS) return status;

  PoolPtr<char16_t> abort_reason;
  efi_status_t status = efi_call(fmp->set_image, fmp, item->update_image_index, image->data(), image->size(),
                                 vendor_code->data(), nullptr, abort_reason.out());
  if (status != EFI_SUCCESS) {
    log_err(LOGC_EFI, "Firmware update failed: %ls\n", abort_reason.get());
    return status;
  }
  return mark_image(item->update_image_type_id, update.bank, update.on_trial);
}

// After the header come 64-bit offsets, first those of the embedded drivers and then those of the
// payloads. With two drivers, 16 bytes are skipped, and the drivers aren't loaded. The first
// payload that fails ends the loop, while payloads before it stay written and marked.
efi_status_t apply_items(const Update &update, ByteView body) {
  Reader in{body};
  auto header = in.take<efi_firmware_management_capsule_header>();
  if (!header) return not_enough_data();
  if (header->version != 1) return EFI_UNSUPPORTED;
  // A capsule without payloads must fail: after success the board would switch to the other bank, which wasn't updated.
  if (!header->payload_item_count || !in.skip(header->embedded_driver_count * sizeof(le64))) return not_enough_data();
  for (uint i = 0; i < header->payload_item_count; i++) {
    auto offset = in.take<le64>();
    if (!offset) return not_enough_data();
    if (efi_status_t status = apply_item(update, body, *offset); status != EFI_SUCCESS) return status;
  }
  return EFI_SUCCESS;
}

}  // namespace

bool fwu_empty_capsule(const efi_capsule_header *capsule) {
  return capsule->capsule_guid == fwu_guid_os_request_fw_accept ||
         capsule->capsule_guid == fwu_guid_os_request_fw_revert;
}

efi_status_t efi_capsule_update_firmware(efi_capsule_header *capsule_data) {
  u32 start = capsule_data->header_size, size = capsule_data->capsule_image_size;
  ByteView capsule = bytes_at(static_cast<const void *>(capsule_data), size);
  // If the header claims to be longer than the capsule, the body is empty here. Accepting then
  // fails for lack of a GUID, and an update is rejected by the range check further down.
  ByteView body = start <= size ? capsule.subspan(start) : ByteView{};
  // If these checks don't pass, an accept or revert capsule goes on to the update path. It can't
  // succeed there, as its GUID isn't the one for firmware management.
  if (fwu_empty_capsule(capsule_data) && fwu_empty_capsule_checks_pass())
    return capsule_data->capsule_guid == fwu_guid_os_request_fw_revert ? revert_firmware() : accept_firmware(body);

  Update update{.on_trial = bool(capsule_data->flags & CAPSULE_FLAGS_ON_TRIAL)};
  if (!fwu_update_checks_pass()) {
    log_err(LOGC_EFI, "FWU checks failed. Cannot start update\n");
    return EFI_INVALID_PARAMETER;
  }
  // All payloads go to this one bank, so it is chosen once, before any of them is applied.
  if (fwu_plat_get_update_index(&update.bank)) {
    log_err(LOGC_EFI, "Failed to get the FWU update_index value\n");
    return EFI_DEVICE_ERROR;
  }
  if (capsule_data->capsule_guid != efi_guid_firmware_management_capsule_id) {
    log_err(LOGC_EFI, "Unsupported capsule type: %pUs\n", &capsule_data->capsule_guid);
    return EFI_UNSUPPORTED;
  }
  if (start < sizeof *capsule_data || start >= size) return EFI_INVALID_PARAMETER;
  PoolPtr<efi_handle_t> handles;
  if (efi_locate_handle_buffer_int(BY_PROTOCOL, &efi_guid_firmware_management_protocol, nullptr, &update.handle_count,
                                   handles.out()) != EFI_SUCCESS)
    return EFI_UNSUPPORTED;
  update.handles = handles.get();
  return apply_items(update, body);
}

// Capsules are applied in order, and the first failure ends the call, without undoing earlier
// capsules or rebuilding the ESRT.
efi_status_t efi_update_capsule(efi_capsule_header **capsule_header_array, size_t capsule_count, u64) {
  if (!capsule_count) return EFI_INVALID_PARAMETER;
  for (size_t i = 0; i < capsule_count; i++) {
    efi_capsule_header *capsule = capsule_header_array[i];
    // A capsule with impossible sizes is only logged and skipped, so it doesn't affect the
    // returned status.
    if (capsule->header_size < sizeof *capsule || capsule->capsule_image_size < sizeof *capsule) {
      not_enough_data();
      continue;
    }
    if (efi_status_t status = efi_capsule_update_firmware(capsule); status != EFI_SUCCESS) return status;
  }
  // The installed versions may have changed, so the table is rebuilt. If that fails, the caller
  // gets the error although the capsules have been applied.
  efi_status_t status = efi_esrt_populate();
  if (status != EFI_SUCCESS) log_warning(LOGC_EFI, "ESRT update failed\n");
  return status;
}

}  // namespace tarn
