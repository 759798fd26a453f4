// Converts device paths to readable text.
#include <algorithm>
#include <cstring>

#include "common/text/bounded_text.h"
#include "common/text/charset.h"
#include "common/text/format.h"
#include "efi/core/bracket.h"
#include "efi/device_path/device_path.h"
#include "efi/memory/pool_owner.h"

namespace tarn {
namespace {

constexpr size_t kNodeRoom = 512, kPathRoom = 1024;

void print_bytes(BoundedText &text, std::span<const u8> bytes) {
  for (u8 byte : bytes) text.add("%02x", byte);
}

// The bytes after the fixed part of a node.
std::span<const u8> data_behind(const efi_device_path *node, size_t fixed) {
  return {reinterpret_cast<const u8 *>(node) + fixed, node->length - fixed};
}

template <class Node, void (*print)(BoundedText &, const Node &)>
void print_as(BoundedText &text, const efi_device_path *node) {
  print(text, *reinterpret_cast<const Node *>(node));
}

using ulong_long = unsigned long long;

void print_memory(BoundedText &text, const efi_device_path_memory &node) {
  text.add("MemoryMapped(0x%x,0x%llx,0x%llx)", u32(node.memory_type), ulong_long(node.start_address),
           ulong_long(node.end_address));
}
void print_vendor(BoundedText &text, const efi_device_path_vendor &node, const char *name, size_t most_data) {
  text.add("%s(%pUl", name, &node.guid);
  auto data = data_behind(&node.dp, sizeof node);
  if (!data.empty() && data.size() <= most_data) {
    text.add(",");
    print_bytes(text, data);
  }
  text.add(")");
}
void print_hardware_vendor(BoundedText &text, const efi_device_path_vendor &node) {
  print_vendor(text, node, "VenHw", 233);
}
void print_media_vendor(BoundedText &text, const efi_device_path_vendor &node) {
  print_vendor(text, node, "VenMedia", 231);
}
void print_controller(BoundedText &text, const efi_device_path_controller &node) {
  text.add("Ctrl(0x%0x)", u32(node.controller_number));
}
void print_acpi(BoundedText &text, const efi_device_path_acpi_path &node) {
  text.add("Acpi(PNP%04X,%d)", u32(node.hid) >> 16, u32(node.uid));
}
void print_ata(BoundedText &text, const efi_device_path_atapi &node) {
  text.add("Ata(%d,%d,%d)", node.primary_secondary, node.slave_master, u16(node.logical_unit_number));
}
void print_scsi(BoundedText &text, const efi_device_path_scsi &node) {
  text.add("Scsi(%u,%u)", u16(node.target_id), u16(node.logical_unit_number));
}
void print_usb(BoundedText &text, const efi_device_path_usb &node) {
  text.add("USB(0x%x,0x%x)", node.parent_port_number, node.usb_interface);
}
void print_mac(BoundedText &text, const efi_device_path_mac_addr &node) {
  text.add("MAC(");
  print_bytes(text, {node.mac.mac_addr, node.if_type < 2 ? 6u : 32u});
  text.add(",%u)", node.if_type);
}
void print_uart(BoundedText &text, const efi_device_path_uart &node) {
  constexpr char kParity[] = {'D', 'N', 'E', 'O', 'M', 'S'};
  constexpr const char *kStopBits[] = {"D", "1", "1.5", "2"};
  text.add("Uart(%lld,%d,", ulong_long(node.baud_rate), node.data_bits);
  if (node.parity < std::size(kParity)) text.add("%c,", kParity[node.parity]);
  else text.add("%d,", node.parity);
  if (node.stop_bits < std::size(kStopBits)) text.add("%s)", kStopBits[node.stop_bits]);
  else text.add("%d)", node.stop_bits);
}
void print_usb_class(BoundedText &text, const efi_device_path_usb_class &node) {
  text.add("UsbClass(0x%x,0x%x,0x%x,0x%x,0x%x)", u16(node.vendor_id), u16(node.product_id), node.device_class,
           node.device_subclass, node.device_protocol);
}
void print_sata(BoundedText &text, const efi_device_path_sata &node) {
  text.add("Sata(0x%x,0x%x,0x%x)", u16(node.hba_port), u16(node.port_multiplier_port), u16(node.logical_unit_number));
}
void print_nvme(BoundedText &text, const efi_device_path_nvme &node) {
  text.add("NVMe(0x%x,", u32(node.ns_id));
  for (int i = 7; i >= 0; --i) text.add("%s%02x", i == 7 ? "" : "-", node.eui64[i]);
  text.add(")");
}
void print_uri(BoundedText &text, const efi_device_path &node) {
  constexpr size_t kLongest = 505;
  text.add("Uri(");
  auto uri = data_behind(&node, sizeof node);
  if (!uri.empty() && uri.size() <= kLongest) text.add("%.*s", int(uri.size()), uri.data());
  text.add(")");
}
void print_card(BoundedText &text, const efi_device_path_sd_mmc_path &node) {
  text.add("%s(%u)", node.dp.sub_type == DEVICE_PATH_SUB_TYPE_MSG_SD ? "SD" : "eMMC", node.slot_number);
}
void print_partition(BoundedText &text, const efi_device_path_hard_drive_path &node) {
  int number = int(u32(node.partition_number));
  ulong_long start = node.partition_start, size = node.partition_end;
  const u8 *signature = node.partition_signature;
  switch (node.signature_type) {
    case 1: {
      le32 value;
      memcpy(&value, signature, sizeof value);
      return text.add("HD(%d,MBR,0x%08x,0x%llx,0x%llx)", number, u32(value), start, size);
    }
    case 2: return text.add("HD(%d,GPT,%pUl,0x%llx,0x%llx)", number, signature, start, size);
    default: return text.add("HD(%d,0x%02x,0,0x%llx,0x%llx)", number, node.partmap_type, start, size);
  }
}
void print_cdrom(BoundedText &text, const efi_device_path_cdrom_path &node) {
  text.add("CDROM(%u,0x%llx,0x%llx)", u32(node.boot_entry), ulong_long(node.partition_start),
           ulong_long(node.partition_size));
}
// The name may lack its terminator.
void print_file(BoundedText &text, const efi_device_path &node) {
  char16_t name[kNodeRoom]{};
  auto data = data_behind(&node, sizeof node);
  memcpy(name, data.data(), std::min(data.size(), sizeof name - sizeof *name) & ~size_t{1});
  text.add("%ls", name);
}

struct NodePrinter {
  u8 type, sub_type;
  size_t shortest;
  void (*print)(BoundedText &text, const efi_device_path *node);
};
template <class Node, void (*print)(BoundedText &, const Node &)>
constexpr NodePrinter row(u8 type, u8 sub_type) {
  return {type, sub_type, sizeof(Node), print_as<Node, print>};
}

constexpr u8 kHardware = DEVICE_PATH_TYPE_HARDWARE_DEVICE, kMessaging = DEVICE_PATH_TYPE_MESSAGING_DEVICE,
             kMedia = DEVICE_PATH_TYPE_MEDIA_DEVICE;
constexpr NodePrinter kNodePrinters[] = {
    row<efi_device_path_memory, print_memory>(kHardware, DEVICE_PATH_SUB_TYPE_MEMORY),
    row<efi_device_path_vendor, print_hardware_vendor>(kHardware, DEVICE_PATH_SUB_TYPE_VENDOR),
    row<efi_device_path_controller, print_controller>(kHardware, DEVICE_PATH_SUB_TYPE_CONTROLLER),
    row<efi_device_path_acpi_path, print_acpi>(DEVICE_PATH_TYPE_ACPI_DEVICE, DEVICE_PATH_SUB_TYPE_ACPI_DEVICE),
    row<efi_device_path_atapi, print_ata>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_ATAPI),
    row<efi_device_path_scsi, print_scsi>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_SCSI),
    row<efi_device_path_usb, print_usb>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_USB),
    row<efi_device_path_mac_addr, print_mac>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_MAC_ADDR),
    row<efi_device_path_uart, print_uart>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_UART),
    row<efi_device_path_usb_class, print_usb_class>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_USB_CLASS),
    row<efi_device_path_sata, print_sata>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_SATA),
    row<efi_device_path_nvme, print_nvme>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_NVME),
    row<efi_device_path, print_uri>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_URI),
    row<efi_device_path_sd_mmc_path, print_card>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_SD),
    row<efi_device_path_sd_mmc_path, print_card>(kMessaging, DEVICE_PATH_SUB_TYPE_MSG_MMC),
    row<efi_device_path_hard_drive_path, print_partition>(kMedia, DEVICE_PATH_SUB_TYPE_HARD_DRIVE_PATH),
    row<efi_device_path_cdrom_path, print_cdrom>(kMedia, DEVICE_PATH_SUB_TYPE_CDROM_PATH),
    row<efi_device_path_vendor, print_media_vendor>(kMedia, DEVICE_PATH_SUB_TYPE_VENDOR_PATH),
    row<efi_device_path, print_file>(kMedia, DEVICE_PATH_SUB_TYPE_FILE_PATH),
};

