// Pages, the memory map, and the services that copy, fill and checksum memory.
#include <cstring>

#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

constexpr size_t kPages = 8;
u64 fdt_addr;

int set_up() {
  fdt_addr = 0;
  for (const efi_configuration_table &entry : std::span{efi_st.system->tables, efi_st.system->nr_tables}) {
    if (entry.guid != efi_guid_fdt) continue;
    if (fdt_addr) return efi_st_error("Duplicate device tree\n");
    fdt_addr = reinterpret_cast<u64>(entry.table);
  }
  return 0;
}

int find_in_memory_map(const MemoryMap &map, u64 address, efi_memory_type type) {
  const efi_mem_desc *found = nullptr;
  for (size_t at = 0; at < map.size; at += map.descriptor_size) {
    auto *entry = reinterpret_cast<const efi_mem_desc *>(reinterpret_cast<const char *>(map.descriptors) + at);
    if (entry->physical_start != entry->virtual_start)
      return efi_st_error("Physical and virtual addresses do not match\n");
    if (address < entry->physical_start || address - entry->physical_start >= entry->num_pages * EFI_PAGE_SIZE)
      continue;
    if (found) return efi_st_error("Duplicate memory map entry\n");
    found = entry;
  }
  if (!found) return efi_st_error("Missing memory map entry\n");
  if (found->type != u32(type)) return efi_st_error("Wrong memory type %d, expected %d\n", found->type, type);
  return 0;
}

int allocate_pages(efi_memory_type type, u64 &address) {
  return efi_st.boot->allocate_pages(EFI_ALLOCATE_ANY_PAGES, type, kPages, &address)
             ? efi_st_error("AllocatePages did not return EFI_SUCCESS\n")
             : 0;
}

int execute_memory() {
  u64 code, data;
  if (allocate_pages(EFI_RUNTIME_SERVICES_CODE, code) || allocate_pages(EFI_RUNTIME_SERVICES_DATA, data)) return 1;
  MemoryMap map;
  if (efi_st_get_memory_map(map, 1)) return 1;
  if (find_in_memory_map(map, code, EFI_RUNTIME_SERVICES_CODE) ||
      find_in_memory_map(map, data, EFI_RUNTIME_SERVICES_DATA))
    return 1;
  if (efi_st.boot->free_pages(code, kPages) || efi_st.boot->free_pages(data, kPages))
    return efi_st_error("FreePages did not return EFI_SUCCESS\n");
  bool misplaced = fdt_addr && find_in_memory_map(map, fdt_addr, EFI_ACPI_RECLAIM_MEMORY);
  if (efi_st.boot->free_pool(map.descriptors)) return efi_st_error("FreePool did not return EFI_SUCCESS\n");
  return misplaced ? efi_st_error("Device tree not marked as ACPI reclaim memory\n") : 0;
}

int execute_mem() {
  char first[] = "abcdefghijklmnop", second[] = "abcdefghijklmnop";
  u32 crc = 0;
  if (efi_st.boot->calculate_crc32(first, 16, &crc)) return efi_st_error("CalculateCrc32 failed\n");
  if (crc != 0x943ac093) return efi_st_error("CalculateCrc32 returned wrong value\n");
  efi_st.boot->copy_mem(first + 5, first + 3, 8);
  if (memcmp(first, "abcdedefghijknop", 16)) return efi_st_error("CopyMem forward copy failed: %s\n", first);
  efi_st.boot->copy_mem(second + 3, second + 5, 8);
  if (memcmp(second, "abcfghijklmlmnop", 16)) return efi_st_error("CopyMem backward copy failed: %s\n", second);
  efi_st.boot->set_mem(first + 3, 8, 'x');
  if (memcmp(first, "abcxxxxxxxxjknop", 16)) return efi_st_error("SetMem failed: %s\n", first);
  return 0;
}

}  // namespace

EFI_UNIT_TEST(memory) = {.name = "memory", .setup = set_up, .execute = execute_memory};
EFI_UNIT_TEST(mem) = {.name = "mem", .setup = efi_st_nothing_to_do, .execute = execute_mem};

}  // namespace tarn
