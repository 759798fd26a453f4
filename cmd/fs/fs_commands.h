// The bodies of the file commands, which exist for any file system and once more for some of them.
#pragma once

#include "fs/fs.h"
#include "shell/command.h"

namespace tarn {

// Opens the device that the first two words behind the command name. Tells when it holds no file system of the type.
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
