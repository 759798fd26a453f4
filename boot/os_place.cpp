// The memory layout while a system is being started.
#include "boot/os_place.h"

#include <algorithm>

#include "arch/global_data.h"
#include "boot/bootm.h"
#include "boot/fit/only_signed.h"
#include "boot/image.h"
#include "common/console/console.h"
#include "common/text/format.h"

namespace tarn {
namespace {

void reserve_loadables(lmb *list, const bootm_headers *boot) {
  for (const lmb_property &taken : lmb_entries(boot->loadables.reserved))
    lmb_reserve_rest(list, taken.base, taken.size);
}

// Where an OS can't go: memory reserved now or while it runs, and parts of its system that have yet to be read.
struct TakenMemory : LargeLmb {
  TakenMemory(const bootm_headers *boot, bool has_parts) {
    const image_info &os = boot->os;
    const ulong ram_end = gd->ram_base + gd->ram_size;
    lmb_reserve_rest(this, 0, gd->ram_base);
    lmb_reserve_rest(this, ram_end, ~ram_end);
    if (has_parts) {
      if (boot->fit_hdr_os) lmb_reserve_rest(this, os.start, os.end - os.start);  // its nodes are still read later
      if (os.comp) lmb_reserve_rest(this, os.image_start, os.image_len);
      lmb_reserve_rest(this, boot->rd_start, boot->rd_end - boot->rd_start);
      lmb_reserve_rest(this, ulong(boot->ft_addr), boot->ft_content_len);
    }
    for (const lmb_property &taken : lmb_entries(boot->lmb.reserved)) lmb_reserve_rest(this, taken.base, taken.size);
    reserve_loadables(this, boot);
    fdt_reserve_rest(this, boot->ft_addr);  // last, so that a full list drops these rather than the others
  }
  lmb_property free_at(ulong address) const { return {address, lmb_room_before_reserved(this, address), LMB_NONE}; }
};

}  // namespace

ulong bootm_room_at(const bootm_headers *boot, ulong address) {
  const ulong ram_end = gd->ram_base + gd->ram_size;
  if (address < gd->ram_base || address >= ram_end) return 0;
  return std::min(ram_end - address, lmb_room_before_reserved(&boot->lmb, address));
}

ulong bootm_room_before_parts(const bootm_headers *boot, ulong address) {
  const image_info &os = boot->os;
  return std::min({room_before(address, os.start, os.end - os.start),
                   room_before(address, os.image_start, os.image_len),  // may be outside the container
                   room_before(address, boot->rd_start, boot->rd_end - boot->rd_start),
                   room_before(address, ulong(boot->ft_addr), boot->ft_content_len)});
}

lmb_property bootm_free_at(const bootm_headers *boot, ulong address) {
  // If the OS is already there, other parts may still be in the memory after it: they move away before the OS uses it.
  return TakenMemory{boot, boot->os.comp || boot->os.image_start != address}.free_at(address);
}

lmb_property bootm_free_elsewhere(const bootm_headers *boot, ulong address, ulong size) {
  const TakenMemory taken{boot, true};
  if (taken.reserved.cnt == taken.reserved.max) return {};  // a full list may be incomplete
  auto largest_of = [&](const lmb_property &range) {
    const ulong gap = lmb_largest_gap(&taken, range.base, range.base + range.size).base;
    return taken.free_at(align_up(gap, kArm64KernelAlignment) + address % kArm64KernelAlignment);
  };
  const lmb_property place = largest_of(boot->lmb.memory_regions[0]);
  return place.size < size ? largest_of({gd->ram_base, gd->ram_size}) : place;
}

ulong bootm_place_with_room(const bootm_headers *boot, ulong address, ulong size) {
  if (!booti_may_lie_anywhere(boot->os.image_start) || size <= bootm_free_at(boot, address).size) return address;
  const lmb_property elsewhere = bootm_free_elsewhere(boot, address, size);
  return size <= elsewhere.size ? elsewhere.base : address;
}

int bootm_check_tree_place(const bootm_headers *boot, ulong size) {
  const ulong tree = ulong(boot->ft_addr);
  if (!overlap(tree, tree + size, boot->initrd_start, boot->initrd_end)) return 0;
  puts("ERROR: RD image overlaps FDT image\n");
  lmb_report_full(&boot->lmb);
  return 1;
}

void bootm_reserve_for_system(bootm_headers *boot) {
  boot_fdt_add_mem_rsv_regions(&boot->lmb, boot->ft_addr);
  reserve_loadables(&boot->lmb, boot);
}

int bootm_check_ramdisk(const bootm_headers *boot, ulong start, ulong end, const char *what, bool is_there) {
  // Scripts often give a size larger than the ramdisk, and load something else into the rest.
  const bool may_be_rest = is_there && !boot->rd_is_whole && start > boot->rd_start;
  if (may_be_rest || !overlap(start, end, boot->rd_start, boot->rd_end)) return 0;
  printf("ERROR: RD image overlaps %s image (%s=0x%lx..0x%lx)\n", what, what, start, end);
  return 1;
}

int bootm_check_os_place(const bootm_headers *boot, ulong start, ulong size) {
  const ulong end = start + size, tree = ulong(boot->ft_addr);
  if (bootm_check_ramdisk(boot, start, end, "OS", start == boot->os.image_start)) return 1;
  if (overlap(start, end, tree, tree + boot->ft_content_len)) {
    printf("ERROR: FDT image overlaps OS image (OS=0x%lx..0x%lx)\n", start, end);
    return 1;
  }
  for (auto [base, length, _] : lmb_entries(boot->loadables.reserved)) {
    if (!overlap(start, end, base, base + length)) continue;
    printf("%s: OS image overlaps loadable (loadable=0x%llx..0x%llx)\n", only_signed_images() ? "ERROR" : "WARNING",
           base, base + length);
    if (only_signed_images()) return 1;
  }
  return 0;
}

}  // namespace tarn
