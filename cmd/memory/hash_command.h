// Shared by commands that print a digest.
#pragma once

#include "shell/command.h"

namespace tarn {

constexpr int HASHF_VERIFY = 0x1;
constexpr int HASHF_ENV = 0x2;

[[nodiscard]] int hash_command(const char *algo_name, int flags, const cmd_tbl *cmdtp, int flag, int argc,
                               char *const argv[]);

}  // namespace tarn
