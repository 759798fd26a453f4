/*
 * Tests the handles and protocols that UEFI drivers share: installing and removing protocols,
 * opening them with conflicting attributes, connecting drivers and announcing new interfaces. The
 * tests compare status codes, then look up handles and protocols to see that failed calls left
 * nothing behind. Handles are kept in one global list, so each test deletes those it created,
 * unless removing the last protocol has already done so.
 */
#include <cstring>

#include "efi/api/device_path.h"
#include "efi/api/driver_binding.h"
#include "efi/core/controller.h"
#include "efi/core/event.h"
#include "efi/core/object.h"
#include "efi/core/protocol_notify.h"
#include "efi/memory/pool_owner.h"
#include "uefi_memory.h"

namespace tarn {
namespace {

constexpr efi_guid_t kFirst = "11111111-0000-0000-0000-000000000000"_guid;
constexpr efi_guid_t kSecond = "22222222-0000-0000-0000-000000000000"_guid;
int first, second;  // serve as interfaces of protocols; only their addresses matter

struct Protocols : UefiMemory {
  static efi_handle_t create() {
    efi_handle_t handle = nullptr;
    EXPECT_EQ(efi_create_handle(&handle), EFI_SUCCESS);
    return handle;
  }
  // The handle also serves as the controller. Closing must name the same agent and controller to
  // match this open.
  static efi_status_t open(efi_handle_t handle, efi_handle_t agent, u32 attributes) {
    void *interface;
    return efi_open_protocol(handle, &kFirst, &interface, agent, handle, attributes);
  }
};

TEST_F(Protocols, AreInstalledTogetherOrNotAtAll) {
  // Each node's length leads to the next one: 4 bytes of header and 16 of GUID make 20. The end
  // node has only its header.
  struct {
    efi_device_path vendor;
    u8 guid[16];
    efi_device_path end;
  } path = {{1, 4, 20}, {7}, {0x7f, 0xff, 4}};
  efi_handle_t owner = nullptr, handle = nullptr;
  ASSERT_EQ(efi_install_multiple_protocol_interfaces(&owner, &efi_guid_device_path, &path, nullptr), EFI_SUCCESS);
  auto again = path;  // the same device path at another address
  // kFirst is valid, but the device path after it is refused. So kFirst must not remain installed,
  // and no handle may be returned for it.
  EXPECT_EQ(efi_install_multiple_protocol_interfaces(&handle, &kFirst, &first, &efi_guid_device_path, &again, nullptr),
            EFI_ALREADY_STARTED);
  EXPECT_EQ(handle, nullptr);

  // A handle that existed before the failed installation is kept, even without a protocol.
  handle = create();
  // A handle can hold a protocol only once, so the second kFirst fails and the first must be
  // rolled back.
  EXPECT_EQ(efi_install_multiple_protocol_interfaces(&handle, &kFirst, &first, &kFirst, &second, nullptr),
            EFI_INVALID_PARAMETER);
  ASSERT_EQ(efi_search_obj(handle), handle);
  EXPECT_EQ(efi_search_protocol(handle, &kFirst, nullptr), EFI_NOT_FOUND);

  ASSERT_EQ(efi_install_multiple_protocol_interfaces(&handle, &kFirst, &first, &kSecond, &second, nullptr),
            EFI_SUCCESS);
  EXPECT_EQ(efi_uninstall_multiple_protocol_interfaces(handle, &kFirst, &first, &kSecond, &first, nullptr),
            EFI_INVALID_PARAMETER);
  EXPECT_EQ(efi_interface<int>(handle, kFirst), &first) << "must be reinstalled after the error";
  EXPECT_EQ(efi_uninstall_multiple_protocol_interfaces(handle, &kFirst, &first, &kSecond, &second, nullptr),
            EFI_SUCCESS);
  EXPECT_EQ(efi_search_obj(handle), nullptr) << "the handle must be deleted with its last protocol";
  EXPECT_EQ(efi_delete_handle(owner), EFI_SUCCESS);
}

TEST_F(Protocols, ConflictingOpensAreRejected) {
  constexpr u32 kDriver = EFI_OPEN_PROTOCOL_BY_DRIVER, kExclusive = EFI_OPEN_PROTOCOL_EXCLUSIVE,
                kLook = EFI_OPEN_PROTOCOL_GET_PROTOCOL;
  // One agent opens with `present`, then the same or another agent opens with `wanted`. Merely
  // getting the protocol conflicts with nothing here. An open without attributes or with an
  // unknown one is invalid.
  struct {
    u32 present, wanted;
    bool same_agent;
    efi_status_t status;
  } cases[] = {
      {kLook, kDriver, false, EFI_SUCCESS},
      {kDriver, kLook, false, EFI_SUCCESS},
      {kDriver, kDriver, true, EFI_ALREADY_STARTED},
      {kDriver, kDriver, false, EFI_ACCESS_DENIED},
      {kExclusive, kExclusive, false, EFI_ACCESS_DENIED},
      {kExclusive, kDriver, false, EFI_ACCESS_DENIED},
      {kDriver | kExclusive, kExclusive, false, EFI_ACCESS_DENIED},
      {kDriver, kExclusive, false, EFI_ACCESS_DENIED},  // the driver of this protocol can't be disconnected
      {kLook, 0, false, EFI_INVALID_PARAMETER},
      {kLook, 0x40, false, EFI_INVALID_PARAMETER},
  };
  for (auto &c : cases) {
    efi_handle_t handle = create(), one = create(), other = create();
    ASSERT_EQ(efi_add_protocol(handle, &kFirst, &first), EFI_SUCCESS);
    ASSERT_EQ(open(handle, one, c.present), EFI_SUCCESS);
    EXPECT_EQ(open(handle, c.same_agent ? one : other, c.wanted), c.status) << &c - cases;
    // Closes for both agents, whatever the second open returned, so the results are ignored. No
    // open may remain when the handles are deleted.
    efi_close_protocol(handle, &kFirst, one, handle);
    efi_close_protocol(handle, &kFirst, other, handle);
    for (efi_handle_t used : {handle, one, other}) EXPECT_EQ(efi_delete_handle(used), EFI_SUCCESS);
  }
  EXPECT_EQ(open(create(), nullptr, kLook), EFI_UNSUPPORTED);
  // The handle from the line above wasn't kept. This finds it as the last object in the list,
  // which requires that new handles are appended and no other was created since.
  efi_delete_handle(container_of<&efi_object::link>(efi_obj_list.prev));
}

// A fake UEFI driver for controllers with the protocol `kFirst`.
struct Driver {
  // This has to stay the first member, because of() turns a pointer to the binding into a pointer
  // to the driver.
  efi_driver_binding_protocol binding{supported, start, stop};
  efi_handle_t handle = nullptr;
  bool stays = false;
  int stops = 0;

