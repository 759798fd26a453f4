// Two timers: one whose notifications are counted, and one that ends the wait.
#pragma once

#include "efi/selftest/unit_test.h"

namespace tarn {

constexpr u64 kMilliseconds = 10000;  // timers use units of 100 ns

struct TimerPair {
  efi_event *notify, *wait;

  [[nodiscard]] int create(efi_notify_function function, void *context, size_t wait_tpl = TPL_CALLBACK);
  [[nodiscard]] int start(efi_timer_delay type, u64 notify_time, efi_timer_delay wait_type, u64 wait_time);
  [[nodiscard]] int wait_for_timer();
  // Checks that a timer of 10 ms notifies about ten times in 100 ms. `count` is what the notification function
  // increments, and `wrong_count` the format for printing it after a failure.
  [[nodiscard]] int count_periodic(u32 &count, const char *wrong_count);
  [[nodiscard]] int close(const char *message);
};

}  // namespace tarn
