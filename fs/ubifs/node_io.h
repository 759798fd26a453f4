// Reading and checking single nodes.
#pragma once

#include "ubifs_info.h"

namespace tarn {

// Returns 0 or the error of UBI. After an uncorrectable error of the flash (-EBADMSG), the data is in `buf`
// nevertheless. This error is printed only if `even_ebadmsg` is set: most callers can tell by a checksum whether it
// matters.
[[nodiscard]] int ubifs_leb_read(const ubifs_info *c, int lnum, void *buf, int offs, int len, bool even_ebadmsg);

// Returns 0, -EUCLEAN if there is no node or its checksum is wrong, or -EINVAL if its type or length is invalid. `room`
// is the number of bytes at `buf`.
[[nodiscard]] int ubifs_check_node(const ubifs_info *c, const void *buf, s64 room, int lnum, int offs, bool quiet,
                                   bool must_chk_crc);

// Reads a node, and returns 0 only if it has this type and length. The second function checks one that was read
// already; `damaged` means that the flash reported uncorrectable errors.
[[nodiscard]] int ubifs_read_node(const ubifs_info *c, void *buf, int type, int len, int lnum, int offs);
[[nodiscard]] int ubifs_check_read_node(const ubifs_info *c, const void *buf, int type, int len, int lnum, int offs,
                                        bool damaged);
// Returns 1 if the flash holds the node that `zbr` refers to, 0 without a message if it doesn't, or a negative error if
// it can't be read.
[[nodiscard]] int ubifs_try_read_node(const ubifs_info *c, void *buf, const ubifs_zbranch &zbr);

// Unless the flash reports errors, the checksums of file data are verified only while mounting, when the index may
// refer to nodes that are gone.
inline bool skips_data_crc(const ubifs_info *c) { return !c->mounting; }

u32 ubifs_node_crc(const void *node, size_t len);

}  // namespace tarn
