// Loads programs from handles with a load file protocol, which have no file system.
#include <cstring>

#include "efi/api/image.h"
#include "efi/selftest/units/program_image.h"

namespace tarn {
namespace {

ProgramImage program;

// One handle that offers a program. `device` is the path installed on the handle, and `path` is
// the same vendor node followed by a file name. The firmware matches the first part with the
// handle and passes the rest to the protocol.
struct Source {
  efi_load_file_protocol protocol;
  VendorPath device;
  VendorFilePath path;
  efi_handle_t handle;
  int call_count;
};

efi_status_t serve(Source &source, efi_load_file_protocol *self, const efi_device_path *remaining, size_t *buffer_size,
                   void *buffer) {
  // Counts before the checks, so that calls with wrong arguments are noticed by load_from() too.
  ++source.call_count;
  // The vendor node must have been removed from the path, leaving the file name.
  if (memcmp(remaining, &source.path.file, sizeof source.path.file)) {
    efi_st_error("Wrong remaining device path\n");
    return EFI_NOT_FOUND;
  }
  if (self != &source.protocol) {
    efi_st_error("wrong this\n");
    return EFI_INVALID_PARAMETER;
  }
  // The size needed is reported in both cases, so a caller can ask with a small buffer first and
  // then call again.
  bool fits = *buffer_size >= program.kSize;
  *buffer_size = program.kSize;
  if (!fits) return EFI_BUFFER_TOO_SMALL;
  efi_st.boot->copy_mem(buffer, program.data, program.kSize);
  return EFI_SUCCESS;
}

// Declared ahead because the sources below hold pointers to these functions, which in turn refer
// to the sources.
efi_status_t load_file(efi_load_file_protocol *self, efi_device_path *path, bool, size_t *size, void *buffer);
efi_status_t load_file2(efi_load_file_protocol *self, efi_device_path *path, bool boot, size_t *size, void *buffer);

constexpr efi_guid_t guid_vendor1 = "dbca4c98-6cb0-694d-0872-819c65fcbbd1"_guid;
constexpr efi_guid_t guid_vendor2 = "dbca4c98-6cb0-694d-0872-819c65fcbbd2"_guid;
Source lf{{load_file}, {vendor_node(guid_vendor1)}, {vendor_node(guid_vendor1), u"\\lf.efi"}, nullptr, 0};
Source lf2{{load_file2}, {vendor_node(guid_vendor2)}, {vendor_node(guid_vendor2), u"\\lf2.efi"}, nullptr, 0};

// Accepts either boot policy, unlike load_file2().
efi_status_t load_file(efi_load_file_protocol *self, efi_device_path *path, bool, size_t *size, void *buffer) {
  return serve(lf, self, path, size, buffer);
}
efi_status_t load_file2(efi_load_file_protocol *self, efi_device_path *path, bool boot_policy, size_t *size,
                        void *buffer) {
  // This protocol isn't meant for boot manager requests, so a call with boot_policy set is an
  // error of the firmware.
  if (!boot_policy) return serve(lf2, self, path, size, buffer);
  ++lf2.call_count;
  efi_st_error("LOAD_FILE2 called with boot_policy = true");
  return EFI_INVALID_PARAMETER;
}

int install(Source &source, const efi_guid_t &guid) {
  // A null handle makes the call below create a new one.
  source.handle = nullptr;
  return efi_st.boot->install_multiple_protocol_interfaces(&source.handle, &efi_guid_device_path, &source.device, &guid,
                                                           &source.protocol, nullptr)
             ? efi_st_error("InstallMultipleProtocolInterfaces failed\n")
             : 0;
}

int set_up() {
  // Both are cleared before anything can fail, so that tear_down() skips a source that was not
  // installed.
  lf.handle = lf2.handle = nullptr;
  return program.expand(SelfTestProgram::kExits) || install(lf, efi_guid_load_file_protocol) ||
         install(lf2, efi_guid_load_file2_protocol);
}

efi_status_t load(bool boot_policy, Source &source, efi_handle_t &image) {
  // Resets both counters, so that load_from() sees the calls of this one load.
  lf.call_count = lf2.call_count = 0;
  image = nullptr;
  // No source buffer is given, so the firmware has to fetch the program by its device path.
  return efi_st.boot->load_image(boot_policy, efi_st.image, as_device_path(source.path), nullptr, 0, &image);
}

int load_from(Source &source, const Source &other, bool boot_policy, efi_handle_t &image) {
  if (load(boot_policy, source, image)) return efi_st_error("Failed to load image\n");
  // The right source may be called more than once, for the size and then for the data. The other
  // one must not be called at all.
  return !source.call_count || other.call_count ? efi_st_error("Wrong image loaded\n") : 0;
}

int execute() {
  efi_handle_t image;
  // LOAD_FILE has to serve both policies. These images are unloaded without being started.
  for (bool boot_policy : {true, false}) {
    if (load_from(lf, lf2, boot_policy, image)) return 1;
    if (efi_st.boot->unload_image(image)) return efi_st_error("Failed to unload image\n");
  }
  // The path names lf2 exactly, yet the firmware must not find it for the boot manager. If it
  // asked lf2 nevertheless, load_file2() would print an error of its own.
  if (load(true, lf2, image) != EFI_NOT_FOUND) return efi_st_error("Boot manager should not use LOAD_FILE2_PROTOCOL\n");
  // Without the boot policy the same path works, and this time the program is also run.
  return load_from(lf2, lf, false, image) || efi_st_start_exiting_program(image);
}

int uninstall(Source &source, const efi_guid_t &guid) {
  return source.handle && efi_st.boot->uninstall_multiple_protocol_interfaces(
                              source.handle, &efi_guid_device_path, &source.device, &guid, &source.protocol, nullptr)
             ? efi_st_error("UninstallMultipleProtocolInterfaces failed\n")
             : 0;
}

int tear_down() {
  int result = uninstall(lf, efi_guid_load_file_protocol);
  // Not joined by ||, so the second source is uninstalled even if the first one fails.
  result |= uninstall(lf2, efi_guid_load_file2_protocol);
  // The program is freed after both protocols are gone, since serve() copies from it. The call
  // stands first so that an earlier failure doesn't skip it.
  return program.free() || result;
}

}  // namespace

EFI_UNIT_TEST(load_file_protocol) = {
    .name = "load file protocol", .setup = set_up, .execute = execute, .teardown = tear_down};

}  // namespace tarn
