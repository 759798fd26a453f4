// Installing, replacing and removing a configuration table.
#include "efi/selftest/unit_test.h"
#include "efi/selftest/units/table_crc.h"

namespace tarn {
namespace {

// Takes one configuration table through its whole life with InstallConfigurationTable, which
// inserts, replaces or deletes depending on the GUID and the pointer it gets. The four checks
// share one event in the table's GUID group and must run in the order execute gives them, because
// each starts from the state the one before left. The table count taken before the first check is
// the reference for them all.
constexpr efi_guid_t table_guid = "ff1c3f9e-795b-1529-f155-172e516b4975"_guid;
// Static, because the system may keep their addresses if a check fails.
u32 notifications;
int tables[2];
efi_event *event;

int check_system_table(size_t expected_count) {
  if (efi_st.system->nr_tables != expected_count)
    return efi_st_error("Incorrect table count %u, expected %u\n", u32(efi_st.system->nr_tables), u32(expected_count));
  // The checksum in the header covers the table count and the pointer to the tables, so it must be
  // renewed whenever they change.
  return efi_st_check_crc(efi_st.system->hdr) ? efi_st_error("Checking system table\n") : 0;
}

int check_entry(const void *expected) {
  size_t found = 0;
  for (const efi_configuration_table &entry : std::span{efi_st.system->tables, efi_st.system->nr_tables}) {
    if (entry.guid != table_guid) continue;
    // found++ yields the old value: 0 at the first match, 1 at the second, which is then a
    // duplicate.
    if (found++) return efi_st_error("Duplicate table GUID\n");
    if (entry.table != expected) return efi_st_error("Incorrect table address\n");
  }
  return found ? 0 : efi_st_error("Installed table not found\n");
}

int check_missing_table(size_t count) {
  if (efi_st.boot->install_configuration_table(&table_guid, nullptr) != EFI_NOT_FOUND)
    return efi_st_error("Failed to detect missing table\n");
  if (notifications) return efi_st_error("Notification function was called.\n");
  // The event has type 0, so CheckEvent queues the notification function if the event is not
  // signaled. The call therefore fails here but raises notifications from 0 to 1.
  if (!efi_st.boot->check_event(event)) return efi_st_error("Event was signaled on EFI_NOT_FOUND\n");
  if (notifications != 1) return efi_st_error("Notification function was not called.\n");
  return check_system_table(count);
}

int check_installing(size_t count) {
  if (efi_st.boot->install_configuration_table(&table_guid, &tables[0]))
    return efi_st_error("Failed to install table\n");
  if (efi_st.boot->check_event(event)) return efi_st_error("Event was not signaled on insert\n");
  return check_entry(&tables[0]) || check_system_table(count + 1);
}

int check_replacing(size_t count) {
  if (efi_st.boot->install_configuration_table(&table_guid, &tables[1]))
    return efi_st_error("Failed to update table\n");
  if (efi_st.boot->check_event(event)) return efi_st_error("Event was not signaled on update\n");
  // Replacing reuses the entry, so the count is still one above the start.
  return check_entry(&tables[1]) || check_system_table(count + 1);
}

int check_removing(size_t count) {
  if (efi_st.boot->install_configuration_table(&table_guid, nullptr)) return efi_st_error("Failed to delete table\n");
  if (efi_st.boot->check_event(event)) return efi_st_error("Event was not signaled on delete\n");
  if (efi_st_get_config_table(table_guid)) return efi_st_error("Wrong table deleted\n");
  return check_system_table(count);
}

int execute() {
  notifications = 0;
  if (efi_st.boot->create_event_ex(0, TPL_NOTIFY, efi_st_notify, &notifications, &table_guid, &event))
    return efi_st_error("Failed to create event\n");
  size_t count = efi_st.system->nr_tables;
  int result = check_missing_table(count) || check_installing(count) || check_replacing(count) || check_removing(count);
  // After a failure the table may still be installed and point into tables. The status is ignored,
  // since there may be nothing to remove.
  if (result) efi_st.boot->install_configuration_table(&table_guid, nullptr);
  if (efi_st.boot->close_event(event)) return efi_st_error("Failed to close event\n");
  return result;
}

}  // namespace

EFI_UNIT_TEST(configtables) = {.name = "configuration tables", .setup = efi_st_nothing_to_do, .execute = execute};

}  // namespace tarn
