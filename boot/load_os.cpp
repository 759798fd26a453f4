// Brings an operating system out of its image to where it runs.
#include <algorithm>

#include "arch/arm/cpu/armv8/cpu.h"
#include "boot/bootm.h"
#include "boot/fit/only_signed.h"
#include "boot/image.h"
#include "boot/os_place.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

constexpr int kStageMustReset = 6;

int report_decompression_failure(const image_info &os, ulong loaded, ulong room, int error) {
  if (error == -ENOSYS) return BMERR_UNIMPLEMENTED;
  if (loaded && loaded >= room) puts("Image too large: increase CONFIG_SYS_BOOTM_LEN\n");
  else printf("%s: uncompress error %d\n", genimg_get_comp_name(os.comp), error);
  puts("Must RESET board to recover\n");
  bootstage_error_name(kStageMustReset, "handle_decomp_error");
  return BMERR_RESET;
}

// By what the image says of itself.
bool is_arm64_linux(const image_info &os) { return os.os == IH_OS_LINUX && os.arch != IH_ARCH_ARM; }

// A kernel clears memory behind its file, where neither the ramdisk nor the device tree may be put.
void reserve_os(bootm_headers *boot, ulong load_end) {
  const image_info &os = boot->os;
  ulong length = load_end - os.load, size = 0;
  if (is_arm64_linux(os) && length >= kArm64KernelHeader) size = booti_memory_size(os.load);
  lmb_reserve_rest(&boot->lmb, os.load, std::max(size, length));
}

// Makers of Android images leave it to others to know how far from a 2 MiB boundary an arm64 kernel runs. Any kernel
// may need more memory behind its file than there is.
int move_arm64_kernel(bootm_headers *boot, bool is_android) {
  image_info &os = boot->os;
  if (os.image_len < kArm64KernelHeader || !is_arm64_kernel(os.load)) return 0;
  ulong address = os.load, size = booti_memory_size(os.load);
  if (is_android) (void)booti_setup(os.load, &address, &size, false);  // it is a kernel, as was just seen
  size = std::max(size, os.image_len);
  const bool overlaps = address != os.load && overlap(address, address + os.image_len, os.start, os.end);
  const bool may_go_there = !overlaps && size <= bootm_room_at(boot, address);
  if (!may_go_there || fdt_reserves_any(boot->ft_addr, address, size)) {
    const ulong elsewhere = bootm_other_place(boot, os.load, address, size);
    if (elsewhere == address && !is_android) return 0;  // what is left of its memory must do
    if (elsewhere == address && !may_go_there) {
      printf("ERROR: no room for the kernel at 0x%lx\n", address);
      return BMERR_RESET;
    }
    address = elsewhere;
  }
  if (address == os.load) return 0;
  if (bootm_check_os_place(boot, address, os.image_len)) return BMERR_RESET;
  memmove_wd(reinterpret_cast<void *>(address), reinterpret_cast<void *>(os.load), os.image_len);
  flush_cache(address, os.image_len);
  boot->ep += address - os.load;
  os.load = address;
  return 0;
}

// How much an OS may take where it goes. Nobody knows beforehand how large a packed one is, but kernels shrink to a
// fifth at the most.
ulong largest_size(const image_info &os) { return os.image_len * (os.comp ? 5 : 1); }

// Where the OS goes the ramdisk may lie, which can go anywhere.
void take_ramdisk_away(bootm_headers *boot) {
  const image_info &os = boot->os;
  const ulong os_size = largest_size(os), size = boot->rd_end - boot->rd_start;
  if (!overlap(os.load, os.load + os_size, boot->rd_start, boot->rd_end)) return;
  // Only a legacy image may be written over at all.
  if (!boot->legacy_hdr_valid && overlap(os.start, os.end, boot->rd_start, boot->rd_end)) return;
  const ulong place = bootm_spare_place(boot, boot->rd_start, size, os_size);
  if (!place) return;  // should it be damaged then, the boot ends
  memmove_wd(reinterpret_cast<void *>(place), reinterpret_cast<void *>(boot->rd_start), size);
  boot->rd_start = place;
  boot->rd_end = place + size;
}

// A decoder that writes over what it has yet to read gives other bytes than were checked, and may not even notice.
ulong room_before_packed(const image_info &os) {
  return os.comp ? room_before(os.load, os.image_start, os.image_len) : ~0ul;
}

// gzip data end with the size of what is in them, so nobody has to wait for their decoder to fail, which it tells.
bool is_known_to_reach_packed(const image_info &os) {
  if (os.comp != IH_COMP_GZIP || os.image_len < sizeof(le32)) return false;
  return *reinterpret_cast<const le32 *>(os.image_start + os.image_len - sizeof(le32)) > room_before_packed(os);
}

