// Time and reset services for as long as the loader's drivers exist.
#include "efi/runtime/boot_time.h"

#include "arch/arm/cpu/armv8/cpu.h"
#include "drivers/core/uclass.h"
#include "drivers/rtc/rtc.h"
#include "drivers/sysreset/sysreset.h"
#include "efi/core/event.h"
#include "efi/memory/memory.h"
#include "efi/runtime/runtime.h"
#include "efi/setup/setup.h"

namespace tarn {
namespace {

// Answers the time and reset calls by passing them to the first clock device and to the loader's
// reset commands, converting between efi_time and rtc_time on the way. The clock is looked up anew
// on each call, so no state is kept here. A time must pass the range check before it reaches the
// clock; the check tests the month before using it to find the length of the month, which the
// helper counts from zero. A separate set-up step publishes the table that tells an operating
// system which run-time services it can use.
bool is_valid(const efi_time &time) {
  return time.year >= 1900 && time.year <= 9999 && time.month >= 1 && time.month <= 12 && time.day >= 1 &&
         time.day <= rtc_month_days(time.month - 1u, time.year) && time.hour < 24 && time.minute < 60 &&
         time.second < 60 && time.nanosecond < 1000000000 && time.daylight < 4 &&
         ((time.timezone >= -1440 && time.timezone <= 1440) || time.timezone == EFI_UNSPECIFIED_TIMEZONE);
}

}  // namespace

efi_status_t efi_get_time_boottime(efi_time *time, efi_time_cap *capabilities) {
  if (!time) return EFI_INVALID_PARAMETER;
  udevice *clock;
  rtc_time now{};
  if (uclass_get_device(UCLASS_RTC, 0, &clock) || dm_rtc_get(clock, &now)) return EFI_UNSUPPORTED;
  *time = {.year = u16(now.tm_year),
           .month = u8(now.tm_mon),
           .day = u8(now.tm_mday),
           .hour = u8(now.tm_hour),
           .minute = u8(now.tm_min),
           .second = u8(now.tm_sec),
           .timezone = EFI_UNSPECIFIED_TIMEZONE};
  // A negative tm_isdst means unknown and leaves daylight at 0. A value of 0 sets only the adjust
  // bit and 1 sets both, the same pairs that efi_set_time_boottime() maps back.
  if (now.tm_isdst >= 0) time->daylight = EFI_TIME_ADJUST_DAYLIGHT;
  if (now.tm_isdst > 0) time->daylight |= EFI_TIME_IN_DAYLIGHT;
  if (capabilities) *capabilities = {.resolution = 1, .accuracy = 100000000};
  return EFI_SUCCESS;
}

efi_status_t efi_set_time_boottime(efi_time *time) {
  if (!time || !is_valid(*time)) return EFI_INVALID_PARAMETER;
  udevice *clock;
  if (uclass_get_device(UCLASS_RTC, 0, &clock)) return EFI_UNSUPPORTED;
  rtc_time set{.tm_sec = time->second,
               .tm_min = time->minute,
               .tm_hour = time->hour,
               .tm_mday = time->day,
               .tm_mon = time->month,
               .tm_year = time->year};
  // Any other value, including the in-daylight bit alone, is stored as unknown.
  switch (time->daylight) {
    case EFI_TIME_ADJUST_DAYLIGHT: set.tm_isdst = 0; break;
    case EFI_TIME_ADJUST_DAYLIGHT | EFI_TIME_IN_DAYLIGHT: set.tm_isdst = 1; break;
    default: set.tm_isdst = -1;
  }
  // efi_time carries no weekday, so it is computed from the date before the clock is written.
  rtc_calc_weekday(&set);
  return dm_rtc_set(clock, &set) ? EFI_DEVICE_ERROR : EFI_SUCCESS;
}

void efi_reset_system_boottime(efi_reset_type type, efi_status_t, ulong, void *) {
  efi_signal_event_group(efi_guid_event_group_reset_system);
  switch (type) {
    case EFI_RESET_COLD:
    case EFI_RESET_WARM:
    case EFI_RESET_PLATFORM_SPECIFIC: do_reset(nullptr, 0, 0, nullptr); break;
    case EFI_RESET_SHUTDOWN: do_poweroff(nullptr, 0, 0, nullptr); break;
  }
  // The caller must not get control back, even for a type that the switch doesn't list. The empty
  // asm keeps the compiler from treating the loop as removable.
  for (;;) asm volatile("");
}

// The table is in run-time memory because the operating system reads it after the loader is gone.
// The mask omits the time services, since efi_runtime_detach() replaces them with functions that
// return EFI_UNSUPPORTED.
efi_status_t efi_init_runtime_supported() {
  void *memory;
  if (efi_status_t status = efi_allocate_pool(EFI_RUNTIME_SERVICES_DATA, sizeof(efi_rt_properties_table), &memory))
    return status;
  *static_cast<efi_rt_properties_table *>(memory) = {
      .version = 1,
      .length = sizeof(efi_rt_properties_table),
      .runtime_services_supported = EFI_RT_SUPPORTED_GET_VARIABLE | EFI_RT_SUPPORTED_GET_NEXT_VARIABLE_NAME |
                                    EFI_RT_SUPPORTED_SET_VIRTUAL_ADDRESS_MAP | EFI_RT_SUPPORTED_CONVERT_POINTER |
                                    EFI_RT_SUPPORTED_RESET_SYSTEM};
  return efi_install_configuration_table(&efi_rt_properties_table_guid, memory);
}

}  // namespace tarn
