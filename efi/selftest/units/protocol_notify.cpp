// Notifications about new protocol interfaces.
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

// Only guid1 is registered for notification. guid2 is installed later to show that another
// protocol leaves notify_count at 0.
constexpr efi_guid_t guid1 = "2e7ca819-21d3-0a3a-f791-821f7a8367af"_guid;
constexpr efi_guid_t guid2 = "f909f2bb-90a8-0d77-940c-3ea8ea38d66f"_guid;
int interface1, interface2;
efi_handle_t handle1, handle2;
efi_event *event;

// State shared by notify and the checks. handle_count keeps growing through the whole test,
// whereas notify_count is set back to 0 before each install or reinstall.
struct {
  void *registration_key;
  size_t notify_count, handle_count;
  efi_handle_t *handles;
  efi_status_t ret;
} context;

// Asks for handles until the call fails, so `ret` ends up holding the status that stopped the
// loop; execute expects it to be EFI_NOT_FOUND. Each successful call replaces `handles`, the pool
// buffer that free_handles releases.
void notify(efi_event *, void *) {
  ++context.notify_count;
  for (;;) {
    efi_handle_t *handles;
    size_t count;
    context.ret =
        efi_st.boot->locate_handle_buffer(BY_REGISTER_NOTIFY, nullptr, context.registration_key, &count, &handles);
    if (context.ret) return;
    context.handle_count += count;
    context.handles = handles;
  }
}

// Both handles start as null so that the first install on each creates a new handle. `event`
// starts as null so that tear_down can tell whether there is anything to close.
int set_up() {
  context = {};
  handle1 = handle2 = nullptr;
  event = nullptr;
  if (efi_st.boot->create_event(EVT_NOTIFY_SIGNAL, TPL_CALLBACK, notify, &context, &event))
    return efi_st_error("could not create event\n");
  if (efi_st.boot->register_protocol_notify(&guid1, event, &context.registration_key))
    return efi_st_error("could not register event\n");
  return 0;
}

// Checks that there was one notification, and that `handles` handles have been found in total.
int check_notified(size_t handles, const char *not_notified, const char *too_often) {
  if (!context.notify_count) return efi_st_error("%s", not_notified);
  if (context.notify_count > 1) return efi_st_error("%s", too_often);
  if (context.handle_count != handles) return efi_st_error("LocateHandle failed\n");
  return 0;
}
int check_install_notified(size_t handles) {
  return check_notified(handles, "install was not notified\n", "install was notified too often\n");
}

// Releases the buffer from the latest successful search, so it is called once after a step that
// notified, before the next such step replaces the pointer.
int free_handles() { return efi_st.boot->free_pool(context.handles) ? efi_st_error("FreePool failed\n") : 0; }

// A null `handle` makes the firmware create one and store it there; otherwise the protocol is
// added to the existing handle. The interface is interface1 for either GUID.
int install(efi_handle_t &handle, const efi_guid_t &guid) {
  context.notify_count = 0;
  return efi_st.boot->install_protocol_interface(&handle, &guid, EFI_NATIVE_INTERFACE, &interface1)
             ? efi_st_error("could not install interface\n")
             : 0;
}

// Compares addresses, not values: interface1 and interface2 both contain 0, so only the pointer
// tells them apart.
int check_interface(int *expected, const char *not_found, const char *wrong) {
  int *interface = efi_st_open<int>(handle1, guid1);
  if (!interface) return efi_st_error("%s", not_found);
  return interface == expected ? 0 : efi_st_error("%s", wrong);
}

int check_reinstall() {
  context.notify_count = 0;
  if (efi_st.boot->reinstall_protocol_interface(handle1, &guid1, &interface1, &interface2))
    return efi_st_error("could not reinstall interface\n");
  // The expected 2 is a running total: one handle from the first install and one from this
  // reinstall.
  return check_notified(2, "reinstall was not notified\n", "reinstall was notified too often\n") || free_handles() ||
         check_interface(&interface2, "Cannot find reinstalled protocol on handle\n",
                         "Wrong interface after reinstall\n");
}

int execute() {
  if (install(handle1, guid1) || check_install_notified(1) ||
      check_interface(&interface1, "Cannot find installed protocol on handle\n", "Wrong interface after install\n") ||
      free_handles())
    return 1;
  if (install(handle1, guid2)) return 1;
  if (context.notify_count) return efi_st_error("wrong protocol was notified\n");
  if (check_reinstall()) return 1;
  // Now the total is 3, as handle2 adds one to the two found through handle1.
  if (install(handle2, guid1) || check_install_notified(3)) return 1;
  if (context.ret != EFI_NOT_FOUND) return efi_st_error("LocateHandle did not return EFI_NOT_FOUND\n");
  if (free_handles()) return 1;
  // Each GUID must be paired with its current interface: on handle1, guid1 has belonged to
  // interface2 since the reinstall, while guid2 still has interface1. The null pointer ends the
  // list.
  if (efi_st.boot->uninstall_multiple_protocol_interfaces(handle1, &guid1, &interface2, &guid2, &interface1, nullptr) ||
      efi_st.boot->uninstall_multiple_protocol_interfaces(handle2, &guid1, &interface1, nullptr))
    return efi_st_error("UninstallMultipleProtocolInterfaces failed\n");
  return 0;
}

int tear_down() { return event && efi_st.boot->close_event(event) ? efi_st_error("could not close event\n") : 0; }

}  // namespace

EFI_UNIT_TEST(regprotnot) = {
    .name = "register protocol notify", .setup = set_up, .execute = execute, .teardown = tear_down};

}  // namespace tarn
