// The command line: running command text, the shell's variables, and reading an edited line from the console.
#pragma once

#include "lib/types.h"

namespace tarn {

struct cmd_tbl;

void cli_init();
[[noreturn]] void cli_loop();

// One command line; `flag` holds CMDF_ bits. 0 on success.
[[nodiscard]] int run_command(const char *cmd, int flag);
// A script of several lines; a length of -1 means that the text ends at its zero byte.
[[nodiscard]] int run_command_list(const char *cmd, int len, int flag);
// The body of "run": executes the scripts held by the named variables.
[[nodiscard]] int do_run(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);

// The shell.
constexpr int PARSEF_ONE_LIST = 1;           // return after the first complete list has run
constexpr int PARSEF_SEMICOLON = 2;          // ";" separates commands
constexpr int PARSEF_REPARSING = 4;          // second pass over a line whose variables have been replaced
constexpr int PARSEF_NEWLINE_CONTINUES = 8;  // a newline ends a command but not the list

int q_tarn_hush_start();
[[nodiscard]] int parse_string_outer(const char *text, int flag);
int parse_file_outer();
// Ends the script that the current command is part of, as soon as that command returns. The script's result is `code`.
void shell_request_exit(int code);
[[nodiscard]] int set_local_var(const char *assignment, int flg_export);
void unset_local_var(const char *name);
const char *get_local_var(const char *name);

// The line editor. A buffer must hold CLI_BUFFER_SIZE bytes; the shell adds a newline to what was typed.
constexpr int CLI_LINE_LENGTH = 1024;
constexpr int CLI_BUFFER_SIZE = CLI_LINE_LENGTH + 2;

constexpr char CLI_PROMPT[] = "VEXOR> ";

extern char console_buffer[CLI_BUFFER_SIZE];

// Both return the line's length, -1 for Ctrl-C, and -2 when `timeout` seconds (0: none) pass before the first key.
// The second one offers the buffer's present content for editing.
int cli_readline(const char *prompt);
int cli_readline_into_buffer(const char *prompt, char *buffer, int timeout);

constexpr char control_key(char letter) { return char(letter & 0x1f); }
constexpr char kEscapeKey = 27;

// Turns terminal escape sequences into control keys, one character at a time.
struct cli_ch_state {
  int esc_len;
  char esc_save[12];
  int emit_upto;
  bool emitting;
};
void cli_ch_init(cli_ch_state *cch);
// Returns the key to act on, or 0. Pass 0 to collect pending characters, -ETIMEDOUT when no character came in time.
int cli_ch_process(cli_ch_state *cch, int ichar);

// Replaces $(name) and ${name} by environment variables; -ENOSPC if the result was cut, or `input` ends in a backslash.
[[nodiscard]] int cli_simple_process_macros(const char *input, char *output, int max_size);

}  // namespace tarn
