/*
 * Creates, starts, awaits and closes a pair of timer events for the timer tests. A test calls
 * create first, then start with wait_for_timer, or count_periodic, which does both itself, and
 * finally close.
 */
#include "efi/selftest/units/timer_pair.h"

namespace tarn {

// Both pointers are cleared first, so that close works even if only the first event could be
// created. The function is given to both events, but for `wait` its context is null.
int TimerPair::create(efi_notify_function function, void *context, size_t wait_tpl) {
  notify = wait = nullptr;
  if (efi_st.boot->create_event(EVT_TIMER | EVT_NOTIFY_SIGNAL, TPL_CALLBACK, function, context, &notify) ||
      efi_st.boot->create_event(EVT_TIMER | EVT_NOTIFY_WAIT, wait_tpl, function, nullptr, &wait))
    return efi_st_error("could not create event\n");
  return 0;
}

int TimerPair::start(efi_timer_delay type, u64 notify_time, efi_timer_delay wait_type, u64 wait_time) {
  if (efi_st.boot->set_timer(notify, type, notify_time) || efi_st.boot->set_timer(wait, wait_type, wait_time))
    return efi_st_error("Could not set timer\n");
  return 0;
}

int TimerPair::wait_for_timer() {
  size_t index;
  return efi_st.boot->wait_for_event(1, &wait, &index) ? efi_st_error("Could not wait for event\n") : 0;
}

int TimerPair::count_periodic(u32 &count, const char *wrong_count) {
  count = 0;
  if (start(EFI_TIMER_PERIODIC, 10 * kMilliseconds, EFI_TIMER_RELATIVE, 100 * kMilliseconds)) return 1;
  // Any value but 0 will do: it shows whether WaitForEvent really stores the index of the only
  // event.
  size_t index = 5;
  if (efi_st.boot->wait_for_event(1, &wait, &index)) return efi_st_error("Could not wait for event\n");
  // Copied at once, because the periodic timer is still running and goes on incrementing `count`.
  u32 seen = count;
  if (efi_status_t status = efi_st.boot->check_event(wait); status != EFI_NOT_READY) {
    efi_st_error("Signaled state was not cleared.\n");
    efi_st_printf("ret = %u\n", u32(status));
    return 1;
  }
  if (index) return efi_st_error("WaitForEvent returned wrong index\n");
  // 100 ms divided by 10 ms gives 10 notifications; a deviation of two either way is tolerated.
  if (seen < 8 || seen > 12) {
    efi_st_printf(runtime_format(wrong_count), seen);
    return efi_st_error("Incorrect timing of events\n");
  }
  return efi_st.boot->set_timer(notify, EFI_TIMER_STOP, 0) ? efi_st_error("Could not cancel timer\n") : 0;
}

// Goes on to the second event if closing the first fails. Null events are skipped and closed ones
// set to null, so a second call does nothing.
int TimerPair::close(const char *message) {
  int result = 0;
  for (efi_event **event : {&notify, &wait}) {
    if (*event && efi_st.boot->close_event(*event)) result = efi_st_error("%s", message);
    *event = nullptr;
  }
  return result;
}

}  // namespace tarn
