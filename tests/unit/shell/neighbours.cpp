// Variables of UEFI, which "env" can show and set as well, aren't there.
#include "shell/command.h"

namespace tarn {

int do_env_print_efi(const cmd_tbl *, int, int, char *const[]) { return CMD_RET_FAILURE; }
int do_env_set_efi(const cmd_tbl *, int, int, char *const[]) { return CMD_RET_FAILURE; }

}  // namespace tarn
