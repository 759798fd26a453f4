// Device paths as people read them.
#include <algorithm>
#include <cstring>

#include "common/text/charset.h"
#include "common/text/format.h"
#include "efi/core/bracket.h"
#include "efi/device_path/device_path.h"
#include "efi/memory/pool_owner.h"

namespace tarn {
namespace {

constexpr size_t kNodeRoom = 512, kPathRoom = 1024;

// Text of limited length. What doesn't fit is cut, but never within a character.
class Text {
 public:
  explicit Text(std::span<char> room) : next_{room.data()}, left_{room.size()} { *next_ = 0; }

  template <class... Arguments>
  void print(Format<Arguments...> format, Arguments... arguments) {
    snprintf(next_, left_, runtime_format(format.text), arguments...);
    size_t stored = strlen(next_);
    next_ += stored;
    left_ -= stored;
  }
  void print_bytes(std::span<const u8> bytes) {
    for (u8 byte : bytes) print("%02x", byte);
  }
  size_t left() const { return left_; }

 private:
  char *next_;
  size_t left_;  // with the terminator
};

// The bytes of a node behind its fixed part.
std::span<const u8> data_behind(const efi_device_path *node, size_t fixed) {
  return {reinterpret_cast<const u8 *>(node) + fixed, node->length - fixed};
}

template <class Node, void (*print)(Text &, const Node &)>
void print_as(Text &text, const efi_device_path *node) {
  print(text, *reinterpret_cast<const Node *>(node));
}

using ulong_long = unsigned long long;

void print_memory(Text &text, const efi_device_path_memory &node) {
  text.print("MemoryMapped(0x%x,0x%llx,0x%llx)", u32(node.memory_type), ulong_long(node.start_address),
             ulong_long(node.end_address));
}
void print_vendor(Text &text, const efi_device_path_vendor &node, const char *name, size_t most_data) {
  text.print("%s(%pUl", name, &node.guid);
  auto data = data_behind(&node.dp, sizeof node);
  if (!data.empty() && data.size() <= most_data) {
    text.print(",");
    text.print_bytes(data);
  }
  text.print(")");
}
void print_hardware_vendor(Text &text, const efi_device_path_vendor &node) { print_vendor(text, node, "VenHw", 233); }
void print_media_vendor(Text &text, const efi_device_path_vendor &node) { print_vendor(text, node, "VenMedia", 231); }
void print_controller(Text &text, const efi_device_path_controller &node) {
  text.print("Ctrl(0x%0x)", u32(node.controller_number));
}
void print_acpi(Text &text, const efi_device_path_acpi_path &node) {
  text.print("Acpi(PNP%04X,%d)", u32(node.hid) >> 16, u32(node.uid));
}
void print_ata(Text &text, const efi_device_path_atapi &node) {
  text.print("Ata(%d,%d,%d)", node.primary_secondary, node.slave_master, u16(node.logical_unit_number));
}
void print_scsi(Text &text, const efi_device_path_scsi &node) {
  text.print("Scsi(%u,%u)", u16(node.target_id), u16(node.logical_unit_number));
}
void print_usb(Text &text, const efi_device_path_usb &node) {
  text.print("USB(0x%x,0x%x)", node.parent_port_number, node.usb_interface);
}
void print_mac(Text &text, const efi_device_path_mac_addr &node) {
  text.print("MAC(");
  text.print_bytes({node.mac.mac_addr, node.if_type < 2 ? 6u : 32u});
  text.print(",%u)", node.if_type);
}
void print_uart(Text &text, const efi_device_path_uart &node) {
  constexpr char kParity[] = {'D', 'N', 'E', 'O', 'M', 'S'};
  constexpr const char *kStopBits[] = {"D", "1", "1.5", "2"};
  text.print("Uart(%lld,%d,", ulong_long(node.baud_rate), node.data_bits);
  if (node.parity < std::size(kParity)) text.print("%c,", kParity[node.parity]);
  else text.print("%d,", node.parity);
  if (node.stop_bits < std::size(kStopBits)) text.print("%s)", kStopBits[node.stop_bits]);
  else text.print("%d)", node.stop_bits);
}
void print_usb_class(Text &text, const efi_device_path_usb_class &node) {
  text.print("UsbClass(0x%x,0x%x,0x%x,0x%x,0x%x)", u16(node.vendor_id), u16(node.product_id), node.device_class,
             node.device_subclass, node.device_protocol);
}
void print_sata(Text &text, const efi_device_path_sata &node) {
  text.print("Sata(0x%x,0x%x,0x%x)", u16(node.hba_port), u16(node.port_multiplier_port), u16(node.logical_unit_number));
}
void print_nvme(Text &text, const efi_device_path_nvme &node) {
  text.print("NVMe(0x%x,", u32(node.ns_id));
  for (int i = 7; i >= 0; --i) text.print("%s%02x", i == 7 ? "" : "-", node.eui64[i]);
  text.print(")");
}
void print_uri(Text &text, const efi_device_path &node) {
  constexpr size_t kLongest = 505;
  text.print("Uri(");
  auto uri = data_behind(&node, sizeof node);
  if (!uri.empty() && uri.size() <= kLongest) text.print("%.*s", int(uri.size()), uri.data());
  text.print(")");
}
void print_card(Text &text, const efi_device_path_sd_mmc_path &node) {
  text.print("%s(%u)", node.dp.sub_type == DEVICE_PATH_SUB_TYPE_MSG_SD ? "SD" : "eMMC", node.slot_number);
}
void print_partition(Text &text, const efi_device_path_hard_drive_path &node) {
  int number = int(u32(node.partition_number));
  ulong_long start = node.partition_start, size = node.partition_end;
  const u8 *signature = node.partition_signature;
  switch (node.signature_type) {
    case 1: {
      le32 value;
      memcpy(&value, signature, sizeof value);
      return text.print("HD(%d,MBR,0x%08x,0x%llx,0x%llx)", number, u32(value), start, size);
    }
    case 2: return text.print("HD(%d,GPT,%pUl,0x%llx,0x%llx)", number, signature, start, size);
    default: return text.print("HD(%d,0x%02x,0,0x%llx,0x%llx)", number, node.partmap_type, start, size);
  }
}
void print_cdrom(Text &text, const efi_device_path_cdrom_path &node) {
  text.print("CDROM(%u,0x%llx,0x%llx)", u32(node.boot_entry), ulong_long(node.partition_start),
             ulong_long(node.partition_size));
}
// The name may lack its terminator.
void print_file(Text &text, const efi_device_path &node) {
  char16_t name[kNodeRoom]{};
  auto data = data_behind(&node, sizeof node);
  memcpy(name, data.data(), std::min(data.size(), sizeof name - sizeof *name) & ~size_t{1});
  text.print("%ls", name);
}

struct NodePrinter {
  u8 type, sub_type;
  size_t shortest;
  void (*print)(Text &text, const efi_device_path *node);
};
template <class Node, void (*print)(Text &, const Node &)>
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

void efi_convert_single_device_node_to_text(Text &text, const efi_device_path *node) {
  if (efi_dp_is_end(node)) return;
  for (const NodePrinter &printer : kNodePrinters) {
    if (efi_dp_is(node, printer.type, printer.sub_type) && node->length >= printer.shortest)
      return printer.print(text, node);
  }
  text.print("UNKNOWN(%04x,%04x)", node->type, node->sub_type);
}

char16_t *efi_convert_device_node_to_text(efi_device_path *node, bool, bool) {
  if (!node) return nullptr;
  char buffer[kNodeRoom];
  Text text{buffer};
  efi_convert_single_device_node_to_text(text, node);
  return efi_str_to_u16(buffer);
}

char16_t *efi_convert_device_path_to_text(efi_device_path *path, bool, bool) { return efi_dp_str(path); }

}  // namespace

char16_t *efi_dp_str(const efi_device_path *node) {
  if (!node) return nullptr;
  char buffer[kPathRoom];
  for (Text text{buffer}; text.left() >= kNodeRoom && !efi_dp_is_last(node);
       node = reinterpret_cast<const efi_device_path *>(reinterpret_cast<const u8 *>(node) + node->length)) {
    text.print("%s", efi_dp_is_end(node) ? "," : "/");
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
