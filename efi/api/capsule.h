// Firmware updates: capsules, the protocol that receives their payloads, and the table of updatable firmware.
// Structures that are read from files are unaligned.
#pragma once

#include "efi/api/types.h"
#include "lib/bytes.h"

namespace tarn {

struct efi_capsule_header {
  efi_guid_t capsule_guid;
  le32 header_size, flags, capsule_image_size;
};
static_assert(sizeof(efi_capsule_header) == 28);

struct efi_firmware_management_capsule_header {
  le32 version;
  le16 embedded_driver_count, payload_item_count;
  // one le64 offset for each driver and each payload follows
};
struct efi_firmware_management_capsule_image_header {
  le32 version;
  efi_guid_t update_image_type_id;
  u8 update_image_index;
  u8 reserved[3];
  le32 update_image_size, update_vendor_code_size;
  le64 update_hardware_instance, image_capsule_support;
};
static_assert(sizeof(efi_firmware_management_capsule_image_header) == 48);
constexpr u64 CAPSULE_SUPPORT_AUTHENTICATION = 1;

struct efi_capsule_result_variable_header {
  u32 variable_total_size, reserved;
  efi_guid_t capsule_guid;
  efi_time capsule_processed;
  efi_status_t capsule_status;
};
static_assert(sizeof(efi_capsule_result_variable_header) == 48);

constexpr u64 EFI_OS_INDICATIONS_FILE_CAPSULE_DELIVERY_SUPPORTED = 0x4;
constexpr u64 EFI_OS_INDICATIONS_FMP_CAPSULE_SUPPORTED = 0x8;
constexpr u64 EFI_OS_INDICATIONS_CAPSULE_RESULT_VAR_SUPPORTED = 0x10;

struct efi_firmware_image_descriptor {
  u8 image_index;
  efi_guid_t image_type_id;
  u64 image_id;
  char16_t *image_id_name;
  u32 version;
  char16_t *version_name;
  size_t size;
  u64 attributes_supported, attributes_setting, compatibilities;
  u32 lowest_supported_image_version, last_attempt_version, last_attempt_status;
  u64 hardware_instance;
  void *dependencies;
};
constexpr u64 IMAGE_ATTRIBUTE_IMAGE_UPDATABLE = 0x1, IMAGE_ATTRIBUTE_AUTHENTICATION_REQUIRED = 0x4;
constexpr u32 EFI_FIRMWARE_IMAGE_DESCRIPTOR_VERSION = 4;

struct efi_firmware_management_protocol {
  efi_status_t (*get_image_info)(efi_firmware_management_protocol *self, size_t *image_info_size,
                                 efi_firmware_image_descriptor *image_info, u32 *descriptor_version,
                                 u8 *descriptor_count, size_t *descriptor_size, u32 *package_version,
                                 char16_t **package_version_name);
  efi_status_t (*get_image)(efi_firmware_management_protocol *self, u8 image_index, void *image, size_t *image_size);
  efi_status_t (*set_image)(efi_firmware_management_protocol *self, u8 image_index, const void *image,
                            size_t image_size, const void *vendor_code, efi_status_t (*progress)(size_t completion),
                            char16_t **abort_reason);
  efi_status_t (*check_image)(efi_firmware_management_protocol *self, u8 image_index, const void *image,
                              size_t image_size, u32 *image_updatable);
  efi_status_t (*get_package_info)(efi_firmware_management_protocol *self, u32 *package_version,
                                   char16_t **package_version_name, u32 *package_version_name_maxlen,
                                   u64 *attributes_supported, u64 *attributes_setting);
  efi_status_t (*set_package_info)(efi_firmware_management_protocol *self, const void *image, size_t image_size,
                                   const void *vendor_code, u32 package_version, const char16_t *package_version_name);
};

struct efi_system_resource_entry {
  efi_guid_t fw_class;
  u32 fw_type, fw_version, lowest_supported_fw_version, capsule_flags, last_attempt_version, last_attempt_status;
};
struct efi_system_resource_table {
  u32 fw_resource_count, fw_resource_count_max;
  u64 fw_resource_version;
  efi_system_resource_entry entries[];
};
static_assert(sizeof(efi_system_resource_entry) == 40 && sizeof(efi_system_resource_table) == 16);

inline constexpr efi_guid_t efi_guid_firmware_management_protocol = "86c77a67-0b97-4633-a187-49104d0685c7"_guid;
inline constexpr efi_guid_t efi_guid_firmware_management_capsule_id = "6dcbd5ed-e82d-4c44-bda1-7194199ad92a"_guid;
inline constexpr efi_guid_t efi_guid_capsule_report = "39b68c46-f7fb-441b-b6ec-16b0f69821f3"_guid;
inline constexpr efi_guid_t efi_esrt_guid = "b122a263-3661-4f68-9929-78f8b0d62180"_guid;

}  // namespace tarn
