// Trees from outside get the full check before anything works on them.
#pragma once

namespace tarn {

[[nodiscard]] int fdt_check_tree(const void *fdt);  // 0, or a libfdt code
[[nodiscard]] int fdt_check_readable_tree(
    const void *fdt);         // it may lie in flash memory, too, and is not going to be changed there
int fdt_valid(void **blobp);  // the same, with a message; a bad tree becomes null

}  // namespace tarn
