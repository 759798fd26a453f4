// Options at the start of a command's arguments.
#pragma once

namespace tarn {

struct getopt_state {
  int index;      // next argument
  int arg_index;  // position inside it
  union {
    int opt;          // the option character that was rejected
    const char *arg;  // the option's argument
  };
};

void getopt_init_state(getopt_state *state);
// The next option character, -1 at the end, '?' for an unknown option, ':' for a missing argument. In `options` a colon
// marks a required, two colons an optional argument.
int __getopt(getopt_state *state, int argc, char *const argv[], const char *options, bool silent);
inline int getopt(getopt_state *state, int argc, char *const argv[], const char *options) {
  return __getopt(state, argc, argv, options, false);
}

}  // namespace tarn
