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

// 1, or 0 with err_str set.
[[nodiscard]] int slre_compile(slre *expression, const char *text);
// 1 when it matches somewhere. `captures` may be null; else it has room for num_caps + 1 entries, the match first.
[[nodiscard]] int slre_match(const slre *expression, const char *text, int length, cap *captures);

}  // namespace tarn
