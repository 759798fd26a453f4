// The boot state machine: finds an operating system in memory with its ramdisk and device tree, loads it, and starts it
// through the boot function for its type.
#include "boot/bootm.h"

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "boot/android/android_image.h"
#include "boot/fit/fit.h"
#include "boot/fit/only_signed.h"
#include "boot/image.h"
#include "boot/os_place.h"
#include "boot/start_image.h"
#include "common/console/console.h"
#include "common/events/event.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "devicetree/fdt_support.h"
#include "drivers/core/device.h"
#include "drivers/sysreset/sysreset.h"
#include "drivers/usb/host/usb_host.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "memory_map/lmb.h"

namespace tarn {

// The record survives between commands, which lets a boot proceed in steps: a later call relies on
// what an earlier one found. It is cleared by start() when BMST_START is requested for it.
constinit bootm_headers images{};

namespace {

// A request without any of these states, such as BMST_FIND_OS | BMST_LOADOS, can succeed even for
// an OS that has no boot function.
constexpr int kNeedsBootFunction = BMST_CMDLINE | BMST_BDT | BMST_PREP | BMST_FAKE | BMST_GO;

// Wiping the record drops everything known from an earlier boot, so this has to run before any
// other state. The memory map is set up only afterwards, because its storage for reservations lies
// inside the record.
int start(bootm_headers *boot) {
  *boot = {};
  boot->verify = images_are_verified();
  lmb_init_and_reserve_range(&boot->lmb, env_get_bootm_low(), env_get_bootm_size(), gd->fdt_blob);
  lmb_enlarge(&boot->lmb, boot->reserved_regions);
  lmb_init(&boot->loadables);
  bootstage_mark_name(BOOTSTAGE_ID_BOOTM_START, "bootm_start");
  boot->state = BMST_START;
  return 0;
}

// Finding the OS.

int refuse(const char *message, int stage) {
  // Always returns 1, so that callers can return its result directly. They pass an empty message
  // if they have already printed a more detailed one.
  puts(message);
  bootstage_error_name(stage, "boot_get_kernel");
  return 1;
}

int check_legacy_kernel(const legacy_img_hdr *hdr, int verify) {
  if (!image_check_legacy(hdr, verify, {"boot_get_kernel", 1, {2, 3, 4}})) return 1;
  if (hdr->ih_arch != IH_ARCH_ARM64 && hdr->ih_arch != IH_ARCH_ARM) {
    printf("Unsupported Architecture 0x%x\n", hdr->ih_arch);
    return refuse("", 4);
  }
  bootstage_mark_name(5, "boot_get_kernel");
  return 0;
}

int find_legacy_kernel(const cmd_tbl *cmdtp, const legacy_img_hdr *hdr, bootm_headers *boot) {
  printf("## Booting kernel from Legacy Image at %08lx ...\n", ulong(hdr));
  if (check_legacy_kernel(hdr, boot->verify)) return 1;
  switch (hdr->ih_type) {
    case IH_TYPE_STANDALONE:
    case IH_TYPE_KERNEL:
    case IH_TYPE_KERNEL_NOLOAD:
      boot->os.image_start = ulong(image_get_data(hdr));
      boot->os.image_len = hdr->ih_size;
      break;
    // The first part of a multi-part image is the kernel.
    case IH_TYPE_MULTI: image_multi_getimg(hdr, 0, &boot->os.image_start, &boot->os.image_len); break;
    default:
      printf("Wrong Image Type for %s command\n", cmdtp && cmdtp->name ? cmdtp->name : "bootm");
      return refuse("", 5);
  }
  // Loading the OS may overwrite the container, so later steps take type, load address and entry
  // point from this copy. The valid flag is set only after the checks above, and
  // find_entry_point() relies on it.
  boot->legacy_hdr_os_copy = *hdr;
  boot->legacy_hdr_os = hdr;
  boot->legacy_hdr_valid = 1;
  bootstage_mark_name(6, "boot_get_kernel");
  return 0;
}

// The payload stays where it is in the FIT for now; its load address is read by describe_fit_os()
// and used when the OS is loaded. The node is stored because later lookups need it together with
// the blob.
int find_fit_kernel(ulong address, const char *config, const char *subimage, bootm_headers *boot) {
  int node =
      fit_image_load(boot, address, &subimage, &config, IH_ARCH_ARM64, IH_TYPE_KERNEL, BOOTSTAGE_ID_FIT_KERNEL_START,
                     FIT_LOAD_IGNORED, &boot->os.image_start, &boot->os.image_len);
  if (node < 0) return 1;
  boot->fit_hdr_os = reinterpret_cast<void *>(address);
  boot->fit_noffset_os = node;
  // find_entry_point() recognises a FIT kernel by the sub-image name in the record, so the names
  // must be kept before it runs.
  return image_keep_names(boot, config, subimage);
}

// A missing property ends the boot, with the fields before it already filled in. Stage 0 means
// that no boot stage error is recorded, as for the architecture.
int describe_fit_os(bootm_headers *boot) {
  const void *fit = boot->fit_hdr_os;
  int node = boot->fit_noffset_os;
  image_info &os = boot->os;
  auto missing = [](const char *message, int stage) {
    puts(message);
    if (stage) bootstage_error_name(stage, "bootm_find_os");
    return 1;
  };
  if (fit_image_get_type(fit, node, &os.type)) return missing("Can't get image type!\n", 111);
  if (fit_image_get_comp(fit, node, &os.comp)) return missing("Can't get image compression!\n", 113);
  if (fit_image_get_os(fit, node, &os.os)) return missing("Can't get image OS!\n", 114);
  if (fit_image_get_arch(fit, node, &os.arch)) return missing("Can't get image ARCH!\n", 0);
  os.end = fit_get_end(fit);
  if (fit_image_get_load(fit, node, &os.load)) return missing("Can't get image load address!\n", 115);
  return 0;
}

int describe_os(image_format format, const void *container, bootm_headers *boot) {
  image_info &os = boot->os;
  switch (format) {
    case IMAGE_FORMAT_LEGACY: {
      const legacy_img_hdr &hdr = boot->legacy_hdr_os_copy;
      os.type = hdr.ih_type;
      os.comp = hdr.ih_comp;
      os.os = hdr.ih_os;
      os.arch = hdr.ih_arch;
      // ih_size doesn't include the header. A container at 0x1000000 with a 64-byte header and
      // ih_size 0x2000 ends at 0x1002040.
      os.end = ulong(container) + sizeof hdr + hdr.ih_size;
      os.load = hdr.ih_load;
      return 0;
    }
    case IMAGE_FORMAT_FIT: return describe_fit_os(boot);
    // The type and OS are fixed for this format, and os.arch isn't set here.
    case IMAGE_FORMAT_ANDROID:
      os.type = IH_TYPE_KERNEL;
      os.comp = android_image_get_kcomp(container, nullptr);
      os.os = IH_OS_LINUX;
      os.end = android_image_get_end(container, nullptr);
      // The kernel is entered at its first byte. The entry point has to be set here, since
      // find_entry_point() only lets this format pass.
      os.load = boot->ep = android_image_get_kload(container, nullptr);
      return 0;
    default: puts("ERROR: unknown image format type!\n"); return 1;
  }
}

// Depends on describe_os() for the architecture. For a kernel without a load address the result is
// only an offset, which place_noload_kernel() turns into an address.
int find_entry_point(image_format format, bootm_headers *boot) {
  if (boot->os.arch == IH_ARCH_I386 || boot->os.arch == IH_ARCH_X86_64) {
    ulong length;
    int ret = boot_get_setup(boot, IH_ARCH_I386, &boot->ep, &length);
    // A missing setup.bin is no error; boot->ep then keeps its value.
    if (ret < 0 && ret != -ENOENT) {
      puts("Could not find a valid setup.bin for x86\n");
      return 1;
    }
  } else if (boot->legacy_hdr_valid) {
    boot->ep = boot->legacy_hdr_os_copy.ih_ep;
  } else if (boot->fit_uname_os) {
    if (fit_image_get_entry(boot->fit_hdr_os, boot->fit_noffset_os, &boot->ep)) {
      puts("Can't get entry point property!\n");
      return 1;
    }
  } else if (format != IMAGE_FORMAT_ANDROID) {
    puts("Could not find kernel entry point!\n");
    return 1;
  }
  return 0;
}

// A kernel without a load address runs in place, except for arm64 Linux: that goes to the start of RAM. If it is
// compressed, bootm_load_os() finds the exact address in the unpacked kernel.
int place_noload_kernel(bootm_headers *boot) {
  image_info &os = boot->os;
  if (os.os == IH_OS_LINUX && os.arch == IH_ARCH_ARM64) {
    // Since relocation is forced, booti_setup() ignores this address and computes its own: RAM at
    // 0x40000000 and a text_offset of 0x80000 give 0x40080000.
    ulong address = gd->bd->bi_dram[0].start, size;
    if (!os.comp) {
      if (booti_setup(os.image_start, &address, &size, true)) return 1;
      // The kernel has a real load address from here on, so it is treated like any other. A
      // compressed one keeps its type, because its address isn't final yet.
      os.type = IH_TYPE_KERNEL;
    }
    os.load = boot->ep = address;
  } else {
    os.load = os.image_start;
    // The entry point was relative to the payload: 0x40 in a payload at 0x1000040 becomes
    // 0x1000080.
    boot->ep += os.image_start;
  }
  return 0;
}

int find_os(const cmd_tbl *cmdtp, int argc, char *const argv[], bootm_headers *boot) {
  const char *config = nullptr, *subimage = nullptr;
  ulong address = genimg_get_kernel_addr_fit(argc ? argv[0] : nullptr, &config, &subimage);
  bootstage_mark_name(BOOTSTAGE_ID_CHECK_MAGIC, "boot_get_kernel");
  const void *container = reinterpret_cast<const void *>(address);
  // Cleared so that a payload length left from an earlier search can't pass the check for an empty
  // kernel below.
  boot->os.image_start = boot->os.image_len = 0;

  image_format format = genimg_get_format(container);
  // Refused before any field of such a container is used.
  if (format != IMAGE_FORMAT_FIT && only_signed_images()) {
    puts("This board starts only signed FIT images\n");
    return 1;
  }
  // Stays true for an unknown format, which thus ends in the common error below.
  bool failed = true;
  switch (format) {
    case IMAGE_FORMAT_LEGACY:
      failed = find_legacy_kernel(cmdtp, static_cast<const legacy_img_hdr *>(container), boot);
      break;
    case IMAGE_FORMAT_FIT: failed = find_fit_kernel(address, config, subimage, boot); break;
    case IMAGE_FORMAT_ANDROID:
      printf("## Booting Android Image at 0x%08lx ...\n", address);
      failed = android_image_get_kernel(container, nullptr, boot->verify, &boot->os.image_start, &boot->os.image_len);
      break;
    default:
      printf("Wrong Image Format for %s command\n", cmdtp && cmdtp->name ? cmdtp->name : "bootm");
      bootstage_error_name(BOOTSTAGE_ID_FIT_KERNEL_INFO, "boot_get_kernel");
  }
  if (failed || !boot->os.image_len) {
    puts("ERROR: can't get kernel image!\n");
    return 1;
  }

  // The order matters: the entry point depends on the architecture and, for Android, on the
  // address that describe_os() stores. Placing the kernel then changes both the load address and
  // the entry point.
  if (describe_os(format, container, boot) || find_entry_point(format, boot)) return 1;
  if (boot->os.type == IH_TYPE_KERNEL_NOLOAD && place_noload_kernel(boot)) return 1;
  boot->os.start = address;
  return 0;
}

int find_companions(bootm_headers *boot, int flag, int argc, char *const argv[]) {
  if (boot_get_ramdisk(argc, argv, boot, IH_ARCH_ARM64, &boot->rd_start, &boot->rd_end)) {
    puts("Ramdisk image is corrupt or invalid\n");
    return 1;
  }
  if (boot_get_fdt(flag, argc, argv, IH_ARCH_ARM64, boot, &boot->ft_addr, &boot->ft_len)) {
    puts("Could not find a valid device tree\n");
    return 1;
  }
  // The OS, ramdisk and device tree are read where they were loaded, so none may overlap another.
  const ulong tree = ulong(boot->ft_addr);
  // Without a tree, both its address and its length are 0, which makes the ranges checked below
  // empty.
  boot->ft_content_len = tree ? fdt_content_length(boot->ft_addr) : 0;
  if (bootm_check_ramdisk(boot, tree, tree + boot->ft_content_len, "FDT")) return 1;
  // Harmless if the ramdisk is shorter than its given size; otherwise part of it is lost.
  if (overlap(tree, tree + boot->ft_content_len, boot->rd_start, boot->rd_end))
    puts("WARNING: RD image overlaps FDT image\n");
  const image_info &os = boot->os;  // its file may contain the ramdisk, but not vice versa
  // An OS container at 0x1000000 may hold a ramdisk at 0x2000000, so that case isn't checked. With
  // the ramdisk at 0xf00000, the container starts after it and must not overlap it.
  if (os.start >= boot->rd_start && bootm_check_ramdisk(boot, os.start, os.end, "OS")) return 1;
  set_working_fdt_addr(tree);
  if (boot_get_loadable(argc, argv, boot, IH_ARCH_ARM64, nullptr, nullptr)) {
    puts("Loadable(s) is corrupt or invalid\n");
    return 1;
  }
  return 0;
}

// Success without a search is the normal result for a standalone program or another OS.
// bootm_find_images() bypasses this test and searches in any case.
int find_other(int flag, int argc, char *const argv[], bootm_headers *boot) {
  const image_info &os = boot->os;
  bool has_companions = os.type == IH_TYPE_KERNEL || os.type == IH_TYPE_MULTI || os.type == IH_TYPE_KERNEL_NOLOAD;
  if (!has_companions || (os.os != IH_OS_LINUX && os.os != IH_OS_VXWORKS)) return 0;
  return find_companions(boot, flag, argc, argv);
}

// The ramdisk must not overwrite the device tree, nor move into memory that the tree reserves, unless that reservation
// is for the ramdisk itself.
int relocate_ramdisk(bootm_headers *boot) {
  {
    // Not on boards that start only signed systems: the ramdisk's address isn't signed, so an attacker could make it
    // match any reservation.
    const bool is_own =
        !only_signed_images() && boot->ft_addr && fdt_find_reservation(boot->ft_addr, boot->rd_start) >= 0;
    // This object is destroyed at the end of the block, before boot_ramdisk_high() chooses a
    // place. It therefore covers only the reserving of the system's regions.
    HeldMemory ramdisk{&boot->lmb, boot->rd_start, is_own ? boot->rd_end - boot->rd_start : 0};
    bootm_reserve_for_system(boot);
  }
  // Lives until the function returns, so it spans both the move of the ramdisk and the check after
  // it. It uses the content length because the unused space behind the tree may hold other data.
  HeldMemory tree{&boot->lmb, ulong(boot->ft_addr), boot->ft_content_len};
  // Return 1, not the -1 of boot_ramdisk_high(): commands would take that for CMD_RET_USAGE and print their help.
  if (boot_ramdisk_high(&boot->lmb, boot->rd_start, boot->rd_end - boot->rd_start, &boot->initrd_start,
                        &boot->initrd_end) ||
      bootm_check_tree_place(boot, boot->ft_content_len))
    return 1;
  env_set_hex("initrd_start", boot->initrd_start);
  env_set_hex("initrd_end", boot->initrd_end);
  return 0;
}

// Having no tree is a success. The system's regions are reserved first so that the new place
// avoids them, and the record's address and length are passed by pointer to follow the move.
// BMST_FDT isn't part of kWholeBoot, so this runs only when asked for.
int relocate_fdt(bootm_headers *boot) {
  if (!boot->ft_addr) return 0;
  bootm_reserve_for_system(boot);
  return boot_relocate_fdt(&boot->lmb, &boot->ft_addr, &boot->ft_len);
}

// For the steps before the start, where a nonzero result stops the boot. BMST_GO goes through
// boot_selected_os() instead, which judges a return differently.
int call_boot_function(boot_os_fn *function, int state, int argc, char *const argv[], bootm_headers *boot) {
  int ret = function(state, argc, argv, boot);
  if (ret) printf("subcommand failed (err=%d)\n", ret);
  return ret;
}

}  // namespace

// Null means that no boot function is registered for this type; callers must check before they
// call it.
boot_os_fn *bootm_os_get_boot_func(int os) {
  for (const boot_os &entry : boot_os_entries())
    if (entry.os == os) return entry.function;
  return nullptr;
}

ulong bootm_disable_interrupts() {
  // The old state is returned so that the caller enables interrupts again only if they were on.
  ulong were_enabled = disable_interrupts();
  (void)event_notify_null(EVT_SYSTEM_STARTS);  // listeners can't refuse it
  usb_stop();                                  // no controller may write into memory that the OS is loaded to
  return were_enabled;
}

void bootm_remove_devices() {
  // Devices that others depend on are removed last.
  dm_remove_devices_flags(DM_REMOVE_ACTIVE_ALL | DM_REMOVE_NON_VITAL);
  // Without DM_REMOVE_NON_VITAL, this pass takes the devices that the first one left.
  dm_remove_devices_flags(DM_REMOVE_ACTIVE_ALL);
}

int bootm_find_images(int flag, int argc, char *const argv[]) { return find_companions(&images, flag, argc, argv); }

// The boot function's result is ignored, because a system that has started doesn't come back. Any
// return, even an early refusal, becomes BMERR_RESET, which makes do_bootm_states() reset the
// board. Only standalone programs and fake runs may return normally.
int boot_selected_os(int argc, char *const argv[], int state, bootm_headers *boot, boot_os_fn *boot_fn) {
  boot_fn(state, argc, argv, boot);
  if (boot->os.type == IH_TYPE_STANDALONE || state == BMST_FAKE) return 0;
  bootstage_error_name(BOOTSTAGE_ID_BOOT_OS_RETURNED, "boot_selected_os");
  return BMERR_RESET;
}

// Runs the requested states in a fixed order, whatever subset is given. States left out are
// assumed to have been run by earlier calls on the same record, as in a stepwise boot.
int do_bootm_states(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int states, bootm_headers *boot,
                    int) {
  ulong interrupts = 0;
  // `interrupts` is nonzero only if this call turned them off, so a caller that had them disabled
  // keeps them so. If do_reset() comes back, the error still reaches the caller.
  auto finish = [&](int ret) {
    if (interrupts) enable_interrupts();
    if (ret == BMERR_UNIMPLEMENTED) bootstage_error_name(BOOTSTAGE_ID_DECOMP_UNIMPL, "do_bootm_states");
    // Don't pass the arguments on: the command "reset" may reject them instead of resetting the board.
    if (ret == BMERR_RESET) do_reset(cmdtp, flag, 0, nullptr);
    return ret;
  };
  int ret;
  boot->state |= states;

  // Must precede the other states, as it clears what they store.
  if (states & BMST_START) start(boot);
  if (states & BMST_FIND_OS && (ret = find_os(cmdtp, argc, argv, boot))) return ret;
  if (states & BMST_FIND_OTHER && (ret = find_other(flag, argc, argv, boot))) return ret;
  // Also before BMST_GO alone: commands may have restarted devices since the OS was loaded.
  if (states & (BMST_LOADOS | BMST_GO)) interrupts = bootm_disable_interrupts();
  if (states & BMST_LOADOS) {
    ret = bootm_load_os(boot);
    // An overlap doesn't stop the boot, and its code isn't returned later either.
    if (ret && ret != BMERR_OVERLAP) return finish(ret);
  }
  if (states & BMST_RAMDISK && (ret = relocate_ramdisk(boot))) return ret;
  if (states & BMST_FDT && (ret = relocate_fdt(boot))) return ret;

  // The OS type comes from BMST_FIND_OS, in this call or an earlier one, so the lookup can't
  // happen sooner.
  boot_os_fn *boot_fn = bootm_os_get_boot_func(boot->os.os);
  if (states & kNeedsBootFunction && !boot_fn) {
    if (interrupts) enable_interrupts();
    printf("ERROR: booting os '%s' (%d) is not supported\n", genimg_get_os_name(boot->os.os), boot->os.os);
    bootstage_error_name(BOOTSTAGE_ID_CHECK_BOOT_OS, "do_bootm_states");
    return 1;
  }
  for (int state : {BMST_CMDLINE, BMST_BDT})
    if (states & state && (ret = call_boot_function(boot_fn, state, argc, argv, boot))) return ret;
  if (states & BMST_PREP) {
    // Changes "bootargs" before the boot function prepares, so that this step sees the final text.
    // For systems other than Linux the flags are 0, which leaves the variable alone.
    ret = bootm_process_cmdline_env(boot->os.os == IH_OS_LINUX ? BMCL_SILENT : 0);
    if (ret) {
      printf("Cmdline setup failed (err=%d)\n", ret);
      return finish(1);
    }
    if ((ret = call_boot_function(boot_fn, BMST_PREP, argc, argv, boot))) return ret;
  }
  if (!(states & BMST_GO)) return finish(0);
  // BMST_GO is passed alone, not with the other requested states. do_bootm_linux() would otherwise
  // prepare a second time if BMST_PREP were among them.
  return finish(boot_selected_os(argc, argv, BMST_GO, boot, boot_fn));
}

// Returns 0 if "autostart" is off, and turns any failure to start into 1.
int bootm_maybe_autostart() {
  if (!env_get_autostart()) return 0;
  printf("Automatic boot of image at addr 0x%08lX ...\n", image_load_addr);
  return start_image({}) ? 1 : 0;
}

}  // namespace tarn
