// Who lies where while a system is being started.
#include "boot/os_place.h"

#include <algorithm>

#include "arch/global_data.h"
#include "boot/bootm.h"
#include "boot/image.h"
#include "common/console/console.h"
#include "common/text/format.h"

namespace tarn {
namespace {

// What has been found and checked and is still needed, where it lies now. Loadables have their place already.
template <class Visit>
void visit_parts(const bootm_headers *boot, Visit visit) {
  const image_info &os = boot->os;
  visit(os.start, os.end - os.start);
  visit(os.image_start, os.image_len);  // which may lie anywhere outside
  visit(boot->rd_start, boot->rd_end - boot->rd_start);
  visit(ulong(boot->ft_addr), boot->ft_content_len);
}

void reserve_loadables(lmb *list, const bootm_headers *boot) {
  for (const lmb_property &taken : lmb_entries(boot->loadables.reserved))
    lmb_reserve_rest(list, taken.base, taken.size);
}

// Everything that nobody may be put on, but for a part that moves itself. The OS may still be loaded to some of it, so
// this is no part of the boot's list.
class TakenMemory : public LargeLmb {
 public:
  explicit TakenMemory(const bootm_headers *boot, ulong moving = 0) {
    const lmb_property &window = boot->lmb.memory_regions[0];
    (void)lmb_add(this, window.base, window.size);  // an empty list takes it
    fdt_reserve_rest(this, boot->ft_addr);
    for (const lmb_property &taken : lmb_entries(boot->lmb.reserved)) lmb_reserve_rest(this, taken.base, taken.size);
    reserve_loadables(this, boot);
    visit_parts(boot, [&](ulong start, ulong size) {
      if (start != moving) lmb_reserve_rest(this, start, size);
    });
  }
  // In all RAM; 0 also when the list is full, since it lacks something then.
  ulong place(ulong size, ulong align) const {
    return reserved.cnt < reserved.max ? lmb_place_in_largest_gap(this, size, align) : 0;
  }
};

}  // namespace

ulong bootm_room_at(const bootm_headers *boot, ulong address) {
  ulong ram_end = gd->ram_base + gd->ram_size;
  if (address < gd->ram_base || address >= ram_end) return 0;
  return std::min({ram_end - address, lmb_room_before_reserved(&boot->lmb, address),
                   lmb_room_before_reserved(&boot->loadables, address)});
}

ulong bootm_room_before_parts(const bootm_headers *boot, ulong address) {
  ulong room = ~address;
  visit_parts(boot, [&](ulong start, ulong size) { room = std::min(room, room_before(address, start, size)); });
  return room;
}

ulong bootm_spare_place(const bootm_headers *boot, ulong part, ulong size, ulong os_size) {
  TakenMemory taken{boot, part};
  lmb_reserve_rest(&taken, boot->os.load, os_size);
  return taken.place(size, 4 * KiB);
}

ulong bootm_other_place(const bootm_headers *boot, ulong kernel, ulong address, ulong size) {
  if (!booti_may_lie_anywhere(kernel)) return address;
  TakenMemory taken{boot};
  const ulong offset = address % kArm64KernelAlignment;
  ulong place = lmb_try_alloc(&taken, offset + size, kArm64KernelAlignment, 0);
  // Windows that suit other boards must not keep it where it can't run.
  if (!place) place = taken.place(offset + size, kArm64KernelAlignment);
  return place ? place + offset : address;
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

HeldCompanions::HeldCompanions(bootm_headers *boot)
    : ramdisk{&boot->lmb, boot->rd_start, boot->rd_end - boot->rd_start},
      tree{&boot->lmb, ulong(boot->ft_addr), boot->ft_content_len} {}

// Scripts often give a ramdisk more room than it has, and load something else into the rest: there it ends.
bool bootm_ramdisk_lacks(bootm_headers *boot, ulong start, ulong end, const char *what) {
  if (!overlap(start, end, boot->rd_start, boot->rd_end)) return false;
  const bool is_damaged = boot->rd_is_whole || start <= boot->rd_start;
  printf("%s: RD image overlaps %s image (%s=0x%lx..0x%lx)\n", is_damaged ? "ERROR" : "WARNING", what, what, start,
         end);
  if (!is_damaged) boot->rd_end = start;
  return is_damaged;
}

int bootm_check_os_place(bootm_headers *boot, ulong start, ulong size) {
  const ulong end = start + size, tree = ulong(boot->ft_addr);
  if (bootm_ramdisk_lacks(boot, start, end, "OS")) return 1;
  if (!overlap(start, end, tree, tree + boot->ft_content_len)) return 0;
  printf("ERROR: FDT image overlaps OS image (OS=0x%lx..0x%lx)\n", start, end);
  return 1;
}

}  // namespace tarn
