// Stands in for the options "-e" of "printenv" and "setenv" until they are built.
#include "common/text/format.h"
#include "efi/efi_loader.h"
#include "shell/command.h"

namespace tarn {

static int unsupported() {
  printf("UEFI is not supported\n");
  return CMD_RET_FAILURE;
}
int do_env_print_efi(const cmd_tbl *, int, int, char *const[]) { return unsupported(); }
int do_env_set_efi(const cmd_tbl *, int, int, char *const[]) { return unsupported(); }

}  // namespace tarn
