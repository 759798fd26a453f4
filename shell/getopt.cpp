// Parses the options before a command's other arguments; never reorders them.
#include "shell/getopt.h"

#include <cstring>

#include "common/text/format.h"

namespace tarn {
namespace {

void next_argument(getopt_state *state) {
  ++state->index;
  state->arg_index = 1;
}

// Moves to the next option character; 0 when there is none.
char find_option(getopt_state *state, int argc, char *const argv[]) {
  for (; state->index < argc; next_argument(state)) {
    const char *argument = argv[state->index];
    if (state->arg_index == 1) {
      if (argument[0] != '-') return 0;
      if (!strcmp(argument, "--")) {
        next_argument(state);
        return 0;
      }
    }
    if (argument[state->arg_index]) return argument[state->arg_index];
  }
  return 0;
}

}  // namespace

void getopt_init_state(getopt_state *state) { state->index = state->arg_index = 1; }

int __getopt(getopt_state *state, int argc, char *const argv[], const char *options, bool silent) {
  char option = find_option(state, argc, argv);
  if (!option) return -1;
  const char *rest = argv[state->index] + ++state->arg_index;
  const char *declared = option == ':' ? nullptr : strchr(options, option);
  if (!declared) {
    if (!silent) printf("%s: invalid option -- %c\n", argv[0], option);
    state->opt = option;
    return '?';
  }
  state->arg = nullptr;
  if (declared[1] != ':') return option;

  bool has_next = state->index + 1 < argc && argv[state->index + 1][0] != '-';
  if (*rest) {
    state->arg = rest;
  } else if (has_next) {
    ++state->index;
    state->arg = argv[state->index];
  } else if (declared[2] != ':') {
    if (!silent) printf("option requires an argument -- %c\n", option);
    state->opt = option;
    return ':';
  }
  next_argument(state);
  return option;
}

}  // namespace tarn
