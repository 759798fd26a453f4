// Converts between file names from applications and the paths of the loader's file systems.
#pragma once

#include "common/heap/owner.h"
#include "lib/types.h"

namespace tarn {

// The encoding of a file system's names: UTF-8, or Latin-1 with one byte per character.
enum class NameForm : u8 { utf8, latin1 };
size_t utf16_length(const char *name, NameForm form);
void to_utf16(char16_t *to, const char *name, NameForm form);
// If the name has characters that aren't in Latin-1, it is converted to UTF-8. `*end` is moved to the terminator.
void from_utf16(char **end, const char16_t *name, NameForm form);

// Resolves `name` relative to the directory `parent`, including any "." and "..". Returns null if the path leaves the
// root or memory runs out. The root is the empty string.
HeapPtr<char> resolve_path(const char *parent, const char16_t *name, NameForm form);

// The last component.
const char *path_basename(const char *path);

}  // namespace tarn
