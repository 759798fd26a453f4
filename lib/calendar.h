// Dates: conversion between broken-down time and seconds since 1970.
#pragma once

#include "lib/types.h"

namespace tarn {

struct rtc_time {
  int tm_sec, tm_min, tm_hour;
  int tm_mday, tm_mon;  // 1..31, 1..12
  int tm_year;          // in full
  int tm_wday;          // 0 = Sunday
  int tm_yday;          // 1 = 1 January
  int tm_isdst;
};

// Sets tm_wday. Returns -1 if the month is invalid or the year is before 1753.
int rtc_calc_weekday(rtc_time *time);
s64 rtc_mktime(const rtc_time *time);
void rtc_to_tm(u64 seconds, rtc_time *time);
int rtc_month_days(uint month, uint year);  // `month` counts from 0
u64 mktime64(uint year, uint month, uint day, uint hour, uint minute, uint second);

}  // namespace tarn
