// The records of a hardware description by the SMBIOS standard, as operating systems read them.
#pragma once

#include "efi/api/types.h"
#include "lib/bytes.h"

namespace tarn {

struct smbios_entry {
  char anchor[4];
  u8 checksum, length, major_ver, minor_ver;
  le16 max_struct_size;
  u8 entry_point_rev, formatted_area[5];
  char intermediate_anchor[5];
  u8 intermediate_checksum;
  le16 struct_table_length;
  le32 struct_table_address;
  le16 struct_count;
  u8 bcd_rev;
};
static_assert(sizeof(smbios_entry) == 31);

struct smbios_header {
  u8 type, length;
  le16 handle;
};

// String fields contain a number: 1 for the first of the strings after the record, 0 for none.
struct smbios_type0 {
  static constexpr u8 kType = 0;
  smbios_header header;
  u8 vendor, bios_ver;
  le16 bios_start_segment;
  u8 bios_release_date, bios_rom_size;
  le64 bios_characteristics;
  u8 bios_characteristics_ext1, bios_characteristics_ext2;
  u8 bios_major_release, bios_minor_release, ec_major_release, ec_minor_release;
};
struct smbios_type1 {
  static constexpr u8 kType = 1;
  smbios_header header;
  u8 manufacturer, product_name, version, serial_number, uuid[16], wakeup_type, sku_number, family;
};
struct smbios_type2 {
  static constexpr u8 kType = 2;
  smbios_header header;
  u8 manufacturer, product_name, version, serial_number, asset_tag_number, feature_flags, chassis_location;
  le16 chassis_handle;
  u8 board_type;
};
struct smbios_type3 {
  static constexpr u8 kType = 3;
  smbios_header header;
  u8 manufacturer, chassis_type, version, serial_number, asset_tag_number;
  u8 bootup_state, power_supply_state, thermal_state, security_status;
  le32 oem_defined;
  u8 height, number_of_power_cords, element_count, element_record_length;
};
struct smbios_type4 {
  static constexpr u8 kType = 4;
  smbios_header header;
  u8 socket_designation, processor_type, processor_family, processor_manufacturer;
  le32 processor_id[2];
  u8 processor_version, voltage;
  le16 external_clock, max_speed, current_speed;
  u8 status, processor_upgrade;
  le16 l1_cache_handle, l2_cache_handle, l3_cache_handle;
  u8 serial_number, asset_tag, part_number, core_count, core_enabled, thread_count;
  le16 processor_characteristics, processor_family2, core_count2, core_enabled2, thread_count2;
};
struct smbios_type32 {
  static constexpr u8 kType = 32;
  smbios_header header;
  u8 reserved[6], boot_status;
};
struct smbios_type127 {
  static constexpr u8 kType = 127;
  smbios_header header;
};
static_assert(sizeof(smbios_type0) == 24 && sizeof(smbios_type1) == 27 && sizeof(smbios_type2) == 14 &&
              sizeof(smbios_type3) == 21 && sizeof(smbios_type4) == 48 && sizeof(smbios_type32) == 11);

inline constexpr efi_guid_t smbios_guid = "eb9d2d31-2d88-11d3-9a16-0090273fc14d"_guid;

// Writes all records to a page. Returns the address after the last one, or 0 if the page is too small or above 4 GiB.
ulong write_smbios_table(ulong addr);

}  // namespace tarn
