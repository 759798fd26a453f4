// "env import" and "env export".
#pragma once

#include "shell/command.h"

namespace tarn {

int do_env_import(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
int do_env_export(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);

}  // namespace tarn
