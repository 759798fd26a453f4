// Device paths of files and of memory ranges.
#include "common/text/charset.h"
#include "efi/device_path/device_path.h"
#include "efi/device_path/path_writer.h"

namespace tarn {
namespace {

// Writes the path in UTF-16, with backslashes.
void add_file_path(PathWriter &path, const char *file) {
  char16_t unit[2];
  while (s32 code = utf8_get(&file)) {
    if (code < 0) code = '?';
    char16_t *end = unit;
    utf16_put(code == '/' ? '\\' : code, &end);
    path.bytes(unit, size_t(end - unit) * sizeof *unit);
  }
  path.bytes(u"", sizeof *unit);
}

}  // namespace

efi_device_path *efi_dp_from_file(const efi_device_path *dp, const char *path) {
  size_t size = sizeof(efi_device_path) + (utf8_utf16_strnlen(path, SIZE_MAX) + 1) * sizeof(char16_t);
  if (size > UINT16_MAX) return nullptr;
  return make_path([&](PathWriter &writer) {
    writer.bytes(dp, efi_dp_size(dp));
    if (*path) {
      efi_device_path header{DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH, u16(size)};
      writer.bytes(&header, sizeof header);
      add_file_path(writer, path);
    }
    writer.end();
  });
}

efi_device_path *efi_dp_from_mem(u32 memory_type, u64 start, size_t length) {
  return make_path([&](PathWriter &path) {
    path.node(DEVICE_PATH_TYPE_HARDWARE_DEVICE, DEVICE_PATH_SUB_TYPE_MEMORY,
              efi_device_path_memory{{}, memory_type, start, start + length});
    path.end();
  });
}

}  // namespace tarn
