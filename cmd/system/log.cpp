// "log": shows and changes the level, the format and the filters of log messages.
#include "common/console/log.h"

#include <climits>
#include <cstring>

#include "arch/global_data.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "shell/command.h"
#include "shell/getopt.h"
#include "shell/numbers.h"

namespace tarn {

namespace {

// Shows and changes how log messages are selected and printed. The default level and the mask of
// shown fields live in the global data, while filters belong to a log device, which is chosen by
// driver name and is this one unless -d is given. The filter commands parse all their options
// before they look up a device or change a filter. do_log picks the handler from log_subcmds.
constexpr const char *kDefaultDriver = "console";

// Returns LOGL_NONE on failure after printing the reason, so callers just return. A number is
// tried first and may not exceed LOGL_INFO; that limit isn't applied to a level given by name.
log_level_t parse_log_level(const char *arg) {
  ulong number;
  if (parse_ulong(arg, 10, &number)) {
    if (number <= LOGL_INFO) return log_level_t(number);
    printf("Only log levels <= %d are supported\n", LOGL_INFO);
    return LOGL_NONE;
  }
  log_level_t level = log_get_level_by_name(arg);
  if (level == LOGL_NONE) printf("Unknown log level \"%s\"\n", arg);
  return level;
}

// Prints its own message when it returns null, so callers add none.
log_device *find_device_or_complain(const char *name) {
  log_device *ldev = log_device_find_by_name(name);
  if (!ldev) printf("Could not find log device for \"%s\"\n", name);
  return ldev;
}

int do_log_level(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc > 1) {
    log_level_t level = parse_log_level(argv[1]);
    // Leaves before the assignment, so a bad argument keeps the old default.
    if (level == LOGL_NONE) return CMD_RET_FAILURE;
    gd->default_log_level = level;
    return CMD_RET_SUCCESS;
  }
  for (int level = 0; level <= LOGL_INFO; level++) {
    printf("%s%s\n", log_get_level_name(level), level == gd->default_log_level ? " (default)" : "");
  }
  return CMD_RET_SUCCESS;
}

int do_log_categories(const cmd_tbl *, int, int, char *const[]) {
  for (int cat = 0; cat < LOGC_COUNT; cat++) {
    const char *name = log_get_cat_name(log_category_t(cat));
    // A leading '<' is taken as the mark of a number without a proper name, and such rows are left
    // out.
    if (*name != '<') printf("%s\n", name);
  }
  return CMD_RET_SUCCESS;
}

int do_log_drivers(const cmd_tbl *, int, int, char *const[]) {
  for (const log_device &ldev : list_range<&log_device::sibling_node>(&gd->log_head)) printf("%s\n", ldev.drv->name);
  return CMD_RET_SUCCESS;
}

void print_filter(const log_filter &filter) {
  const char *files = filter.file_list ? filter.file_list : "";
  // Widths paired with equal precisions both pad and cut the text, which keeps the columns in line
  // under the heading.
  printf("%3d %6.6s %s %-7.7s ", filter.filter_num, filter.flags & LOGFF_DENY ? "deny" : "allow",
         filter.flags & LOGFF_LEVEL_MIN ? ">=" : "<=", log_get_level_name(filter.level));
  // A filter without this flag has no category list. The column is filled with 16 blanks so that
  // the files still line up.
  if (!(filter.flags & LOGFF_HAS_CAT)) {
    printf("%16c %s\n", ' ', files);
    return;
  }
  printf("%16.16s %s\n", log_get_cat_name(filter.cat_list[0]), files);
  // Entry 0 is already on the main line. The list ends at LOGC_END or, when every place is taken,
  // at LOGF_MAX_CATEGORIES.
  for (int i = 1; i < LOGF_MAX_CATEGORIES && filter.cat_list[i] != LOGC_END; i++) {
    // The columns before the categories take 4 + 7 + 3 + 8 = 22 characters, which are 21 here and
    // the space after them.
    printf("%21c %16.16s\n", ' ', log_get_cat_name(filter.cat_list[i]));
  }
}

int do_log_filter_list(const cmd_tbl *, int, int argc, char *const argv[]) {
  const char *drv_name = kDefaultDriver;
  getopt_state gs;
  getopt_init_state(&gs);
  // The colon in "d:" means that -d takes a value, found in gs.arg. The loop ends when getopt has
  // no more options.
  for (int opt; (opt = getopt(&gs, argc, argv, "d:")) > 0;) {
    if (opt != 'd') return CMD_RET_USAGE;
    drv_name = gs.arg;
  }
  // Arguments left over after the options are an error.
  if (gs.index != argc) return CMD_RET_USAGE;

  log_device *ldev = find_device_or_complain(drv_name);
  if (!ldev) return CMD_RET_FAILURE;
  printf("num policy level            categories files\n");
  for (const log_filter &filter : list_range<&log_filter::sibling_node>(&ldev->filter_head)) print_filter(filter);
  return CMD_RET_SUCCESS;
}

int do_log_filter_add(const cmd_tbl *, int, int argc, char *const argv[]) {
  const char *drv_name = kDefaultDriver, *file_list = nullptr;
  // One place more than the maximum, for the closing LOGC_END.
  log_category_t cat_list[LOGF_MAX_CATEGORIES + 1];
  int cat_count = 0, flags = 0;
  // With no -l or -L, the filter asks for this level or lower. It is the most detailed level, so
  // the filter doesn't select by level.
  log_level_t level = LOGL_DEBUG_IO;
  bool policy_set = false, level_set = false, print_number = false;

  getopt_state gs;
  getopt_init_state(&gs);
  for (int opt; (opt = getopt(&gs, argc, argv, "Ac:d:Df:l:L:p")) > 0;) {
    switch (opt) {
      case 'A':
      case 'D':
        // -A sets no flag because allowing is the default, so policy_set is what catches -A and -D
        // given together.
        if (policy_set) {
          printf("Allow or deny set twice\n");
          return CMD_RET_USAGE;
        }
        policy_set = true;
        if (opt == 'D') flags |= LOGFF_DENY;
        break;
      case 'c': {
        // Tested before storing, so cat_count can't pass the maximum and the last place stays free
        // for the end mark.
        if (cat_count == LOGF_MAX_CATEGORIES) {
          printf("Too many categories\n");
          return CMD_RET_FAILURE;
        }
        log_category_t cat = log_get_cat_by_name(gs.arg);
        // LOGC_NONE is both the category "none" and the answer for an unknown name, so the text
        // itself decides which one is meant.
        if (cat == LOGC_NONE && std::strcmp(gs.arg, "none")) {
          printf("Unknown category \"%s\"\n", gs.arg);
          return CMD_RET_FAILURE;
        }
        cat_list[cat_count++] = cat;
        break;
      }
      case 'd': drv_name = gs.arg; break;
      case 'f': file_list = gs.arg; break;
      case 'l':
      case 'L':
        if (level_set) {
          printf("Log level set twice\n");
          return CMD_RET_USAGE;
        }
        // -l and -L share one level and differ only in the direction of the comparison, so only
        // one of them may be given, and only once.
        level_set = true;
        if (opt == 'L') flags |= LOGFF_LEVEL_MIN;
        level = parse_log_level(gs.arg);
        if (level == LOGL_NONE) return CMD_RET_FAILURE;
        break;
      case 'p': print_number = true; break;
      default: return CMD_RET_USAGE;
    }
  }
  if (gs.index != argc) return CMD_RET_USAGE;

  cat_list[cat_count] = LOGC_END;
  // Without -c a null list is passed, not an empty one. A negative result is an error; otherwise
  // it is the number of the new filter, which -p prints and filter-remove takes.
  int ret = log_add_filter_flags(drv_name, cat_count ? cat_list : nullptr, level, file_list, flags);
  if (ret < 0) {
    printf("Could not add filter (err = %d)\n", ret);
    return CMD_RET_FAILURE;
  }
  if (print_number) printf("%d\n", ret);
  return CMD_RET_SUCCESS;
}

// Turns the error code into a command result, for the removal of one filter and of all.
int remove_filter(const char *drv_name, int filter_num) {
  int ret = log_remove_filter(drv_name, filter_num);
  if (!ret) return CMD_RET_SUCCESS;
  printf("Could not remove filter (err = %d)\n", ret);
  return CMD_RET_FAILURE;
}

int remove_all_filters(const char *drv_name) {
  log_device *ldev = find_device_or_complain(drv_name);
  if (!ldev) return CMD_RET_FAILURE;
  for (const log_filter &filter : list_range<&log_filter::sibling_node>(&ldev->filter_head)) {
    if (int ret = remove_filter(drv_name, filter.filter_num)) return ret;
  }
  return CMD_RET_SUCCESS;
}

int do_log_filter_remove(const cmd_tbl *, int, int argc, char *const argv[]) {
  const char *drv_name = kDefaultDriver;
  bool all = false;
  getopt_state gs;
  getopt_init_state(&gs);
  for (int opt; (opt = getopt(&gs, argc, argv, "ad:")) > 0;) {
    switch (opt) {
      case 'a': all = true; break;
      case 'd': drv_name = gs.arg; break;
      default: return CMD_RET_USAGE;
    }
  }
  // With -a nothing may follow the options; without it exactly one argument, the filter number,
  // must.
  if (argc - gs.index != (all ? 0 : 1)) return CMD_RET_USAGE;
  if (all) return remove_all_filters(drv_name);

  ulong filter_num;
  // remove_filter takes an int, so a larger number is refused here before the conversion could
  // change it.
  if (!parse_ulong(argv[gs.index], 10, &filter_num) || filter_num > INT_MAX) {
    printf("Invalid filter number \"%s\"\n", argv[gs.index]);
    return CMD_RET_FAILURE;
  }
  return remove_filter(drv_name, filter_num);
}

// Ties a letter of the "format" argument to a bit number in gd->log_fmt. The same table serves
// parsing and printing, and its order is the order in which the letters are shown.
struct FormatLetter {
  char letter;
  log_fmt field;
};
constexpr FormatLetter kFormatLetters[] = {
    {'c', LOGF_CAT}, {'l', LOGF_LEVEL}, {'F', LOGF_FILE}, {'L', LOGF_LINE}, {'f', LOGF_FUNC}, {'m', LOGF_MSG},
};

bool add_format_letter(char letter) {
  for (const FormatLetter &row : kFormatLetters) {
    if (row.letter != letter) continue;
    // `field` is a bit number and not a mask, hence the shift. A repeated letter changes nothing.
    gd->log_fmt |= 1 << row.field;
    return true;
  }
  return false;
}

int do_log_format(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) {
    printf("Log format: ");
    for (const FormatLetter &row : kFormatLetters) {
      // The shift binds tighter than `&`, so this tests the single bit of the row.
      if (gd->log_fmt & 1 << row.field) printf("%c", row.letter);
    }
    printf("\n");
    return CMD_RET_SUCCESS;
  }
  if (!std::strcmp(argv[1], "default")) {
    gd->log_fmt = LOGF_DEFAULT;
  } else if (!std::strcmp(argv[1], "all")) {
    gd->log_fmt = LOGF_ALL;
  } else {
    // The letters give the whole set and don't add to the old one: "lm" leaves just level and
    // message. An invalid letter ends the command with the letters before it already in effect.
    gd->log_fmt = 0;
    for (const char *letter = argv[1]; *letter; letter++) {
      if (add_format_letter(*letter)) continue;
      printf("Invalid log char '%c'\n", *letter);
      return CMD_RET_FAILURE;
    }
  }
  return CMD_RET_SUCCESS;
}

