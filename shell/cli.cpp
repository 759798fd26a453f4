// The ways to run command text: a line, a script, scripts in variables.
#include "shell/cli.h"

#include <cstring>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "env/env.h"
#include "shell/command.h"

namespace tarn {

int run_command(const char *cmd, int flag) {
  int parse_flags = PARSEF_SEMICOLON | PARSEF_ONE_LIST;
  if (flag & CMDF_FROM_ENV) parse_flags |= PARSEF_NEWLINE_CONTINUES;
  return parse_string_outer(cmd, parse_flags);
}

int run_command_list(const char *cmd, int len, int) {
  if (len == -1) return parse_string_outer(cmd, PARSEF_SEMICOLON);
  HeapPtr<char> text = HeapPtr<char>::zeroed(size_t(len) + 1);
  if (!text) return 1;
  memcpy(text.get(), cmd, size_t(len));
  return parse_string_outer(text.get(), PARSEF_SEMICOLON);
}

void cli_init() { q_tarn_hush_start(); }

void cli_loop() {
  bootstage_mark_name(BOOTSTAGE_ID_ENTER_CLI_LOOP, "cli_loop");
  parse_file_outer();
  for (;;) asm volatile("");
}

int do_run(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  for (int i = 1; i < argc; ++i) {
    const char *script = env_get(argv[i]);
    if (!script) {
      printf("## Error: \"%s\" not defined\n", argv[i]);
      return 1;
    }
    if (int result = run_command(script, flag | CMDF_FROM_ENV)) return result;
  }
  return 0;
}

COMMAND(run) = {
    .name = "run",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_run,
    .usage = "run commands in an environment variable",
    .help = "var [...]\n    - run the commands in the environment variable(s) 'var'",
    .complete = var_complete,
};

}  // namespace tarn
