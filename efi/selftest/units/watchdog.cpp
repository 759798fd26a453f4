// The watchdog restarts the board unless it is set again in time.
#include "efi/selftest/units/timer_pair.h"

namespace tarn {
namespace {

// Checks that the watchdog spares the board if it is set again in time, and restarts it otherwise.
// Both tests share one execution step, which starts a one-second watchdog and waits 1350 ms. The
// setup step decides through a flag whether a periodic event sets the watchdog again meanwhile.
// That event reports through the shared context, which is read once the wait is over.
struct notify_context {
  efi_status_t status;
  u32 timer_ticks;
};

TimerPair timers;
notify_context context;
bool watchdog_reset;

void rewind_watchdog(efi_event *, void *data) {
  if (!data) return;
  auto *seen = static_cast<notify_context *>(data);
  // A failure stays recorded, because later successful calls don't clear it.
  if (efi_status_t status = efi_st.boot->set_watchdog_timer(1, 0, 0, nullptr)) seen->status = status;
  ++seen->timer_ticks;
}

int set_up(bool rewind) {
  watchdog_reset = rewind;
  context = {};
  return timers.create(rewind_watchdog, &context);
}
int set_up_watchdog1() { return set_up(true); }
int set_up_watchdog2() { return set_up(false); }

int execute() {
  if (efi_st.boot->set_watchdog_timer(1, 0, 0, nullptr)) return efi_st_error("Setting watchdog timer failed\n");
  if (watchdog_reset && efi_st.boot->set_timer(timers.notify, EFI_TIMER_PERIODIC, 600 * kMilliseconds))
    return efi_st_error("Could not set timer\n");
  if (efi_st.boot->set_timer(timers.wait, EFI_TIMER_RELATIVE, 1350 * kMilliseconds))
    return efi_st_error("Could not set timer\n");
  if (timers.wait_for_timer()) return 1;
  if (context.status) return efi_st_error("Setting watchdog timer failed\n");
  // Ticks at 600 and 1200 ms fall within the wait, the next one at 1800 ms doesn't. Without
  // rewinding, the watchdog should expire at 1000 ms, so arriving here with 0 ticks is a failure.
  if (context.timer_ticks == 2) return 0;
  return efi_st_error("The timer was called %u times, expected 2.\n", context.timer_ticks);
}

int tear_down() {
  int result = 0;
  if (efi_st.boot->set_watchdog_timer(300, 0, 0, nullptr)) result = efi_st_error("Setting watchdog timer failed\n");
  // close() comes first in the expression, so that it also runs after an earlier failure.
  return timers.close("Could not close event\n") || result;
}

}  // namespace

EFI_UNIT_TEST(watchdog1) = {
    .name = "watchdog timer", .setup = set_up_watchdog1, .execute = execute, .teardown = tear_down};
EFI_UNIT_TEST(watchdog2) = {.name = "watchdog reboot",
                            .setup = set_up_watchdog2,
                            .execute = execute,
                            .teardown = tear_down,
                            .on_request = true};

}  // namespace tarn
