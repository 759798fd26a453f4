// Finds commands by name or unique abbreviation, checks their arguments and runs them; completes what is typed.
#include "shell/command.h"

#include <cstring>

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "env/env.h"
#include "lib/text/text.h"
#include "shell/cli.h"

namespace tarn {
namespace {

constexpr int kMaxWords = 16;
constexpr int kMaxCandidates = 20;
constexpr int kCandidateText = 512;
constexpr size_t kLongestCompletedLine = 1021;
constexpr uint kListingWidth = 78;

bool default_boot_running;

bool is_blank_or_end(char c) { return c == ' ' || c == '\t' || c == 0; }

// The part of a command word before its size suffix.
size_t stem_length(const char *word) { return strcspn(word, "."); }

void ring_bell() { putc('\a'); }

// Splits in place; returns kMaxWords + 1 when there are more words than that.
int split_words(char *line, char *words[kMaxWords + 1]) {
  int count = 0;
  for (;;) {
    line += strspn(line, " \t");
    if (!*line) break;
    if (count == kMaxWords) return kMaxWords + 1;
    words[count++] = line;
    line += strcspn(line, " \t");
    if (*line) *line++ = 0;
  }
  words[count] = nullptr;
  return count;
}

size_t common_prefix(char *const candidates[]) {
  size_t length = strlen(candidates[0]);
  for (int i = 1; candidates[i]; ++i) {
    size_t same = 0;
    while (same < length && candidates[i][same] == candidates[0][same]) ++same;
    length = same;
  }
  return length;
}

void list_candidates(char *const candidates[]) {
  size_t column = kListingWidth;
  for (; *candidates; ++candidates) {
    size_t width = strlen(*candidates) + 1;
    if (column + width >= kListingWidth) {
      puts("\n  ");
      column = 1;
    } else {
      putc(' ');
    }
    puts(*candidates);
    column += width;
  }
  puts("\n");
}

// The completions of the last word: variables if it begins with "$", otherwise what the command offers.
int find_candidates(int argc, char *words[], char last_char, char (&text)[kCandidateText],
                    char *candidates[kMaxCandidates + 1]) {
  if (argc && words[argc - 1][0] == '$' && !is_blank_or_end(last_char)) {
    int found = env_complete(words[argc - 1], kMaxCandidates, candidates, sizeof text, text, true);
    if (found > 0) return found;
  }
  return complete_subcmdv(cmd_entries().data(), int(cmd_entries().size()), argc, words, last_char, kMaxCandidates,
                          candidates);
}

// Appends the rest of a word to the line, and a space if the word is complete. Returns the number of characters added,
// 0 if the line would become too long.
size_t extend_line(char *line, const char *rest, size_t size, bool whole) {
  size_t length = strlen(line), added = size + whole;
  if (length + added > kLongestCompletedLine) return 0;
  char *end = line + length;
  memcpy(end, rest, size);
  if (whole) end[size] = ' ';
  end[added] = 0;
  puts(end);
  return added;
}

}  // namespace

const cmd_tbl *find_cmd_tbl(const char *cmd, const cmd_tbl *table, int table_len) {
  if (!cmd) return nullptr;
  size_t length = stem_length(cmd);
  const cmd_tbl *found = nullptr;
  int count = 0;
  for (const cmd_tbl *entry = table; entry != table + table_len; ++entry) {
    if (strncmp(cmd, entry->name, length) != 0) continue;
    if (strlen(entry->name) == length) return entry;
    found = entry;
    ++count;
  }
  return count == 1 ? found : nullptr;
}

const cmd_tbl *find_cmd(const char *cmd) { return find_cmd_tbl(cmd, cmd_entries().data(), int(cmd_entries().size())); }

int cmd_usage(const cmd_tbl *cmdtp) {
  printf("%s - %s\n\n", cmdtp->name, cmdtp->usage);
  printf("Usage:\n%s ", cmdtp->name);
  if (!cmdtp->help) {
    puts("- No additional help available.\n");
    return 1;
  }
  puts(cmdtp->help);  // may be longer than printf can take
  putc('\n');
  return 1;
}

int cmd_process(int flag, int argc, char *const argv[], int *repeatable, ulong *ticks) {
  if (env_get("xtrace")) {
    putc('+');
    for (int i = 0; i < argc; ++i) {
      putc(' ');
      puts(argv[i]);
    }
    putc('\n');
  }
  const cmd_tbl *cmdtp = find_cmd(argv[0]);
  if (!cmdtp) {
    printf("Unknown command '%s' - try 'help'\n", argv[0]);
    return 1;
  }
  if (argc > cmdtp->maxargs) return cmd_usage(cmdtp);

  bool default_boot = !strcmp(cmdtp->name, "boot") || !strcmp(cmdtp->name, "bootd");
  if (default_boot) {
    // Scripts don't pass the flag on to the commands in them, so a variable remembers it as well.
    if ((flag & CMDF_BOOTD) || default_boot_running) {
      puts("'bootd' recursion detected\n");
      return 1;
    }
    flag |= CMDF_BOOTD;
    default_boot_running = true;
  }
  int command_repeatable = 1;
  ulong start = ticks ? get_timer(0) : 0;
  int result = cmdtp->cmd_rep(cmdtp, flag, argc, argv, &command_repeatable);
  if (ticks) *ticks = get_timer(start);
  if (default_boot) default_boot_running = false;
  if (repeatable) *repeatable &= command_repeatable;
  return result == CMD_RET_USAGE ? cmd_usage(cmdtp) : result;
}

int cmd_process_error(const cmd_tbl *cmdtp, int err) {
  if (err == 0 || err == CMD_RET_USAGE) return err;
  printf("Command '%s' failed: Error %d\n", cmdtp->name, err);
  return CMD_RET_FAILURE;
}

int cmd_get_data_size(const char *arg, int default_size) {
  size_t length = strlen(arg);
  if (length <= 2 || arg[length - 2] != '.') return default_size;
  switch (arg[length - 1]) {
    case 'b': return 1;
    case 'w': return 2;
    case 'l': return 4;
    case 'q': return 8;
    case 's': return CMD_DATA_SIZE_STR;
    default: return CMD_DATA_SIZE_ERR;
  }
}

int cmd_always_repeatable(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int *repeatable) {
  *repeatable = 1;
  return cmdtp->cmd(cmdtp, flag, argc, argv);
}

int cmd_never_repeatable(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int *repeatable) {
  *repeatable = 0;
  return cmdtp->cmd(cmdtp, flag, argc, argv);
}

int cmd_discard_repeatable(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  int repeatable;
  return cmdtp->cmd_rep(cmdtp, flag, argc, argv, &repeatable);
}

int cmd_run_subcommand(std::span<const cmd_tbl> table, int flag, int argc, char *const argv[], int *repeatable) {
  if (argc < 2 || argc > kMaxWords) return CMD_RET_USAGE;
  const cmd_tbl *sub = find_cmd_tbl(argv[1], table.data(), int(table.size()));
  if (!sub || argc - 1 > sub->maxargs) return CMD_RET_USAGE;
  if (flag == CMDF_REPEAT && sub->cmd_rep != cmd_always_repeatable) return CMD_RET_SUCCESS;
  return sub->cmd_rep(sub, flag, argc - 1, argv + 1, repeatable);
}

int cmd_run_simple_subcommand(const cmd_tbl *cmdtp, std::span<const cmd_tbl> table, int flag, int argc,
                              char *const argv[]) {
  const cmd_tbl *sub = argc < 2 ? nullptr : find_cmd_tbl(argv[1], table.data(), int(table.size()));
  if (!sub || (sub->maxargs && argc - 1 > sub->maxargs)) return CMD_RET_USAGE;
  return sub->cmd(cmdtp, flag, argc - 1, argv + 1);
}

// --- Completion ---

int var_complete(int argc, char *const argv[], char last_char, int maxv, char *cmdv[]) {
  static char text[kCandidateText];
  static char any[] = "";
  if (argc == 1 && is_blank_or_end(last_char)) return env_complete(any, maxv, cmdv, sizeof text, text, false);
  if (argc == 2 && !is_blank_or_end(last_char)) return env_complete(argv[1], maxv, cmdv, sizeof text, text, false);
  return 0;
}

int complete_subcmdv(const cmd_tbl *table, int count, int argc, char *const argv[], char last_char, int maxv,
                     char *cmdv[]) {
  if (maxv < 2) return -2;
  cmdv[0] = nullptr;
  if (argc > 1 || (argc == 1 && is_blank_or_end(last_char))) {
    const cmd_tbl *cmdtp = find_cmd_tbl(argv[0], table, count);
    return cmdtp && cmdtp->complete ? cmdtp->complete(argc, argv, last_char, maxv, cmdv) : 0;
  }
  size_t typed = argc ? stem_length(argv[0]) : 0;
  int found = 0;
  for (const cmd_tbl *entry = table; entry != table + count; ++entry) {
    if (typed && strncmp(argv[0], entry->name, typed) != 0) continue;
    if (found >= maxv - 2) {
      static char more[] = "...";
      cmdv[found++] = more;
      break;
    }
    cmdv[found++] = const_cast<char *>(entry->name);
  }
  cmdv[found] = nullptr;
  return found;
}

int cmd_auto_complete(const char *prompt, char *buf, int *np, int *colp) {
  if (!prompt || strcmp(prompt, CLI_PROMPT) != 0) return 0;

  size_t length = strlen(buf);
  char last_char = length ? buf[length - 1] : 0;
  char line[CLI_BUFFER_SIZE];
  strlcpy(line, buf, sizeof line);
  char *words[kMaxWords + 1];
  int argc = split_words(line, words);
  if (argc > kMaxWords) return 0;

  char *candidates[kMaxCandidates + 1];
  char text[kCandidateText];
  int found = find_candidates(argc, words, last_char, text, candidates);
  if (found <= 0) {
    if (argc > 1) return 0;
    ring_bell();
    return 1;
  }

  size_t typed = is_blank_or_end(last_char) ? 0 : strlen(words[argc - 1]);
  size_t known = found == 1 ? strlen(candidates[0]) : common_prefix(candidates);
  // A typed size suffix can make the word longer than the candidate.
  size_t added = known > typed ? known - typed : 0;
  if (added == 0 && found > 1) {
    list_candidates(candidates);
    puts(prompt);
    puts(buf);
    return 1;
  }
  size_t appended = extend_line(buf, candidates[0] + (added ? typed : 0), added, found == 1);
  *np += int(appended);
  *colp += int(appended);
  if (found > 1 || !appended) ring_bell();
  return 1;
}

}  // namespace tarn
