// The firmware's records of which agents have opened a protocol interface.
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

constexpr efi_guid_t guid1 = "492a0e38-1442-f819-14aa-4b8d09fe5ab9"_guid;
int interface1;
efi_handle_t handle1;

int set_up() {
  handle1 = nullptr;
  if (efi_st.boot->install_protocol_interface(&handle1, &guid1, EFI_NATIVE_INTERFACE, &interface1))
    return efi_st_error("InstallProtocolInterface failed\n");
  return handle1 ? 0 : efi_st_error("InstallProtocolInterface failed to create handle\n");
}

// Checks the number of records and, unless `expected_opens` is 0, their open counts. `agent` gets the first agent.
int check_records(size_t expected, u32 expected_opens, efi_handle_t *agent = nullptr) {
  efi_open_protocol_info_entry *entries;
  size_t count;
  if (efi_st.boot->open_protocol_information(handle1, &guid1, &entries, &count))
    return efi_st_error("OpenProtocolInformation failed\n");
  if (count != expected) {
    efi_st_error("Incorrect OpenProtocolInformation count\n");
    efi_st_printf("Expected %u, got %u\n", u32(expected), u32(count));
    return 1;
  }
  if (!count) return 0;
  u32 opens = 0;
  for (size_t i = 0; i < count; ++i) opens += entries[i].open_count;
  if (agent) *agent = entries[0].agent_handle;
  if (expected_opens && opens != expected_opens)
    return efi_st_error("Incorrect open count: expected %u got %u\n", expected_opens, opens);
  return efi_st.boot->free_pool(entries) ? efi_st_error("FreePool failed\n") : 0;
}

int execute() {
  void *interface;
  if (efi_st.boot->handle_protocol(handle1, &guid1, &interface)) return efi_st_error("HandleProtocol failed\n");
  if (interface != &interface1) return efi_st_error("HandleProtocol returned wrong interface\n");
  if (check_records(1, 0)) return 1;

  if (efi_st.boot->handle_protocol(handle1, &guid1, &interface)) return efi_st_error("HandleProtocol failed\n");
  efi_handle_t firmware;
  if (check_records(1, 2, &firmware)) return 1;

  if (efi_st.boot->open_protocol(handle1, &guid1, &interface, firmware, nullptr, EFI_OPEN_PROTOCOL_GET_PROTOCOL))
    return efi_st_error("OpenProtocol failed\n");
  if (check_records(2, 3)) return 1;

  if (efi_st.boot->close_protocol(handle1, &guid1, firmware, nullptr)) return efi_st_error("CloseProtocol failed\n");
  return check_records(0, 0);
}

int tear_down() {
  if (handle1 && efi_st.boot->uninstall_protocol_interface(handle1, &guid1, &interface1))
    return efi_st_error("UninstallProtocolInterface failed\n");
  return 0;
}

}  // namespace

EFI_UNIT_TEST(openprot) = {.name = "open protocol", .setup = set_up, .execute = execute, .teardown = tear_down};

}  // namespace tarn
