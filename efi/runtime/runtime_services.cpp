// The run-time services table and the system table, with the code that serves an operating system. SetVirtualAddressMap
// converts the pointers in the tables and, by an event, that of the variable store. The code is position-independent.
#include "efi/core/bracket.h"
#include "efi/core/event.h"
#include "efi/runtime/boot_time.h"
#include "efi/runtime/runtime.h"
#include "efi/runtime/section.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

// Provides the tables through which programs and later the operating system reach the firmware,
// and moves them from physical to virtual addresses. At first the time and reset entries lead to
// functions that use drivers; efi_runtime_detach() exchanges them. SetVirtualAddressMap then
// stores the map, lets the event functions convert their own pointers with it, and finally shifts
// the pointers in both tables. Wherever a table is changed here, its checksum is computed again
// afterwards.
EFI_RUNTIME_CONSTANT constexpr char16_t firmware_vendor[] = u"Das Q-Tarn";
constexpr u32 kFirmwareRevision = 0x20231000;

// The operating system's map, for ConvertPointer.
EFI_RUNTIME_DATA constinit efi_mem_desc *efi_virtmap = nullptr;
// The size is the distance between descriptors as the operating system passed it, not
// sizeof(efi_mem_desc).
EFI_RUNTIME_DATA constinit size_t efi_descriptor_size = 0, efi_descriptor_count = 0;

// This and efi_set_time() enter the table in efi_runtime_detach(), when the clock's driver can no
// longer be called.
EFI_RUNTIME_CODE efi_status_t efi_get_time(efi_time *, efi_time_cap *) { return EFI_UNSUPPORTED; }
EFI_RUNTIME_CODE efi_status_t efi_set_time(efi_time *) { return EFI_UNSUPPORTED; }
EFI_RUNTIME_CODE efi_status_t get_wakeup_time(u8 *, u8 *, efi_time *) { return EFI_UNSUPPORTED; }
EFI_RUNTIME_CODE efi_status_t set_wakeup_time(bool, efi_time *) { return EFI_UNSUPPORTED; }
EFI_RUNTIME_CODE efi_status_t get_next_high_mono_count(u32 *) { return EFI_UNSUPPORTED; }
EFI_RUNTIME_CODE efi_status_t update_capsule(efi_capsule_header **, size_t, u64) { return EFI_UNSUPPORTED; }
EFI_RUNTIME_CODE efi_status_t query_capsule_caps(efi_capsule_header **, size_t, u64 *, int *) {
  return EFI_UNSUPPORTED;
}
// Replaces the real service after the first successful switch: a second one would add a distance
// to pointers that have already moved.
EFI_RUNTIME_CODE efi_status_t efi_set_virtual_address_map_runtime(size_t, size_t, u32, efi_mem_desc *) {
  return EFI_UNSUPPORTED;
}
EFI_RUNTIME_CODE efi_status_t efi_convert_pointer_runtime(size_t, void **) { return EFI_UNSUPPORTED; }

// Descriptors may be larger than the struct, so plain array indexing would miss them. With a size
// of 48, index 2 starts at byte 96.
EFI_RUNTIME_CODE inline efi_mem_desc *descriptor(efi_mem_desc *map, size_t size, size_t index) {
  return reinterpret_cast<efi_mem_desc *>(reinterpret_cast<char *>(map) + index * size);
}

EFI_RUNTIME_CODE inline bool holds(const efi_mem_desc &range, const void *pointer) {
  u64 address = reinterpret_cast<u64>(pointer);
  // Comparing the offset avoids computing the end of the range, which could overflow. Two pages
  // from 0x1000 hold 0x1000 to 0x2fff; for 0x3000 the offset 0x2000 is no longer below the size.
  return address >= range.physical_start && address - range.physical_start < range.num_pages << EFI_PAGE_SHIFT;
}

