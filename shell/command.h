// Shell commands: constant records that the dispatcher finds by name.
//
//   COMMAND(reset) = {.name = "reset", .maxargs = 2, .cmd_rep = cmd_never_repeatable, .cmd = do_reset, ...};
#pragma once

#include "lib/containers/linker_list.h"
#include "lib/types.h"

namespace tarn {

struct cmd_tbl {
  const char *name;
  int maxargs;  // the command word included
  int (*cmd_rep)(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int *repeatable);
  int (*cmd)(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
  const char *usage;
  const char *help;
  int (*complete)(int argc, char *const argv[], char last_char, int maxv, char *cmdv[]);
};
LINKER_LIST(cmd_tbl, cmd)
#define COMMAND(entry) LINKER_LIST_ENTRY(::tarn::cmd_tbl, cmd, entry)

enum command_ret_t : int {
  CMD_RET_SUCCESS = 0,
  CMD_RET_FAILURE = 1,
  CMD_RET_USAGE = -1,
};

constexpr int CMDF_REPEAT = 1;
constexpr int CMDF_BOOTD = 2;
constexpr int CMDF_FROM_ENV = 4;

const cmd_tbl *find_cmd_tbl(const char *cmd, const cmd_tbl *table, int table_len);
const cmd_tbl *find_cmd(const char *cmd);
[[nodiscard]] int cmd_process(int flag, int argc, char *const argv[], int *repeatable, ulong *ticks);
// Prints the usage and returns 1.
int cmd_usage(const cmd_tbl *cmdtp);
[[nodiscard]] int cmd_process_error(const cmd_tbl *cmdtp, int err);
// The width that a suffix such as ".w" asks for: 1, 2, 4 or 8 bytes, CMD_DATA_SIZE_STR for ".s", -1 for an unknown one.
constexpr int CMD_DATA_SIZE_ERR = -1;
constexpr int CMD_DATA_SIZE_STR = -2;
int cmd_get_data_size(const char *arg, int default_size);

int cmd_always_repeatable(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int *repeatable);
int cmd_never_repeatable(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int *repeatable);

// A command with sub-commands sets .cmd_rep to a function that calls cmd_run_subcommand over its own table, .cmd to
// cmd_discard_repeatable and .complete to complete_subcommand<table>.
int cmd_discard_repeatable(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
[[nodiscard]] int cmd_run_subcommand(std::span<const cmd_tbl> table, int flag, int argc, char *const argv[],
                                     int *repeatable);

// For commands of which either all sub-commands or none are repeatable. In the table, a row without .maxargs accepts
// any number of operands. The sub-commands' functions receive the main command's record as `cmdtp`.
[[nodiscard]] int cmd_run_simple_subcommand(const cmd_tbl *cmdtp, std::span<const cmd_tbl> table, int flag, int argc,
                                            char *const argv[]);

int var_complete(int argc, char *const argv[], char last_char, int maxv, char *cmdv[]);
int complete_subcmdv(const cmd_tbl *table, int count, int argc, char *const argv[], char last_char, int maxv,
                     char *cmdv[]);
// "static" because g++ 14 gives the instances for equally named tables in two files the same symbol.
template <const auto &table>
static int complete_subcommand(int argc, char *const argv[], char last_char, int maxv, char *cmdv[]) {
  return complete_subcmdv(table, int(std::size(table)), argc - 1, argv + 1, last_char, maxv, cmdv);
}
int cmd_auto_complete(const char *prompt, char *buf, int *np, int *colp);

}  // namespace tarn
