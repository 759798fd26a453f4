// This board's firmware management protocol. An update is a FIT image, whose parts are written to the destinations that
// it names.
#include <algorithm>
#include <array>
#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "boot/fit/fit.h"
#include "boot/fit/update.h"
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/capsule/capsule.h"
#include "efi/core/bracket.h"
#include "efi/core/object.h"
#include "efi/efi_loader.h"
#include "efi/fwu/metadata.h"
#include "efi/memory/pool_owner.h"
#include "efi/variable/variable.h"
#include "lib/text/uuid.h"

namespace tarn {
namespace {

// Optional header before the package, which is a FIT image. The header gives the package's version.
struct fmp_payload_header {
  // Must equal `kSignature`, otherwise the data is taken as a package without this header.
  u8 signature[4];
  // `header_size` counts from the signature, so it is also the offset of the package: 16 if
  // nothing follows these fields.
  le32 header_size, fw_version, lowest_supported_version;
};
// Single characters rather than a string, so that sizeof gives 4, without a terminator that the
// payload doesn't have.
constexpr char kSignature[] = {'M', 'S', 'S', '1'};

// Stored as it is in a variable, so the order and size of these fields are a format that later
// boots read back.
struct fmp_state {
  u32 fw_version, lowest_supported_version, last_attempt_version, last_attempt_status;
};

// The one image index that updates are accepted for. It is also part of the name of the variable
// that holds the state.
constexpr u8 kOnlyImage = 1;
using StateName = char16_t[sizeof "FmpState0000"];

void name_state(StateName &name, u8 image_index) {
  efi_create_indexed_name(name, sizeof name, "FmpState", image_index);
}

// The image type serves as the vendor GUID of the variable. The version is 0 if none was stored,
// as before the first update.
u32 installed_version(const efi_fw_image &image) {
  StateName name;
  name_state(name, image.image_index);
  fmp_state state;
  size_t size = sizeof state;
  return efi_get_variable_int(name, &image.image_type_id, nullptr, &size, &state, nullptr) == EFI_SUCCESS
             ? state.fw_version
             : 0;
}

// Errors are ignored: the firmware is already written, and a successful update must not be reported as failed.
void store(const char16_t *name, const efi_guid_t &type, const auto &value) {
  (void)efi_set_variable_int(name, &type, EFI_VARIABLE_READ_ONLY | kLastingVariable, sizeof value, &value, false);
}

// Replaces the whole state, so the other three fields become 0.
void set_installed_version(const efi_guid_t &type, u32 version) {
  StateName name;
  name_state(name, kOnlyImage);
  store(name, type, fmp_state{.fw_version = version});
}

// The versions in both banks. After a failed trial, for instance, the board starts the old firmware again, and must not
// tell the operating system that the new one is installed.
using BankVersions = std::array<u32, kFwuBanks>;
constexpr char16_t kBankVersions[] = u"FmpBanks";

// They are unknown if an older loader, which doesn't store them, has made the last update.
bool read_bank_versions(const efi_fw_image &image, BankVersions *versions) {
  // The record only counts if the installed version is found in one of the banks. With {5, 6}
  // stored and version 7 installed, an update went past this record, and it is discarded as a
  // whole.
  size_t size = sizeof *versions;
  return efi_get_variable_int(kBankVersions, &image.image_type_id, nullptr, &size, versions, nullptr) == EFI_SUCCESS &&
         size == sizeof *versions && std::ranges::count(*versions, installed_version(image));
}

// Has to run before set_installed_version(), because the record is checked against the version
// installed so far. With {5, 5} and an update of bank 1 to version 6, the result is {5, 6}. If 6
// were stored as installed first, {5, 5} would be rejected and become {6, 6}, and the version of
// the old bank would be lost.
void remember_version_of_bank(const efi_fw_image &image, u32 version) {
  uint bank;
  // Without a usable bank to update, nothing is recorded.
  if (!fwu_update_checks_pass() || fwu_plat_get_update_index(&bank)) return;
  BankVersions versions;
  // Without a valid record, both banks are assumed to hold the installed version, and then the
  // updated bank is corrected.
  if (!read_bank_versions(image, &versions)) versions.fill(installed_version(image));
  versions[bank] = version;
  store(kBankVersions, image.image_type_id, versions);
}

// Suppose the record is {5, 6} and 6 is installed. If the trial fails and the board runs bank 0
// again, the installed version goes back to 5. The record itself stays, and is still valid because
// it contains 5.
void report_version_of_running_bank(const efi_fw_image &image) {
  const fwu_data &banks = *fwu_get_data();
  BankVersions versions;
  if (banks.boot_index >= banks.num_banks || !read_bank_versions(image, &versions)) return;
  const u32 version = versions[banks.boot_index];
  if (version != installed_version(image)) set_installed_version(image.image_type_id, version);
}

const efi_fw_image *only_image() {
  for (int i = 0; i < update_info.num_images; i++)
    if (update_info.images[i].image_index == kOnlyImage) return &update_info.images[i];
  return nullptr;
}

// The board's manufacturer can set a lowest supported version in the control device tree. It is 0 if there is none.
void efi_firmware_get_lsv_from_dtb(u8 image_index, const efi_guid_t *image_type_id, u32 *lsv) {
  *lsv = 0;
  const void *tree = gd->fdt_blob;
  int versions = fdt_subnode_offset(tree, 0, "firmware-version"), node;
  if (versions < 0) return;
  // Captures `node` by reference, so it reads from the subnode that the loop has reached. A
  // missing or too short property counts as 0, so a node without an index never matches image 1.
  auto number = [&](const char *name) {
    int length;
    auto *value = static_cast<const be32 *>(fdt_getprop(tree, node, name, &length));
    return value && length >= int(sizeof *value) ? u32{*value} : 0;
  };
  // The search doesn't stop at a match: if several nodes fit, the last one decides.
  fdt_for_each_subnode(node, tree, versions) {
    auto *text = static_cast<const char *>(fdt_getprop(tree, node, "image-type-id", nullptr));
    if (!text) continue;
    efi_guid_t guid;
    if (uuid_str_to_bin(text, guid.b, UUID_STR_FORMAT_GUID)) {
      log_warning(LOGC_NONE, "Wrong image-type-id format.\n");
    } else if (guid == *image_type_id && number("image-index") == image_index) {
      *lsv = number("lowest-supported-version");
    }
  }
}

// The hardware instance is 1, so capsules that ask for instance 1, or for any with 0, find this
// image.
efi_firmware_image_descriptor describe(const efi_fw_image &image) {
  efi_firmware_image_descriptor descriptor{
      .image_index = image.image_index,
      .image_type_id = image.image_type_id,
      .image_id = image.image_index,
      .image_id_name = const_cast<char16_t *>(image.fw_name),
      .version = installed_version(image),
      .attributes_supported = IMAGE_ATTRIBUTE_IMAGE_UPDATABLE | IMAGE_ATTRIBUTE_AUTHENTICATION_REQUIRED,
      .attributes_setting = IMAGE_ATTRIBUTE_IMAGE_UPDATABLE,
      .hardware_instance = 1};
  // Filled in separately because it comes from the device tree, and not from the stored state.
  efi_firmware_get_lsv_from_dtb(image.image_index, &image.image_type_id, &descriptor.lowest_supported_image_version);
  return descriptor;
}

efi_status_t efi_firmware_get_image_info(efi_firmware_management_protocol *, size_t *image_info_size,
                                         efi_firmware_image_descriptor *image_info, u32 *descriptor_version,
                                         u8 *descriptor_count, size_t *descriptor_size, u32 *package_version,
                                         char16_t **package_version_name) {
  // A caller that only asks for the size passes 0 and may leave out the other pointers. As soon as
  // it offers a buffer, all of them are required.
  if (!image_info_size || (*image_info_size && (!image_info || !descriptor_version || !descriptor_count ||
                                                !descriptor_size || !package_version || !package_version_name)))
    return EFI_INVALID_PARAMETER;
  size_t room = *image_info_size;
  *image_info_size = size_t(update_info.num_images) * sizeof *image_info;
  // The needed size has already been stored at this point. With two images, a first call with size
  // 0 gets twice the descriptor size and this status, and then repeats the call with a buffer.
  // FirmwareImages::read() relies on these two steps.
  if (room < *image_info_size) return EFI_BUFFER_TOO_SMALL;
  *descriptor_version = EFI_FIRMWARE_IMAGE_DESCRIPTOR_VERSION;
  *descriptor_count = u8(update_info.num_images);
  *descriptor_size = sizeof *image_info;
  *package_version = 0xffffffff;
  *package_version_name = nullptr;
  for (int i = 0; i < update_info.num_images; i++) image_info[i] = describe(update_info.images[i]);
  return EFI_SUCCESS;
}

// Returns the package without its optional header, or nothing if it is invalid or incomplete.
std::optional<ByteView> take_package(ByteView image, u32 *version) {
  *version = 0;
  Reader in{image};
  // Without the signature the header is absent: the version stays 0 and the package starts at the
  // first byte.
  if (image.size() >= sizeof kSignature && !memcmp(image.data(), kSignature, sizeof kSignature)) {
    auto header = in.take<fmp_payload_header>();
    // The header may be longer than the known fields, but not shorter, and it must end within the
    // image. With a size of 24, the 8 bytes after the known fields are skipped.
    if (!header || header->header_size < sizeof *header || header->header_size > image.size()) return std::nullopt;
    *version = header->fw_version;
    image = image.subspan(header->header_size);
  }
  struct {
    be32 magic, total_size;
  } package;
  if (image.size() < sizeof(fdt_header)) return std::nullopt;
  // Copied out because the package may be unaligned. Both fields are big-endian, as in any
  // flattened device tree.
  memcpy(static_cast<void *>(&package), image.data(), sizeof package);
  // A total size beyond the available bytes means a truncated package. Bytes after the package are
  // accepted, and stay in the returned view.
  if (package.magic != FDT_MAGIC || package.total_size > image.size()) return std::nullopt;
  return image;
}

// A package in a capsule may be unaligned, but fit_update() needs it at a multiple of 8 bytes.
efi_status_t write_package(ByteView package) {
  // Stays null if the package is aligned already, which avoids a second copy of it in memory.
  // Otherwise the copy is freed on return.
  PoolPtr<u8> aligned;
  if (reinterpret_cast<ulong>(package.data()) % sizeof(u64)) {
    aligned.reset(static_cast<u8 *>(efi_alloc(package.size())));
    if (!aligned) return EFI_OUT_OF_RESOURCES;
    memcpy(aligned.get(), package.data(), package.size());
  }
  return fit_update(aligned ? static_cast<const void *>(aligned.get()) : package.data()) ? EFI_DEVICE_ERROR
                                                                                         : EFI_SUCCESS;
}

// Everything that can be checked comes before write_package(), which is the first step to change
// anything. The versions are recorded only after it succeeds, so a failed write leaves them as
// they were.
efi_status_t efi_firmware_fit_set_image(efi_firmware_management_protocol *, u8 image_index, const void *image,
                                        size_t image_size, const void *, efi_status_t (*)(size_t), char16_t **) {
  const efi_fw_image *known = only_image();
  if (!image || image_index != kOnlyImage || !known) return EFI_INVALID_PARAMETER;
  u32 version, lowest;
  auto package = take_package(bytes_at(image, image_size), &version);
  if (!package) {
    log_err(LOGC_NONE, "The capsule doesn't contain a complete FIT image\n");
    return EFI_INVALID_PARAMETER;
  }
  efi_firmware_get_lsv_from_dtb(image_index, &known->image_type_id, &lowest);
  // A package without a header has version 0, so any lowest version above 0 rejects it. The
  // installed version isn't compared: with a lowest version of 3, going from 5 back to 4 is
  // allowed.
  if (version < lowest) {
    log_err(LOGC_NONE, "Firmware version %u too low. Expecting >= %u. Aborting update\n", version, lowest);
    return EFI_INVALID_PARAMETER;
  }
  if (efi_status_t status = write_package(*package); status != EFI_SUCCESS) return status;
  // Keep this order: the next call changes the version that this one compares the record with.
  remember_version_of_bank(*known, version);
  set_installed_version(known->image_type_id, version);
  return EFI_SUCCESS;
}

// This function and the three after it fill the remaining places in the protocol, so that a caller
// gets a status instead of jumping through a null pointer.
efi_status_t efi_firmware_get_image_unsupported(efi_firmware_management_protocol *, u8, void *, size_t *) {
  return EFI_UNSUPPORTED;
}
efi_status_t efi_firmware_check_image_unsupported(efi_firmware_management_protocol *, u8, const void *, size_t, u32 *) {
  return EFI_UNSUPPORTED;
}
efi_status_t efi_firmware_get_package_info_unsupported(efi_firmware_management_protocol *, u32 *, char16_t **, u32 *,
                                                       u64 *, u64 *) {
  return EFI_UNSUPPORTED;
}
efi_status_t efi_firmware_set_package_info_unsupported(efi_firmware_management_protocol *, const void *, size_t,
                                                       const void *, u32, const char16_t *) {
  return EFI_UNSUPPORTED;
}

}  // namespace

// constinit makes the compiler fill this table, so it is complete before any code runs.
constinit efi_firmware_management_protocol efi_fmp_fit = {
    .get_image_info = efi_service<efi_firmware_get_image_info>,
    .get_image = efi_firmware_get_image_unsupported,
    .set_image = efi_service<efi_firmware_fit_set_image>,
    .check_image = efi_firmware_check_image_unsupported,
    .get_package_info = efi_firmware_get_package_info_unsupported,
    .set_package_info = efi_firmware_set_package_info_unsupported,
};

efi_status_t efi_load_capsule_drivers() {
  // Corrects the version before the protocol appears. Installing it can trigger a rebuild of the
  // ESRT, which would otherwise pick up the version of a bank that isn't running.
  if (const efi_fw_image *image = only_image()) report_version_of_running_bank(*image);
  // A null handle asks for a new one to be created for the protocol.
  efi_handle_t handle = nullptr;
  return efi_install_multiple_protocol_interfaces(&handle, &efi_guid_firmware_management_protocol, &efi_fmp_fit,
                                                  nullptr);
}

}  // namespace tarn
