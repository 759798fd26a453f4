// Names of files, as applications give them, and the paths that the loader's file systems take.
#pragma once

#include "common/heap/owner.h"
#include "lib/types.h"

namespace tarn {

// The path of `name`, seen from the directory `parent`, without "." and ".."; null when it leaves the root or memory is
// exhausted. The root is the empty text.
HeapPtr<char> resolve_path(const char *parent, const char16_t *name);

// The last component.
const char *path_basename(const char *path);

}  // namespace tarn
