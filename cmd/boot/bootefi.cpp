// "bootefi": starts programs for UEFI.
#include <cstring>

#include "common/console/log.h"
#include "common/text/format.h"
#include "efi/applications/applications.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/image/boot_source.h"
#include "efi/image/run_image.h"
#include "efi/selftest/selftest.h"
#include "efi/setup/setup.h"
#include "memory_map/ram.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Starts a UEFI program from one of four sources: the boot manager's choice, the built-in
// self-test, the built-in hello program or an image in memory. do_bootefi() first initialises the
// UEFI subsystem and then installs the device tree, and both must succeed before a program runs.
// Its first argument then selects the source, with words other than the three keywords taken as an
// address. The UEFI status of the program is reduced here to success or failure of the command.
int result_of(efi_status_t status) { return status == EFI_SUCCESS ? CMD_RET_SUCCESS : CMD_RET_FAILURE; }

int run_boot_manager() {
  efi_handle_t handle;
  void *load_options;
  if (efi_bootmgr_load(&handle, &load_options) != EFI_SUCCESS) {
    log_notice(LOGC_EFI, "EFI boot manager: Cannot load any image\n");
    return CMD_RET_FAILURE;
  }
  return result_of(do_bootefi_exec(handle, load_options));
}

int run_hello() {
  efi_clear_bootdev();
  std::span program = efi_hello_world();
  return result_of(efi_run_image(program.data(), program.size()));
}

// Takes "90000000:20000" with a size in hexadecimal, or a plain "90000000". Without a size, the
// address must be that of the image whose parameters are already recorded, since the size comes
// from there.
int run_from_memory(const char *place) {
  char *end;
  ulong address = hextoul(place, &end), size;
  // Also catches words that don't start with a hexadecimal digit: "list" gives 0 and so the usage
  // text.
  if (!address) return CMD_RET_USAGE;
  void *image = reinterpret_cast<void *>(address);
  if (*end == ':') {
    if (!parse_ulong(end + 1, 16, &size) || !size) return CMD_RET_USAGE;
    // With an explicit size the image needn't be the one recorded earlier, so that record is
    // cleared before the run.
    efi_clear_bootdev();
  } else {
    void *known;
    efi_get_image_parameters(&known, &size);
    // The recorded size belongs to another image if the addresses differ, and would be wrong for
    // this one.
    if (known != image) {
      log_err(LOGC_EFI, "No UEFI binary known at %s\n", place);
      return CMD_RET_FAILURE;
    }
  }
  // Applies to both forms, so a typed size as well as a recorded one must fit into the memory that
  // begins at the address.
  if (size > memory_at(address)) {
    log_err(LOGC_EFI, "Loading image failed\n");
    return CMD_RET_FAILURE;
  }
  return result_of(efi_run_image(image, size));
}

int do_bootefi(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  if (efi_status_t status = efi_init_obj_list()) {
    log_err(LOGC_EFI, "Error: Cannot initialize UEFI sub-system, r = %lu\n", efi_error_number(status));
    return CMD_RET_FAILURE;
  }
  // Without a second argument a null pointer is passed on, and efi_install_fdt() has to deal with
  // the case that no tree was named.
  void *tree = argc > 2 ? reinterpret_cast<void *>(leading_hex(argv[2])) : nullptr;
  if (efi_status_t status = efi_install_fdt(tree))
    return status == EFI_INVALID_PARAMETER ? CMD_RET_USAGE : CMD_RET_FAILURE;
  if (!strcmp(argv[1], "bootmgr")) return run_boot_manager();
  if (!strcmp(argv[1], "selftest")) return result_of(efi_run_selftest());
  if (!strcmp(argv[1], "hello")) return run_hello();
  return run_from_memory(argv[1]);
}

}  // namespace

COMMAND(bootefi) = {.name = "bootefi",
                    .maxargs = 4,
                    .cmd_rep = cmd_never_repeatable,
                    .cmd = do_bootefi,
                    .usage = "Boots an EFI payload from memory",
                    .help =
                        "<image address>[:<image size>] [<fdt address>]\n"
                        "  - boot EFI payload\n"
                        "bootefi hello\n"
                        "  - boot a sample Hello World application stored within Q-Tarn\n"
                        "bootefi selftest [fdt address]\n"
                        "  - boot an EFI selftest application stored within Q-Tarn\n"
                        "    Use environment variable efi_selftest to select a single test.\n"
                        "    Use 'setenv efi_selftest list' to enumerate all tests.\n"
                        "bootefi bootmgr [fdt address]\n"
                        "  - load and boot EFI payload based on BootOrder/BootXXXX variables.\n"
                        "\n"
                        "    If specified, the device tree located at <fdt address> gets\n"
                        "    exposed as EFI configuration table.\n"};

}  // namespace tarn
