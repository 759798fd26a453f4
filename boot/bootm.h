// The boot of an operating system from memory: one record, driven through a fixed sequence of states.
#pragma once

#include "boot/image.h"
#include "lib/types.h"
#include "memory_map/lmb.h"
#include "shell/command.h"

namespace tarn {

struct bd_info;

struct image_info {
  ulong start, end;              // the whole container; `end` is the first byte after it
  ulong image_start, image_len;  // the payload inside; once loaded, the unpacked OS
  ulong load;
  u8 comp, type, os, arch;
};

struct bootm_headers {
  const legacy_img_hdr *legacy_hdr_os;
  legacy_img_hdr legacy_hdr_os_copy;  // the image itself may be overwritten
  ulong legacy_hdr_valid;

  // From FIT images: the name of the configuration, and for each part the blob, the sub-image's name and its node.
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
  bool rd_size_is_exact;  // not just an upper bound
  char *ft_addr;
  ulong ft_len;
  ulong ft_content_len;  // without the unused space at its end, which may hold other data
  ulong initrd_start, initrd_end;
  ulong cmdline_start, cmdline_end;
  bd_info *kbd;
  int verify;
  int state;
  struct lmb lmb;
  lmb_property reserved_regions[kManyRegions];  // storage for the reservations in `lmb`
  struct lmb loadables;                         // reserves the memory of the loadables at their load addresses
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
// Finds the ramdisk, device tree and loadables of an OS.
[[nodiscard]] int bootm_find_images(int flag, int argc, char *const argv[]);
// Returns 0, BMERR_OVERLAP, which is harmless, or another value on failure.
[[nodiscard]] int bootm_load_os(bootm_headers *images);
// The two halves of bootm_load_os(). The first one unpacks an OS of this size (0: unknown) to its load address or, if
// there is too little room, to the largest free block, and stores the address in the record. The second one moves it to
// where it runs.
[[nodiscard]] int bootm_unpack_os(bootm_headers *images, ulong size);
[[nodiscard]] int bootm_move_os(bootm_headers *images, ulong place, ulong memory_size);
ulong bootm_disable_interrupts();
void bootm_remove_devices();  // those that must stop before a system starts
[[nodiscard]] int bootm_process_cmdline_env(int flags);
[[nodiscard]] int bootm_process_cmdline(char *buf, int maxlen, int flags);

// A type of system that "bootm" can start, registered next to its boot function.
struct boot_os {
  int os;  // IH_OS_...
  boot_os_fn *function;
};
LINKER_LIST(boot_os, boot_os)
#define BOOT_OS(name) LINKER_LIST_ENTRY(::tarn::boot_os, boot_os, name)
void announce_system(const char *system, const char *function, ulong entry);  // the last message before it starts

boot_os_fn *bootm_os_get_boot_func(int os);
[[nodiscard]] int boot_selected_os(int argc, char *const argv[], int state, bootm_headers *images, boot_os_fn *boot_fn);
[[nodiscard]] int bootm_maybe_autostart();

// Keeps copies of the names in the record: arguments are gone when the next command of a stepwise boot runs.
[[nodiscard]] int image_keep_names(bootm_headers *images, const char *config, const char *subimage);

// The processor-specific part.
boot_os_fn do_bootm_linux;
[[nodiscard]] int arch_fixup_fdt(void *blob);
// Changes `relocated_addr` from the desired address of an arm64 kernel to one where it can run, and stores the memory
// size that it needs in `size`. `force_reloc` selects the start of RAM.
[[nodiscard]] int booti_setup(ulong image, ulong *relocated_addr, ulong *size, bool force_reloc);
// The memory that an arm64 kernel needs, including what it clears after its file; 0 for anything else.
ulong booti_memory_size(ulong image);
bool booti_runs_anywhere(ulong image);  // in RAM, not just at its start
constexpr ulong kArm64KernelHeader = 64, kArm64KernelAlignment = 2 * MiB;
bool is_arm64_kernel(ulong image);  // an "Image"
bool is_arm_kernel(ulong image);    // a "zImage"
[[nodiscard]] int bootz_setup(ulong image, ulong *start, ulong *end);

}  // namespace tarn
