// Unpacks an operating system from its image and moves it to where it runs.
#include <algorithm>

#include "arch/arm/cpu/armv8/cpu.h"
#include "boot/bootm.h"
#include "boot/image.h"
#include "boot/os_place.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kStageMustReset = 6;

int report_decompression_failure(const image_info &os, int error) {
  if (error == -ENOSYS) return BMERR_UNIMPLEMENTED;
  if (os.comp && error == -ENOSPC) puts("Image too large: increase CONFIG_SYS_BOOTM_LEN\n");
  else printf("%s: uncompress error %d\n", genimg_get_comp_name(os.comp), error);
  puts("Must RESET board to recover\n");
  bootstage_error_name(kStageMustReset, "handle_decomp_error");
  return BMERR_RESET;
}

// 0 if unknown. gzip data ends with its uncompressed size, unless something else was appended.
ulong unpacked_size(const image_info &os) {
  if (!os.comp) return os.image_len;
  if (os.comp != IH_COMP_GZIP || os.image_len < sizeof(le32)) return 0;
  return *reinterpret_cast<const le32 *>(os.image_start + os.image_len - sizeof(le32));
}

}  // namespace

int bootm_unpack_os(bootm_headers *boot, ulong size) {
  image_info &os = boot->os;
  const bool in_place = !os.comp && os.load == os.image_start;
  int ret = -ENOSPC;
  const lmb_property elsewhere = bootm_free_elsewhere(boot, os.load, std::max(size, os.image_len));
  for (auto [place, free, _] : {bootm_free_at(boot, os.load), elsewhere}) {
    const ulong room = in_place ? os.image_len : std::min<ulong>(free, ~0u);
    if (!room || (size > room && elsewhere.size > room)) continue;
    ulong end;
    ret = image_decomp(os.comp, place, os.image_start, os.type, reinterpret_cast<void *>(place),
                       reinterpret_cast<void *>(os.image_start), os.image_len, room, &end);
    if (ret == -ENOSYS) return ret;
    if (!ret) {
      os.comp = IH_COMP_NONE;
      os.image_start = place;
      os.image_len = end - place;
      return 0;
    }
    if (end - place >= room) ret = -ENOSPC;
  }
  return ret;
}

int bootm_move_os(bootm_headers *boot, ulong place, ulong memory_size) {
  image_info &os = boot->os;
  if (place != os.image_start) {
    if (!os.image_len || os.image_len > bootm_room_at(boot, place)) {
      printf("ERROR: not enough free memory for the Image at 0x%lx\n", place);
      return 1;
    }
    if (bootm_check_os_place(boot, place, os.image_len)) return 1;
    memmove_wd(reinterpret_cast<void *>(place), reinterpret_cast<void *>(os.image_start), os.image_len);
  }
  boot->ep += place - os.load;
  os.load = os.image_start = place;
  lmb_reserve_rest(&boot->lmb, place, memory_size);
  return 0;
}

int bootm_load_os(bootm_headers *boot) {
  image_info &os = boot->os;
  const bool in_place = !os.comp && os.load == os.image_start;
  int ret = bootm_unpack_os(boot, unpacked_size(os));
  if (ret) {
    ret = report_decompression_failure(os, ret);
    bootstage_error_name(kStageMustReset, "bootm_load_os");
    return ret;
  }
  bootstage_mark_name(7, "bootm_load_os");

  ulong place = os.load, size = booti_memory_size(os.image_start);
  // Arm64 kernels require a certain offset from a 2 MiB boundary. The load address in an Android image may lack it, and
  // so may the one chosen for a compressed kernel without a load address.
  const bool is_android = !boot->legacy_hdr_valid && !boot->fit_uname_os;
  if ((is_android || os.type == IH_TYPE_KERNEL_NOLOAD) && !in_place && is_arm64_kernel(os.image_start))
    (void)booti_setup(os.image_start, &place, &size, false);
  size = std::max(size, os.image_len);  // kernels clear memory after their file
  place = bootm_place_with_room(boot, place, size);

  if (!in_place && overlap(place, place + os.image_len, os.start, os.end)) {
    if (boot->fit_uname_os) {  // still needed
      puts("ERROR: new format image overwritten - must RESET the board to recover\n");
      bootstage_error_name(BOOTSTAGE_ID_OVERWRITTEN, "bootm_load_os");
      return BMERR_RESET;
    }
    if (boot->legacy_hdr_os_copy.ih_type == IH_TYPE_MULTI)
      puts("WARNING: legacy format multi component image overwritten\n");
    ret = BMERR_OVERLAP;
  }
  if (bootm_move_os(boot, place, size)) return 1;
  flush_cache(os.load, os.image_len);
  return ret;
}

}  // namespace tarn
