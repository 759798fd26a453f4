// The notifications that ExitBootServices causes, and their order.
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

// kNone is the value of the slots that no notification has filled.
enum Kind : u32 { kNone, kBeforeExit, kExit };
// Has more slots than the two notifications expected, so that surplus ones are counted and
// reported. From the fifth on they are dropped, and the count stays at 4.
struct notification_record {
  u32 count;
  u32 type[4];
} record;

void notify(Kind kind) {
  if (record.count < std::size(record.type)) record.type[record.count++] = kind;
}

int set_up() {
  record = {};
  efi_event *event;
  // The event that has to be notified second is created first, so an order that merely follows
  // creation fails the test.
  if (efi_st.boot->create_event(
          EVT_SIGNAL_EXIT_BOOT_SERVICES, TPL_CALLBACK, [](efi_event *, void *) { notify(kExit); }, nullptr, &event) ||
      efi_st.boot->create_event_ex(
          0, TPL_CALLBACK, [](efi_event *, void *) { notify(kBeforeExit); }, nullptr,
          &efi_guid_event_group_before_exit_boot_services, &event))
    return efi_st_error("could not create event\n");
  return 0;
}

int execute() {
  if (record.count != 2) return efi_st_error("Incorrect event count %u\n", record.count);
  if (record.type[0] != kBeforeExit) return efi_st_error("EFI_GROUP_BEFORE_EXIT_BOOT_SERVICE not notified\n");
  if (record.type[1] != kExit) return efi_st_error("EVT_SIGNAL_EXIT_BOOT_SERVICES was not notified\n");
  // Boot services have already been exited when this runs. Exiting again must not notify anyone a
  // second time, so the count has to stay at 2.
  efi_st_exit_boot_services();
  return record.count == 2 ? 0 : efi_st_error("Incorrect event count %u\n", record.count);
}

}  // namespace

EFI_UNIT_TEST(exitbootservices) = {
    .name = "ExitBootServices", .phase = EFI_SETUP_BEFORE_BOOTTIME_EXIT, .setup = set_up, .execute = execute};

}  // namespace tarn
