// Reading and checking single nodes.
#pragma once

#include "ubifs_info.h"

namespace tarn {

// 0 or the error of UBI. An uncorrectable error of the memory (-EBADMSG) leaves the data there, and is reported only
// when asked: most callers can tell by the checksum whether it matters.
[[nodiscard]] int ubifs_leb_read(const ubifs_info *c, int lnum, void *buf, int offs, int len, bool even_ebadmsg);

// 0, -EUCLEAN without a node or with a wrong checksum, -EINVAL for an impossible type or length. `room` is how many
// bytes there are at `buf`.
[[nodiscard]] int ubifs_check_node(const ubifs_info *c, const void *buf, s64 room, int lnum, int offs, bool quiet,
                                   bool must_chk_crc);

// 0 only when exactly such a node lies there. The second form is for one that was read already; `damaged` when the
// memory could not correct its errors.
[[nodiscard]] int ubifs_read_node(const ubifs_info *c, void *buf, int type, int len, int lnum, int offs);
[[nodiscard]] int ubifs_check_read_node(const ubifs_info *c, const void *buf, int type, int len, int lnum, int offs,
                                        bool damaged);
// Whether there is a node of this place and kind, without a word when there isn't; negative when it could not be read.
[[nodiscard]] int ubifs_try_read_node(const ubifs_info *c, void *buf, const ubifs_zbranch &zbr);

// File data is checked by its decompression, and by the reader while the index may lead astray.
inline bool skips_data_crc(const ubifs_info *c) { return !c->mounting; }

u32 ubifs_node_crc(const void *node, size_t len);

}  // namespace tarn