int do_log_rec(const cmd_tbl *, int, int argc, char *const argv[]) {
  // Six values must follow the subcommand's name, which is argv[0], making 7.
  if (argc < 7) return CMD_RET_USAGE;
  log_category_t cat = log_get_cat_by_name(argv[1]);
  char *end;
  ulong level = dectoul(argv[2], &end);
  // If no digit was read, `end` still points at the start and the argument is looked up as a name.
  if (end == argv[2]) {
    level = log_get_level_by_name(argv[2]);
    if (level == LOGL_NONE) {
      printf("Invalid log level '%s'\n", argv[2]);
      return CMD_RET_USAGE;
    }
  }
  // Applies to numbers and names alike: LOGL_DEBUG_IO and anything above it are refused.
  if (level >= LOGL_DEBUG_IO) {
    printf("Invalid log level %u\n", uint(level));
    return CMD_RET_USAGE;
  }
  Numbers numbers{argc, argv};
  int line = numbers.decimal(4);
  // The line number must be checked before the record is written, as `line` means nothing if its
  // text was refused.
  if (numbers.refused()) return CMD_RET_FAILURE;
  // The message is an argument of "%s\n" and not the format itself, so percent signs in it are
  // printed as they are.
  return _log(cat, level, argv[3], line, argv[5], "%s\n", argv[6]) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

// maxargs counts the subcommand's name too: "rec" has 7 for its name and six values, and
// "filter-list" has 3 for its name, -d and the driver.
constexpr cmd_tbl log_subcmds[] = {
    {.name = "level", .maxargs = 2, .cmd_rep = cmd_always_repeatable, .cmd = do_log_level},
    {.name = "categories", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_log_categories},
    {.name = "drivers", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_log_drivers},
    {.name = "filter-list", .maxargs = 3, .cmd_rep = cmd_always_repeatable, .cmd = do_log_filter_list},
    {.name = "filter-add", .maxargs = 16, .cmd_rep = cmd_always_repeatable, .cmd = do_log_filter_add},
    {.name = "filter-remove", .maxargs = 4, .cmd_rep = cmd_always_repeatable, .cmd = do_log_filter_remove},
    {.name = "format", .maxargs = 2, .cmd_rep = cmd_always_repeatable, .cmd = do_log_format},
    {.name = "rec", .maxargs = 7, .cmd_rep = cmd_always_repeatable, .cmd = do_log_rec},
};

int do_log(const cmd_tbl *, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(log_subcmds, flag, argc, argv, repeatable);
}

}  // namespace

// Completion uses the same table as do_log, so a new row in log_subcmds is both run and completed;
// only the help text needs its own change.
COMMAND(log) = {
    .name = "log",
    .maxargs = 16,
    .cmd_rep = do_log,
    .cmd = cmd_discard_repeatable,
    .usage = "log system",
    .help =
        "level [<level>] - show or set the default log level\n"
        "log categories - list log categories\n"
        "log drivers - list log drivers\n"
        "log filter-list [-d <driver>] - list the filters of a log driver\n"
        "log filter-add [-A|-D] [-c <category>]... [-d <driver>] [-f <file>,...] [-l|-L <level>] [-p]\n"
        "    -A allow (default) or -D deny matching messages; -l highest or -L lowest level;\n"
        "    -p print the number of the new filter\n"
        "log filter-remove [-d <driver>] -a|<num> - remove all filters or one\n"
        "log format [default|all|<fmt>] - show or set the fields shown, <fmt> made of:\n"
        "    c category, l level, F file, L line, f function, m message\n"
        "log rec <category> <level> <file> <line> <func> <message> - write a log record\n",
    .complete = complete_subcommand<log_subcmds>,
};

}  // namespace tarn
