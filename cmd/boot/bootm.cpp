// "bootm" starts an operating system from an image in memory, whole or step by step; "boot" runs the default way to
// boot; "iminfo" checks images without starting them.
#include "boot/bootm.h"

#include <cstring>

#include "boot/android/android_image.h"
#include "boot/fit/fit.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "env/env.h"
#include "shell/cli.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Boots an image in one go or in single steps, and checks images without booting them. do_bootm()
// decides by the form of the first argument: an address, or none, runs the whole sequence, and
// another word is looked up as a step. Both ways go through do_bootm_states() and the shared
// images structure, whose state field remembers between commands which steps were done. A sequence
// in steps must therefore begin with "start", and a failed step usually clears that field so that
// a new "start" is needed.
constexpr int kStartStep = BMST_START | BMST_PRE_LOAD | BMST_FIND_OS | BMST_FIND_OTHER;

// Names only, without handlers. The position of a name selects its entry in kSubcommandStates, so
// both lists must keep the same order and length.
constinit const cmd_tbl cmd_bootm_sub[] = {
    {.name = "start"}, {.name = "loados"}, {.name = "ramdisk"}, {.name = "fdt"}, {.name = "cmdline"},
    {.name = "bdt"},   {.name = "prep"},   {.name = "fake"},    {.name = "go"},
};
constexpr int kSubcommandStates[] = {BMST_START, BMST_LOADOS, BMST_RAMDISK, BMST_FDT, BMST_CMDLINE,
                                     BMST_BDT,   BMST_PREP,   BMST_FAKE,    BMST_GO};

// Tells "90000000", "90000000#conf" and ":kernel" from the name of a step. "fdt" begins with
// hexadecimal digits, but the "t" left over makes it a step. A step named with hexadecimal digits
// alone would be taken for an address.
bool is_address(const char *argument) {
  NumberParts in{argument};
  u32 address;
  in.take(16, &address);  // optional before "#" or ":"
  return in.at_end() || in.take('#') || in.take(':');
}

// Steps may be left out, but never repeated or run backwards.
int do_bootm_subcommand(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  const cmd_tbl *step = find_cmd_tbl(argv[0], cmd_bootm_sub, std::size(cmd_bootm_sub));
  if (!step) return CMD_RET_USAGE;
  int state = kSubcommandStates[step - cmd_bootm_sub];
  if (state == BMST_START) {
    // "start" also finds the image and its companions, since the later steps work on what was
    // found. It is allowed at any time and begins a new sequence.
    state = kStartStep;
  } else if (!(images.state & BMST_START) || state <= images.state) {
    // The comparison works because a single higher bit is greater than all lower bits together:
    // after a state of 0x2f, a step with 0x40 may run, but one with 0x20 may not.
    printf("Trying to execute a command out of order\n");
    return CMD_RET_USAGE;
  }
  // Drops the name of the step, so that for "start 90000000" the address becomes the first
  // argument.
  if (!do_bootm_states(cmdtp, flag, argc - 1, argv + 1, state, &images, 0)) return CMD_RET_SUCCESS;
  // After a failed step, later ones must not run, unless it was "cmdline" or "bdt", which no supported system needs.
  if (state != BMST_CMDLINE && state != BMST_BDT) images.state = 0;
  return CMD_RET_FAILURE;
}

int do_iminfo_one(ulong address) {
  auto failed = [](const char *message) {
    puts(message);
    return 1;
  };
  const void *image = reinterpret_cast<const void *>(address);
  printf("\n## Checking Image at %08lx ...\n", address);
  switch (genimg_get_format(image)) {
    case IMAGE_FORMAT_LEGACY: {
      const legacy_img_hdr *hdr = static_cast<const legacy_img_hdr *>(image);
      puts("   Legacy image found\n");
      if (!image_check_magic(hdr)) return failed("   Bad Magic Number\n");
      // The header is verified before it is printed and before the data checksum, which relies on
      // the size given in the header.
      if (!image_check_hcrc(hdr)) return failed("   Bad Header Checksum\n");
      image_print_contents(hdr);
      puts("   Verifying Checksum ... ");
      if (!image_check_dcrc(hdr)) return failed("   Bad Data CRC\n");
      puts("OK\n");
      return 0;
    }
    // Nothing is verified in this case beyond the detection of the format, so the result 0 says
    // less than for the other two formats.
    case IMAGE_FORMAT_ANDROID:
      puts("   Android image found\n");
      android_print_contents(image);
      return 0;
    case IMAGE_FORMAT_FIT:
      puts("   FIT image found\n");
      // The command is given an address but no length, so the largest value stands in for the
      // size. The structure must pass this check before its contents are walked and printed.
      if (fit_check_format(image, ~0ul)) return failed("Bad FIT image format!\n");
      fit_print_contents(image);
      if (!fit_all_image_verify(image)) return failed("Bad hash in FIT image!\n");
      return 0;
    default: return failed("Unknown image format!\n");
  }
}