void efi_convert_single_device_node_to_text(BoundedText &text, const efi_device_path *node) {
  if (efi_dp_is_end(node)) return;
  for (const NodePrinter &printer : kNodePrinters) {
    if (efi_dp_is(node, printer.type, printer.sub_type) && node->length >= printer.shortest)
      return printer.print(text, node);
  }
  text.add("UNKNOWN(%04x,%04x)", node->type, node->sub_type);
}

char16_t *efi_convert_device_node_to_text(efi_device_path *node, bool, bool) {
  if (!node) return nullptr;
  char buffer[kNodeRoom];
  BoundedText text{buffer};
  efi_convert_single_device_node_to_text(text, node);
  return efi_str_to_u16(buffer);
}

char16_t *efi_convert_device_path_to_text(efi_device_path *path, bool, bool) { return efi_dp_str(path); }

}  // namespace

char16_t *efi_dp_str(const efi_device_path *node) {
  if (!node) return nullptr;
  char buffer[kPathRoom];
  for (BoundedText text{buffer}; text.left() >= kNodeRoom && !efi_dp_is_last(node);
       node = reinterpret_cast<const efi_device_path *>(reinterpret_cast<const u8 *>(node) + node->length)) {
    text.add("%s", efi_dp_is_end(node) ? "," : "/");
    efi_convert_single_device_node_to_text(text, node);
  }
  return efi_str_to_u16(buffer);
}

char16_t *efi_str_to_u16(const char *text) {
  auto *result = static_cast<char16_t *>(efi_alloc((utf8_utf16_strnlen(text, SIZE_MAX) + 1) * sizeof(char16_t)));
  if (!result) return nullptr;
  char16_t *end = result;
  utf8_utf16_strcpy(&end, text);
  return result;
}

constinit const efi_device_path_to_text_protocol efi_device_path_to_text = {
    efi_service<efi_convert_device_node_to_text>, efi_service<efi_convert_device_path_to_text>};

}  // namespace tarn
