// The bodies of the file commands, which exist for any file system and once more for some of them.
#pragma once

#include "fs/fs.h"
#include "shell/command.h"

namespace tarn {

// Selects the device that the first two words behind the command name.
bool fs_select(int argc, char *const argv[], int fstype);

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
