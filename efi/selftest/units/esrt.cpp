// Checks that firmware images which can be updated are listed in the ESRT, where operating systems find them.
#include <algorithm>

#include "efi/api/capsule.h"
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

// get_image_info() reports this number through a u8, so 255 is the highest it can be.
constexpr u32 kImages = 255;
efi_firmware_image_descriptor static_img_info[kImages];
efi_handle_t fmp_handle;

// Follows the usual two calls: with too small a size the caller learns the size needed, and with
// enough room it gets the descriptors. `info` is written just in the second case, so it may be
// null while asking for the size. The other outputs are optional and are filled in both cases.
efi_status_t get_image_info(efi_firmware_management_protocol *, size_t *size, efi_firmware_image_descriptor *info,
                            u32 *version, u8 *count, size_t *descriptor_size, u32 *package_version,
                            char16_t **package_version_name) {
  if (!size) return EFI_INVALID_PARAMETER;
  if (version) *version = EFI_FIRMWARE_IMAGE_DESCRIPTOR_VERSION;
  if (count) *count = kImages;
  if (descriptor_size) *descriptor_size = sizeof *static_img_info;
  if (package_version) *package_version = 0xffffffff;
  if (package_version_name) *package_version_name = nullptr;
  bool fits = *size >= sizeof static_img_info;
  *size = sizeof static_img_info;
  if (!fits) return EFI_BUFFER_TOO_SMALL;
  for (const auto &image : static_img_info) *info++ = image;
  return EFI_SUCCESS;
}
// 255 descriptors of 120 bytes each, which is the size that get_image_info() asks for.
static_assert(sizeof static_img_info == 30600);

efi_firmware_management_protocol efi_test_fmp = {.get_image_info = get_image_info};

int set_up() {
  // With a null handle the installation in execute() creates a new one. It also tells tear_down()
  // that nothing has been installed yet.
  fmp_handle = nullptr;
  for (u32 i = 0; i < kImages; ++i) {
    // The type GUIDs differ in their first byte alone, which is enough for check_entry() to tell
    // the images apart. The version isn't set and stays 0, while the other numbers differ from
    // each other, so that mixed up fields are noticed.
    static_img_info[i] = {.image_index = u8(i),
                          .image_type_id = {{u8(i)}},
                          .lowest_supported_image_version = 1,
                          .last_attempt_version = 2,
                          .last_attempt_status = 3,
                          .hardware_instance = 1};
  }
  return 0;
}

const efi_system_resource_table *find_esrt() {
  auto *table = static_cast<const efi_system_resource_table *>(efi_st_get_config_table(efi_esrt_guid));
  if (!table) efi_st_error("ESRT table not present\n");
  return table;
}

int check_entry(const efi_system_resource_table &esrt, const efi_firmware_image_descriptor &image) {
  std::span entries{esrt.entries, esrt.fw_resource_count};
  // Searches by GUID, so the order of the entries in the table doesn't matter.
  auto entry = std::ranges::find(entries, image.image_type_id, &efi_system_resource_entry::fw_class);
  if (entry == entries.end()) {
    efi_st_error("ESRT no entry with fw_class= %pU\n", &image.image_type_id);
    return efi_st_error("ESRT entry mismatch\n");
  }
  if (entry->fw_version == image.version &&
      entry->lowest_supported_fw_version == image.lowest_supported_image_version &&
      entry->last_attempt_version == image.last_attempt_version &&
      entry->last_attempt_status == image.last_attempt_status)
    return 0;
  efi_st_error("ESRT field mismatch for entry with fw_class=%pU\n", &image.image_type_id);
  return efi_st_error("ESRT entry mismatch\n");
}

int execute() {
  auto *esrt = find_esrt();
  if (!esrt) return 1;
  // The table may already list other firmware, so the test compares the growth and not the total.
  u32 before = esrt->fw_resource_count;
  if (efi_st.boot->install_multiple_protocol_interfaces(&fmp_handle, &efi_guid_firmware_management_protocol,
                                                        &efi_test_fmp, nullptr))
    return efi_st_error("Failed to install FMP\n");
  // Installing the protocol may have replaced the table, so the old pointer must not be used from
  // here on.
  esrt = find_esrt();
  if (!esrt) return 1;
  // The subtraction is unsigned: a table that shrank gives a huge number, which differs from 255
  // too.
  if (u32 more = esrt->fw_resource_count - before; more != kImages)
    return efi_st_error("ESRT mismatch in new entry count (%d), expected (%d).\n", int(more), int(kImages));
  // Stops at the first image whose entry is missing or differs, and returns 1 for it.
  return std::ranges::any_of(static_img_info, [&](const auto &image) { return check_entry(*esrt, image); });
}

int tear_down() {
  return fmp_handle && efi_st.boot->uninstall_multiple_protocol_interfaces(
                           fmp_handle, &efi_guid_firmware_management_protocol, &efi_test_fmp, nullptr)
             ? efi_st_error("Failed to uninstall FMP\n")
             : 0;
}

}  // namespace

EFI_UNIT_TEST(esrt) = {.name = "esrt", .setup = set_up, .execute = execute, .teardown = tear_down};

}  // namespace tarn
