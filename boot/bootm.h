// The boot of an operating system from memory: one record, driven through a fixed sequence of states.
#pragma once

#include "boot/image.h"
#include "lib/types.h"
#include "memory_map/lmb.h"
#include "shell/command.h"

namespace tarn {

struct bd_info;

struct image_info {
  ulong start, end;              // the whole container; `end` is the first byte behind it
  ulong image_start, image_len;  // the payload inside; after loading the loaded length
  ulong load;
  u8 comp, type, os, arch;
};

struct bootm_headers {
  const legacy_img_hdr *legacy_hdr_os;
  legacy_img_hdr legacy_hdr_os_copy;  // the image itself may be overwritten
  ulong legacy_hdr_valid;

  // Parts of a FIT image: the blob, the name of the sub-image and its node.
  const char *fit_uname_cfg;
  void *fit_hdr_os;
  const char *fit_uname_os;
  int fit_noffset_os;
  void *fit_hdr_rd;
  const char *fit_uname_rd;
  int fit_noffset_rd;
  void *fit_hdr_fdt;
  const char *fit_uname_fdt;
  int fit_noffset_fdt;
  void *fit_hdr_setup;
  const char *fit_uname_setup;
  int fit_noffset_setup;

  image_info os;
  ulong ep;
  ulong rd_start, rd_end;
  bool rd_is_whole;  // the size is that of a file, rather than of the room for one
  char *ft_addr;
  ulong ft_len;
  ulong ft_content_len;  // without its room to grow, where something else may lie
  ulong initrd_start, initrd_end;
  ulong cmdline_start, cmdline_end;
  bd_info *kbd;
  int verify;
  int state;
  struct lmb lmb;
  lmb_property reserved_regions[kManyRegions];  // of that list
  struct lmb loadables;  // the memory that these have taken at their load addresses, as reservations
};
extern bootm_headers images;

enum bootm_state : int {
  BMST_START = 0x1,
  BMST_FIND_OS = 0x2,
  BMST_FIND_OTHER = 0x4,
  BMST_LOADOS = 0x8,
  BMST_RAMDISK = 0x10,
  BMST_FDT = 0x20,
  BMST_CMDLINE = 0x40,
  BMST_BDT = 0x80,
  BMST_PREP = 0x100,
  BMST_FAKE = 0x200,
  BMST_GO = 0x400,
  BMST_PRE_LOAD = 0x800,
};
constexpr int kWholeBoot = BMST_START | BMST_PRE_LOAD | BMST_FIND_OS | BMST_FIND_OTHER | BMST_LOADOS | BMST_RAMDISK |
                           BMST_PREP | BMST_FAKE | BMST_GO;

constexpr int BMERR_RESET = -1;
constexpr int BMERR_OVERLAP = -2;
constexpr int BMERR_UNIMPLEMENTED = -3;

constexpr int BMCL_SILENT = 0x1;

using boot_os_fn = int(int state, int argc, char *const argv[], bootm_headers *images);

[[nodiscard]] int do_bootm_states(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int states,
                                  bootm_headers *images, int boot_progress);
// Ramdisk, device tree and what else belongs to an OS.
[[nodiscard]] int bootm_find_images(int flag, int argc, char *const argv[]);
// The result is 0, BMERR_OVERLAP, which does no harm, or a failure.
[[nodiscard]] int bootm_load_os(bootm_headers *images);
// Its halves. The first one brings an OS of this size, or of an unknown one, out of its image: to the load address or,
// where somebody is in its way, to the largest free memory. The record tells where it lies then. The second one takes
// it to where it runs.
[[nodiscard]] int bootm_unpack_os(bootm_headers *images, ulong size);
[[nodiscard]] int bootm_settle_os(bootm_headers *images, ulong place, ulong memory_size);
ulong bootm_disable_interrupts();
[[nodiscard]] int bootm_process_cmdline_env(int flags);
[[nodiscard]] int bootm_process_cmdline(char *buf, int maxlen, int flags);

// A system that "bootm" can start; each is registered where it is known how.
struct boot_os {
  int os;  // IH_OS_...
  boot_os_fn *function;
};
LINKER_LIST(boot_os, boot_os)
#define BOOT_OS(name) LINKER_LIST_ENTRY(::tarn::boot_os, boot_os, name)
void announce_system(const char *system, const char *function, ulong entry);  // the last words before it starts

boot_os_fn *bootm_os_get_boot_func(int os);
[[nodiscard]] int boot_selected_os(int argc, char *const argv[], int state, bootm_headers *images, boot_os_fn *boot_fn);
[[nodiscard]] int bootm_maybe_autostart();

// Keeps copies of the names in the record: arguments are gone when the next command of a stepwise boot runs.
[[nodiscard]] int image_keep_names(bootm_headers *images, const char *config, const char *subimage);

// The processor's end of it.
boot_os_fn do_bootm_linux;
[[nodiscard]] int arch_fixup_fdt(void *blob);
// Where an arm64 kernel runs that should go to the given address, and the memory that it needs.
[[nodiscard]] int booti_setup(ulong image, ulong *relocated_addr, ulong *size, bool force_reloc);
// The memory that an arm64 kernel takes, with the part that it clears behind its file; 0 for anything else.
ulong booti_memory_size(ulong image);
bool booti_may_lie_anywhere(ulong image);  // rather than at the start of RAM
constexpr ulong kArm64KernelHeader = 64, kArm64KernelAlignment = 2 * MiB;
bool is_arm64_kernel(ulong image);  // an "Image"
bool is_arm_kernel(ulong image);    // a "zImage"
[[nodiscard]] int bootz_setup(ulong image, ulong *start, ulong *end);

}  // namespace tarn
