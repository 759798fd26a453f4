// Shows UEFI's drivers, handles, images, memory map and configuration tables.
#include "cmd/efi/efidebug.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "efi/api/driver_binding.h"
#include "efi/api/image.h"
#include "efi/core/locate.h"
#include "efi/core/object.h"
#include "efi/device_path/device_path.h"
#include "efi/image/image.h"
#include "efi/memory/pool_owner.h"
#include "efi/runtime/runtime.h"
#include "lib/text/uuid.h"
#include "shell/command.h"

namespace tarn {
namespace {

constexpr char kLine[] = "====================";
constexpr int kAddressWidth = 16;

constexpr const char *efi_mem_type_string[] = {
    "RESERVED",     "LOADER CODE",  "LOADER DATA",  "BOOT CODE",    "BOOT DATA",
    "RUNTIME CODE", "RUNTIME DATA", "CONVENTIONAL", "UNUSABLE MEM", "ACPI RECLAIM MEM",
    "ACPI NVS",     "IO",           "IO PORT",      "PAL",          "PERSISTENT",
};

struct AttributeName {
  u64 bit;
  const char *text;
};
constexpr AttributeName efi_mem_attrs[] = {
    {0x1, "UC"},
    {0x2, "WC"},
    {0x4, "WT"},
    {0x8, "WB"},
    {0x10, "UCE"},
    {0x1000, "WP"},
    {0x2000, "RP"},
    {0x4000, "XP"},
    {0x8000, "NV"},
    {0x10000, "REL"},
    {0x20000, "RO"},
    {0x40000, "SP"},
    {EFI_MEMORY_RUNTIME, "RT"},
};

void print_memory(const efi_mem_desc &range) {
  const char *type = range.type < std::size(efi_mem_type_string) ? efi_mem_type_string[range.type] : "(unknown)";
  printf("%-16s %.*llx-%.*llx", type, kAddressWidth, range.physical_start, kAddressWidth,
         range.physical_start + (range.num_pages << EFI_PAGE_SHIFT));
  char separator = ' ';
  for (const AttributeName &attribute : efi_mem_attrs) {
    if (!(range.attribute & attribute.bit)) continue;
    printf("%c%s", separator, attribute.text);
    separator = '|';
  }
  printf("\n");
}

void print_handle(efi_handle_t handle) {
  printf("\n%p", handle);
  if (handle->dev) printf(" (%s)", handle->dev->name);
  printf("\n");
  if (auto *path = efi_interface<efi_device_path>(handle, efi_guid_device_path)) printf("  %pD\n", path);
  PoolPtr<efi_guid_t *> protocols;
  size_t count;
  if (efi_protocols_per_handle(handle, protocols.out(), &count) != EFI_SUCCESS) return;
  for (size_t i = 0; i < count; i++)
    if (*protocols[i] != efi_guid_device_path) printf("  %pUs\n", protocols[i]);
}

}  // namespace

int do_efi_show_drivers(const cmd_tbl *, int, int, char *const[]) {
  PoolPtr<efi_handle_t> drivers;
  size_t count;
  if (efi_locate_handle_buffer_int(BY_PROTOCOL, &efi_guid_driver_binding_protocol, nullptr, &count, drivers.out()) !=
      EFI_SUCCESS)
    return CMD_RET_FAILURE;
  printf("Driver%.*s Name                 Image Path\n", kAddressWidth - 6, "                ");
  printf("%.*s %s %s\n", kAddressWidth, kLine, kLine, kLine);
  for (size_t i = 0; i < count; i++) {
    auto *image = efi_interface<efi_loaded_image>(drivers[i], efi_guid_loaded_image);
    PoolPtr<char16_t> path{image ? efi_dp_str(image->file_path) : nullptr};
    constexpr const char16_t *kNoName = nullptr;
    if (path) printf("%p %-20ls %ls\n", drivers[i], kNoName, path.get());
    else printf("%p %-20ls <built-in>\n", drivers[i], kNoName);
  }
  return CMD_RET_SUCCESS;
}

int do_efi_show_handles(const cmd_tbl *, int, int, char *const[]) {
  PoolPtr<efi_handle_t> handles;
  size_t count;
  if (efi_locate_handle_buffer_int(ALL_HANDLES, nullptr, nullptr, &count, handles.out()) != EFI_SUCCESS)
    return CMD_RET_FAILURE;
  for (size_t i = 0; i < count; i++) print_handle(handles[i]);
  return CMD_RET_SUCCESS;
}

int do_efi_show_images(const cmd_tbl *, int, int, char *const[]) {
  efi_print_image_infos(nullptr);
  return CMD_RET_SUCCESS;
}

int do_efi_show_memmap(const cmd_tbl *, int, int, char *const[]) {
  efi_mem_desc *ranges = nullptr;
  size_t size;
  if (efi_get_memory_map_alloc(&size, &ranges) != EFI_SUCCESS) return CMD_RET_FAILURE;
  PoolPtr<efi_mem_desc> owner{ranges};
  printf("Type             Start%.*s End%.*s Attributes\n", kAddressWidth - 5, "                ", kAddressWidth - 3,
         "                ");
  printf("================ %.*s %.*s ==========\n", kAddressWidth, kLine, kAddressWidth, kLine);
  for (const efi_mem_desc &range : std::span{ranges, size / sizeof *ranges}) print_memory(range);
  return CMD_RET_SUCCESS;
}

int do_efi_show_tables(const cmd_tbl *, int, int, char *const[]) {
  for (const efi_configuration_table &table : std::span{systab.tables, systab.nr_tables}) {
    const char *name = uuid_guid_get_str(table.guid.b);
    printf("%p  %pUl  %s\n", table.table, &table.guid, name ? name : "(unknown)");
  }
  return CMD_RET_SUCCESS;
}

}  // namespace tarn
