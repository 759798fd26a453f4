// "eficonfig": menus for the UEFI boot options.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/menus/menu.h"
#include "efi/setup/setup.h"
#include "shell/command.h"

namespace tarn {
namespace {

int do_eficonfig(const cmd_tbl *, int, int argc, char *const[]) {
  if (argc > 1) return CMD_RET_USAGE;
  if (efi_status_t status = efi_init_obj_list()) {
    log_err(LOGC_EFI, "Error: Cannot initialize UEFI sub-system, r = %lu\n", efi_error_number(status));
    return CMD_RET_FAILURE;
  }
  if (efi_bootmgr_update_media_device_boot_option() != EFI_SUCCESS) return CMD_RET_FAILURE;
  return eficonfig_run() ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
}

}  // namespace

COMMAND(eficonfig) = {
    .name = "eficonfig",
    .maxargs = 1,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_eficonfig,
    .usage = "provide menu-driven UEFI variable maintenance interface",
    .help = "",
};

}  // namespace tarn
