// The "date" command, with a clock that only stores the time.
#include "drivers/rtc/rtc.h"

#include "driver_model.h"
#include "lib/error_codes.h"
#include "shell/cli.h"

namespace tarn {

namespace {

// Runs the "date" command against a fake clock that keeps its time in this variable, and compares
// the printed text and the exit status. The command reaches it through the driver's callbacks, so
// a time set by one command is what the next one reads.
rtc_time calendar;

int fake_get(udevice *, rtc_time *time) { return *time = calendar, 0; }
int fake_set(udevice *, const rtc_time *time) {
  // Refuses before it stores anything, which lets a test see that the old time survives a failed
  // set.
  if (time->tm_year < 2000) return -EINVAL;
  return calendar = *time, 0;
}
int fake_reset(udevice *) { return calendar = {}, 0; }

constexpr rtc_ops fake_rtc_ops = {.get = fake_get, .set = fake_set, .reset = fake_reset};
constexpr udevice_id fake_rtc_ids[] = {{"test,rtc"}, {}};

}  // namespace

DRIVER(fake_rtc) = {.name = "fake_rtc", .id = UCLASS_RTC, .of_match = fake_rtc_ids, .ops = &fake_rtc_ops};

namespace {

class DateCommand : public DriverModelTest {};

TEST_F(DateCommand, SetsValidDatesAndRejectsOthers) {
  start("rtc { compatible = \"test,rtc\"; };");
  calendar = {.tm_mday = 1, .tm_mon = 3, .tm_year = 2024, .tm_wday = 5};
  // The order matters, as the cases share one clock. Digits give month, day, hour, minute and
  // optionally the year, with seconds after a dot: 06151405.59 has no year and keeps 2024 from the
  // case before. February 29 is valid in 2024 but not in 2023.
  const struct {
    const char *command, *output;
  } cases[] = {
      {"date", "Date: 2024-03-01 (Friday)    Time:  0:00:00\n"},
      {"date 0229120024", "Date: 2024-02-29 (Thursday)    Time: 12:00:00\n"},
      {"date 06151405.59", "Date: 2024-06-15 (Saturday)    Time: 14:05:59\n"},
      {"date 123123591999.59", "## Set date failed: err=-22\nDate: 2024-06-15 (Saturday)    Time: 14:05:59\n"},
      {"date 0230120024", "## Bad date format\n"},
      {"date 0229120023", "## Bad date format\n"},
      {"date 0431120024", "## Bad date format\n"},
      {"date 0015120024", "## Bad date format\n"},
      {"date 0600120024", "## Bad date format\n"},
      {"date 06151405.5", "## Bad date format\n"},
      {"date 061514052", "## Bad date format\n"},
      {"date reset", "Reset RTC...\nDate: 2000-01-01 (Saturday)    Time:  0:00:00\n"},
  };
  for (auto &[command, output] : cases) {
    take_output();
    // Outputs that start with '#' are the failures, for which the command must return 1.
    EXPECT_EQ(run_command(command, 0), output[0] == '#') << command;
    EXPECT_EQ(take_output(), output) << command;
  }
}

TEST_F(DateCommand, ClocksAndWatchdogsHaveTheNumbersOfTheirAliases) {
  // The alias gives number 0 to the second clock in the tree, so order of appearance would find
  // "one" instead. The watchdog gets 3 although there is no other.
  start(R"(aliases { rtc0 = &second; watchdog3 = &dog; };
    one { compatible = "test,rtc"; }; second: two { compatible = "test,rtc"; }; dog: dog { compatible = "arm,smc-wdt"; };)");
  udevice *clock, *watchdog;
  ASSERT_EQ(uclass_find_device_by_seq(UCLASS_RTC, 0, &clock), 0);
  EXPECT_STREQ(clock->name, "two");
  EXPECT_EQ(uclass_find_device_by_seq(UCLASS_WDT, 3, &watchdog), 0);
}

}  // namespace

}  // namespace tarn
