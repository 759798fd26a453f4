/*
 * Sets the real time clock to a fixed time, reads it back, and then puts the earlier time back.
 * The time spent in the test is not added, so the clock ends up slightly behind.
 */
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

constexpr efi_time kWanted{.year = 2017, .month = 5, .day = 19, .hour = 13, .minute = 47, .second = 53};

int check_setting() {
  efi_time now;
  if (efi_st.runtime->get_time(&now, nullptr)) return efi_st_error("Could not read real time clock\n");
  // The clock may advance between setting and reading, so seconds 53 to 55 are accepted. That
  // range stays within the minute, which lets the other fields be compared exactly.
  bool set = now.year == kWanted.year && now.month == kWanted.month && now.day == kWanted.day &&
             now.hour == kWanted.hour && now.minute == kWanted.minute && now.second >= kWanted.second &&
             now.second <= kWanted.second + 2;
  return set ? 0 : efi_st_error("Could not set real time clock\n");
}

int execute() {
  efi_time before;
  if (efi_st.runtime->get_time(&before, nullptr)) return efi_st_error("Could not read real time clock\n");
  efi_st_printf("Time according to real time clock: %.4u-%.2u-%.2u %.2u:%.2u:%.2u\n", before.year, before.month,
                before.day, before.hour, before.minute, before.second);
  // kWanted is constant, so set_time gets the address of a writable copy.
  efi_time other = kWanted;
  if (efi_st.runtime->set_time(&other)) return efi_st_error("Could not set real time clock\n");
  int result = check_setting();
  // Restore the time even if the check failed.
  return efi_st.runtime->set_time(&before) ? efi_st_error("Could not set real time clock\n") : result;
}

}  // namespace

EFI_UNIT_TEST(rtc) = {.name = "real time clock", .setup = efi_st_nothing_to_do, .execute = execute};

}  // namespace tarn
