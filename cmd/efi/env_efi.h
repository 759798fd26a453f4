// UEFI variables from the shell: "env print -e" and "env set -e". `argv` begins with the option.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct cmd_tbl;

int do_env_print_efi(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
int do_env_set_efi(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);

// Starts the UEFI subsystem on first use. If that fails, prints a message and returns false.
bool efi_is_available();

}  // namespace tarn
