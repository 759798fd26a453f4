// Periodic functions: when and in which order they run, and what happens when they misbehave.
#include "common/time/cyclic.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "common/console/log.h"
#include "platform.h"
#include "shell/command.h"

namespace tarn {
namespace {

std::string ran;

struct Cyclic : testing::Test {
  Cyclic() {
    (void)log_init();
    ran.clear();
    console_output.clear();
  }
  ~Cyclic() { cyclic_unregister_all(); }
};

void note(void *name) { ran += static_cast<const char *>(name); }
cyclic_info *add(void (*func)(void *), u64 delay_us, const char *name) {
  return cyclic_register(func, delay_us, name, const_cast<char *>(name));
}

TEST_F(Cyclic, FunctionsRunInTheirOwnPeriodsNewestFirst) {
  add(note, 0, "a");
  add(note, 1000, "b");
  schedule();
  schedule();
  EXPECT_EQ(ran, "baa");
  clock_us += 5000;  // missed periods are not made up for
  schedule();
  schedule();
  EXPECT_EQ(ran, "baabaa");
}

TEST_F(Cyclic, FunctionMayWaitOverrunAndRemoveItself) {
  static cyclic_info *once;
  once = add([](void *) { cyclic_unregister(once); }, 0, "once");
  add([](void *) { schedule(), clock_us += 2000, ran += 's'; }, 0, "slow");
  schedule();
  schedule();
  EXPECT_EQ(ran, "ss");
  // The warning is printed only once for each cyclic function.
  EXPECT_TRUE(console_output.starts_with("cyclic function slow took too long: 200")) << console_output;
  EXPECT_TRUE(console_output.ends_with("us vs 1000us max\n"));
  EXPECT_EQ(std::ranges::count(console_output, '\n'), 1);
}

TEST_F(Cyclic, ListShowsTheRateOfLongRunningFunctions) {
  cyclic_info *cyclic = add(note, 1000, "watchdog");
  cyclic->start_time_us = 0;
  cyclic->run_cnt = 5000;
  cyclic->cpu_time_us = 1234;
  u64 before = clock_us;
  clock_us = 5'000'000'000;  // more microseconds than 32 bits hold
  int repeatable;
  char command[] = "cyclic", list[] = "list";
  char *const argv[] = {command, list, nullptr};
  const cmd_tbl *cmd = find_cmd("cyclic");
  ASSERT_TRUE(cmd);
  EXPECT_EQ(cmd->cmd_rep(cmd, 0, 2, argv, &repeatable), CMD_RET_SUCCESS);
  EXPECT_EQ(console_output, "function: watchdog, cpu-time: 1234 us, frequency: 0.99 times/s\n");
  clock_us = before;
}

}  // namespace
}  // namespace tarn
