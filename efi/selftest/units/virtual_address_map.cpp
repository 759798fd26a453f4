// Gives two pages other virtual addresses, as an operating system does.
#include <utility>

#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

MemoryMap map;
u64 page1, page2;
u32 notify_call_count;
bool convert_pointer_failed;

// The two test pages move by different distances: the first by one page, the second by two.
constexpr u64 kMove1 = EFI_PAGE_SIZE, kMove2 = 2 * EFI_PAGE_SIZE;

int convert_pointer(u64 from, u64 to) {
  void *pointer = reinterpret_cast<void *>(from);
  if (efi_st.runtime->convert_pointer(0, &pointer)) return efi_st_error("ConvertPointer failed\n");
  return reinterpret_cast<u64>(pointer) == to ? 0 : efi_st_error("ConvertPointer wrong address\n");
}

void notify(efi_event *, void *) {
  ++notify_call_count;
  if (convert_pointer(page1, page1 + kMove1) || convert_pointer(page2, page2 + kMove2)) convert_pointer_failed = true;
}

efi_mem_desc &descriptor(size_t index) {
  return *reinterpret_cast<efi_mem_desc *>(reinterpret_cast<char *>(map.descriptors) + index * map.descriptor_size);
}

// Memory that the operating system can reuse needs no virtual address.
bool is_free_for_os(u32 type) {
  return (type >= EFI_LOADER_CODE && type <= EFI_BOOT_SERVICES_DATA) || type == EFI_CONVENTIONAL_MEMORY;
}

void move_pages_in_map() {
  size_t kept = 0, count = map.size / map.descriptor_size;
  for (size_t i = 0; i < count; ++i) {
    if (!is_free_for_os(descriptor(i).type)) descriptor(kept++) = efi_mem_desc{descriptor(i)};
  }
  for (auto [page, move] : {std::pair{page1, kMove1}, std::pair{page2, kMove2}}) {
    descriptor(kept++) = {.type = EFI_RUNTIME_SERVICES_DATA,
                          .physical_start = page,
                          .virtual_start = page + move,
                          .num_pages = 1,
                          .attribute = EFI_MEMORY_RUNTIME};
  }
  map.size = kept * map.descriptor_size;
}

int set_up() {
  notify_call_count = 0;
  convert_pointer_failed = false;
  efi_event *event;
  if (efi_st.boot->create_event(EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE, TPL_CALLBACK, notify, nullptr, &event))
    return efi_st_error("could not create event\n");
  if (efi_st_get_memory_map(map, 3)) return 1;
  // Allocated after reading the map, which lists these pages as free: their descriptors are added separately.
  if (efi_st.boot->allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_BOOT_SERVICES_DATA, 2, &page1) ||
      efi_st.boot->allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_BOOT_SERVICES_DATA, 3, &page2))
    return efi_st_error("AllocatePages failed\n");
  move_pages_in_map();
  return 0;
}

int execute() {
  if (efi_st.runtime->set_virtual_address_map(map.size, map.descriptor_size, map.version, map.descriptors))
    return efi_st_error("SetVirtualAddressMap failed\n");
  if (notify_call_count != 1)
    return efi_st_error("EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE triggered %d times\n", notify_call_count);
  return convert_pointer_failed;
}

}  // namespace

EFI_UNIT_TEST(virtaddrmap) = {
    .name = "virtual address map", .phase = EFI_SETTING_VIRTUAL_ADDRESS_MAP, .setup = set_up, .execute = execute};

}  // namespace tarn