// Returns whether there was another place for them.
bool take_packed_away(bootm_headers *boot) {
  image_info &os = boot->os;
  const ulong place = bootm_spare_place(boot, os.image_start, os.image_len, largest_size(os));
  if (!place) return false;
  memmove_wd(reinterpret_cast<void *>(place), reinterpret_cast<void *>(os.image_start), os.image_len);
  os.image_start = place;
  return true;
}

// How much may be written to where the OS goes.
uint room_for_os(const bootm_headers *boot, bool spares_packed) {
  const image_info &os = boot->os;
  return uint(std::min<ulong>(
      {bootm_room_at(boot, os.load), spares_packed ? room_before_packed(os) : ~0ul, memory_at(os.load), ~0u}));
}

// Those who make an image don't know how much is free where they want it to go, and most kernels may also go elsewhere.
// Returns whether there is a better place for one that didn't fit.
bool leave_small_place(bootm_headers *boot, ulong room) {
  image_info &os = boot->os;
  const ulong kernel = os.comp ? os.load : os.image_start;  // of a packed one the beginning was unpacked
  if (!room || !is_arm64_linux(os) || os.image_len < kArm64KernelHeader || !is_arm64_kernel(kernel)) return false;
  const ulong size = std::max(booti_memory_size(kernel), os.comp ? 0 : os.image_len);
  const bool is_damaged = os.comp && bootm_room_before_parts(boot, os.load) < room;
  if (size <= room || is_damaged) return false;
  const ulong place = bootm_other_place(boot, kernel, os.load, size), distance = place - os.load;
  if (!distance) return false;
  boot->ep += distance;
  os.load = place;
  HeldMemory ramdisk{&boot->lmb, boot->rd_start, boot->rd_end - boot->rd_start};  // which may have its own reservation
  bootm_reserve_for_system(boot);  // whatever the kernel says of its size
  return true;
}

// Where a kernel has to lie, a loadable that is in its way is lost. Returns whether there was one.
bool give_up_loadable(bootm_headers *boot, ulong room) {
  for (auto [start, size, _] : lmb_entries(boot->loadables.reserved)) {
    if (room_before(boot->os.load, start, size) != room) continue;
    printf("WARNING: OS image overlaps loadable (loadable=0x%llx..0x%llx)\n", start, start + size);
    return !lmb_free(&boot->loadables, start, size);
  }
  return false;
}

}  // namespace

int bootm_load_os(bootm_headers *boot) {
  image_info &os = boot->os;
  ulong load_end;
  uint room;
  bool in_place = os.comp == IH_COMP_NONE && os.load == os.image_start, spares_packed = true;
  if (!in_place) take_ramdisk_away(boot);
  if (is_known_to_reach_packed(os)) (void)take_packed_away(boot);  // else see below
  auto load = [&] {
    room = in_place ? 0 : room_for_os(boot, spares_packed);
    return image_decomp(os.comp, os.load, os.image_start, os.type, reinterpret_cast<void *>(os.load),
                        reinterpret_cast<void *>(os.image_start), os.image_len, room, &load_end);
  };
  int ret = load();
  if (ret && ret != -ENOSYS && room == room_before_packed(os)) {
    // Without another place for them, boards that start everything trust that what is written over has been read.
    spares_packed = take_packed_away(boot) || only_signed_images();
    ret = load();
  }
  if (ret && leave_small_place(boot, room)) ret = load();
  while (ret && !only_signed_images() && give_up_loadable(boot, room)) ret = load();
  if (ret) {
    ret = report_decompression_failure(os, load_end - os.load, room, ret);
    bootstage_error_name(kStageMustReset, "bootm_load_os");
    return ret;
  }
  os.image_start = os.load;
  os.image_len = load_end - os.load;
  flush_cache(os.load, os.image_len);
  bootstage_mark_name(7, "bootm_load_os");

  if (!in_place && overlap(os.load, load_end, os.start, os.end)) {
    if (!boot->legacy_hdr_valid) {
      puts("ERROR: new format image overwritten - must RESET the board to recover\n");
      bootstage_error_name(BOOTSTAGE_ID_OVERWRITTEN, "bootm_load_os");
      return BMERR_RESET;
    }
    if (boot->legacy_hdr_os_copy.ih_type == IH_TYPE_MULTI)
      puts("WARNING: legacy format multi component image overwritten\n");
    ret = BMERR_OVERLAP;
  }
  // Where nothing was written, a tree may also be a part of the kernel's file.
  if (!in_place && bootm_check_os_place(boot, os.load, os.image_len)) return 1;
  bool is_android = !boot->legacy_hdr_valid && !boot->fit_uname_os;
  const bool may_move = is_arm64_linux(os) && !(is_android && in_place);
  if (may_move && move_arm64_kernel(boot, is_android)) return BMERR_RESET;
  // Also an OS that overwrote its container must not be overwritten itself.
  reserve_os(boot, os.load + os.image_len);
  return ret;
}

}  // namespace tarn
