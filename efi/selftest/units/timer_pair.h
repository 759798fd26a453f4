// Two timers: one whose notifications are watched, and one to wait for meanwhile.
#pragma once

#include "efi/selftest/unit_test.h"

namespace tarn {

constexpr u64 kMilliseconds = 10000;  // in the unit of timers

struct TimerPair {
  efi_event *notify, *wait;

  [[nodiscard]] int create(efi_notify_function function, void *context, size_t wait_tpl = TPL_CALLBACK);
  [[nodiscard]] int start(efi_timer_delay type, u64 notify_time, efi_timer_delay wait_type, u64 wait_time);
  [[nodiscard]] int wait_for_timer();
  // Has it notify every 10 ms for 100 ms, and stops it. The count is the one that its notification advances.
  [[nodiscard]] int count_periodic(u32 &count, const char *wrong_count);
  [[nodiscard]] int close(const char *message);
};

}  // namespace tarn
