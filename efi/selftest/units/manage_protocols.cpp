// Installing, finding and removing protocol interfaces.
#include <algorithm>

#include "common/text/format.h"
#include "efi/core/bracket.h"
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

constexpr efi_guid_t guid1 = "2e7ca819-21d3-0a3a-f791-821f7a8367af"_guid;
constexpr efi_guid_t guid2 = "f909f2bb-90a8-0d77-940c-3ea8ea38d66f"_guid;
constexpr efi_guid_t guid3 = "06d641a3-f4e7-e0c9-e78d-412d72a6b124"_guid;
int interface1, interface2, interface3, interface4;  // only their addresses matter
efi_handle_t handle1, handle2;

int set_up() {
  handle1 = handle2 = nullptr;
  if (efi_st.boot->install_protocol_interface(&handle1, &guid3, EFI_NATIVE_INTERFACE, &interface3))
    return efi_st_error("InstallProtocolInterface failed\n");
  if (!handle1) return efi_st_error("InstallProtocolInterface failed to create handle\n");
  efi_handle_t handle = handle1;
  if (efi_st.boot->install_protocol_interface(&handle, &guid1, EFI_NATIVE_INTERFACE, &interface1))
    return efi_st_error("InstallProtocolInterface failed\n");
  if (handle != handle1) return efi_st_error("InstallProtocolInterface failed to use handle\n");
  if (efi_st.boot->install_multiple_protocol_interfaces(&handle2, &guid1, &interface4, &guid2, &interface2, nullptr))
    return efi_st_error("InstallMultipleProtocolInterfaces failed\n");
  if (!handle2 || handle1 == handle2)
    return efi_st_error("InstallMultipleProtocolInterfaces failed to create handle\n");
  return 0;
}

bool holds_both(std::span<const efi_handle_t> handles) {
  return std::ranges::find(handles, handle1) != handles.end() && std::ranges::find(handles, handle2) != handles.end();
}

int check_handle_protocol() {
  void *interface;
  if (efi_st.boot->handle_protocol(handle1, &guid3, &interface))
    return efi_st_error("HandleProtocol failed to retrieve interface\n");
  if (interface != &interface3) return efi_st_error("HandleProtocol returned wrong interface\n");
  if (!efi_st.boot->handle_protocol(handle1, &guid2, &interface))
    return efi_st_error("HandleProtocol returned not installed interface\n");
  return 0;
}

int check_all_handles() {
  efi_handle_t *buffer;
  size_t count;
  if (efi_st.boot->locate_handle_buffer(ALL_HANDLES, nullptr, nullptr, &count, &buffer))
    return efi_st_error("LocateHandleBuffer with AllHandles failed\n");
  if (!holds_both({buffer, count})) return efi_st_error("LocateHandleBuffer failed to locate new handle\n");
  return efi_st.boot->free_pool(buffer) ? efi_st_error("FreePool failed\n") : 0;
}

// One of the three interfaces isn't installed, so none of them may be removed.
int check_refused_removal() {
  efi_status_t status = efi_st.boot->uninstall_multiple_protocol_interfaces(handle2, &guid1, &interface4, &guid2,
                                                                            &interface2, &guid3, &interface3, nullptr);
  if (status == EFI_INVALID_PARAMETER) return 0;
  {
    EfiEntry entry;  // printf() isn't called through the tables, so it needs the loader's global data
    printf("%lx", status);
  }
  return efi_st_error("UninstallMultipleProtocolInterfaces did not catch error\n");
}

int check_both_still_there() {
  efi_handle_t *buffer;
  size_t count;
  if (efi_st.boot->locate_handle_buffer(BY_PROTOCOL, &guid1, nullptr, &count, &buffer))
    return efi_st_error("LocateHandleBuffer failed to locate new handles\n");
  if (count != 2) return efi_st_error("UninstallMultipleProtocolInterfaces deleted handle\n");
  if (!holds_both({buffer, count})) return efi_st_error("LocateHandleBuffer failed to locate new handle\n");

  size_t size = count * sizeof *buffer;
  efi_st.boot->set_mem(buffer, size, 0);
  if (efi_st.boot->locate_handle(BY_PROTOCOL, &guid1, nullptr, &size, buffer))
    return efi_st_error("LocateHandle with ByProtocol failed\n");
  if (size != count * sizeof *buffer || !holds_both({buffer, count}))
    return efi_st_error("LocateHandle failed to locate new handles\n");
  return efi_st.boot->free_pool(buffer) ? efi_st_error("FreePool failed\n") : 0;
}

int check_locate_protocol() {
  void *interface;
  if (efi_st.boot->locate_protocol(&guid1, nullptr, &interface)) return efi_st_error("LocateProtocol failed\n");
  if (interface != &interface1 && interface != &interface4)
    return efi_st_error("LocateProtocol failed to locate protocol\n");
  return 0;
}

int check_removal_of_handle2() {
  if (efi_st.boot->uninstall_multiple_protocol_interfaces(handle2, &guid1, &interface4, &guid2, &interface2, nullptr))
    return efi_st_error("UninstallMultipleProtocolInterfaces failed\n");
  efi_handle_t *buffer;
  size_t count;
  if (efi_st.boot->locate_handle_buffer(BY_PROTOCOL, &guid1, nullptr, &count, &buffer))
    return efi_st_error("LocateHandleBuffer failed\n");
  if (count != 1) return efi_st_error("UninstallMultipleProtocolInterfaces failed to uninstall protocols\n");
  if (buffer[0] != handle1) return efi_st_error("Failed to locate new handle\n");
  return efi_st.boot->free_pool(buffer) ? efi_st_error("FreePool failed\n") : 0;
}

int check_protocols_of_handle1() {
  efi_guid_t **protocols;
  size_t count;
  if (efi_st.boot->protocols_per_handle(handle1, &protocols, &count) || count != 2 ||
      !((*protocols[0] == guid1 && *protocols[1] == guid3) || (*protocols[0] == guid3 && *protocols[1] == guid1)))
    return efi_st_error("Failed to get protocols per handle\n");
  return efi_st.boot->free_pool(protocols) ? efi_st_error("FreePool failed\n") : 0;
}

int check_removal_of_handle1() {
  void *interface;
  if (efi_st.boot->uninstall_protocol_interface(handle1, &guid1, &interface1) ||
      !efi_st.boot->handle_protocol(handle1, &guid1, &interface) ||
      efi_st.boot->uninstall_protocol_interface(handle1, &guid3, &interface3))
    return efi_st_error("UninstallProtocolInterface failed\n");
  return 0;
}

int execute() {
  return check_handle_protocol() || check_all_handles() || check_refused_removal() || check_both_still_there() ||
         check_locate_protocol() || check_removal_of_handle2() || check_protocols_of_handle1() ||
         check_removal_of_handle1();
}

}  // namespace

EFI_UNIT_TEST(protserv) = {
    .name = "manage protocols", .setup = set_up, .execute = execute, .teardown = efi_st_nothing_to_do};

}  // namespace tarn
