// Signalling one event of a group signals all of them.
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

constexpr efi_guid_t event_group = "2335905b-c3b9-4221-a371-0e5b45c05691"_guid;
constexpr u32 kEvents = 16;
efi_event *events[kEvents];
u32 counts[kEvents];

int wrong_count(u32 i, u32 j, const char *message) {
  efi_st_printf("i %u, j %u, count %u\n", i, j, counts[j]);
  return efi_st_error("%s", message);
}

// Called after signalling event i. Each earlier event caused two notifications: by its signal and by check_event().
int check_member(u32 i, u32 j) {
  if (counts[j] != 2 * i + 1) return wrong_count(i, j, "Notification function was not called\n");
  if (efi_st.boot->check_event(events[j])) return efi_st_error("Event was not signaled\n");
  if (counts[j] != 2 * i + 1) return wrong_count(i, j, "Notification function was called\n");
  if (efi_st.boot->check_event(events[j]) != EFI_NOT_READY) return efi_st_error("Signaled state not cleared\n");
  // For an event that isn't signalled, check_event() calls the notification function.
  if (counts[j] != 2 * i + 2) return wrong_count(i, j, "Notification function not called\n");
  return 0;
}

int signal_each() {
  for (u32 i = 0; i < kEvents; ++i) {
    if (efi_st.boot->create_event_ex(0, TPL_NOTIFY, efi_st_notify, &counts[i], &event_group, &events[i]))
      return efi_st_error("Failed to create event\n");
  }
  for (u32 i = 0; i < kEvents; ++i) {
    if (efi_st.boot->signal_event(events[i])) return efi_st_error("Failed to signal event\n");
    for (u32 j = 0; j < kEvents; ++j) {
      if (check_member(i, j)) return 1;
    }
  }
  return 0;
}

int set_up() {
  for (u32 i = 0; i < kEvents; ++i) events[i] = nullptr, counts[i] = 0;
  return 0;
}

int execute() {
  int result = signal_each();
  for (efi_event *event : events) {
    if (event && efi_st.boot->close_event(event)) result = efi_st_error("Failed to close event\n");
  }
  return result;
}

}  // namespace

EFI_UNIT_TEST(eventgoups) = {.name = "event groups", .setup = set_up, .execute = execute};

}  // namespace tarn
