// Names of files, as applications give them, and the paths that the loader's file systems take.
#pragma once

#include "common/heap/owner.h"
#include "lib/types.h"

namespace tarn {

// How a file system takes and gives names: in UTF-8, or with one byte for each character of Latin-1.
enum class NameForm : u8 { utf8, latin1 };
size_t utf16_length(const char *name, NameForm form);
void to_utf16(char16_t *to, const char *name, NameForm form);
// A character that has no byte makes it UTF-8. Leaves `end` at the terminator.
void from_utf16(char **end, const char16_t *name, NameForm form);

// The path of `name`, seen from the directory `parent`, without "." and ".."; null when it leaves the root or memory is
// exhausted. The root is the empty text.
HeapPtr<char> resolve_path(const char *parent, const char16_t *name, NameForm form);

// The last component.
const char *path_basename(const char *path);

}  // namespace tarn
