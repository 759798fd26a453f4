// Boot options that the firmware creates automatically: one for each present medium with a file system.
#include <algorithm>

#include "efi/boot_manager/boot_manager.h"
#include "efi/device_path/device_path.h"
#include "efi/disk/disk.h"
#include "efi/memory/pool_owner.h"
#include "efi/variable/variable.h"
#include "efi/variable/variable_names.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

struct MediaOption {
  u8 *value;
  size_t size;
  bool exists;
};

class MediaOptions {
 public:
  MediaOptions() = default;
  MediaOptions(const MediaOptions &) = delete;
  ~MediaOptions() {
    for (size_t i = 0; i < count_; i++) free(options_[i].value);
  }

  efi_status_t build(const efi_handle_t *volumes, size_t count) {
    options_ = HeapPtr<MediaOption>::zeroed(count);
    if (!options_) return EFI_OUT_OF_RESOURCES;
    for (size_t i = 0; i < count; i++)
      if (!add(volumes[i])) return EFI_OUT_OF_RESOURCES;
    return EFI_SUCCESS;
  }

  // Whether a stored option belongs to one of these media. If so, it doesn't have to be stored again.
  bool recognise(ByteView value) {
    for (size_t i = 0; i < count_; i++) {
      if (!std::ranges::equal(value, bytes_at(options_[i].value, options_[i].size))) continue;
      options_[i].exists = true;
      return true;
    }
    return false;
  }

  efi_status_t store_missing() {
    for (size_t i = 0; i < count_; i++) {
      if (options_[i].exists) continue;
      if (efi_status_t status = store(options_[i]); status != EFI_SUCCESS) return status;
    }
    return EFI_SUCCESS;
  }

 private:
  // Returns false only if memory runs out. Volumes without a path or name are skipped.
  bool add(efi_handle_t volume) {
    char device_name[16];
    auto *path = efi_interface<efi_device_path>(volume, efi_guid_device_path);
    if (!path || efi_disk_get_device_name(volume, device_name, sizeof device_name) != EFI_SUCCESS) return true;
    HeapPtr<char16_t> label{efi_convert_string(device_name)};
    if (!label) return false;
    const efi_device_path *shorter = efi_dp_shorten(path);
    if (shorter) path = const_cast<efi_device_path *>(shorter);
    efi_load_option option{.attributes = LOAD_OPTION_ACTIVE,
                           .file_path_length = u16(efi_dp_size(path) + sizeof *path),
                           .label = label.get(),
                           .file_path = path};
    u8 *value = nullptr;
    size_t size = efi_serialize_load_option(&option, &value);
    HeapPtr owner{value};
    auto marked = HeapPtr<u8>::zeroed(size + sizeof(efi_guid_t));
    if (!size || !marked) return false;
    memcpy(marked.get(), value, size);
    memcpy(marked.get() + size, &efi_guid_bootmenu_auto_generated, sizeof(efi_guid_t));
    options_[count_++] = {marked.release(), size + sizeof(efi_guid_t), false};
    return true;
  }

  static efi_status_t store(const MediaOption &option) {
    OptionName name;
    uint index;
    efi_status_t status = efi_bootmgr_get_unused_bootoption(name, sizeof name, &index);
    if (status != EFI_SUCCESS) return status;
    status = efi_set_variable_int(name, &efi_global_variable_guid, kLastingVariable, option.size, option.value, false);
    if (status != EFI_SUCCESS) return status;
    status = efi_bootmgr_append_bootorder(u16(index));
    // Later updates would find the option, and never add it to the boot order. So it is deleted again. If that fails,
    // too, the user can still add it in the "Change Boot Order" menu.
    if (status != EFI_SUCCESS) (void)efi_set_variable_int(name, &efi_global_variable_guid, 0, 0, nullptr, false);
    return status;
  }

  HeapPtr<MediaOption> options_;
  size_t count_ = 0;
};

// Returns the number of a stored option whose medium is gone, or nothing if there is none.
std::optional<u16> find_stale(MediaOptions &options, efi_status_t *status) {
  VariableNames names;
  while (names.next()) {
    int index;
    if (names.guid() != efi_global_variable_guid || !efi_varname_is_load_option(names.name(), &index)) continue;
    StoredOption stored = efi_read_boot_option(names.name());
    if (stored.status != EFI_SUCCESS || !efi_is_auto_generated(stored.option.optional_data, stored.optional_size))
      continue;
    ByteView value =
        bytes_at(stored.value.get(), size_t(stored.option.optional_data - stored.value.get()) + stored.optional_size);
    if (!options.recognise(value)) return u16(index);
  }
  *status = names.status();
  return std::nullopt;
}

}  // namespace

bool efi_is_auto_generated(const u8 *optional_data, size_t size) {
  return size >= sizeof(efi_guid_t) && !memcmp(optional_data, &efi_guid_bootmenu_auto_generated, sizeof(efi_guid_t));
}

efi_status_t efi_bootmgr_update_media_device_boot_option() {
  PoolPtr<efi_handle_t> volumes;
  size_t count;
  if (efi_locate_handle_buffer_int(BY_PROTOCOL, &efi_simple_file_system_protocol_guid, nullptr, &count,
                                   volumes.out()) != EFI_SUCCESS)
    return EFI_SUCCESS;
  MediaOptions options;
  efi_status_t status = options.build(volumes.get(), count);
  if (status != EFI_SUCCESS) return status;
  // Deleting an option changes the list of variables, so the search starts again each time.
  while (auto stale = find_stale(options, &status))
    if (efi_status_t failure = efi_bootmgr_delete_boot_option(*stale); failure != EFI_SUCCESS) return failure;
  return status == EFI_SUCCESS ? options.store_missing() : status;
}

}  // namespace tarn
