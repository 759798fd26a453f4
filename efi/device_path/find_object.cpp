// Finds the handle that has a device path.
#include <cstring>

#include "efi/core/object.h"
#include "efi/device_path/device_path.h"
#include "efi/variable/file.h"

namespace tarn {
namespace {

// If `whole` is set, finds the handle whose device path equals the searched path, otherwise the one with the longest
// path that the searched path starts with. If `shortened` is set, the handles' paths are shortened first. Cards that
// were written from the same image have the same shortened paths: then the handle on the disk with the UEFI variables
// is chosen, because the searched path comes from one of these variables.
efi_handle_t find(const efi_device_path *searched, const efi_guid_t *guid, bool shortened, bool whole,
                  size_t *matched) {
  const size_t searched_size = efi_dp_instance_size(searched);
  efi_handle_t best = nullptr;
  *matched = 0;
  for (efi_object &object : all_handles()) {
    if (guid && efi_search_protocol(&object, guid, nullptr) != EFI_SUCCESS) continue;
    const auto *path = efi_interface<efi_device_path>(&object, efi_guid_device_path);
    if (path && shortened) path = efi_dp_shorten(path);
    if (!path) continue;
    size_t size = efi_dp_instance_size(path);
    if (whole ? size != searched_size : size > searched_size) continue;
    const bool is_better = size > *matched || (size == *matched && shortened && efi_is_beside_variables(object.dev));
    if (!is_better || memcmp(path, searched, size)) continue;
    best = &object;
    *matched = size;
    if (whole && !shortened) break;
  }
  return best;
}

}  // namespace

efi_handle_t efi_dp_find_longest(const efi_device_path *dp, const efi_guid_t *guid, size_t *matched) {
  return find(dp, guid, false, false, matched);
}

efi_handle_t efi_dp_find_obj(efi_device_path *dp, const efi_guid_t *guid, efi_device_path **remaining) {
  size_t matched;
  efi_handle_t found = find(dp, guid, false, !remaining, &matched);
  if (!found) found = find(dp, guid, true, !remaining, &matched);
  if (found && remaining) *remaining = reinterpret_cast<efi_device_path *>(reinterpret_cast<u8 *>(dp) + matched);
  return found;
}

}  // namespace tarn
