// The functions that the file commands share: there are commands for any file system, such as "load", and for
// particular ones, such as "fatload".
#pragma once

#include "fs/fs.h"
#include "shell/command.h"

namespace tarn {

// Opens the file system on the device that argv[1] and argv[2] specify. Prints a message if the device can't be read or
// has no file system of this type.
[[nodiscard]] std::expected<fs::Volume, int> open_volume(int argc, char *const argv[], int fstype);

int do_load(int argc, char *const argv[], int fstype);
int do_save(int argc, char *const argv[], int fstype);
int do_ls(int argc, char *const argv[], int fstype);
int do_size(int argc, char *const argv[], int fstype);

// Makes the handler of a command from a body and the type of file system that it accepts.
template <int (*body)(int argc, char *const argv[], int fstype), int fstype>
int fs_command(const cmd_tbl *, int, int argc, char *const argv[]) {
  return body(argc, argv, fstype);
}

}  // namespace tarn
