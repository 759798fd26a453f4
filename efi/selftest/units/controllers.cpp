// Connects and disconnects a simulated controller, whose driver creates four child controllers.
#include "efi/api/driver_binding.h"
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

// Plays the part of a bus driver so that the firmware's connecting, disconnecting, reinstalling
// and uninstalling can be observed. ConnectController reaches supported and then start, which
// opens the controller's protocol and creates the children; disconnecting and uninstalling reach
// stop. The checks see the outcome in the open records that the firmware keeps for the
// controller's protocol. The steps in execute depend on allow_removal, the interface and the
// connection as the step before left them.
constexpr efi_guid_t guid_controller = "e6ab1d96-6bff-db42-aa05-c81f7f452634"_guid;
constexpr efi_guid_t guid_child_controller = "1d41f6f5-2c41-ddfb-e29b-b80e2ee83a85"_guid;
constexpr u32 kChildren = 4;
int interface1, interface2;
efi_handle_t handle_controller, handle_driver, handle_child_controller[kChildren];
bool allow_removal;

struct OpenRecords {
  efi_open_protocol_info_entry *entries;
  size_t count;
  efi_status_t status;
};
OpenRecords open_records() {
  OpenRecords records{};
  records.status =
      efi_st.boot->open_protocol_information(handle_controller, &guid_controller, &records.entries, &records.count);
  return records;
}
bool is_child(const efi_open_protocol_info_entry &entry) {
  return entry.attributes & EFI_OPEN_PROTOCOL_BY_CHILD_CONTROLLER;
}
efi_status_t free_records(const OpenRecords &records) {
  efi_status_t status = records.entries ? efi_st.boot->free_pool(records.entries) : EFI_SUCCESS;
  if (status) efi_st_error("Cannot free buffer\n");
  return status;
}

efi_status_t count_child_controllers(u32 &count) {
  // Zero even when the query fails, as it does once the protocol is gone; check_uninstalling
  // relies on that.
  count = 0;
  OpenRecords records = open_records();
  if (records.status) return records.status;
  for (size_t i = 0; i < records.count; ++i) count += is_child(records.entries[i]);
  return free_records(records);
}

efi_status_t close_controller() {
  return efi_st.boot->close_protocol(handle_controller, &guid_controller, handle_driver, handle_controller);
}

efi_status_t open_controller(efi_handle_t controller) {
  void *interface;
  efi_status_t status = efi_st.boot->open_protocol(controller, &guid_controller, &interface, handle_driver, controller,
                                                   EFI_OPEN_PROTOCOL_BY_DRIVER);
  // When stop refuses with EFI_DEVICE_ERROR, the driver still holds the protocol. The reconnection
  // that follows then gets EFI_ALREADY_STARTED, which has to count as success or no new children
  // would appear.
  if (status == EFI_SUCCESS || status == EFI_ALREADY_STARTED) return EFI_SUCCESS;
  return status == EFI_ACCESS_DENIED ? status : EFI_UNSUPPORTED;
}

// Opens the protocol as a trial and closes it again, which also drops an open left by a refused
// stop. start can then open it afresh.
efi_status_t supported(efi_driver_binding_protocol *, efi_handle_t controller, efi_device_path *) {
  if (efi_status_t status = open_controller(controller)) return status;
  return efi_st.boot->close_protocol(controller, &guid_controller, handle_driver, controller) ? EFI_UNSUPPORTED
                                                                                              : EFI_SUCCESS;
}

efi_status_t start(efi_driver_binding_protocol *, efi_handle_t controller, efi_device_path *) {
  if (efi_status_t status = open_controller(controller)) return status;
  for (efi_handle_t &child : handle_child_controller) {
    // A null handle makes the firmware create a new one, instead of adding the protocol to a
    // handle from an earlier connection.
    child = nullptr;
    if (efi_st.boot->install_protocol_interface(&child, &guid_child_controller, EFI_NATIVE_INTERFACE, nullptr))
      return efi_status_t(efi_st_error("InstallProtocolInterface failed\n"));
    void *interface;
    // This open makes the new handle a child: it adds the record that is_child recognizes. The
    // child is agent and controller at once, so disconnect_child must pass it twice as well.
    if (efi_st.boot->open_protocol(controller, &guid_controller, &interface, child, child,
                                   EFI_OPEN_PROTOCOL_BY_CHILD_CONTROLLER))
      return efi_status_t(efi_st_error("OpenProtocol failed\n"));
  }
  return EFI_SUCCESS;
}

efi_status_t disconnect_child(efi_handle_t child) {
  // Must come first. The handle vanishes with its last protocol, and could then no longer be named
  // as the agent.
  if (efi_status_t status = efi_st.boot->close_protocol(handle_controller, &guid_controller, child, child)) {
    efi_st_error("Cannot close protocol\n");
    return status;
  }
  efi_status_t status = efi_st.boot->uninstall_protocol_interface(child, &guid_child_controller, nullptr);
  if (status) efi_st_error("Cannot uninstall protocol interface\n");
  return status;
}

