// Tables of device trees, as Android images and partitions carry them.
#include <algorithm>
#include <cstring>

#include <libfdt.h>

#include "boot/android/android_image.h"
#include "boot/image.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "lib/bytes.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

constexpr u32 kMagic = 0xd7b7ab1e;

struct dt_table_header {
  be32 magic;
  be32 total_size;
  be32 header_size;
  be32 dt_entry_size, dt_entry_count, dt_entries_offset;
  be32 page_size;
  be32 version;
};

struct dt_table_entry {
  be32 dt_size, dt_offset;
  be32 id, rev;
  be32 custom[4];
};

const dt_table_header &header_at(ulong address) { return *reinterpret_cast<const dt_table_header *>(address); }

// Null if the entry or its tree extends beyond the table or beyond the end of memory.
const dt_table_entry *entry_at(ulong address, u32 index) {
  const dt_table_header &header = header_at(address);
  const phys_size_t room = std::min<phys_size_t>(header.total_size, memory_at(address));
  u64 offset = header.dt_entries_offset + u64{index} * header.dt_entry_size;
  constexpr size_t kEntry = sizeof(dt_table_entry);
  if (header.dt_entry_size < kEntry || offset + kEntry > room) return nullptr;
  auto *entry = reinterpret_cast<const dt_table_entry *>(address + offset);
  u64 end = u64{entry->dt_offset} + entry->dt_size;
  return end <= room ? entry : nullptr;
}

bool refuse_entry(u32 index) {
  printf("Error: dt_table_entry[%u] is damaged\n", index);
  return false;
}

void print_tree(ulong address, u32 size) {
  if (size >= sizeof(fdt_header))
    printf("           (FDT)size = %d\n", u32{reinterpret_cast<const be32 *>(address)[1]});
  u32 tree_size = android_tree_size(address, size);
  HeapPtr<std::byte> copy{tree_size ? android_copy_tree(address, tree_size, 0) : nullptr};
  const void *fdt = copy.get();
  if (!fdt || fdt_check_full(fdt, tree_size)) {
    printf("Error: Root node not found\n");
    return;
  }
  const char *compatible = fdt_stringlist_get(fdt, 0, "compatible", 0, nullptr);
  printf("     (FDT)compatible = %s\n", compatible ? compatible : "(unknown)");
}

}  // namespace

u32 android_tree_size(ulong address, ulong room) {
  alignas(8) fdt_header header;
  if (room < sizeof header) return 0;
  memcpy(&header, reinterpret_cast<const void *>(address), sizeof header);
  return fdt_check_header(&header) || fdt_totalsize(&header) > room ? 0 : fdt_totalsize(&header);
}

std::byte *android_copy_tree(ulong address, u32 size, ulong extra_room) {
  auto *copy = static_cast<std::byte *>(malloc(size + extra_room));
  if (copy) memcpy(copy, reinterpret_cast<const void *>(address), size);
  return copy;
}

bool android_dt_check_header(ulong hdr_addr) {
  return sizeof(dt_table_header) <= memory_at(hdr_addr) && header_at(hdr_addr).magic == kMagic;
}

bool android_dt_get_fdt_by_index(ulong hdr_addr, u32 index, ulong *addr, u32 *size) {
  u32 count = header_at(hdr_addr).dt_entry_count;
  if (index >= count) {
    printf("Error: index >= dt_entry_count (%u >= %u)\n", index, count);
    return false;
  }
  const dt_table_entry *entry = entry_at(hdr_addr, index);
  if (!entry) return refuse_entry(index);
  *addr = hdr_addr + entry->dt_offset;
  *size = entry->dt_size;
  return true;
}

void android_dt_print_contents(ulong hdr_addr) {
  const dt_table_header &header = header_at(hdr_addr);
  printf("dt_table_header:\n");
  printf("               magic = %08x\n", u32{header.magic});
  printf("          total_size = %d\n", u32{header.total_size});
  printf("         header_size = %d\n", u32{header.header_size});
  printf("       dt_entry_size = %d\n", u32{header.dt_entry_size});
  printf("      dt_entry_count = %d\n", u32{header.dt_entry_count});
  printf("   dt_entries_offset = %d\n", u32{header.dt_entries_offset});
  printf("           page_size = %d\n", u32{header.page_size});
  printf("             version = %d\n", u32{header.version});
  for (u32 i = 0; i < header.dt_entry_count; i++) {
    const dt_table_entry *found = entry_at(hdr_addr, i);
    if (!found) {
      refuse_entry(i);
      return;
    }
    const dt_table_entry &entry = *found;
    printf("dt_table_entry[%d]:\n", i);
    printf("             dt_size = %d\n", u32{entry.dt_size});
    printf("           dt_offset = %d\n", u32{entry.dt_offset});
    printf("                  id = %08x\n", u32{entry.id});
    printf("                 rev = %08x\n", u32{entry.rev});
    for (int j = 0; j < 4; j++) printf("           custom[%d] = %08x\n", j, u32{entry.custom[j]});
    print_tree(hdr_addr + entry.dt_offset, entry.dt_size);
    if (ctrlc()) return;  // a damaged image may claim any count
  }
}

}  // namespace tarn
