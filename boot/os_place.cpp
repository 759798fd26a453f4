// Who lies where while a system is being started.
#include "boot/os_place.h"

#include <algorithm>
#include <span>

#include "arch/global_data.h"
#include "boot/bootm.h"
#include "boot/image.h"
#include "common/text/format.h"

namespace tarn {

ulong bootm_room_at(const bootm_headers *boot, ulong address) {
  ulong ram_end = gd->ram_base + gd->ram_size;
  if (address < gd->ram_base || address >= ram_end) return 0;
  ulong room = ram_end - address;
  const lmb_region &reserved = boot->lmb.reserved;
  for (const lmb_property &taken : std::span{reserved.region, reserved.cnt}) {
    if (address < taken.base) room = std::min<ulong>(room, taken.base - address);
    else if (address - taken.base < taken.size) return 0;
  }
  return room;
}

ulong bootm_other_place(bootm_headers *boot, ulong kernel, ulong address, ulong size) {
  if (!booti_may_lie_anywhere(kernel)) return address;
  boot_fdt_add_mem_rsv_regions(&boot->lmb, boot->ft_addr);  // the kernel won't touch these
  const ulong offset = address % kArm64KernelAlignment;
  ulong place = lmb_try_alloc(&boot->lmb, offset + size, kArm64KernelAlignment, 0);
  (void)lmb_free(&boot->lmb, place, place ? offset + size : 0);  // it is reserved once the kernel lies there
  // Windows that suit other boards must not keep it where it can't run.
  if (!place) place = lmb_place_in_largest_gap(&boot->lmb, offset + size, kArm64KernelAlignment);
  return place ? place + offset : address;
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
