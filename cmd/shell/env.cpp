// "env" and related commands, such as "setenv": show, change and save the environment.
#include "env/env.h"

#include <cstring>

#include "arch/global_data.h"
#include "board/environment_location.h"
#include "cmd/efi/env_efi.h"
#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "env_transfer.h"
#include "lib/error_codes.h"
#include "shell/cli.h"
#include "shell/command.h"
#include "storage/environment/environment.h"

namespace tarn {

namespace {

using Arguments = std::span<char *const>;

// Carries out the commands that show, change and save the variables in env_htab. A handler can be
// reached in two ways: through "env", which looks up the sub-command in cmd_env_sub, or, for some,
// through a command of its own such as "setenv". Either way argv[0] is the command word, so
// handlers start at argv[1], strip leading options with take_options and pass flags such as
// HF_FORCE on to the functions that change the environment. They also share the state in gd, which
// tells whether the environment is ready and whether it is the default one.
const char *boolean_text(bool value) { return value ? "true" : "false"; }

bool is_option(const char *argument) { return argument[0] == '-'; }

// Removes the leading arguments that start with "-", and calls `take` for each of their letters. Returns false if
// `take` rejects one.
template <class Take>
bool take_options(Arguments &arguments, Take take) {
  // Scanning stops at the first argument without a dash, so "-f name -x" loses only "-f", and "-x"
  // stays as part of the value. A lone "-" has no letters and is removed without a call of `take`.
  // The pointer test ends the scan at a null argument.
  while (!arguments.empty() && arguments[0] && is_option(arguments[0])) {
    for (const char *letter = arguments[0] + 1; *letter; ++letter) {
      if (!take(*letter)) return false;
    }
    arguments = arguments.subspan(1);
  }
  return true;
}

// The flag is set before the letter is checked. Both callers give up with CMD_RET_USAGE when this
// returns false, so a flag set by a wrong letter goes no further.
bool take_force_option(Arguments &arguments, int &env_flag) {
  return take_options(arguments, [&](char letter) {
    env_flag |= HF_FORCE;
    return letter == 'f';
  });
}

// Joins the words with spaces. Returns null after printing a message if memory runs out.
HeapPtr<char> join(Arguments words) {
  size_t size = 0;
  // The extra byte for each word holds the space after it or, for the last word, the terminator:
  // "a" and "bc" need 2 + 3 = 5 bytes for "a bc".
  for (const char *word : words) size += strlen(word) + 1;
  HeapPtr<char> text{static_cast<char *>(malloc(size))};
  if (!text) {
    printf("## Can't malloc %d bytes\n", int(size));
    return text;
  }
  char *out = text.get();
  for (const char *word : words) {
    size_t length = strlen(word);
    memcpy(out, word, length);
    out += length;
    *out++ = ' ';
  }
  // Turns the space after the last word into the terminator. The list must have at least one word,
  // or this would write in front of the buffer; _do_env_set deals with an empty list before it
  // calls join.
  out[-1] = '\0';
  return text;
}

int print_all(int flag) {
  char *text = nullptr;
  // Given a null buffer and size 0, hexport_r allocates the text itself and stores its address in
  // `text`. The caller has to free it, hence `owner` below.
  ssize_t length = hexport_r(&env_htab, '\n', flag, &text, 0, 0, nullptr);
  if (length < 0) {
    printf("## Error: cannot export environment\n");
    return 1;
  }
  HeapPtr<char> owner{text};
  puts(text);
  printf("\nEnvironment size: %d/%ld bytes\n", int(length), long(ENV_SIZE));
  return 0;
}

int do_env_print(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  Arguments names{argv + 1, size_t(argc - 1)};
  // Shifts the arguments by one, so that the UEFI handler finds "-e" where a command's name would
  // be. This must come first, since "-e" would otherwise be looked up as a variable.
  if (!names.empty() && !strcmp(names[0], "-e")) return do_env_print_efi(cmdtp, flag, argc - 1, argv + 1);
  bool all = !names.empty() && !strcmp(names[0], "-a");
  if (all) names = names.subspan(1);
  // With "-a" and names together, the names win: "-a foo" prints just foo. Without names, "-a"
  // only drops HF_HIDE_DOT.
  if (names.empty()) return print_all(all ? 0 : HF_HIDE_DOT);

  int missing = 0;
  for (const char *name : names) {
    if (const env_entry *entry = env_find(name)) {
      print_variable(name, entry->data);
    } else {
      printf("## Error: \"%s\" not defined\n", name);
      ++missing;
    }
  }
  // The count of undefined names doubles as the result: 0 means that each name was found, and
  // anything else is a failure to the shell.
  return missing;
}

// Sets or deletes a variable. The arguments are those of "setenv".
int _do_env_set(int flag, int argc, char *const argv[], int env_flag) {
  // Compares two characters only, and does so before take_options, which would reject the letter
  // "e" as unknown.
  if (argc > 1 && !strncmp(argv[1], "-e", 2)) return do_env_set_efi(nullptr, flag, argc - 1, argv + 1);
  Arguments arguments{argv + 1, size_t(argc - 1)};
  if (!take_force_option(arguments, env_flag) || arguments.empty()) return CMD_RET_USAGE;

  const char *name = arguments[0];
  Arguments words = arguments.subspan(1);
  // A null value asks env_change to delete the variable. Returning here also keeps an empty list
  // away from join.
  if (words.empty() || !words[0]) return env_change(name, nullptr, env_flag);
  HeapPtr<char> value = join(words);
  // A null value at this point means that memory ran out, not that the variable should go, so it
  // must not reach env_change.
  return value ? env_change(name, value.get(), env_flag) : 1;
}

// Without this test, an argc of 0 would make the size argc - 1 in _do_env_set wrap to a huge
// number.
int do_env_set(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  return _do_env_set(flag, argc, argv, HF_INTERACTIVE);
}

int do_env_delete(const cmd_tbl *, int, int argc, char *const argv[]) {
  Arguments names{argv + 1, size_t(argc - 1)};
  int env_flag = HF_INTERACTIVE;
  if (!take_force_option(names, env_flag)) return CMD_RET_USAGE;
  int result = 0;
  for (const char *name : names) {
    // A failure doesn't stop the loop: the remaining names are still tried, and the result is 1 if
    // at least one of them failed.
    if (env_delete(name, env_flag)) result = 1;
  }
  return result;
}

int do_env_edit(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  if (!(gd->flags & GD_FLG_ENV_READY)) return 1;

  char text[CLI_BUFFER_SIZE] = "";
  // An undefined variable leaves the buffer empty, so the same command can also create one.
  if (const char *value = env_get(argv[1])) {
    // Don't offer only a part of the value: pressing Enter would lose the rest.
    if (strlen(value) > CLI_LINE_LENGTH) {
      printf("## Error: value of \"%s\" is too long to edit\n", argv[1]);
      return 1;
    }
    strcpy(text, value);
  }
  // The buffer serves both as the text offered for editing and as the place for the result. A
  // negative result leaves the variable as it was; the newline ends the unfinished input line.
  if (cli_readline_into_buffer("edit: ", text, 0) < 0) {
    putc('\n');
    return 1;
  }
  // Clearing the line deletes the variable, by the same convention as "setenv" with a name and no
  // value.
  return env_change(argv[1], *text ? text : nullptr, HF_INTERACTIVE);
}

int do_env_default(const cmd_tbl *cmdtp, int, int argc, char *const argv[]) {
  Arguments names{argv + 1, size_t(argc - 1)};
  int env_flag = HF_INTERACTIVE;
  bool all = false;
  // Letters may share one argument, as in "-af", or come separately, as in "-a -f".
  bool options_known = take_options(names, [&](char letter) {
    if (letter == 'a') all = true;
    if (letter == 'f') env_flag |= HF_FORCE;
    return letter == 'a' || letter == 'f';
  });
  // Accepts either "-a" or names, but not both and not neither. With "-a foo", `all` is true and
  // names.empty() is false, so they differ and the usage is shown; with no arguments it is false
  // against true, with the same outcome.
  if (!options_known || all != names.empty()) {
    cmd_usage(cmdtp);
    return 1;
  }
  // The two functions report differently: nothing is checked after a full reset, while
  // env_set_default_vars returns zero for failure, the reverse of env_delete and env_change.
  if (all) env_set_default("## Resetting to default environment\n", env_flag);
  else if (!env_set_default_vars(names.size(), names.data(), env_flag)) return 1;
  return 0;
}

int do_env_exists(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  return env_find(argv[1]) ? 0 : 1;
}

int print_info() {
  static constexpr const char *valid_texts[] = {"invalid", "valid", "redundant"};
  // The value indexes the table, so the bound is tested first: 2 gives "redundant", 3 gives
  // "unknown".
  printf("env_valid = %s\n", gd->env_valid < std::size(valid_texts) ? valid_texts[gd->env_valid] : "unknown");
  printf("env_ready = %s\n", boolean_text(gd->flags & GD_FLG_ENV_READY));
  printf("env_use_default = %s\n", boolean_text(gd->flags & GD_FLG_ENV_DEFAULT));
  return 0;
}

// Without options this prints the state and succeeds. With options it works as a test for scripts:
// the result is 0 if the conditions asked for hold, and 1 otherwise. "-q" silences the texts but
// doesn't change the result.
int do_env_info(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return print_info();

  bool ask_default = false, ask_persistent = false, quiet = false;
  Arguments arguments{argv + 1, size_t(argc - 1)};
  bool options_known = take_options(arguments, [&](char letter) {
    if (letter == 'd') ask_default = true;
    if (letter == 'p') ask_persistent = true;
    if (letter == 'q') quiet = true;
    return letter == 'd' || letter == 'p' || letter == 'q';
  });
  if (!options_known) return CMD_RET_USAGE;

  auto say = [&](const char *text) {
    if (!quiet) puts(text);
  };
  bool is_default = gd->flags & GD_FLG_ENV_DEFAULT;
  if (ask_default)
    say(is_default ? "Default environment is used\n" : "Environment was loaded from persistent storage\n");
  if (ask_persistent) {
    // Asks where a save would go at the priority from which the environment was loaded. Nothing is
    // written.
    env_location location = env_get_location(ENVOP_SAVE, gd->env_load_prio);
    if (location == ENVL_UNKNOWN || location == ENVL_NOWHERE) {
      say("Environment cannot be persisted\n");
      return 1;
    }
    say("Environment can be persisted\n");
  }
  // A failed "-p" has already returned, so with "-d -p" a result of 0 means that both conditions
  // hold.
  return ask_default && !is_default ? 1 : 0;
}

// Reduces whatever error code the storage reports to 1, so that it can't be mistaken for a special
// result such as CMD_RET_USAGE.
int do_env_save(const cmd_tbl *, int, int, char *const[]) { return env_save() ? 1 : 0; }
int do_env_erase(const cmd_tbl *, int, int, char *const[]) { return env_erase() ? 1 : 0; }

// The entries "print", "set", "edit", "save" and "erase" use the same handlers as the standalone
// commands below, so a change to one of these handlers affects both spellings.
constexpr cmd_tbl cmd_env_sub[] = {
    {.name = "default", .cmd = do_env_default}, {.name = "delete", .cmd = do_env_delete},
    {.name = "edit", .cmd = do_env_edit},       {.name = "export", .cmd = do_env_export},
    {.name = "import", .cmd = do_env_import},   {.name = "info", .cmd = do_env_info},
    {.name = "print", .cmd = do_env_print},     {.name = "run", .cmd = do_run},
    {.name = "save", .cmd = do_env_save},       {.name = "erase", .cmd = do_env_erase},
    {.name = "set", .cmd = do_env_set},         {.name = "exists", .cmd = do_env_exists},
};

// Every sub-command can be repeated with an empty line.
int do_env(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  return cmd_run_simple_subcommand(cmdtp, cmd_env_sub, flag, argc, argv);
}

}  // namespace

// The first line of the help text leaves out the command's name, while later lines spell it out.
// The other commands here follow the same form.
COMMAND(env) = {
    .name = "env",
    .maxargs = 64,  // kernel command lines are long
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_env,
    .usage = "environment handling commands",
    .help =
        "default [-f] -a - [forcibly] reset default environment\n"
        "env default [-f] var [...] - [forcibly] reset variable(s) to their default values\n"
        "env delete [-f] var [...] - [forcibly] delete variable(s)\n"
        "env edit name - edit environment variable\n"
        "env exists name - tests for existence of variable\n"
        "env export [-t | -b | -c] [-s size] addr [var ...] - export environment\n"
        "env import [-d] [-t [-r] | -b | -c] addr [size] [var ...] - import environment\n"
        "env info - display environment information\n"
        "env info [-d] [-p] [-q] - evaluate environment information\n"
        "      \"-d\": default environment is used\n"
        "      \"-p\": environment can be persisted\n"
        "      \"-q\": quiet output\n"
        "env print [-a | name ...] - print environment\n"
        "env print -e [-guid guid] [-n] [name ...] - print UEFI environment\n"
        "env run var [...] - run commands in an environment variable\n"
        "env save - save environment\n"
        "env erase - erase environment\n"
        "env set -e [-nv][-bs][-rt][-at][-a][-i addr:size][-v] name [arg ...]\n"
        "    - set UEFI variable; unset if '-i' or 'arg' not specified\n"
        "env set [-f] name [arg ...]\n",
};

COMMAND(printenv) = {
    .name = "printenv",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_env_print,
    .usage = "print environment variables",
    .help =
        "[-a]\n"
        "    - print [all] values of all environment variables\n"
        "printenv -e [-guid guid][-n] [name ...]\n"
        "    - print UEFI variable 'name' or all the variables\n"
        "      \"-guid\": GUID xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx\n"
        "      \"-n\": suppress dumping variable's value\n"
        "printenv name ...\n"
        "    - print value of environment variable 'name'",
    .complete = var_complete,
};

// Not repeatable, unlike "printenv": an empty line after it must not make the change again.
COMMAND(setenv) = {
    .name = "setenv",
    .maxargs = 64,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_env_set,
    .usage = "set environment variables",
    .help =
        "-e [-guid guid][-nv][-bs][-rt][-at][-a][-v]\n"
        "        [-i addr:size name], or [name [value ...]]\n"
        "    - set UEFI variable 'name' to 'value' ...'\n"
        "      \"-guid\": GUID xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx\n"
        "      \"-nv\": set non-volatile attribute\n"
        "      \"-bs\": set boot-service attribute\n"
        "      \"-rt\": set runtime attribute\n"
        "      \"-at\": set time-based authentication attribute\n"
        "      \"-a\": append-write\n"
        "      \"-i addr,size\": use <addr,size> as variable's value\n"
        "      \"-v\": verbose message\n"
        "    - delete UEFI variable 'name' if 'value' not specified\n"
        "setenv [-f] name value ...\n"
        "    - [forcibly] set environment variable 'name' to 'value ...'\n"
        "setenv [-f] name\n"
        "    - [forcibly] delete environment variable 'name'",
    .complete = var_complete,
};

// The limit of 2 counts the command's own name, which leaves room for one variable.
COMMAND(editenv) = {
    .name = "editenv",
    .maxargs = 2,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_env_edit,
    .usage = "edit environment variable",
    .help = "name\n    - edit environment variable 'name'",
    .complete = var_complete,
};

COMMAND(saveenv) = {
    .name = "saveenv",
    .maxargs = 1,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_env_save,
    .usage = "save environment variables to persistent storage",
    .help = "",
};

COMMAND(eraseenv) = {
    .name = "eraseenv",
    .maxargs = 1,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_env_erase,
    .usage = "erase environment variables from persistent storage",
    .help = "",
};

}  // namespace tarn
