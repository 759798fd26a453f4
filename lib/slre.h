// Small regular expressions: ^ $ . [] [^] () | * + ? *? +? \s \S \d.
#pragma once

#include "lib/types.h"

namespace tarn {

struct slre {
  u8 code[256], data[256];
  int code_size, data_size;
  int num_caps;  // groups in the expression
  int anchored;
  const char *err_str;
};

struct cap {
  const char *ptr;
  int len;
};

// Returns 1, or 0 after setting err_str.
[[nodiscard]] int slre_compile(slre *expression, const char *text);
// Returns 1 if the expression matches anywhere in the text. `captures` can be null; otherwise it has num_caps + 1
// entries, of which the first is for the whole match.
[[nodiscard]] int slre_match(const slre *expression, const char *text, int length, cap *captures);

}  // namespace tarn
