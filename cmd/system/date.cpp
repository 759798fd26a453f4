// The "date" command: shows and sets the real-time clock.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/core/uclass.h"
#include "drivers/rtc/rtc.h"
#include "lib/text/text.h"
#include "shell/command.h"

namespace tarn {
namespace {

// Shows, sets or resets the real-time clock. Setting reads the clock first, since mk_date takes an
// omitted century or year from the current date, then writes the new time. Setting and resetting
// both end in show_date, so the date printed is the one the clock really holds, and an error in
// either the write or the reading back fails the command.
constexpr rtc_time kDefaultTime = {.tm_mday = 1, .tm_mon = 1, .tm_year = 2000, .tm_wday = 6};

// Removes two digits from the front of the text. Returns false if they are missing or out of range.
bool cnvrt2(std::string_view *text, int least, int most, int *value) {
  // The length is tested first, so the indexing stays inside the text.
  if (text->size() < 2 || !is_digit((*text)[0]) || !is_digit((*text)[1])) return false;
  int number = ((*text)[0] - '0') * 10 + (*text)[1] - '0';
  text->remove_prefix(2);
  // The digits are already removed at this point, but `value` is left untouched when the number is
  // out of range.
  if (number < least || number > most) return false;
  *value = number;
  return true;
}

// Parses MMDDhhmm[[CC]YY][.ss]. An omitted century or year stays as in `time`; omitted seconds are 0.
bool mk_date(std::string_view text, rtc_time *time) {
  int second = 0;
  // The seconds are cut off first, so that the length of the rest alone tells which fields are
  // present.
  if (size_t dot = text.find('.'); dot != text.npos) {
    std::string_view seconds = text.substr(dot + 1);
    // Exactly two digits must follow the dot: ".5" and ".123" are both refused.
    if (!cnvrt2(&seconds, 0, 59, &second) || !seconds.empty()) return false;
    text = text.substr(0, dot);
  }
  // 8 digits are MMDDhhmm, 10 add YY and 12 add CCYY.
  if (text.size() != 8 && text.size() != 10 && text.size() != 12) return false;

  int month, day, hour, minute, century = time->tm_year / 100, year = time->tm_year % 100;
  if (!cnvrt2(&text, 1, 12, &month) || !cnvrt2(&text, 1, 31, &day) || !cnvrt2(&text, 0, 23, &hour) ||
      !cnvrt2(&text, 0, 59, &minute))
    return false;
  // Month, day, hour and minute are gone by now, so four digits left are CCYY and two are YY. From
  // "022912302024", "2024" is left: 20 becomes the century, and the next line reads 24 as the
  // year.
  if (text.size() == 4 && !cnvrt2(&text, 0, 99, &century)) return false;
  if (!text.empty() && !cnvrt2(&text, 0, 99, &year)) return false;
  // rtc_month_days counts months from 0, while `month` starts at 1. This refuses 30 February, and
  // 29 February outside leap years.
  if (day > rtc_month_days(uint(month - 1), uint(century * 100 + year))) return false;
  *time = {
      .tm_sec = second,
      .tm_min = minute,
      .tm_hour = hour,
      .tm_mday = day,
      .tm_mon = month,
      .tm_year = century * 100 + year,
  };
  // The text holds no weekday, so it is worked out from the date just stored.
  rtc_calc_weekday(time);
  return true;
}

int show_date(udevice *dev) {
  static constexpr const char *kDays[] = {"Sun", "Mon", "Tues", "Wednes", "Thurs", "Fri", "Satur", "unknown "};
  rtc_time time;
  if (dm_rtc_get(dev, &time)) {
    puts("## Get date failed\n");
    return CMD_RET_FAILURE;
  }
  // The format adds "day" to each name. A weekday outside 0 to 6, even a negative one once it is
  // unsigned, selects entry 7 and prints "unknown day".
  printf("Date: %4d-%02d-%02d (%sday)    Time: %2d:%02d:%02d\n", time.tm_year, time.tm_mon, time.tm_mday,
         kDays[std::min(uint(time.tm_wday), 7u)], time.tm_hour, time.tm_min, time.tm_sec);
  return CMD_RET_SUCCESS;
}

int reset_and_show(udevice *dev) {
  puts("Reset RTC...\n");
  // The default date, Saturday 1 January 2000, is written only if the reset succeeded.
  bool failed = dm_rtc_reset(dev) || dm_rtc_set(dev, &kDefaultTime);
  if (failed) puts("## Failed to set date after RTC reset\n");
  // show_date comes first in the condition so that it runs even after a failure.
  return show_date(dev) || failed ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int set_and_show(udevice *dev, const char *text) {
  rtc_time time{};
  if (dm_rtc_get(dev, &time)) {
    puts("## Get date failed\n");
    return CMD_RET_FAILURE;
  }
  if (!mk_date(text, &time)) {
    puts("## Bad date format\n");
    return CMD_RET_FAILURE;
  }
  int error = dm_rtc_set(dev, &time);
  if (error) printf("## Set date failed: err=%d\n", error);
  return show_date(dev) || error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_date(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  udevice *dev;
  int error = uclass_get_device_by_seq(UCLASS_RTC, 0, &dev);
  // Prefers the clock with sequence number 0 and falls back to the first one in the class.
  if (error) error = uclass_get_device(UCLASS_RTC, 0, &dev);
  if (error) {
    printf("Cannot find RTC: err=%d\n", error);
    return CMD_RET_FAILURE;
  }
  if (argc < 2) return show_date(dev);
  // strcmp gives 0 for a match, so "reset" takes the second branch and other text is parsed as a
  // date.
  return strcmp(argv[1], "reset") ? set_and_show(dev, argv[1]) : reset_and_show(dev);
}

}  // namespace

COMMAND(date) = {
    .name = "date",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_date,
    .usage = "get/set/reset date & time",
    .help =
        "[MMDDhhmm[[CC]YY][.ss]]\ndate reset\n"
        "  - without arguments: print date & time\n"
        "  - with numeric argument: set the system date & time\n"
        "  - with 'reset' argument: reset the RTC",
};

}  // namespace tarn
