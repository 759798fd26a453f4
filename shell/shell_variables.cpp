// The shell's local variables, which exist beside the environment and are never saved.
#include "shell_variables.h"

#include <cstring>
#include <string_view>

#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/text/text.h"
#include "shell/cli.h"
#include "shell/command.h"
#include "shell_memory.h"
#include "shell_parser.h"

namespace tarn {
namespace {

// The record owns `name` and `value`, both heap copies. A value isn't empty, since assigning an
// empty one removes the variable.
struct Variable {
  char *name;
  char *value;
  bool exported, read_only;
  Variable *next;
};

Variable *variables;

// Returns the link that points to the variable, or the null link at the end of the list. So
// callers can append or unlink through it without treating the first variable differently.
Variable **find_variable(std::string_view name) {
  Variable **link = &variables;
  while (*link && name != (*link)->name) link = &(*link)->next;
  return link;
}

char *copy_text(std::string_view text) {
  auto *copy = static_cast<char *>(shell_allocate(text.size() + 1));
  if (!text.empty()) memcpy(copy, text.data(), text.size());
  copy[text.size()] = 0;
  return copy;
}

int do_showvar(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) {
    for (const Variable *variable = variables; variable; variable = variable->next) {
      print_variable(variable->name, variable->value);
      if (ctrlc()) {
        puts("\n ** Abort\n");
        return 1;
      }
    }
    return 0;
  }
  // The result is the number of unknown names, so it is 0 if all were found.
  int missing = 0;
  for (int i = 1; i < argc; ++i) {
    if (const char *value = get_local_var(argv[i])) {
      print_variable(argv[i], value);
    } else {
      printf("## Error: \"%s\" not defined\n", argv[i]);
      ++missing;
    }
  }
  return missing;
}

}  // namespace

void start_local_variables() {
  // The record below becomes the head of the list, so an existing list must not be replaced.
  if (variables) return;
  variables = static_cast<Variable *>(shell_allocate(sizeof(Variable)));
  *variables = {.name = copy_text("HUSH_VERSION"), .value = copy_text("0.01"), .read_only = true};
}

// Returns 0 if the variable was set or removed, 1 if it already had this value, and -1 for a
// malformed assignment or a read-only variable. The first = divides: a=b=c sets a to b=c.
int set_local_var(const char *assignment, int flg_export) {
  const char *equals = strchr(assignment, '=');
  if (!equals || !is_letter(*assignment)) return -1;
  std::string_view name{assignment, size_t(equals - assignment)}, value{equals + 1};
  Variable **link = find_variable(name);
  Variable *variable = *link;
  if (value.empty()) {
    if (variable) unset_local_var(variable->name);
    return 0;
  }
  if (!variable) {
    *link = static_cast<Variable *>(shell_allocate(sizeof(Variable)));
    **link = {.name = copy_text(name), .value = copy_text(value), .exported = flg_export != 0};
    return 0;
  }
  // Comes before the read-only check, so HUSH_VERSION=0.01 gives 1 and no message.
  if (value == variable->value) {
    if (flg_export) variable->exported = true;
    return 1;
  }
  if (variable->read_only) {
    printf("%s: readonly variable", variable->name);
    return -1;
  }
  // Copied before the old value is freed, because `assignment` might point into it.
  char *copy = copy_text(value);
  free(variable->value);
  variable->value = copy;
  return 0;
}

void unset_local_var(const char *name) {
  Variable **link = find_variable(name);
  Variable *variable = *link;
  if (!variable) return;
  if (variable->read_only) {
    printf("%s: readonly variable", variable->name);
    return;
  }
  *link = variable->next;
  // `name` may be this very string, as when set_local_var() calls, so it mustn't be used from here
  // on.
  free(variable->name);
  free(variable->value);
  free(variable);
}

const char *get_local_var(const char *name) {
  if (strcmp(name, "$?") == 0) {
    // The next query of "$?" overwrites this buffer. Ten digits and the zero fit.
    static char number[12];
    snprintf(number, sizeof number, "%u", last_return_code);
    return number;
  }
  // The result belongs to the variable and is invalid once that is changed or removed.
  const Variable *variable = *find_variable(name);
  return variable ? variable->value : nullptr;
}

COMMAND(showvar) = {
    .name = "showvar",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_showvar,
    .usage = "print local hushshell variables",
    .help =
        "\n    - print values of all hushshell variables\n"
        "showvar name ...\n    - print value of hushshell variable 'name'",
};

}  // namespace tarn
