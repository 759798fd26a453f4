// Boot options as they are stored: attributes, a label, device paths and what is passed to the program.
#include <cstring>

#include "common/text/charset.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/device_path/device_path.h"
#include "efi/variable/variable.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

// The fixed start of a stored option. The label with its terminator, the device paths and the
// optional data follow without padding, so the size must stay at exactly 6 bytes.
struct Header {
  le32 attributes;
  le16 file_path_length;
};
static_assert(sizeof(Header) == 6);

}  // namespace

// Returns the size and hands the buffer to the caller, or returns 0 and leaves `data` alone if
// memory runs out. Optional data must be a zero-terminated UTF-8 string here. A label "ab" (6
// bytes), a path of 40 bytes and no options give 6 + 6 + 40 = 52.
size_t efi_serialize_load_option(efi_load_option *lo, u8 **data) {
  HeapPtr<char16_t> options;
  if (lo->optional_data) {
    options.reset(efi_convert_string(reinterpret_cast<const char *>(lo->optional_data)));
    if (!options) return 0;
  }
  size_t label_size = u16_strsize(lo->label), options_size = options ? u16_strsize(options.get()) : 0;
  size_t size = sizeof(Header) + label_size + lo->file_path_length + options_size;
  auto value = HeapPtr<u8>::zeroed(size);
  if (!value) return 0;
  Header header{lo->attributes, lo->file_path_length};
  u8 *end = value.get();
  auto append = [&](const void *piece, size_t length) {
    if (length) memcpy(end, piece, length);
    end += length;
  };
  append(&header, sizeof header);
  append(lo->label, label_size);
  append(lo->file_path, lo->file_path_length);
  append(options.get(), options_size);
  *data = value.release();
  return size;
}

// Nothing is copied: the pointers in `lo` lead into `data`, which must outlive them. On success
// `size` becomes the length of the optional data alone.
efi_status_t efi_deserialize_load_option(efi_load_option *lo, u8 *data, size_t *size) {
  if (*size < sizeof(Header) + sizeof(char16_t)) return EFI_INVALID_PARAMETER;
  Reader in{bytes_at(data, *size)};
  Header header = *in.take<Header>();
  *lo = {.attributes = header.attributes, .file_path_length = header.file_path_length};
  lo->label = reinterpret_cast<char16_t *>(data + in.position());
  for (;;) {
    auto unit = in.take<le16>();
    if (!unit) return EFI_INVALID_PARAMETER;
    if (!*unit) break;
  }
  lo->file_path = reinterpret_cast<efi_device_path *>(data + in.position());
  // The skip comes first, so that the nodes are only walked if the whole path lies within the
  // data.
  if (!in.skip(lo->file_path_length) || efi_dp_check_length(lo->file_path, lo->file_path_length) < 0)
    return EFI_INVALID_PARAMETER;
  lo->optional_data = data + in.position();
  *size = in.left();
  return EFI_SUCCESS;
}

StoredOption efi_read_boot_option(const char16_t *name) {
  StoredOption stored{};
  size_t size;
  // The option points into this buffer, so both are returned together.
  stored.value.reset(static_cast<u8 *>(efi_get_var(name, &efi_global_variable_guid, &size)));
  stored.optional_size = size;
  stored.status = stored.value ? efi_deserialize_load_option(&stored.option, stored.value.get(), &stored.optional_size)
                               : EFI_NOT_FOUND;
  return stored;
}

char16_t *efi_convert_string(const char *str) {
  auto text = HeapPtr<char16_t>::zeroed(utf8_utf16_strnlen(str, SIZE_MAX) + 1);
  char16_t *end = text.get();
  if (text) utf8_utf16_strcpy(&end, str);
  return text.release();
}

}  // namespace tarn
