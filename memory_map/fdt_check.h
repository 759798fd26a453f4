// Device trees from outside are fully checked before they are used.
#pragma once

namespace tarn {

[[nodiscard]] int fdt_check_tree(const void *fdt);  // 0, or a libfdt code
// Also accepts trees in flash memory, which can't be changed there.
[[nodiscard]] int fdt_check_readable_tree(const void *fdt);
int fdt_valid(void **blobp);  // 1 if valid; otherwise 0, with a message and the pointer set to null

}  // namespace tarn
