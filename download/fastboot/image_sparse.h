// Android sparse images: only the blocks that hold something, and how many lie between them.
#pragma once

#include "lib/bytes.h"

namespace tarn {

// Where such an image is unpacked to. All counts are in blocks of `blksz` bytes; the functions return the number done.
struct sparse_storage {
  lbaint_t blksz;
  lbaint_t start, size;
  void *priv;
  lbaint_t (*write)(sparse_storage *info, lbaint_t blk, lbaint_t blkcnt, const void *buffer);
  lbaint_t (*reserve)(sparse_storage *info, lbaint_t blk, lbaint_t blkcnt);
  void (*mssg)(const char *message, char *response);  // reports a failure; may be null
};

bool is_sparse_image(ByteView image);
// 0, or -1 with the reason reported.
[[nodiscard]] int write_sparse_image(sparse_storage *info, const char *part_name, ByteView image, char *response);

}  // namespace tarn
