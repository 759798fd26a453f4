// The memory of the running loader itself.
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "memory_map/lmb.h"

namespace tarn {

void arch_lmb_reserve(struct lmb *lmb) {
  constexpr ulong kStackRoom = 16 * KiB;
  arch_lmb_reserve_generic(lmb, ulong(__builtin_frame_address(0)), gd->ram_top, kStackRoom);
  if (gd->flags & GD_FLG_SKIP_RELOC)
    (void)lmb_reserve(lmb, ulong(__image_copy_start), gd->mon_len);  // can't fail so early in the list
}

}  // namespace tarn
