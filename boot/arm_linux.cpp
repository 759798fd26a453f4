// The processor-specific part of a boot: finds out where a raw kernel must run, and enters the kernel.
#include <algorithm>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "board/board.h"
#include "boot/bootm.h"
#include "common/panic/panic.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "devicetree/fdt_support.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

// The first 64 bytes of an arm64 kernel.
struct Image_header {
  le32 code0, code1;
  le64 text_offset;
  le64 image_size;
  le64 flags;
  le64 res2, res3, res4;
  le32 magic;
  le32 res5;
};
// Both header readers cast an image's address to this struct, so its layout must match the file
// byte for byte: 2 * 4 + 6 * 8 + 2 * 4 = 64.
static_assert(sizeof(Image_header) == kArm64KernelHeader);
constexpr u32 kImageMagic = 0x644d5241;
// Bit 3 of the flags, value 8. Without it, booti_setup() ignores the wanted address and uses the
// start of RAM.
constexpr u64 kRunsAnywhere = 1 << 3;

struct arm_z_header {
  le32 code[9];
  // The nine words before it put zi_magic at byte 36, zi_start at 40 and zi_end at 44.
  le32 zi_magic, zi_start, zi_end;
};
constexpr u32 kZimageMagics[] = {0x016f2818, 0x00786f62};

// A device tree is mandatory here. Neither failure is reported to the caller: both end in a panic.
void boot_prep_linux(bootm_headers *images) {
  if (!images->ft_len) panic("FDT and ATAGS support not compiled in\n");
  if (image_setup_linux(images)) panic("FDT creation failed!");
}

// Any architecture but 32-bit ARM is entered in 64-bit state, with the tree as first argument. A
// 32-bit kernel expects 0, the machine number and the tree instead.
[[noreturn]] void enter_kernel(const bootm_headers *images) {
  u64 tree = u64(images->ft_addr);
  if (images->os.arch != IH_ARCH_ARM) armv8_switch_to_el2(tree, 0, 0, 0, images->ep, ES_TO_AARCH64);

  u64 machine = gd->bd->bi_arch_number;
  // The 32-bit state can only be entered by dropping to a lower exception level, so EL2 goes to
  // EL1 and EL3 to EL2. From EL1 there is no way, hence the panic below.
  if (current_el() == 2) armv8_switch_to_el1(0, machine, tree, 0, images->ep, ES_TO_AARCH32);
  if (current_el() == 3) armv8_switch_to_el2(0, machine, tree, 0, images->ep, ES_TO_AARCH32);
  panic("Invalid ARM mode switch");
}

// A fake run takes every step but the last, so it returns to the caller with the devices already
// removed.
void boot_jump_linux(bootm_headers *images, int flag) {
  bool fake = flag & BMST_FAKE;
  bootstage_mark_name(BOOTSTAGE_ID_RUN_OS, "boot_jump_linux");
  bootstage_mark_name(BOOTSTAGE_ID_BOOTM_HANDOFF, "start_kernel");
  board_quiesce_devices();
  printf("\nStarting kernel ...%s\n\n", fake ? "(fake run for tracing)" : "");

  bootm_remove_devices();
  cleanup_before_linux();
  if (!fake) enter_kernel(images);
}

}  // namespace

int do_bootm_linux(int flag, int, char *const[], bootm_headers *images) {
  if (flag & (BMST_CMDLINE | BMST_BDT)) return -1;
  // BMST_PREP (0x100) alone only prepares, BMST_GO (0x400) alone only jumps, and 0 does both in
  // one call.
  bool jump = flag & (BMST_GO | BMST_FAKE), prepare = flag & BMST_PREP || !jump;
  if (prepare) boot_prep_linux(images);
  if (jump || !(flag & BMST_PREP)) boot_jump_linux(images, flag);
  return 0;
}

int arch_fixup_fdt(void *blob) {
  // Only the first bank of RAM is written to the tree, as arrays of length one.
  u64 start = gd->bd->bi_dram[0].start, size = gd->bd->bi_dram[0].size;
  return fdt_fixup_memory_banks(blob, &start, &size, 1);
}

// If the magic is wrong, both outputs keep their old values.
int booti_setup(ulong image, ulong *relocated_addr, ulong *size, bool force_reloc) {
  const Image_header &header = *reinterpret_cast<const Image_header *>(image);
  if (!is_arm64_kernel(image)) {
    printf("Bad Linux ARM64 Image magic!\n");
    return 1;
  }

  u64 image_size = header.image_size, text_offset = header.text_offset, flags = header.flags;
  if (!image_size) {
    // Headers this old lack valid text_offset and flags fields, too.
    printf("Image lacks image_size field, assuming 16MiB\n");
    image_size = 16 * MiB;
    text_offset = 0x80000;
    flags = 0;
  }
  // Old headers got flags = 0 above, so their kernels go to the start of RAM, too.
  bool may_stay = !force_reloc && flags & kRunsAnywhere;
  // The 2 MiB alignment applies to the base, not to the kernel's address, so text_offset is taken
  // off first and added again afterwards. With text_offset 0x80000, a wanted 0x40280000 gives the
  // base 0x40200000 and stays as it is; a wanted 0x40300000 has the base 0x40280000 and moves to
  // 0x40480000.
  u64 base = may_stay ? *relocated_addr - text_offset : gd->bd->bi_dram[0].start;
  *relocated_addr = align_up(base, kArm64KernelAlignment) + text_offset;
  *size = image_size;
  return 0;
}

// An arm64 kernel whose header lacks the size also yields 0, whereas booti_setup() assumes 16 MiB
// for it.
ulong booti_memory_size(ulong image) {
  return is_arm64_kernel(image) ? ulong{reinterpret_cast<const Image_header *>(image)->image_size} : 0;
}

// An image_size of 0 marks an old header whose flags mean nothing, so bit 3 counts only with a
// size.
bool booti_runs_anywhere(ulong image) {
  const Image_header &header = *reinterpret_cast<const Image_header *>(image);
  return is_arm64_kernel(image) && header.image_size && header.flags & kRunsAnywhere;
}

bool is_arm64_kernel(ulong image) { return reinterpret_cast<const Image_header *>(image)->magic == kImageMagic; }

bool is_arm_kernel(ulong image) {
  const u32 magic = reinterpret_cast<const arm_z_header *>(image)->zi_magic;
  return std::ranges::find(kZimageMagics, magic) != std::end(kZimageMagics);
}

// Start and end are taken from the header unchecked against `image`; on a bad magic they aren't
// written.
int bootz_setup(ulong image, ulong *start, ulong *end) {
  const arm_z_header &header = *reinterpret_cast<const arm_z_header *>(image);
  if (!is_arm_kernel(image)) {
    printf("zimage: Bad magic!\n");
    return 1;
  }
  *start = header.zi_start;
  *end = header.zi_end;
  printf("Kernel image @ %#08lx [ %#08lx - %#08lx ]\n", image, *start, *end);
  return 0;
}

BOOT_OS(linux) = {IH_OS_LINUX, do_bootm_linux};

}  // namespace tarn
