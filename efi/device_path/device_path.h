// Device paths: building them for the loader's devices and files, splitting and combining them, finding the handle that
// has one, and printing them. New paths and strings are pool memory, to be freed with efi_free_pool(), or null if
// memory runs out.
#pragma once

#include "efi/api/device_path.h"
#include "efi/core/object.h"

namespace tarn {

struct blk_desc;
struct efi_load_option;

efi_device_path *efi_dp_from_part(blk_desc *desc, int part);
efi_device_path *efi_dp_part_node(blk_desc *desc, int part);  // without an end node
efi_device_path *efi_dp_from_file(const efi_device_path *dp, const char *path);
efi_device_path *efi_dp_from_mem(u32 memory_type, u64 start, size_t length);
efi_device_path *efi_dp_from_eth();
efi_device_path *efi_dp_from_uart();
[[nodiscard]] efi_status_t efi_dp_from_name(const char *dev, const char *devnr, const char *path,
                                            efi_device_path **device, efi_device_path **file);
efi_device_path *efi_dp_from_lo(const efi_load_option *lo, const efi_guid_t *guid);

const efi_device_path *efi_dp_next(const efi_device_path *dp);
inline efi_device_path *efi_dp_next(efi_device_path *dp) {
  return const_cast<efi_device_path *>(efi_dp_next(const_cast<const efi_device_path *>(dp)));
}
const efi_device_path *efi_dp_last_node(const efi_device_path *dp);
size_t efi_dp_instance_size(const efi_device_path *dp);
size_t efi_dp_size(const efi_device_path *dp);  // without the last end node
// For untrusted paths: returns the whole size with the last end node, or a negative value if the path is malformed or
// larger than `maxlen`.
ptrdiff_t efi_dp_check_length(const efi_device_path *dp, ptrdiff_t maxlen);
bool efi_dp_is_multi_instance(const efi_device_path *dp);
// A node that is shorter than its header ends a path, too: it is unknown where the next node is.
inline bool efi_dp_is_end(const efi_device_path *dp) {
  return dp->type == DEVICE_PATH_TYPE_END || dp->length < sizeof *dp;
}
// An end node of an unknown subtype is treated as the last one: it is unknown what follows.
inline bool efi_dp_is_last(const efi_device_path *dp) {
  return efi_dp_is_end(dp) && (dp->sub_type != DEVICE_PATH_SUB_TYPE_INSTANCE_END || dp->length < sizeof *dp);
}
inline bool efi_dp_is(const efi_device_path *dp, u8 type, u8 sub_type) {
  return dp->type == type && dp->sub_type == sub_type;
}

efi_device_path *efi_dp_dup(const efi_device_path *dp);
efi_device_path *efi_dp_append(const efi_device_path *dp1, const efi_device_path *dp2);
efi_device_path *efi_dp_concat(const efi_device_path *dp1, const efi_device_path *dp2);  // keeps both end nodes
efi_device_path *efi_dp_append_node(const efi_device_path *dp, const efi_device_path *node);
efi_device_path *efi_dp_append_instance(const efi_device_path *dp, const efi_device_path *instance);
efi_device_path *efi_dp_get_next_instance(efi_device_path **dp, size_t *size);
efi_device_path *efi_dp_create_device_node(u8 type, u8 sub_type, u16 length);
[[nodiscard]] efi_status_t efi_dp_split_file_path(const efi_device_path *full, efi_device_path **device,
                                                  efi_device_path **file);
// Returns the part of a path that stays the same wherever the disk is connected: from its USB serial number, partition
// or file on. Null if there is none.
const efi_device_path *efi_dp_shorten(const efi_device_path *dp);

// Finds the handle with the longest device path that `dp` starts with. With `guid`, only handles that have this
// protocol count. `*matched` is set to the length of that path.
efi_handle_t efi_dp_find_longest(const efi_device_path *dp, const efi_guid_t *guid, size_t *matched);
// Finds the handle with the device path `dp`. If `remaining` isn't null, finds the handle with the longest path that
// `dp` starts with, and sets `*remaining` to the rest of `dp`. If there is no such handle, the handles' paths are
// compared again, in the form that efi_dp_shorten() returns.
efi_handle_t efi_dp_find_obj(efi_device_path *dp, const efi_guid_t *guid, efi_device_path **remaining);

char16_t *efi_dp_str(const efi_device_path *dp);
char16_t *efi_str_to_u16(const char *text);

extern const efi_device_path_to_text_protocol efi_device_path_to_text;
extern const efi_device_path_utilities_protocol efi_device_path_utilities;

}  // namespace tarn
