// Small commands that scripts are made of: printing, waiting, timing, leaving a script, constant results.
#include <cstring>

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "lib/text/text.h"
#include "shell/cli.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Holds independent handlers that share no state and report to the shell through their results,
// where 0 means success. The ones that wait or measure count in milliseconds, and do_time runs
// another command inside itself and passes on its result.
int do_echo(const cmd_tbl *, int, int argc, char *const argv[]) {
  bool newline = argc < 2 || std::strcmp(argv[1], "-n") != 0;
  int first = newline ? 1 : 2;
  for (int i = first; i < argc; ++i) {
    if (i > first) putc(' ');
    puts(argv[i]);
  }
  if (newline) putc('\n');
  return 0;
}

int do_exit(const cmd_tbl *, int, int argc, char *const argv[]) {
  int code = argc > 1 ? int(leading_decimal(argv[1])) : 0;
  shell_request_exit(code);
  // Shifts the code below the ordinary results: 0 becomes -2, and 3 becomes -5.
  return -2 - code;
}

// Converts up to three digits after the decimal point to milliseconds. Returns 0 if there is anything else among them.
ulong fraction_milliseconds(const char *digits) {
  ulong milliseconds = 0;
  // The unit goes 100, 10, 1 and then 0, which ends the loop: "25" gives 200 + 50 = 250, and a
  // fourth digit is not looked at. A wrong character drops the whole fraction, so "5x" gives 0.
  for (ulong unit = 100; unit && !at_line_end(digits); unit /= 10, ++digits) {
    if (!is_digit(*digits)) return 0;
    milliseconds += unit * ulong(*digits - '0');
  }
  return milliseconds;
}

int do_sleep(const cmd_tbl *, int, int argc, char *const argv[]) {
  // Taken before the argument is parsed, so that the parsing counts towards the delay.
  ulong start = get_timer(0);
  if (argc != 2) return CMD_RET_USAGE;
  char *end;
  ulong delay = dectoul(argv[1], &end) * 1000;
  // `end` points to the first character after the whole seconds. For "1.5" that is the point, and
  // the delay becomes 1000 + 500.
  if (*end == '.') delay += fraction_milliseconds(end + 1);
  while (get_timer(start) < delay) {
    // Looks for Ctrl-C about every 100 microseconds, so that a long wait can be broken off; the
    // result is then 1.
    if (ctrlc()) return 1;
    udelay(100);
  }
  return 0;
}

int do_time(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  int repeatable = 0;
  ulong milliseconds = 0;
  // The rest of the line runs as a command of its own, with argv[1] as its name. cmd_process fills
  // in the time; `repeatable` is needed for the call but not used afterwards.
  int result = cmd_process(0, argc - 1, argv + 1, &repeatable, &milliseconds);
  puts("\ntime:");
  // Minutes appear only from 60000 up: 61234 prints "1 minutes, 1.234 seconds".
  if (milliseconds >= 60000) printf(" %lu minutes,", milliseconds / 60000);
  printf(" %lu.%03lu seconds\n", milliseconds / 1000 % 60, milliseconds % 1000);
  return result;
}

int do_true(const cmd_tbl *, int, int, char *const[]) { return 0; }
int do_false(const cmd_tbl *, int, int, char *const[]) { return 1; }

}  // namespace

COMMAND(echo) = {
    .name = "echo",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_echo,
    .usage = "echo args to console",
    .help = "[-n] [args..]\n    - echo args to console; -n suppresses newline",
};

COMMAND(exit) = {
    .name = "exit",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_exit,
    .usage = "exit script",
    .help = "",
};

COMMAND(sleep) = {
    .name = "sleep",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_sleep,
    .usage = "delay execution for some time",
    .help = "N\n    - delay execution for N seconds (N is _decimal_ and can be\n      fractional)",
};

// An empty line doesn't repeat it, even if the timed command could be repeated by itself.
COMMAND(time) = {
    .name = "time",
    .maxargs = 16,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_time,
    .usage = "run commands and summarize execution time",
    .help = "command [args...]\n",
};

COMMAND(true) = {
    .name = "true",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_true,
    .usage = "do nothing, successfully",
};

COMMAND(false) = {
    .name = "false",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_false,
    .usage = "do nothing, unsuccessfully",
};

}  // namespace tarn
