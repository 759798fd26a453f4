// The Gregorian calendar.
#include "lib/calendar.h"

namespace tarn {

// Converts dates by counting days: years, leap days and earlier months add up to a day number, and
// rtc_to_tm() takes years and then months off again. Every day has 86400 seconds. Months count
// from 1 in rtc_time, but from 0 in rtc_month_days().
static constexpr int month_offset[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365};

static constexpr bool is_leap_year(s64 year) { return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0; }

int rtc_calc_weekday(rtc_time *time) {
  if (time->tm_year < 1753 || time->tm_mon < 1 || time->tm_mon > 12) return -1;
  s64 year = time->tm_year - 1;
  // 1 January of year 1, a Monday, is day 1. 1 January 1970 is day 719163, which leaves 4 when
  // divided by 7: a Thursday.
  s64 days = year * 365 + year / 4 - year / 100 + year / 400 + month_offset[time->tm_mon - 1] + time->tm_mday;
  if (is_leap_year(time->tm_year) && time->tm_mon > 2) ++days;
  time->tm_wday = int(days % 7);
  return 0;
}

// With March as the first month the leap day ends the year and the months' lengths follow a simple rule.
u64 mktime64(uint year0, uint month0, uint day, uint hour, uint minute, uint second) {
  s64 month = s64(month0) - 2, year = year0;
  if (month <= 0) {
    month += 12;
    --year;
  }
  // For 1 January 1970, now month 11 of 1969, this is 477 + 336 + 1 + 718685 - 719499 = 0.
  s64 days = year / 4 - year / 100 + year / 400 + 367 * month / 12 + day + year * 365 - 719499;
  return u64(((days * 24 + hour) * 60 + minute) * 60 + second);
}

s64 rtc_mktime(const rtc_time *time) {
  return s64(mktime64(uint(time->tm_year), uint(time->tm_mon), uint(time->tm_mday), uint(time->tm_hour),
                      uint(time->tm_min), uint(time->tm_sec)));
}

int rtc_month_days(uint month, uint year) {
  return month_offset[month + 1] - month_offset[month] + (month == 1 && is_leap_year(year));
}

void rtc_to_tm(u64 seconds, rtc_time *time) {
  u64 days = seconds / 86400;
  uint rest = uint(seconds % 86400);
  time->tm_wday = int((days + 4) % 7);
  // 400 years always have the same number of days.
  u64 year = 1970 + days / 146097 * 400;
  days %= 146097;
  for (; days >= (is_leap_year(s64(year)) ? 366u : 365u); ++year) days -= is_leap_year(s64(year)) ? 366 : 365;
  time->tm_year = int(year);
  time->tm_yday = int(days) + 1;
  uint month = 0;
  const uint cycle_year = uint(year % 400);  // a whole year may not fit
  // 29 February 2000 arrives here with 59 days left; January takes 31, and the remaining 28 are
  // fewer than February's 29.
  for (; int(days) >= rtc_month_days(month, cycle_year); ++month) days -= u64(rtc_month_days(month, cycle_year));
  time->tm_mon = int(month) + 1;
  time->tm_mday = int(days) + 1;
  time->tm_hour = int(rest / 3600);
  time->tm_min = int(rest / 60 % 60);
  time->tm_sec = int(rest % 60);
  time->tm_isdst = 0;
}

}  // namespace tarn
