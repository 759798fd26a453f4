// Android sparse images: they contain only the blocks with data, and the sizes of the gaps between them.
#pragma once

#include "lib/bytes.h"
#include "storage/place.h"

namespace tarn {

bool is_sparse_image(ByteView image);
// Returns 0, or -1 after writing an answer with the reason.
[[nodiscard]] int write_sparse_image(storage::DiskArea &area, const char *part_name, ByteView image, char *response);

}  // namespace tarn
