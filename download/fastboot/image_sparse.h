// Android sparse images: only the blocks that hold something, and how many lie between them.
#pragma once

#include "lib/bytes.h"
#include "storage/place.h"

namespace tarn {

bool is_sparse_image(ByteView image);
// 0, or -1 with the reason in the answer.
[[nodiscard]] int write_sparse_image(storage::DiskArea &area, const char *part_name, ByteView image, char *response);

}  // namespace tarn