  Driver() {
    (void)efi_install_multiple_protocol_interfaces(&handle, &efi_guid_driver_binding_protocol, &binding, nullptr);
  }
  ~Driver() { efi_delete_handle(handle); }

  static Driver &of(efi_driver_binding_protocol *self) { return *reinterpret_cast<Driver *>(self); }
  static efi_status_t supported(efi_driver_binding_protocol *, efi_handle_t controller, efi_device_path *) {
    return efi_search_protocol(controller, &kFirst, nullptr);
  }
  // The open with EFI_OPEN_PROTOCOL_BY_DRIVER is the only trace of the connection, as the driver
  // keeps no list of its controllers. It also makes such opens by other agents fail.
  static efi_status_t start(efi_driver_binding_protocol *self, efi_handle_t controller, efi_device_path *) {
    void *interface;
    return efi_open_protocol(controller, &kFirst, &interface, of(self).handle, controller, EFI_OPEN_PROTOCOL_BY_DRIVER);
  }
  // Counts refused requests too. If it doesn't refuse, it closes what start() opened, with the
  // same agent and controller.
  static efi_status_t stop(efi_driver_binding_protocol *self, efi_handle_t controller, size_t, efi_handle_t *) {
    ++of(self).stops;
    if (of(self).stays) return EFI_DEVICE_ERROR;
    return efi_close_protocol(controller, &kFirst, of(self).handle, controller);
  }
};

TEST_F(Protocols, DriversComeAndGoWithTheirControllers) {
  Driver driver;
  efi_handle_t controller = create(), agent = create();
  EXPECT_EQ(efi_connect_controller(controller, nullptr, nullptr, true), EFI_NOT_FOUND);
  ASSERT_EQ(efi_add_protocol(controller, &kFirst, &first), EFI_SUCCESS);
  ASSERT_EQ(efi_connect_controller(controller, nullptr, nullptr, true), EFI_SUCCESS);
  EXPECT_EQ(open(controller, agent, EFI_OPEN_PROTOCOL_BY_DRIVER), EFI_ACCESS_DENIED);

  // Opening a protocol exclusively disconnects its driver.
  EXPECT_EQ(open(controller, agent, EFI_OPEN_PROTOCOL_EXCLUSIVE), EFI_SUCCESS);
  EXPECT_EQ(driver.stops, 1);
  EXPECT_EQ(efi_uninstall_protocol(controller, &kFirst, &first, false), EFI_ACCESS_DENIED) << "it is in use";
  efi_close_protocol(controller, &kFirst, agent, controller);
  ASSERT_EQ(efi_connect_controller(controller, nullptr, nullptr, true), EFI_SUCCESS);

  driver.stays = true;
  // Removing a protocol first disconnects its driver. While stop() returns an error, the protocol
  // must stay in place.
  EXPECT_EQ(efi_uninstall_protocol(controller, &kFirst, &first, false), EFI_ACCESS_DENIED);
  EXPECT_EQ(efi_search_protocol(controller, &kFirst, nullptr), EFI_SUCCESS);
  driver.stays = false;
  EXPECT_EQ(efi_uninstall_protocol(controller, &kFirst, &first, false), EFI_SUCCESS);
  EXPECT_EQ(efi_search_obj(controller), nullptr);
  efi_delete_handle(agent);
}

TEST_F(Protocols, InstallationsAreAnnouncedOnce) {
  efi_event *event;
  ASSERT_EQ(efi_create_event(0, 0, nullptr, nullptr, nullptr, &event), EFI_SUCCESS);
  void *registration, *interface;
  ASSERT_EQ(efi_register_protocol_notify(&kFirst, event, &registration), EFI_SUCCESS);
  EXPECT_EQ(efi_locate_protocol(&kFirst, registration, &interface), EFI_NOT_FOUND);
  efi_handle_t one = create(), other = create();
  (void)efi_add_protocol(one, &kFirst, &first);
  EXPECT_TRUE(event->is_signaled);
  (void)efi_add_protocol(other, &kFirst, &second);

  size_t size = 0;
  // This call only reports the needed size and must not consume the announcement, since the next
  // call still has to return `one`. The size must be that of a single handle, because `found` has
  // room for no more.
  EXPECT_EQ(efi_locate_handle(BY_REGISTER_NOTIFY, nullptr, registration, &size, nullptr), EFI_BUFFER_TOO_SMALL);
  efi_handle_t found;
  EXPECT_EQ(efi_locate_handle(BY_REGISTER_NOTIFY, nullptr, registration, &size, &found), EFI_SUCCESS);
  EXPECT_EQ(found, one);
  EXPECT_EQ(efi_delete_handle(other), EFI_SUCCESS);
  EXPECT_EQ(efi_locate_protocol(&kFirst, registration, &interface), EFI_NOT_FOUND) << "its handle is gone";
  efi_delete_handle(one);
  efi_close_event(event);
  EXPECT_EQ(efi_locate_protocol(&kFirst, registration, &interface), EFI_INVALID_PARAMETER)
      << "the registration must end with its event";
}

}  // namespace
}  // namespace tarn
