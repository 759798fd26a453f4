// Tests which log messages pass the filters, and what the console shows of them.
#include "common/console/log.h"

#include <sstream>
#include <vector>

#include <gtest/gtest.h>

#include "arch/global_data.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "shell/command.h"

namespace tarn {
namespace {

struct Log : testing::Test {
  // The log keeps its state in global data, so each test starts by resetting it. log_cont is
  // cleared because a test may end in the middle of a line, as LongTextIsCut does.
  Log() {
    gd->default_log_level = 0;
    gd->log_drop_count = 0;
    gd->log_cont = false;
    (void)log_init();
    console_output.clear();
  }
  // Removes the filters and settings of this test, so that they don't affect tests of other parts
  // in the same program.
  ~Log() { (void)log_init(); }

  // Runs a command line. Returns what it prints, and stores its result in `result`.
  std::string run(const std::string &line) {
    // Words are split at white space without any quoting, so an argument can't contain a space.
    std::vector<std::string> words;
    std::istringstream in{line};
    for (std::string word; in >> word;) words.push_back(word);
    std::vector<char *> argv;
    for (std::string &word : words) argv.push_back(word.data());
    // The list ends with a null pointer, which is not counted in the number of words passed below.
    argv.push_back(nullptr);
    int repeatable;
    console_output.clear();
    const cmd_tbl *log = find_cmd("log");
    result = log->cmd_rep(log, 0, int(words.size()), argv.data(), &repeatable);
    // Leaves the console empty, so that the next check sees only newer output.
    return std::exchange(console_output, {});
  }
  int result = 0;
};

int emit(int category, int level, const char *text, const char *file = "drivers/mmc/mmc.c") {
  // The text is passed as an argument and not as the format, so percent signs in it have no
  // effect. The line number and function name reappear in the expected prefix.
  return _log(log_category_t(category), level, file, 123, "probe", "%s", text);
}

TEST_F(Log, MessagesAreFilteredByLevelUnlessForced) {
  // Before the log is ready, messages take another path: they are printed by level alone, and the
  // result is -ENOSYS. What the user sees must be the same in both rounds.
  for (bool ready : {false, true}) {
    if (!ready) gd->flags &= ~GD_FLG_LOG_READY;
    else (void)log_init();
    console_output.clear();
    EXPECT_EQ(emit(LOGC_BOOT, LOGL_DEBUG, "debug\n"), ready ? 0 : -ENOSYS);
    emit(LOGC_BOOT, LOGL_INFO, "info\n");
    emit(LOGC_BOOT, LOGL_DEBUG | LOGL_FORCE_DEBUG, "forced\n");
    EXPECT_EQ(console_output, "info\nforced\n");
  }
  // All three messages of the first round count as dropped, including the two that were printed.
  EXPECT_EQ(gd->log_drop_count, 3);
}

TEST_F(Log, AllFieldsAndAContinuedLine) {
  gd->log_fmt = LOGF_ALL;
  emit(LOGC_DM, LOGL_WARNING, "abc");
  // The first text has no line end, so this one continues it without a prefix. The next starts a
  // new line and therefore gets a prefix, with the category and level of the last full message.
  emit(LOGC_CONT, LOGL_CONT, "def\n");
  emit(LOGC_CONT, LOGL_CONT, "new line\n");
  const std::string prefix = "WARNING.driver-model,drivers/mmc/mmc.c:123-               probe() ";
  EXPECT_EQ(console_output, prefix + "abcdef\n" + prefix + "new line\n");
}

TEST_F(Log, LongTextIsCut) {
  emit(LOGC_BOOT, LOGL_ERR, std::string(3000, 'x').c_str());
  // The rest is dropped, including any line end, so the line stays open.
  EXPECT_EQ(console_output, std::string(1023, 'x'));
}

TEST_F(Log, Filters) {
  struct Case {
    const char *filters;  // options of "log filter-add" commands, separated by semicolons
    int category, level;
    const char *file;
    bool passes;
  };
  // The option -l passes the given level and more severe ones, which have lower numbers, and -L
  // passes it and less severe ones. File names are compared with the end of the path: "mmc.c" also
  // matches sdmmc.c, but not mmc_write.c.
  const Case cases[] = {
      {"-l err", LOGC_BOOT, LOGL_ERR, "a.c", true},
      {"-l err", LOGC_BOOT, LOGL_WARNING, "a.c", false},
      {"-L 4", LOGC_BOOT, LOGL_DEBUG_IO, "a.c", true},
      {"-L 4", LOGC_BOOT, LOGL_ERR, "a.c", false},
      {"-c boot -c fs -c efi -c core", LOGC_CORE, LOGL_DEBUG, "a.c", true},
      {"-c boot -c fs -c efi -c core", LOGC_DM, LOGL_ERR, "a.c", false},
      {"-f nand.c,mmc.c", LOGC_FS, LOGL_ERR, "drivers/mmc/sdmmc.c", true},
      {"-f nand.c,mmc.c", LOGC_FS, LOGL_ERR, "drivers/mmc/mmc_write.c", false},
      {"-l info; -D -c fs", LOGC_FS, LOGL_ERR, "a.c", false},  // denying wins whatever the order
      {"-l info; -D -c fs", LOGC_BOOT, LOGL_ERR, "a.c", true},
  };
  // Each case starts without the filters of the one before.
  for (const Case &c : cases) {
    (void)log_init();
    std::istringstream filters{c.filters};
    // Several filters can be added in one case. The space after a semicolon is harmless, since
    // run() splits at white space.
    for (std::string filter; std::getline(filters, filter, ';');) {
      EXPECT_EQ(run("log filter-add " + filter), "");
      ASSERT_EQ(result, 0) << filter;
    }
    emit(c.category, c.level, "x", c.file);
    EXPECT_EQ(console_output, c.passes ? "x" : "") << c.filters << " " << c.category << " " << c.level;
    console_output.clear();
  }
}

TEST_F(Log, FilterList) {
  run("log filter-add -c boot -c driver-model -f a.c,b.c");
  run("log filter-add -D -L warning");
  // Numbers are given from 0 in the order of adding, but the deny filter is listed first. Without
  // a level option a filter covers everything up to IO. Further categories go on lines of their
  // own.
  EXPECT_EQ(run("log filter-list"),
            "num policy level            categories files\n"
            "  1   deny >= WARNING                  \n"
            "  0  allow <= IO                  boot a.c,b.c\n"
            "                          driver-model\n");
  // With -p the command prints the number of the new filter, which a script can use to remove it
  // later.
  EXPECT_EQ(run("log filter-add -p"), "2\n");
  EXPECT_EQ(run("log filter-remove 1"), "");
  // The number is no longer in use, so the error is -ENOENT.
  EXPECT_EQ(run("log filter-remove 1"), "Could not remove filter (err = -2)\n");
  EXPECT_EQ(run("log filter-remove -a"), "");
  EXPECT_EQ(run("log filter-list"), "num policy level            categories files\n");
}

TEST_F(Log, CommandAnswers) {
  struct Case {
    const char *line, *output;
    int result;
  };
  // The commands run in this order on one log, so later answers depend on earlier lines: "log
  // level" shows ERR as the default because "log level 3" came before it. A failed "log format Fx"
  // must still leave F in force. Five categories pass the command but are too many for a filter
  // (-ENOSPC), while six are refused by the command itself. 4294967296 is 2^32 and would become
  // filter 0 if it were cut to 32 bits.
  const Case cases[] = {
      {"log", "", CMD_RET_USAGE},
      {"log nonsense", "", CMD_RET_USAGE},
      {"log level 4 5", "", CMD_RET_USAGE},
      {"log level 7", "Only log levels <= 6 are supported\n", 1},
      {"log level loud", "Unknown log level \"loud\"\n", 1},
      {"log level 3", "", 0},
      {"log level", "EMERG\nALERT\nCRIT\nERR (default)\nWARNING\nNOTICE\nINFO\n", 0},
      {"log level debug", "", 0},
      {"log drivers", "console\n", 0},
      {"log format", "Log format: m\n", 0},
      {"log format Fx", "Invalid log char 'x'\n", 1},
      {"log format", "Log format: F\n", 0},
      {"log format all", "", 0},
      {"log format", "Log format: clFLfm\n", 0},
      {"log rec boot 3 file.c 45 func text", "ERR.boot,file.c:45-                func() text\n", 0},
      {"log rec boot warning file.c 45 func", "", CMD_RET_USAGE},
      {"log rec boot 9 file.c 45 func text", "Invalid log level 9\n", CMD_RET_USAGE},
      {"log rec boot loud file.c 45 func text", "Invalid log level 'loud'\n", CMD_RET_USAGE},
      {"log format default", "", 0},
      {"log filter-add -A -D", "Allow or deny set twice\n", CMD_RET_USAGE},
      {"log filter-add -l 3 -L 4", "Log level set twice\n", CMD_RET_USAGE},
      {"log filter-add stray", "", CMD_RET_USAGE},
      {"log filter-add -c nothing", "Unknown category \"nothing\"\n", 1},
      {"log filter-add -c fs -c fs -c fs -c fs -c fs", "Could not add filter (err = -28)\n", 1},
      {"log filter-add -c fs -c fs -c fs -c fs -c fs -c fs", "Too many categories\n", 1},
      {"log filter-add -d printer", "Could not add filter (err = -2)\n", 1},
      {"log filter-list -d printer", "Could not find log device for \"printer\"\n", 1},
      {"log filter-remove", "", CMD_RET_USAGE},
      {"log filter-remove -a 1", "", CMD_RET_USAGE},
      {"log filter-remove 4294967296", "Invalid filter number \"4294967296\"\n", 1},
      {"log filter-remove x", "Invalid filter number \"x\"\n", 1},
  };
  for (const Case &c : cases) {
    // This must come before the check of the result, because run() sets it.
    EXPECT_EQ(run(c.line), c.output) << c.line;
    EXPECT_EQ(result, c.result) << c.line;
  }
}

}  // namespace
}  // namespace tarn
