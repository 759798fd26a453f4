// The parts of "efidebug": each handles one sub-command, whose name is argv[0].
#pragma once

#include <span>

#include "lib/types.h"

namespace tarn {

struct cmd_tbl;

int do_efi_boot_opt(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
int do_efi_boot_add(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
int do_efi_capsule(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);

int do_efi_show_drivers(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
int do_efi_show_handles(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
int do_efi_show_images(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
int do_efi_show_memmap(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
int do_efi_show_tables(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);

// Runs the command of `table` that argv[1] names.
[[nodiscard]] int efidebug_run(std::span<const cmd_tbl> table, int flag, int argc, char *const argv[]);
// Parses the number of a boot option or of a capsule's result: hexadecimal, at most 16 bits.
[[nodiscard]] bool efidebug_number(const char *text, u16 *number);

}  // namespace tarn