// The distance is unsigned, and a move to a lower address relies on wrap-around: from 0x3000 to
// 0x1000 it is 2^64 - 0x2000, and the sum is 0x1000 again. Null stays null, so that an absent
// pointer remains recognisable.
template <class T>
EFI_RUNTIME_CODE inline void move(T *&pointer, u64 distance) {
  if (pointer) pointer = reinterpret_cast<T *>(reinterpret_cast<u64>(pointer) + distance);
}

// Converts the members after the header, which are all function pointers.
EFI_RUNTIME_CODE void move_services(u64 distance) {
  efi_runtime_services &table = efi_runtime_services_table;
  // These two are set before the loop, so that it converts their addresses like the others.
  table.set_virtual_address_map = efi_set_virtual_address_map_runtime;
  table.convert_pointer = efi_convert_pointer_runtime;
  auto **slot = reinterpret_cast<void **>(&table.get_time), **end = reinterpret_cast<void **>(&table + 1);
  // One distance is applied to each slot, so a function in the table must lie in the run-time code
  // range by now.
  for (; slot != end; ++slot) move(*slot, distance);
  efi_update_table_header_crc32(&table.hdr);
}

// Signals the events for SetVirtualAddressMap(). Their functions call ConvertPointer, which already uses the new map.
EFI_RUNTIME_CODE void announce_addresses() {
  for (list_head *link = efi_events.next; link != &efi_events;) {
    auto *event = reinterpret_cast<efi_event *>(link);
    // The next link is read before the call, so the loop can go on even if the function removes
    // its own event.
    link = link->next;
    event->notify_function(event, event->notify_context);
  }
}
// The loop above casts a link directly to its event, which is only right while the link is the
// first member.
static_assert(offsetof(efi_event, link) == 0);

// Runs at physical addresses. All checks come before the first change, so a rejected call leaves
// the map and both tables as they were.
EFI_RUNTIME_CODE efi_status_t efi_set_virtual_address_map(size_t map_size, size_t descriptor_size, u32 version,
                                                          efi_mem_desc *map) {
  if (descriptor_size < sizeof *map || version != EFI_MEMORY_DESCRIPTOR_VERSION || !map) return EFI_INVALID_PARAMETER;
  size_t count = map_size / descriptor_size;
  efi_mem_desc *code = nullptr, *tables = nullptr;
  for (size_t i = 0; i < count; ++i) {
    efi_mem_desc *range = descriptor(map, descriptor_size, i);
    if (range->type == EFI_RUNTIME_SERVICES_CODE) {
      // The code is moved by a single distance, so a second code range would make it ambiguous.
      if (code) return EFI_INVALID_PARAMETER;
      code = range;
    }
    // The array of configuration tables may lie in a different range from the code and then needs
    // its own distance.
    if (!tables && holds(*range, systab.tables)) tables = range;
  }
  if (!code) return EFI_INVALID_PARAMETER;
  if (systab.boottime) return EFI_UNSUPPORTED;

  // ConvertPointer refuses to work while this is null, so the map must be in place before the
  // events are signalled.
  efi_virtmap = map;
  efi_descriptor_size = descriptor_size;
  efi_descriptor_count = count;
  // Must precede move_services(), which disables ConvertPointer in the table and leaves virtual
  // addresses there that can't be called yet.
  announce_addresses();

  u64 distance = code->virtual_start - code->physical_start;
  move_services(distance);
  move(systab.fw_vendor, distance);
  move(systab.runtime, distance);
  if (tables) move(systab.tables, tables->virtual_start - tables->physical_start);
  efi_update_table_header_crc32(&systab.hdr);
  return EFI_SUCCESS;
}

}  // namespace