int do_iminfo(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return do_iminfo_one(image_load_addr);
  int ret = 0;
  for (int i = 1; i < argc; i++) {
    ulong address;
    // Goes on after a bad image or an address that can't be parsed; one failure among several is
    // enough to make the command fail.
    ret |= parse_number(argv[i], &address) ? do_iminfo_one(address) : CMD_RET_FAILURE;
  }
  return ret;
}

int do_bootm(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  argc--;
  argv++;
  // Plain "bootm" without arguments counts as a whole boot and must not reach is_address(), which
  // would have no word to read.
  if (argc && !is_address(argv[0])) return do_bootm_subcommand(cmdtp, flag, argc, argv);
  // Arguments after the address, such as a ramdisk and a device tree, are passed on unchanged.
  return do_bootm_states(cmdtp, flag, argc, argv, kWholeBoot, &images, 0) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace

// Hands on flag and the result of the commands in bootcmd. If the variable isn't set, it fails
// without a message.
int do_bootd(const cmd_tbl *, int flag, int, char *const[]) {
  const char *command = env_get("bootcmd");
  return command ? run_command(command, flag) : CMD_RET_FAILURE;
}

COMMAND(bootm) = {.name = "bootm",
                  .maxargs = 16,
                  .cmd_rep = cmd_always_repeatable,
                  .cmd = do_bootm,
                  .usage = "boot application image from memory",
                  .help =
                      "[addr [arg ...]]\n"
                      "    - boot application image stored in memory\n"
                      "\tpassing arguments 'arg ...'; when booting a Linux kernel,\n"
                      "\t'arg' can be the address of an initrd image\n"
                      "\tWhen booting a Linux kernel which requires a flat device-tree\n"
                      "\ta third argument is required which is the address of the\n"
                      "\tdevice-tree blob. To boot that kernel without an initrd image,\n"
                      "\tuse a '-' for the second argument. If you do not pass a third\n"
                      "\ta bd_info struct will be passed instead\n"
                      "\t\n"
                      "For the new multi component qImage format (FIT) addresses\n"
                      "\tmust be extended to include component or configuration unit name:\n"
                      "\taddr:<subimg_uname> - direct component image specification\n"
                      "\taddr#<conf_uname>   - configuration specification\n"
                      "\tUse iminfo command to get the list of existing component\n"
                      "\timages and configurations.\n"
                      "\n"
                      "Sub-commands to do part of the bootm sequence.  The sub-commands must be\n"
                      "issued in the order below (it's ok to not issue all sub-commands):\n"
                      "\tstart [addr [arg ...]]\n"
                      "\tloados  - load OS image\n"
                      "\tramdisk - relocate initrd, set env initrd_start/initrd_end\n"
                      "\tfdt     - relocate flat device tree\n"
                      "\tcmdline - OS specific command line processing/setup\n"
                      "\tbdt     - OS specific bd_info processing\n"
                      "\tprep    - OS specific prep before relocation or go\n"
                      "\tgo      - start OS"};

// Shares its handler with "bootd" below, so a change to do_bootd() affects both names.
COMMAND(boot) = {.name = "boot",
                 .maxargs = 1,
                 .cmd_rep = cmd_always_repeatable,
                 .cmd = do_bootd,
                 .usage = "boot default, i.e., run 'bootcmd'",
                 .help = ""};

COMMAND(bootd) = {.name = "bootd",
                  .maxargs = 1,
                  .cmd_rep = cmd_always_repeatable,
                  .cmd = do_bootd,
                  .usage = "boot default, i.e., run 'bootcmd'",
                  .help = ""};

COMMAND(iminfo) = {.name = "iminfo",
                   .maxargs = 16,
                   .cmd_rep = cmd_always_repeatable,
                   .cmd = do_iminfo,
                   .usage = "print header information for application image",
                   .help =
                       "addr [addr ...]\n"
                       "    - print header information for application image starting at\n"
                       "      address 'addr' in memory; this includes verification of the\n"
                       "      image contents (magic number, header and payload checksums)"};

}  // namespace tarn
