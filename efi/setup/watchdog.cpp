// The watchdog for applications: a timer that resets the board unless it is restarted in time.
#include "common/text/format.h"
#include "drivers/sysreset/sysreset.h"
#include "efi/core/bracket.h"
#include "efi/core/event.h"
#include "efi/setup/members.h"
#include "efi/setup/setup.h"

namespace tarn {
namespace {

efi_event *watchdog_timer_event;

void efi_watchdog_timer_notify(efi_event *, void *) {
  printf("\nEFI: Watchdog timeout\n");
  do_reset(nullptr, 0, 0, nullptr);
}

}  // namespace

efi_status_t efi_watchdog_register() {
  efi_status_t status =
      efi_create_event(EVT_TIMER | EVT_NOTIFY_SIGNAL, TPL_CALLBACK, efi_service<efi_watchdog_timer_notify>, nullptr,
                       nullptr, &watchdog_timer_event);
  if (status != EFI_SUCCESS) printf("ERROR: Failed to register watchdog event\n");
  return status;
}

efi_status_t efi_set_watchdog(ulong seconds) {
  constexpr u64 kSecond = 10'000'000;  // in the timer's units of 100 ns
  u64 time;
  if (__builtin_mul_overflow(seconds, kSecond, &time)) return EFI_INVALID_PARAMETER;
  return efi_set_timer(watchdog_timer_event, seconds ? EFI_TIMER_RELATIVE : EFI_TIMER_STOP, time);
}

}  // namespace tarn
