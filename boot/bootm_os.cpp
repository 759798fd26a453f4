// Boot functions of systems other than Linux.
#include <cstring>

#include <libfdt.h>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/foreign_call.h"
#include "arch/global_data.h"
#include "boot/bootm.h"
#include "boot/image.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "devicetree/fdt_support.h"
#include "env/env.h"
#include "memory_map/lmb.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

// The delimiter goes between arguments, not after the last: "a" and "bc" become "a bc", 5 bytes
// with the terminator. The caller must provide that room.
void copy_args(char *dest, int argc, char *const argv[], char delim) {
  for (int i = 0; i < argc; i++) {
    if (i) *dest++ = delim;
    size_t length = strlen(argv[i]);
    dest = static_cast<char *>(memcpy(dest, argv[i], length)) + length;
  }
  *dest = 0;
}

// The command's arguments, or the variable "bootargs" if there are none. The image's address, which "bootm go" doesn't
// have, isn't counted.
HeapPtr<char> command_line(const bootm_headers *images, int argc, char *const argv[], char delim) {
  // The first argument counts as the image's address only if, read as hexadecimal, it equals the
  // place where the legacy image was found.
  if (argc && hextoul(argv[0], nullptr) == ulong(images->legacy_hdr_os)) argc--, argv++;
  const char *arguments = env_get("bootargs");
  // Enough for either source, since the choice is made later. For "a" and "bc" without "bootargs"
  // this is 1 + 2 + 3 = 6 bytes, one more than needed.
  size_t room = 1 + (arguments ? strlen(arguments) : 0);
  for (int i = 0; i < argc; i++) room += strlen(argv[i]) + 1;
  auto line = HeapPtr<char>::zeroed(room);
  if (!line) puts("Out of memory\n");
  else if (argc) copy_args(line.get(), argc, argv, delim);
  else if (arguments) strcpy(line.get(), arguments);
  // Null if memory ran out; callers must check it before use.
  return line;
}

// These systems support only legacy images.
bool can_start_now(int state, const bootm_headers *images) { return state == BMST_GO && images->legacy_hdr_valid; }

// The types of the arguments at the call define the signature that the program is called with, so
// a changed type there changes what the program receives. Its return value is dropped.
template <class... Arguments>
void enter(ulong address, Arguments... arguments) {
  call_program(reinterpret_cast<ulong (*)(Arguments...)>(address), arguments...);
}

// Bit 0 of the flags in the boot line ("f=0x1") means that the system expects a device tree in the same way as Linux.
bool vxworks_wants_standard_tree() {
  // Each "f=" is tried until one has bit 0 set: "f=0x8" is passed over, "f=0x9" counts. Without
  // "bootargs" the answer is no.
  const char *text = env_get("bootargs");
  if (!text) return false;
  for (const char *at = text; (at = strstr(at, "f=")); at += 2)
    if (hextoul(at + 2, nullptr) & 1) return true;
  return false;
}

// Always false, so that prepare_vxworks_tree() can return it as its own result.
bool vxworks_failed(int error) {
  printf("## ERROR: %s : %s\n", "do_bootvx_fdt", fdt_strerror(error));
  return false;
}

bool prepare_vxworks_tree(bootm_headers *images) {
  ulong size = images->ft_len;
  // Must come before the move, so that the tree's new place avoids the memory that it reserves.
  boot_fdt_add_mem_rsv_regions(&images->lmb, images->ft_addr);
  if (boot_relocate_fdt(&images->lmb, &images->ft_addr, &size)) return false;
  // Taken only now, because the move may have changed the address.
  void *tree = images->ft_addr;
  fdt_fixup_ethernet(tree);
  int error = fdt_add_subnode(tree, 0, "chosen");
  // A "chosen" node that is already there is just as good as a new one.
  if (error < 0 && error != -FDT_ERR_EXISTS) return vxworks_failed(error);
  const char *arguments = env_get("bootargs");
  if (!arguments) return true;
  // The length includes the terminator, which strings in a device tree must have.
  error = fdt_find_and_setprop(tree, "/chosen", "bootargs", arguments, int(strlen(arguments) + 1), 1);
  return !error || vxworks_failed(error);
}

// A tree without a /memory node is left alone. A failed fixup only causes a warning, and the start
// goes on.
void boot_prep_vxworks(bootm_headers *images) {
  if (images->ft_addr && fdt_path_offset(images->ft_addr, "/memory") >= 0 && arch_fixup_fdt(images->ft_addr))
    puts("## WARNING: fixup memory failed!\n");
}

void boot_jump_vxworks(bootm_headers *images) { enter(images->ep, images->ft_addr); }

}  // namespace

