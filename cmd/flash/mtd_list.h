#pragma once

#include "shell/command.h"

namespace tarn {

int do_mtd_list(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);

}  // namespace tarn