EFI_RUNTIME_CODE efi_status_t efi_convert_pointer(size_t debug_disposition, void **address) {
  constexpr size_t kMayBeNull = 1;
  if (!efi_virtmap) return EFI_UNSUPPORTED;
  if (!address) return EFI_INVALID_PARAMETER;
  // A null pointer is accepted only if the caller has marked it as optional with bit 0; it stays
  // null.
  if (!*address) return debug_disposition & kMayBeNull ? EFI_SUCCESS : EFI_INVALID_PARAMETER;
  for (size_t i = 0; i < efi_descriptor_count; ++i) {
    const efi_mem_desc &range = *descriptor(efi_virtmap, efi_descriptor_size, i);
    if (!holds(range, *address)) continue;
    move(*address, range.virtual_start - range.physical_start);
    return EFI_SUCCESS;
  }
  return EFI_NOT_FOUND;
}

// The entries wrapped in efi_service are exactly those that efi_runtime_detach() replaces.
EFI_RUNTIME_DATA constinit efi_runtime_services efi_runtime_services_table = {
    .hdr = {.signature = EFI_RUNTIME_SERVICES_SIGNATURE,
            .revision = EFI_SPECIFICATION_VERSION,
            .headersize = sizeof(efi_runtime_services)},
    .get_time = efi_service<efi_get_time_boottime>,
    .set_time = efi_service<efi_set_time_boottime>,
    .get_wakeup_time = get_wakeup_time,
    .set_wakeup_time = set_wakeup_time,
    .set_virtual_address_map = efi_set_virtual_address_map,
    .convert_pointer = efi_convert_pointer,
    .get_variable = efi_get_variable,
    .get_next_variable_name = efi_get_next_variable_name,
    .set_variable = efi_set_variable,
    .get_next_high_mono_count = get_next_high_mono_count,
    .reset_system = efi_service<efi_reset_system_boottime>,
    .update_capsule = update_capsule,
    .query_capsule_caps = query_capsule_caps,
    .query_variable_info = efi_query_variable_info,
};

EFI_RUNTIME_DATA constinit efi_system_table systab = {
    .hdr = {.signature = EFI_SYSTEM_TABLE_SIGNATURE,
            .revision = EFI_SPECIFICATION_VERSION,
            .headersize = sizeof(efi_system_table)},
    .fw_vendor = firmware_vendor,
    .fw_revision = kFirmwareRevision,
    .runtime = &efi_runtime_services_table,
};

// Copies upwards byte by byte, so the destination must not start inside the source range.
EFI_RUNTIME_CODE void efi_memcpy_runtime(void *destination, const void *source, size_t size) {
  auto *to = static_cast<u8 *>(destination);
  auto *from = static_cast<const u8 *>(source);
  while (size--) *to++ = *from++;
}

// The processor has instructions for this checksum.
EFI_RUNTIME_CODE u32 efi_crc32_runtime(const void *data, size_t size) {
  // Starting with all ones and inverting at the end is the usual CRC-32 convention; empty data
  // gives 0.
  u32 crc = ~0u;
  for (auto *byte = static_cast<const u8 *>(data); size--; ++byte) {
#ifdef __aarch64__
    crc = __builtin_aarch64_crc32b(crc, *byte);
#else
    crc ^= *byte;
    // Works from the lowest bit with the reversed polynomial: a value of 2 becomes 1, and 1
    // becomes 0xedb88320.
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xedb88320 : 0);
#endif
  }
  return ~crc;
}

EFI_RUNTIME_CODE void efi_update_table_header_crc32(efi_table_hdr *header) {
  // The checksum covers its own field, which has to count as zero; otherwise the old value would
  // change the result.
  header->crc32 = 0;
  header->crc32 = efi_crc32_runtime(header, header->headersize);
}

// This function isn't in the run-time section itself, so it must run while the loader is still in
// memory.
void efi_runtime_detach() {
  efi_runtime_services_table.reset_system = efi_reset_system;
  efi_runtime_services_table.get_time = efi_get_time;
  efi_runtime_services_table.set_time = efi_set_time;
  efi_update_table_header_crc32(&efi_runtime_services_table.hdr);
}

}  // namespace tarn