// The flush comes last, so that the message is out before the system takes over.
void announce_system(const char *system, const char *function, ulong entry) {
  printf("## Transferring control to %s (at address %08lx) ...\n", system, entry);
  bootstage_mark_name(BOOTSTAGE_ID_RUN_OS, function);
  flush();
}

// Runs the program if "autostart" is set, otherwise only stores its size in "filesize".
static int do_bootm_standalone(int state, int argc, char *const argv[], bootm_headers *images) {
  // Success for the other states, because do_bootm_states() stops at a nonzero result, for example
  // from BMST_PREP.
  if (state != BMST_GO) return 0;
  if (!env_get_autostart()) {
    env_set_hex("filesize", images->os.image_len);
    return 0;
  }
  // The program may return; boot_selected_os() accepts that for images of the standalone type.
  enter(images->ep, argc, argv);
  return 0;
}

static int do_bootm_netbsd(int state, int argc, char *const argv[], bootm_headers *images) {
  if (state != BMST_GO) return 0;
  if (!can_start_now(state, images)) return 1;
  // The system gets the header only if a multi-part image has a second part that isn't empty;
  // otherwise it gets null.
  const legacy_img_hdr *header = nullptr;
  if (images->legacy_hdr_os_copy.ih_type == IH_TYPE_MULTI) {
    ulong data, length;
    image_multi_getimg(images->legacy_hdr_os, 1, &data, &length);
    if (length) header = images->legacy_hdr_os;
  }
  // Must stay alive while the system runs, as it receives a pointer into this buffer.
  HeapPtr<char> line = command_line(images, argc, argv, ' ');
  if (!line) return 1;
  announce_system("NetBSD stage-2 loader", "do_bootm_netbsd", images->ep);
  enter(images->ep, gd->bd, header, "", line.get());
  // Reached only if the system came back, which counts as a failure.
  return 1;
}

static int do_bootm_rtems(int state, int, char *const[], bootm_headers *images) {
  if (state != BMST_GO) return 0;
  if (!can_start_now(state, images)) return 1;
  announce_system("RTEMS", "do_bootm_rtems", images->ep);
  enter(images->ep, gd->bd);
  return 1;
}

static int do_bootm_plan9(int state, int argc, char *const argv[], bootm_headers *images) {
  if (state != BMST_GO) return 0;
  if (!can_start_now(state, images)) return 1;
  // Without "confaddr", or with 0, no arguments are handed over. Otherwise they are stored there,
  // one per line, after a check that the text and its terminator may be written to that place.
  if (ulong address = env_get_hex("confaddr", 0)) {
    HeapPtr<char> line = command_line(images, argc, argv, '\n');
    if (!line || !check_target(address, strlen(line.get()) + 1)) return 1;
    // An empty line leaves the memory as it is, so a configuration stored there earlier survives.
    if (*line) strcpy(reinterpret_cast<char *>(address), line.get());
  }
  announce_system("Plan 9", "do_bootm_plan9", images->ep);
  enter(images->ep);
  return 1;
}

static int do_bootm_vxworks(int state, int argc, char *const argv[], bootm_headers *images) {
  bool standard = vxworks_wants_standard_tree();
  if (state == BMST_PREP) puts(standard ? "   Using standard DTB\n" : "   !!! WARNING !!! Using legacy DTB\n");
  // In this mode each state is passed on to the Linux function, which then does both the
  // preparation and the start.
  if (standard) return do_bootm_linux(state, argc, argv, images);
  if (state != BMST_GO) return 0;
  // A tree is optional, but if there is one, it must be prepared successfully. This comes before
  // the memory fixup, which has to change the moved copy.
  if (!images->legacy_hdr_valid || (images->ft_addr && !prepare_vxworks_tree(images))) return 1;
  boot_prep_vxworks(images);
  bootstage_mark_name(BOOTSTAGE_ID_RUN_OS, "do_bootvx_fdt");
  printf("## Starting vxWorks at 0x%08lx, device tree at 0x%08lx ...\n", images->ep, ulong(images->ft_addr));
  flush();
  cleanup_before_linux();
  boot_jump_vxworks(images);
  puts("## vxWorks terminated\n");
  return 1;
}

BOOT_OS(standalone) = {IH_OS_QTARN, do_bootm_standalone};
BOOT_OS(netbsd) = {IH_OS_NETBSD, do_bootm_netbsd};
BOOT_OS(rtems) = {IH_OS_RTEMS, do_bootm_rtems};
BOOT_OS(plan9) = {IH_OS_PLAN9, do_bootm_plan9};
// Of the systems here, only VxWorks passes the test in find_other() and gets its ramdisk and
// device tree searched for there.
BOOT_OS(vxworks) = {IH_OS_VXWORKS, do_bootm_vxworks};

}  // namespace tarn
