// Installs a simulated file system, from which the firmware has to load a program.
#include <algorithm>

#include "efi/api/file_system.h"
#include "efi/selftest/units/program_image.h"

namespace tarn {
namespace {

ProgramImage program;
efi_handle_t handle_volume;
struct {
  int volume_open_count, file_open_count;
  u64 pos;
} priv;

constexpr efi_guid_t guid_vendor = "4f9a0ebf-a179-88a6-2568-1072b1935171"_guid;
const VendorPath volume_path{vendor_node(guid_vendor)};
const VendorFilePath file_path{vendor_node(guid_vendor), u"app.efi"};

// The sizes include the whole arrays for the names.
const struct {
  u64 size = 112, file_size = ProgramImage::kSize, physical_size = 0;
  efi_time create_time{}, last_access_time{}, modification_time{};
  u64 attribute = EFI_FILE_READ_ONLY;
  char16_t file_name[16] = u"app.efi";
} file_info;
const struct {
  u64 size = 72;
  u8 read_only = 1, pad1[7]{};
  u64 volume_size = 0x100000, free_space = 0;
  u32 block_size = 512;
  char16_t volume_label[16] = u"EfiDisk";
  u32 pad2 = 0;
} file_system_info;
static_assert(sizeof file_info == 112 && offsetof(decltype(file_system_info), volume_label) == 36);

extern efi_file_handle volume, file;

efi_status_t open(efi_file_handle *self, efi_file_handle **new_handle, const char16_t *, u64, u64) {
  if (self != &volume) return EFI_INVALID_PARAMETER;
  *new_handle = &file;
  priv.pos = 0;
  ++priv.file_open_count;
  return EFI_SUCCESS;
}

efi_status_t close(efi_file_handle *self) {
  if (self == &file) --priv.file_open_count;
  else if (self == &volume) --priv.volume_open_count;
  else return EFI_INVALID_PARAMETER;
  return EFI_SUCCESS;
}

efi_status_t read(efi_file_handle *self, size_t *buffer_size, void *buffer) {
  if (self != &file) return EFI_INVALID_PARAMETER;
  *buffer_size = priv.pos < program.kSize ? std::min(*buffer_size, size_t(program.kSize - priv.pos)) : 0;
  efi_st.boot->copy_mem(buffer, program.data + priv.pos, *buffer_size);
  priv.pos += *buffer_size;
  return EFI_SUCCESS;
}

efi_status_t getpos(efi_file_handle *self, u64 *position) {
  if (self != &file) return EFI_INVALID_PARAMETER;
  *position = priv.pos;
  return EFI_SUCCESS;
}

efi_status_t setpos(efi_file_handle *self, u64 position) {
  if (self != &file) return EFI_INVALID_PARAMETER;
  priv.pos = position;
  return EFI_SUCCESS;
}

efi_status_t give(const void *info, size_t size, size_t *buffer_size, void *buffer) {
  if (*buffer_size < size) {
    *buffer_size = size;
    return EFI_BUFFER_TOO_SMALL;
  }
  *buffer_size = size;
  efi_st.boot->copy_mem(buffer, info, size);
  return EFI_SUCCESS;
}

efi_status_t getinfo(efi_file_handle *self, const efi_guid_t *type, size_t *buffer_size, void *buffer) {
  if (self == &file && *type == efi_file_info_guid) return give(&file_info, 112, buffer_size, buffer);
  if (self == &volume && *type == efi_file_system_info_guid) return give(&file_system_info, 72, buffer_size, buffer);
  return EFI_INVALID_PARAMETER;
}

efi_status_t refuse(efi_file_handle *) { return EFI_UNSUPPORTED; }
efi_status_t write(efi_file_handle *, size_t *, void *) { return EFI_UNSUPPORTED; }
efi_status_t setinfo(efi_file_handle *, const efi_guid_t *, size_t, void *) { return EFI_UNSUPPORTED; }

constexpr efi_file_handle kOperations{.rev = 0x10000,
                                      .open = open,
                                      .close = close,
                                      .delete_ = refuse,
                                      .read = read,
                                      .write = write,
                                      .getpos = getpos,
                                      .setpos = setpos,
                                      .getinfo = getinfo,
                                      .setinfo = setinfo,
                                      .flush = refuse};
efi_file_handle volume = kOperations, file = kOperations;

efi_status_t open_volume(efi_simple_file_system_protocol *self, efi_file_handle **root);
efi_simple_file_system_protocol file_system{EFI_SIMPLE_FILE_SYSTEM_PROTOCOL_REVISION, open_volume};

efi_status_t open_volume(efi_simple_file_system_protocol *self, efi_file_handle **root) {
  if (self != &file_system || !root) return EFI_INVALID_PARAMETER;
  *root = &volume;
  ++priv.volume_open_count;
  return EFI_SUCCESS;
}

int set_up() {
  handle_volume = nullptr;
  priv = {};
  if (program.expand(SelfTestProgram::kExits)) return 1;
  if (efi_st.boot->install_protocol_interface(&handle_volume, &efi_guid_device_path, EFI_NATIVE_INTERFACE,
                                              as_device_path(volume_path)))
    return efi_st_error("Failed to install device path\n");
  if (efi_st.boot->install_protocol_interface(&handle_volume, &efi_simple_file_system_protocol_guid,
                                              EFI_NATIVE_INTERFACE, &file_system))
    return efi_st_error("Failed to install simple file system protocol\n");
  return 0;
}

int execute() {
  efi_handle_t image = nullptr;
  if (efi_st.boot->load_image(false, efi_st.image, as_device_path(file_path), nullptr, 0, &image))
    return efi_st_error("Failed to load image\n");
  if (efi_st.boot->start_image(image, nullptr, nullptr) != EFI_UNSUPPORTED)
    return efi_st_error("Wrong return value from application\n");
  if (priv.file_open_count) return efi_st_error("File open count = %d, expected 0\n", priv.file_open_count);
  if (priv.volume_open_count) return efi_st_error("Volume open count = %d, expected 0\n", priv.volume_open_count);
  return 0;
}

int tear_down() {
  int result = 0;
  if (handle_volume) {
    if (efi_st.boot->uninstall_protocol_interface(handle_volume, &efi_simple_file_system_protocol_guid, &file_system))
      result = efi_st_error("Failed to uninstall simple file system protocol\n");
    if (efi_st.boot->uninstall_protocol_interface(handle_volume, &efi_guid_device_path, as_device_path(volume_path)))
      result = efi_st_error("Failed to uninstall device path protocol\n");
  }
  return program.free() || result;
}

}  // namespace

EFI_UNIT_TEST(loadimage) = {.name = "load image from file", .setup = set_up, .execute = execute, .teardown = tear_down};

}  // namespace tarn
