// Test programs in pool memory, as if an application had read them from a file, and device paths to go with them.
#pragma once

#include "efi/api/device_path.h"
#include "efi/applications/applications.h"
#include "efi/selftest/unit_test.h"

namespace tarn {

struct ProgramImage {
  u8 *data;
  static constexpr size_t kSize = kSelfTestProgramSize;

  [[nodiscard]] int expand(SelfTestProgram program);
  [[nodiscard]] int free();
};

// Starts the program that calls Exit(), and checks the status and the data that it returns.
[[nodiscard]] int efi_st_start_exiting_program(efi_handle_t image);

constexpr efi_device_path kEndNode{DEVICE_PATH_TYPE_END, DEVICE_PATH_SUB_TYPE_END, 4};
constexpr efi_device_path_vendor vendor_node(const efi_guid_t &guid) {
  return {{DEVICE_PATH_TYPE_HARDWARE_DEVICE, DEVICE_PATH_SUB_TYPE_VENDOR, sizeof(efi_device_path_vendor)}, guid};
}

// A device path that consists only of a file name.
template <size_t size>
struct FilePath {
  efi_device_path head{DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH, 4 + 2 * size};
  char16_t name[size];
  efi_device_path end = kEndNode;

  constexpr FilePath(const char16_t *text) : name{} {
    for (size_t i = 0; i < size - 1 && text[i]; ++i) name[i] = text[i];
  }
};

struct VendorPath {
  efi_device_path_vendor vendor;
  efi_device_path end = kEndNode;
};
struct VendorFilePath {
  efi_device_path_vendor vendor;
  FilePath<16> file;
};
static_assert(sizeof(VendorPath) == 24 && sizeof(FilePath<16>) == 40 && sizeof(VendorFilePath) == 60);

// The firmware's services take device paths as non-const pointers, even those that they don't change.
template <class Path>
efi_device_path *as_device_path(const Path &path) {
  return reinterpret_cast<efi_device_path *>(const_cast<Path *>(&path));
}

}  // namespace tarn