efi_status_t disconnect_all_children() {
  OpenRecords records = open_records();
  if (records.status) {
    efi_st_error("OpenProtocolInformation failed\n");
    return records.status;
  }
  efi_status_t status = EFI_SUCCESS;
  // The records are a snapshot, so closing children doesn't disturb the loop. With 5 records, the
  // driver's and four children's, i runs from 4 down to 0; with none the body is skipped.
  for (size_t i = records.count; i-- && !status;) {
    if (is_child(records.entries[i])) status = disconnect_child(records.entries[i].agent_handle);
  }
  efi_status_t freed = free_records(records);
  return status ? status : freed;
}

// With children given, destroys just those and leaves the controller open. Without, destroys
// whatever children are left and then releases the controller, unless allow_removal is false.
efi_status_t stop(efi_driver_binding_protocol *, efi_handle_t, size_t child_count, efi_handle_t *children) {
  if (child_count) {
    for (size_t i = 0; i < child_count; ++i) {
      if (efi_status_t status = disconnect_child(children[i])) return status;
    }
    return EFI_SUCCESS;
  }
  if (efi_status_t status = disconnect_all_children()) return status;
  if (!allow_removal) return EFI_DEVICE_ERROR;
  efi_status_t status = close_controller();
  if (status) efi_st_error("Cannot close protocol\n");
  return status;
}

// ConnectController tries bindings with a higher version first, so the largest value puts this
// driver ahead of lower ones.
efi_driver_binding_protocol binding_interface = {
    .supported = supported, .start = start, .stop = stop, .version = 0xffffffff};

int set_up() {
  handle_controller = handle_driver = nullptr;
  allow_removal = false;
  if (efi_st.boot->install_protocol_interface(&handle_controller, &guid_controller, EFI_NATIVE_INTERFACE,
                                              &interface1) ||
      efi_st.boot->install_protocol_interface(&handle_driver, &efi_guid_driver_binding_protocol, EFI_NATIVE_INTERFACE,
                                              &binding_interface))
    return efi_st_error("InstallProtocolInterface failed\n");
  return 0;
}

int check_children() {
  u32 count;
  if (!count_child_controllers(count) && count == kChildren) return 0;
  return efi_st_error("Number of children %u != %u\n", count, kChildren);
}

int connect() {
  if (efi_st.boot->connect_controller(handle_controller, nullptr, nullptr, true))
    return efi_st_error("Failed to connect controller\n");
  return check_children();
}

int check_disconnecting() {
  u32 count;
  // Works while allow_removal is still false, because stop returns before it looks at the flag
  // when it is given a child.
  if (efi_st.boot->disconnect_controller(handle_controller, handle_driver, handle_child_controller[1]))
    return efi_st_error("Failed to disconnect child controller\n");
  if (count_child_controllers(count) || count != kChildren - 1)
    return efi_st_error("Destroying single child controller failed\n");
  allow_removal = true;
  if (efi_st.boot->disconnect_controller(handle_controller, nullptr, nullptr))
    return efi_st_error("Failed to disconnect controller\n");
  if (count_child_controllers(count) || count) return efi_st_error("Destroying child controllers failed\n");
  return 0;
}

int check_reinstalling() {
  if (!efi_st.boot->uninstall_protocol_interface(handle_controller, &guid_controller, &interface2))
    return efi_st_error("Interface not checked when uninstalling protocol\n");
  // Reinstalling disconnects the driver, swaps the interface and connects again. allow_removal is
  // still true from check_disconnecting, so stop agrees, and the four children counted next are
  // new.
  if (efi_st.boot->reinstall_protocol_interface(handle_controller, &guid_controller, &interface1, &interface2))
    return efi_st_error("Failed to reinstall protocols\n");
  return check_children();
}

int check_uninstalling() {
  allow_removal = false;
  if (efi_st.boot->uninstall_protocol_interface(handle_controller, &guid_controller, &interface1) != EFI_NOT_FOUND)
    return efi_st_error("Interface not checked when uninstalling protocol\n");
  // stop destroys the children but then refuses, so the firmware must keep the protocol and report
  // EFI_ACCESS_DENIED.
  if (efi_st.boot->uninstall_protocol_interface(handle_controller, &guid_controller, &interface2) != EFI_ACCESS_DENIED)
    return efi_st_error("Uninstall protocol interface failed\n");
  if (check_children()) return 1;  // new ones: the driver was connected again
  allow_removal = true;
  if (efi_st.boot->uninstall_protocol_interface(handle_controller, &guid_controller, &interface2))
    return efi_st_error("Failed to uninstall protocols\n");
  u32 count;
  // Here the query itself has to fail, as the controller no longer has the protocol.
  if (!count_child_controllers(count) || count) return efi_st_error("Uninstall failed\n");
  return 0;
}

int execute() {
  return connect() || check_disconnecting() || connect() || check_reinstalling() || check_uninstalling();
}

int tear_down() {
  // Null if set_up failed before it installed the driver binding.
  if (handle_driver &&
      efi_st.boot->uninstall_protocol_interface(handle_driver, &efi_guid_driver_binding_protocol, &binding_interface))
    return efi_st_error("Failed to uninstall protocols\n");
  return 0;
}

}  // namespace

EFI_UNIT_TEST(controllers) = {.name = "controllers", .setup = set_up, .execute = execute, .teardown = tear_down};

}  // namespace tarn
