// "setexpr": sets variables by arithmetic, from memory, or by replacing matches of a regular expression.
#include <cstring>
#include <string_view>

#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/bounded_text.h"
#include "env/env.h"
#include "lib/slre.h"
#include "lib/text/text.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

constexpr int kSubstitutionSize = 16384;
constexpr int kReplacementSize = 4096;

u64 number(const char *operand, int width) {
  if (*operand == '*') return read_memory(leading_hex(operand + 1), width);
  return leading_hex(operand);
}

// Builds the replacement for one match: "\0" is the match, "\1" to "\9" are its groups. References to the first empty
// group and later ones are copied unchanged.
bool build_replacement(BoundedText &out, std::string_view pattern, const cap *captures, int groups) {
  int usable = 1;
  while (usable <= groups && usable <= 9 && captures[usable].len > 0) ++usable;
  while (!pattern.empty()) {
    bool reference = pattern.size() > 1 && pattern[0] == '\\' && is_digit(pattern[1]) && pattern[1] - '0' < usable;
    std::string_view part = pattern.substr(0, 1);
    if (reference) {
      const cap &capture = captures[pattern[1] - '0'];
      part = {capture.ptr, size_t(capture.len)};
    }
    if (!out.append(part)) {
      printf("## error: pattern buffer overflow: have %d, need %d\n", kReplacementSize,
             int(out.view().size() + part.size()) + 1);
      return false;
    }
    pattern.remove_prefix(reference ? 2 : 1);
  }
  return true;
}

// Appends the text with its matches replaced. Returns false after printing a message.
bool substitute(BoundedText &out, const slre &expression, std::string_view text, const char *replacement, bool global) {
  auto buffer = HeapPtr<char>::zeroed(kReplacementSize);
  auto captures = HeapPtr<cap>::zeroed(size_t(expression.num_caps) + 1);
  if (!buffer || !captures) {
    puts("Out of memory\n");
    return false;
  }
  std::string_view rest = text;
  bool found = false, fits = true;
  while (fits && (global || !found) && slre_match(&expression, rest.data(), int(rest.size()), captures.get())) {
    found = true;
    BoundedText part{{buffer.get(), kReplacementSize}};
    if (!build_replacement(part, replacement, captures.get(), expression.num_caps)) return false;
    size_t before = size_t(captures[0].ptr - rest.data()), length = size_t(captures[0].len);
    fits = out.append(rest.substr(0, before)) && out.append(part.view());
    rest.remove_prefix(before + length);
    // An empty match must not be found again at the same place.
    if (global && length == 0 && !rest.empty()) {
      fits = fits && out.append(rest.substr(0, 1));
      rest.remove_prefix(1);
    }
    if (rest.empty()) break;
  }
  if (!found) {
    puts(text.data());  // can be too long for printf
    puts(": No match\n");
    return false;
  }
  if (!fits || !out.append(rest)) {
    puts("## error: substitution buffer overflow\n");
    return false;
  }
  return true;
}

int set_substituted(const char *name, const char *pattern, const char *replacement, const char *text, bool global) {
  slre expression;
  if (!slre_compile(&expression, pattern)) {
    printf("Error compiling regex: %s\n", expression.err_str);
    return 1;
  }
  if (!text) text = env_get(name);
  if (!text) {
    printf("## Error: variable \"%s\" not defined\n", name);
    return 1;
  }
  size_t length = std::strlen(text);
  if (length >= size_t(kSubstitutionSize)) {
    printf("## error: subst buffer overflow: have %d, need %d\n", kSubstitutionSize, int(length) + 1);
    return 1;
  }
  auto buffer = HeapPtr<char>::zeroed(kSubstitutionSize);
  if (!buffer) {
    puts("Out of memory\n");
    return 1;
  }
  BoundedText result{{buffer.get(), kSubstitutionSize}};
  if (!substitute(result, expression, {text, length}, replacement, global)) return 1;
  print_variable(name, buffer.get());
  return env_set(name, buffer.get());
}

int set_text(const char *name, const char *left, const char *op, const char *right) {
  if (*left != '*' || (right && *right != '*')) return 1;
  if (right && *op != '+') {
    puts("invalid op\n");
    return 1;
  }
  std::string_view first = text_in_memory(left), second = right ? text_in_memory(right) : "";
  auto text = HeapPtr<char>::zeroed(first.size() + second.size() + 1);
  if (!text) {
    puts("Out of memory\n");
    return 1;
  }
  std::memcpy(text.get(), first.data(), first.size());
  std::memcpy(text.get() + first.size(), second.data(), second.size());
  int result = env_set(name, text.get());
  if (result && op) puts("Could not set var\n");
  return result;
}

int set_result(const char *name, u64 left, char op, u64 right) {
  u64 value;
  switch (op) {
    case '+': value = left + right; break;
    case '-': value = left - right; break;
    case '*': value = left * right; break;
    case '/': value = right ? left / right : 0; break;
    case '%': value = right ? left % right : left; break;
    case '&': value = left & right; break;
    case '|': value = left | right; break;
    case '^': value = left ^ right; break;
    default: puts("invalid op\n"); return 1;
  }
  return env_set_hex(name, value);
}

int do_setexpr(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3 || argc == 4 || argc > 6) return CMD_RET_USAGE;
  const char *name = argv[1];
  int width = cmd_get_data_size(argv[0], 4);
  if (width == CMD_DATA_SIZE_ERR) width = 8;
  bool global = std::strcmp(argv[2], "gsub") == 0;
  if (argc >= 5 && (global || std::strcmp(argv[2], "sub") == 0)) {
    return set_substituted(name, argv[3], argv[4], argc == 6 ? argv[5] : nullptr, global);
  }
  const char *op = nullptr, *right = nullptr;
  if (argc > 3) {
    op = argv[3];
    right = argv[4];
    if (argc != 5 || std::strlen(op) != 1) return CMD_RET_USAGE;
  }
  if (!check_operand(argv[2], width) || (right && !check_operand(right, width))) return 1;
  if (width == CMD_DATA_SIZE_STR) return set_text(name, argv[2], op, right);
  if (!op) return env_set_hex(name, number(argv[2], width));
  return set_result(name, number(argv[2], width), *op, number(right, width));
}

}  // namespace

COMMAND(setexpr) = {
    .name = "setexpr",
    .maxargs = 8,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_setexpr,
    .usage = "set environment variable as the result of eval expression",
    .help =
        "[.b, .w, .l, .s] name [*]value1 <op> [*]value2\n"
        "    - set environment variable 'name' to the result of the evaluated\n"
        "      expression specified by <op>.  <op> can be &, |, ^, +, -, *, /, %\n"
        "      (for strings only + is supported)\n"
        "      size argument is only meaningful if value1 and/or value2 are\n"
        "      memory addresses (*)\n"
        "setexpr[.b, .w, .l] name [*]value\n"
        "    - load a value into a variable\n"
        "setexpr name gsub r s [t]\n"
        "    - For each substring matching the regular expression <r> in the\n"
        "      string <t>, substitute the string <s>.  The result is\n"
        "      assigned to <name>.  If <t> is not supplied, use the old\n"
        "      value of <name>\n"
        "setexpr name sub r s [t]\n"
        "    - Just like gsub(), but replace only the first matching substring",
};

}  // namespace tarn
