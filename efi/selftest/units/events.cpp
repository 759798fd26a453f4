// Timers, waiting for events, and task priority levels.
#include "efi/selftest/units/timer_pair.h"

namespace tarn {
namespace {

TimerPair timers;
// The context of the notification function. The tests read it as the number of notifications and
// reset it before each new measurement.
u32 notifications;

int set_up_events() { return timers.create(efi_st_notify, &notifications); }
int set_up_tpl() { return timers.create(efi_st_notify, &notifications, TPL_NOTIFY); }

int execute_events() {
  if (timers.count_periodic(notifications, "Notification count periodic: %u\n")) return 1;

  notifications = 0;
  // The first timer expires once after 10 ms, while the one that is waited for has a period of 100
  // ms. By the end of the first wait there must be exactly one notification.
  if (timers.start(EFI_TIMER_RELATIVE, 10 * kMilliseconds, EFI_TIMER_PERIODIC, 100 * kMilliseconds)) return 1;
  if (timers.wait_for_timer()) return 1;
  if (notifications != 1) {
    efi_st_printf("Notification count single shot: %u\n", notifications);
    return efi_st_error("Single shot timer failed\n");
  }
  // Another period has to pass without a second notification, since a relative timer fires once.
  if (timers.wait_for_timer()) return 1;
  if (notifications != 1) {
    efi_st_printf("Notification count stopped timer: %u\n", notifications);
    return efi_st_error("Stopped timer fired\n");
  }
  // The timer waited for is periodic and would otherwise go on expiring.
  return efi_st.boot->set_timer(timers.wait, EFI_TIMER_STOP, 0) ? efi_st_error("Could not cancel timer\n") : 0;
}

int tear_down_events() { return timers.close("could not close event\n"); }

// Runs at TPL_CALLBACK, which has to hold back the notifications.
int check_suppression() {
  notifications = 0;
  if (timers.start(EFI_TIMER_PERIODIC, 10 * kMilliseconds, EFI_TIMER_RELATIVE, 100 * kMilliseconds)) return 1;
  efi_status_t status;
  // WaitForEvent may be called only at TPL_APPLICATION, so this polls instead. In the 100 ms that
  // it takes, the periodic timer of 10 ms expires about ten times, and none of that may show in
  // the count.
  do status = efi_st.boot->check_event(timers.wait);
  while (status == EFI_NOT_READY);
  if (status != EFI_SUCCESS) return efi_st_error("Could not check event\n");
  if (!notifications) return 0;
  efi_st_printf("Notification count with TPL level TPL_CALLBACK: %u\n", notifications);
  return efi_st_error("Suppressed timer fired\n");
}

int execute_tpl() {
  constexpr char at_application_level[] = "Notification count with TPL level TPL_APPLICATION: %u\n";
  if (timers.count_periodic(notifications, at_application_level)) return 1;
  if (efi_st.boot->raise_tpl(TPL_CALLBACK) != TPL_APPLICATION)
    return efi_st_error("Initial TPL level was not TPL_APPLICATION");
  if (check_suppression()) return 1;

  // The relative timer was used up by check_suppression(), so it is set again, to 1000 units of
  // 100 ns or 0.1 ms, for the wait below.
  if (efi_st.boot->set_timer(timers.wait, EFI_TIMER_RELATIVE, 1000)) return efi_st_error("Could not set timer\n");
  // Lowering the level lets the held back notifications run. The count was still 0 before this, so
  // whatever is found below came after it.
  efi_st.boot->restore_tpl(TPL_APPLICATION);
  if (timers.wait_for_timer()) return 1;
  if (!notifications) {
    efi_st_printf(runtime_format(at_application_level), notifications);
    return efi_st_error("Queued timer event did not fire\n");
  }
  return efi_st.boot->set_timer(timers.wait, EFI_TIMER_STOP, 0) ? efi_st_error("Could not cancel timer\n") : 0;
}

int tear_down_tpl() {
  int result = timers.close("could not close event\n");
  // execute_tpl() can return while the level is still TPL_CALLBACK, for example when
  // check_suppression() fails. Lowering it here keeps that from affecting later tests.
  efi_st.boot->restore_tpl(TPL_APPLICATION);
  return result;
}

}  // namespace

EFI_UNIT_TEST(events) = {
    .name = "event services", .setup = set_up_events, .execute = execute_events, .teardown = tear_down_events};
EFI_UNIT_TEST(tpl) = {
    .name = "task priority levels", .setup = set_up_tpl, .execute = execute_tpl, .teardown = tear_down_tpl};

}  // namespace tarn
