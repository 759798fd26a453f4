// Device paths: nodes of variable length, one after the other, unaligned.
#pragma once

#include "efi/api/types.h"
#include "lib/bytes.h"

namespace tarn {

// Defines the nodes that together spell out where a device, partition or file is. A reader starts
// at the first node, uses type and sub_type to pick the matching structure, and adds length to
// reach the next node, until it meets the end node. The structures for particular nodes all begin
// with this header, so a pointer to the header can be cast once the type, sub-type and length have
// been checked. A length below 4 would keep such a walk from advancing properly. The two protocols
// at the end turn paths into text and build new ones.
struct efi_device_path {
  u8 type;
  u8 sub_type;
  le16 length;  // of the whole node, including this header
};
// An alignment of 1 is what allows a header to be laid over any byte address. A plain u16 for
// length would raise it to 2.
static_assert(sizeof(efi_device_path) == 4 && alignof(efi_device_path) == 1);

constexpr u8 DEVICE_PATH_TYPE_HARDWARE_DEVICE = 1;
// Sub-type numbers are reused from one type to the next, so both bytes must be compared: 3 is
// memory here but a vendor path under the media type.
constexpr u8 DEVICE_PATH_SUB_TYPE_MEMORY = 3, DEVICE_PATH_SUB_TYPE_VENDOR = 4, DEVICE_PATH_SUB_TYPE_CONTROLLER = 5;
constexpr u8 DEVICE_PATH_TYPE_ACPI_DEVICE = 2;
constexpr u8 DEVICE_PATH_SUB_TYPE_ACPI_DEVICE = 1;
constexpr u8 DEVICE_PATH_TYPE_MESSAGING_DEVICE = 3;
constexpr u8 DEVICE_PATH_SUB_TYPE_MSG_ATAPI = 1, DEVICE_PATH_SUB_TYPE_MSG_SCSI = 2, DEVICE_PATH_SUB_TYPE_MSG_USB = 5,
             DEVICE_PATH_SUB_TYPE_MSG_MAC_ADDR = 11, DEVICE_PATH_SUB_TYPE_MSG_UART = 14,
             DEVICE_PATH_SUB_TYPE_MSG_USB_CLASS = 15, DEVICE_PATH_SUB_TYPE_MSG_USB_WWI = 16,
             DEVICE_PATH_SUB_TYPE_MSG_SATA = 18, DEVICE_PATH_SUB_TYPE_MSG_NVME = 23, DEVICE_PATH_SUB_TYPE_MSG_URI = 24,
             DEVICE_PATH_SUB_TYPE_MSG_SD = 26, DEVICE_PATH_SUB_TYPE_MSG_MMC = 29;
constexpr u8 DEVICE_PATH_TYPE_MEDIA_DEVICE = 4;
constexpr u8 DEVICE_PATH_SUB_TYPE_HARD_DRIVE_PATH = 1, DEVICE_PATH_SUB_TYPE_CDROM_PATH = 2,
             DEVICE_PATH_SUB_TYPE_VENDOR_PATH = 3, DEVICE_PATH_SUB_TYPE_FILE_PATH = 4;
constexpr u8 DEVICE_PATH_TYPE_END = 0x7f;
// The instance end only separates alternatives within one path; a walk over the whole path
// continues after it and stops at 0xff.
constexpr u8 DEVICE_PATH_SUB_TYPE_INSTANCE_END = 0x01, DEVICE_PATH_SUB_TYPE_END = 0xff;

// The header and GUID take 20 bytes, so the vendor data is dp.length - 20 bytes long.
struct efi_device_path_vendor {
  efi_device_path dp;
  efi_guid_t guid;
  // vendor data follows
};
struct efi_device_path_memory {
  efi_device_path dp;
  le32 memory_type;
  le64 start_address, end_address;
};
struct efi_device_path_controller {
  efi_device_path dp;
  le32 controller_number;
};
struct efi_device_path_acpi_path {
  efi_device_path dp;
  le32 hid, uid;
};
struct efi_device_path_atapi {
  efi_device_path dp;
  u8 primary_secondary, slave_master;
  le16 logical_unit_number;
};
struct efi_device_path_scsi {
  efi_device_path dp;
  le16 target_id, logical_unit_number;
};
struct efi_device_path_usb {
  efi_device_path dp;
  u8 parent_port_number, usb_interface;
};
struct efi_device_path_usb_class {
  efi_device_path dp;
  le16 vendor_id, product_id;
  u8 device_class, device_subclass, device_protocol;
};
// The address field has a fixed 32 bytes, which gives 4 + 32 + 1 = 37, however short the real
// hardware address is.
struct efi_device_path_mac_addr {
  efi_device_path dp;
  efi_mac_address mac;
  u8 if_type;
};
struct efi_device_path_uart {
  efi_device_path dp;
  le32 reserved;
  le64 baud_rate;
  u8 data_bits, parity, stop_bits;
};
struct efi_device_path_sata {
  efi_device_path dp;
  le16 hba_port, port_multiplier_port, logical_unit_number;
};
struct efi_device_path_nvme {
  efi_device_path dp;
  le32 ns_id;
  u8 eui64[8];
};
struct efi_device_path_sd_mmc_path {
  efi_device_path dp;
  u8 slot_number;
};
struct efi_device_path_hard_drive_path {
  efi_device_path dp;
  le32 partition_number;
  // With a start of 2048 and 4096 in partition_end, the partition's last block is 6143.
  le64 partition_start, partition_end;  // partition_end is actually the size
  u8 partition_signature[16];
  u8 partmap_type;    // 1 MBR, 2 GPT
  u8 signature_type;  // as blk_desc::sig_type
};
constexpr u8 PARTMAP_TYPE_MBR = 1, PARTMAP_TYPE_GPT = 2;
struct efi_device_path_cdrom_path {
  efi_device_path dp;
  le32 boot_entry;
  le64 partition_start, partition_size;
};
// The string's size has to come from the header: a length of 12 leaves 8 bytes, or 4 UTF-16 units.
// Code that needs a terminator must add its own after copying.
struct efi_device_path_file_path {
  efi_device_path dp;
  // a UTF-16 string follows, not always terminated
};
// These sizes hold only without padding; a natively aligned integer among the members would shift
// the ones after it.
static_assert(sizeof(efi_device_path_hard_drive_path) == 42 && sizeof(efi_device_path_mac_addr) == 37);

struct efi_device_path_to_text_protocol {
  char16_t *(*convert_device_node_to_text)(efi_device_path *node, bool display_only, bool allow_shortcuts);
  char16_t *(*convert_device_path_to_text)(efi_device_path *path, bool display_only, bool allow_shortcuts);
};

struct efi_device_path_utilities_protocol {
  size_t (*get_device_path_size)(const efi_device_path *path);
  efi_device_path *(*duplicate_device_path)(const efi_device_path *path);
  efi_device_path *(*append_device_path)(const efi_device_path *first, const efi_device_path *second);
  efi_device_path *(*append_device_node)(const efi_device_path *path, const efi_device_path *node);
  efi_device_path *(*append_device_path_instance)(const efi_device_path *path, const efi_device_path *instance);
  // path is both input and output: it is moved on to the following instance, and becomes null
  // after the last one.
  efi_device_path *(*get_next_device_path_instance)(efi_device_path **path, size_t *size);
  bool (*is_device_path_multi_instance)(const efi_device_path *path);
  // length counts the 4 bytes of the header too, so a smaller value can't describe a node.
  efi_device_path *(*create_device_node)(u8 type, u8 sub_type, u16 length);
};

inline constexpr efi_guid_t efi_guid_device_path = "09576e91-6d3f-11d2-8e39-00a0c969723b"_guid;
inline constexpr efi_guid_t efi_guid_device_path_to_text_protocol = "8b843e20-8132-4852-90cc-551a4e4a7f1c"_guid;
inline constexpr efi_guid_t efi_guid_device_path_utilities_protocol = "0379be4e-d706-437d-b037-edb82fb772a4"_guid;

}  // namespace tarn
