// Variable references in texts that do not go through the shell: the kernel command lines of a boot menu.
#include <cstring>

#include "env/env.h"
#include "lib/error_codes.h"
#include "shell/cli.h"

namespace tarn {
namespace {

constexpr int kNameSize = 1024;

class Output {
 public:
  Output(char *text, int size) : text_{text}, room_{size - 1} {}
  bool add(char c) {
    if (room_ <= 0) return false;
    *text_++ = c;
    --room_;
    return true;
  }
  bool add(const char *text) {
    while (*text) {
      if (!add(*text++)) return false;
    }
    return true;
  }
  int finish(int result) {
    *text_ = 0;
    return result;
  }

 private:
  char *text_;
  int room_;
};

}  // namespace

int cli_simple_process_macros(const char *input, char *output, int max_size) {
  if (max_size <= 0) return -ENOSPC;
  Output out{output, max_size};
  bool literal = false;
  for (char previous = 0; *input; previous = *input++) {
    char c = *input;
    if (c == '\'' && !(literal && previous == '\\')) {
      literal = !literal;
      continue;
    }
    if (literal) {
      if (!out.add(c)) return out.finish(-ENOSPC);
      continue;
    }
    if (c == '\\') {
      if (!*++input) {
        *output = 0;
        return -ENOSPC;
      }
      if (!out.add(*input)) return out.finish(-ENOSPC);
    } else if (c == '$' && (input[1] == '(' || input[1] == '{')) {
      input += 2;
      size_t length = strcspn(input, ")}");
      char name[kNameSize];
      if (length >= sizeof name) return out.finish(-ENOSPC);
      memcpy(name, input, length);
      name[length] = 0;
      const char *value = env_get(name);
      if (value && !out.add(value)) return out.finish(-ENOSPC);
      input += length;
      if (!*input) break;
    } else if (c == '$' && input[1]) {
      if (!out.add(c) || !out.add(*++input)) return out.finish(-ENOSPC);
    } else if (!out.add(c)) {
      return out.finish(-ENOSPC);
    }
  }
  return out.finish(0);
}

}  // namespace tarn
