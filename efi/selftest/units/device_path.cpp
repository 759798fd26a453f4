// Converts device paths to strings, and finds the device for a path.
#include <cstring>
#include <string_view>

#include "efi/selftest/units/program_image.h"

namespace tarn {
namespace {

// Checks the firmware's conversion of device paths and single nodes to text, and its search for
// the device that matches a path best. set_up puts three nested paths on three handles, each path
// being the one before plus a node, and leaves the private protocol off the longest.
// check_locating needs that gap: the full path can't match, so the search must fall back to the
// second handle. Paths and handles are shared through static arrays, whose null entries tell
// tear_down what was never created.
constexpr efi_guid_t guid_vendor1 = "dbca4c98-6cb0-694d-0872-819c650cbbb1"_guid;
constexpr efi_guid_t guid_vendor2 = "dbca4c98-6cb0-694d-0872-819c650cbba2"_guid;
constexpr efi_guid_t guid_vendor3 = "dbca4c98-6cb0-694d-0872-819c650cbbc3"_guid;
constexpr efi_guid_t guid_protocol = "dbca4c98-6cb0-694d-0872-819c650cbb7d"_guid;
int interface;

// Device paths of one, two and three nodes, each on a handle. The last handle lacks the private protocol.
constexpr int kPaths = 3;
efi_device_path *paths[kPaths];
efi_handle_t handles[kPaths];
constexpr int kWithProtocol = 2;

efi_device_path_to_text_protocol *to_text;

int create_path(int i) {
  const efi_device_path_vendor nodes[] = {vendor_node(guid_vendor1), vendor_node(guid_vendor2),
                                          vendor_node(guid_vendor3)};
  // A vendor node without data takes 20 bytes, so path 2 has 3 * 20 = 60 bytes of nodes and 4 of
  // end node.
  size_t size = size_t(i + 1) * sizeof nodes[0];
  auto *path = efi_st_allocate<char>(size + sizeof kEndNode);
  if (!path) return efi_st_error("Out of memory\n");
  efi_st.boot->copy_mem(path, nodes, size);
  efi_st.boot->copy_mem(path + size, &kEndNode, sizeof kEndNode);
  paths[i] = reinterpret_cast<efi_device_path *>(path);
  return 0;
}

int install(efi_handle_t &handle, const efi_guid_t &guid, void *what) {
  return efi_st.boot->install_protocol_interface(&handle, &guid, EFI_NATIVE_INTERFACE, what)
             ? efi_st_error("InstallProtocolInterface failed\n")
             : 0;
}

int set_up() {
  // Cleared before anything can fail, so that tear_down doesn't act on leftovers of an earlier
  // run.
  for (int i = 0; i < kPaths; ++i) paths[i] = nullptr, handles[i] = nullptr;
  to_text = efi_st_locate<efi_device_path_to_text_protocol>(efi_guid_device_path_to_text_protocol);
  if (!to_text) return efi_st_error("Device path to text protocol is not available.\n");
  for (int i = 0; i < kPaths; ++i) {
    if (create_path(i) || install(handles[i], efi_guid_device_path, paths[i])) return 1;
    if (i < kWithProtocol && install(handles[i], guid_protocol, &interface)) return 1;
  }
  return 0;
}

// Compares a string in pool memory with the expected one. Frees it if they are equal.
int check_text(char16_t *text, std::u16string_view expected, const char *missing, const char *name, const char *wrong) {
  if (!text) return efi_st_error("%s", missing);
  if (text != expected) {
    efi_st_printf("%s: %ps\n", name, text);
    return efi_st_error("%s", wrong);
  }
  return efi_st.boot->free_pool(text) ? efi_st_error("FreePool failed\n") : 0;
}

int check_path_text(const efi_device_path *path, const char *name, std::u16string_view expected, const char *wrong) {
  // The flags ask for the display form of the text and for no shortcut forms.
  return check_text(to_text->convert_device_path_to_text(const_cast<efi_device_path *>(path), true, false), expected,
                    "ConvertDevicePathToText failed\n", name, wrong);
}

int print_all_paths() {
  efi_handle_t *buffer;
  size_t count;
  if (efi_st.boot->locate_handle_buffer(BY_PROTOCOL, &efi_guid_device_path, nullptr, &count, &buffer))
    return efi_st_error("Cannot retrieve device path protocols.\n");
  efi_st_printf("Installed device path protocols:\n");
  // This takes in handles that were not made here and whose paths are unknown, so the text is
  // printed and not compared.
  for (efi_handle_t handle : std::span{buffer, count}) {
    auto *path = efi_st_open<efi_device_path>(handle, efi_guid_device_path);
    if (!path) return efi_st_error("Cannot open device path protocol.\n");
    char16_t *text = to_text->convert_device_path_to_text(path, true, false);
    if (!text) return efi_st_error("ConvertDevicePathToText failed\n");
    efi_st_printf("%ps\n", text);
    if (efi_st.boot->free_pool(text)) return efi_st_error("FreePool failed\n");
  }
  return efi_st.boot->free_pool(buffer) ? efi_st_error("FreePool failed\n") : 0;
}

int check_several_instances() {
  constexpr efi_device_path instance_end{DEVICE_PATH_TYPE_END, DEVICE_PATH_SUB_TYPE_INSTANCE_END, 4};
  constexpr efi_device_path sd{DEVICE_PATH_TYPE_MESSAGING_DEVICE, DEVICE_PATH_SUB_TYPE_MSG_SD, 5};
  struct Instance {
    efi_device_path_sd_mmc_path card;
    efi_device_path end;
  };
  // Nodes are found by adding up lengths, so they have to lie without gaps: 5 bytes of card and 4
  // of end node per instance. An instance end becomes a comma, and kEndNode after the last card
  // ends the whole path.
  constexpr Instance multi_part_dp[] = {{{sd, 0}, instance_end}, {{sd, 1}, instance_end}, {{sd, 2}, kEndNode}};
  return check_path_text(as_device_path(multi_part_dp), "multi_part_dp", u"/SD(0),/SD(1),/SD(2)",
                         "Incorrect text from ConvertDevicePathToText\n");
}

// The name fills its node without a terminating zero, and the memory after the node looks like more of the name.
int check_unterminated_name() {
  // The length of 16 is 4 bytes of head and 6 characters of 2 bytes. A conversion that looked for
  // a zero instead of using the length would return q-tarn.bin.
  constexpr struct {
    efi_device_path head;
    char16_t name[6];
    char16_t behind[5];
  } node{{DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH, 16},
         {u'q', u'-', u't', u'a', u'r', u'n'},
         u".bin"};
  return check_text(to_text->convert_device_node_to_text(as_device_path(node), true, false), u"q-tarn",
                    "ConvertDeviceNodeToText failed\n", "dp_node", "Incorrect conversion by ConvertDeviceNodeToText\n");
}

int check_locating() {
  // A copy of the pointer, since LocateDevicePath moves it past the matched nodes. It ends up
  // inside paths[2], at the third vendor node, and must not be freed.
  efi_device_path *remaining = paths[2];
  efi_handle_t handle;
  if (efi_st.boot->locate_device_path(&guid_protocol, &remaining, &handle))
    return efi_st_error("LocateDevicePath failed\n");
  // handles[0] matches one node and handles[1] two; the longer match has to win.
  if (handle != handles[1]) return efi_st_error("LocateDevicePath returned wrong handle\n");
  return check_path_text(remaining, "remaining device path", u"/VenHw(dbca4c98-6cb0-694d-0872-819c650cbbc3)",
                         "LocateDevicePath: wrong remaining device path\n");
}

int execute() {
  return print_all_paths() ||
         check_path_text(paths[1], "dp2",
                         u"/VenHw(dbca4c98-6cb0-694d-0872-819c650cbbb1)/VenHw(dbca4c98-6cb0-694d-0872-819c650cbba2)",
                         "Incorrect text from ConvertDevicePathToText\n") ||
         check_several_instances() || check_unterminated_name() || check_locating();
}

int tear_down() {
  int result = 0;
  for (int i = 0; i < kPaths; ++i) {
    // If an uninstall fails, the handle may still refer to the path, so the path isn't freed.
    // Without a handle there is nothing to uninstall, and only the path is released. The loop goes
    // on after an error to clean up the remaining entries.
    if (handles[i] &&
        ((i < kWithProtocol && efi_st.boot->uninstall_protocol_interface(handles[i], &guid_protocol, &interface)) ||
         efi_st.boot->uninstall_protocol_interface(handles[i], &efi_guid_device_path, paths[i]))) {
      result = efi_st_error("UninstallProtocolInterface failed\n");
    } else if (paths[i] && efi_st.boot->free_pool(paths[i])) {
      result = efi_st_error("FreePool failed\n");
    }
  }
  return result;
}

}  // namespace

EFI_UNIT_TEST(devicepath) = {.name = "device path", .setup = set_up, .execute = execute, .teardown = tear_down};

}  // namespace tarn
