// Building and splitting device paths.
#include "efi/api/device_path.h"
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

// Builds longer and longer device paths with the firmware's utilities protocol and splits the last
// one again, checking sizes in bytes on the way. The functions that build a path return a new pool
// buffer, so execute can free the inputs as soon as no later step needs them. The expected sizes
// follow from the node lengths 21 and 17 in execute and the 4-byte end node, and have to change
// with them.
efi_device_path_utilities_protocol *dp_util;

int set_up() {
  dp_util = efi_st_locate<efi_device_path_utilities_protocol>(efi_guid_device_path_utilities_protocol);
  return dp_util ? 0 : efi_st_error("Device path utilities protocol is not available.\n");
}

int free(void *memory) { return efi_st.boot->free_pool(memory) ? efi_st_error("FreePool failed\n") : 0; }

int check_size(size_t size, size_t expected) {
  return size == expected ? 0 : efi_st_error("Wrong device path length %u, expected %u\n", u32(size), u32(expected));
}
int check_path_size(const efi_device_path *path, size_t expected) {
  return check_size(dp_util->get_device_path_size(path), expected);
}

int create_single_node_path(u16 length, efi_device_path *&path) {
  efi_device_path *node =
      dp_util->create_device_node(DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH, length);
  if (!node) return efi_st_error("CreateDeviceNode failed\n");
  path = dp_util->append_device_node(nullptr, node);
  if (!path) return efi_st_error("AppendDeviceNode failed\n");
  // length includes the node's own 4-byte head, and the end node adds 4 more: 21 gives 25. The
  // path holds a copy of the node, so the node can go.
  return free(node) || check_path_size(path, length + sizeof(efi_device_path));
}

int check_without_path() {
  if (dp_util->is_device_path_multi_instance(nullptr))
    return efi_st_error("IsDevicePathMultiInstance(NULL) returned true\n");
  if (check_path_size(nullptr, 0)) return 1;
  if (dp_util->duplicate_device_path(nullptr)) return efi_st_error("DuplicateDevicePath(NULL) failed\n");
  // Joining nothing still yields a valid path, which consists of the end node alone.
  efi_device_path *path = dp_util->append_device_path(nullptr, nullptr);
  if (!path) return efi_st_error("AppendDevicePath(NULL, NULL) failed\n");
  return check_path_size(path, 4) || free(path);
}

// Splits a path of two instances, the first of 46 bytes and the second of 42.
int check_instances(efi_device_path *path) {
  efi_device_path *rest = path;
  size_t size = 0;
  // Returns a copy of the first instance and moves rest to the second, inside path. That is why
  // path is freed last.
  efi_device_path *instance = dp_util->get_next_device_path_instance(&rest, &size);
  if (!instance) return efi_st_error("GetNextDevicePathInstance failed\n");
  if (check_size(size, 46)) return 1;
  if (!rest) return efi_st_error("GetNextDevicePathInstance no 2nd instance\n");
  if (check_path_size(rest, 42) || free(instance)) return 1;
  instance = dp_util->get_next_device_path_instance(&rest, &size);
  if (!instance) return efi_st_error("GetNextDevicePathInstance failed\n");
  if (check_size(size, 42)) return 1;
  if (rest) return efi_st_error("GetNextDevicePathInstance did not signal end\n");
  return free(instance) || free(path);
}

int execute() {
  efi_device_path *p1, *p2;
  if (check_without_path() || create_single_node_path(21, p1) || create_single_node_path(17, p2)) return 1;

  efi_device_path *p3 = dp_util->append_device_path(p1, p2);
  if (!p3) return efi_st_error("AppendDevicePath failed\n");
  if (p3 == p1 || p3 == p2) return efi_st_error("AppendDevicePath reused buffer\n");
  // One of the two end nodes is dropped: 21 + 17 + 4 = 42.
  if (check_path_size(p3, 42) || free(p2)) return 1;

  efi_device_path *p4 = dp_util->append_device_node(p1, p3);  // appends only the first node of p3
  if (!p4) return efi_st_error("AppendDeviceNode failed\n");
  // The node of p1, the first node of p3 and an end node: 21 + 21 + 4 = 46.
  if (check_path_size(p4, 46) || free(p1)) return 1;
  if (dp_util->is_device_path_multi_instance(p4)) return efi_st_error("IsDevicePathMultiInstance returned true\n");

  efi_device_path *p5 = dp_util->append_device_path_instance(p4, p3);
  if (!p5) return efi_st_error("AppendDevicePathInstance failed\n");
  // Both parts keep an end node, the first one as separator between the instances: 46 + 42 = 88.
  if (check_path_size(p5, 88)) return 1;
  if (!dp_util->is_device_path_multi_instance(p5)) return efi_st_error("IsDevicePathMultiInstance returned false\n");
  return free(p4) || free(p3) || check_instances(p5);
}

}  // namespace

EFI_UNIT_TEST(dputil) = {.name = "device path utilities protocol", .setup = set_up, .execute = execute};

}  // namespace tarn
