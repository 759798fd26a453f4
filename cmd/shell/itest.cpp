// "itest": comparing numbers, memory and strings.
#include <cstring>

#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "env/env.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Compares two operands and turns the outcome into a result for scripts. The suffix of the
// command's name sets the width, which decides whether do_itest reads the operands through number
// or through text. Both ways end in one `order`, which holds then judges by the operator found in
// kOperators.
enum class Comparison { less, greater, equal, not_equal, greater_or_equal, less_or_equal };

struct Operator {
  const char *text;
  Comparison comparison;
};

// Operators are matched as whole words, so the order of entries doesn't matter, and "<" can't be
// taken for the start of "<=".
constexpr Operator kOperators[] = {
    {"-lt", Comparison::less},
    {"<", Comparison::less},
    {"-gt", Comparison::greater},
    {">", Comparison::greater},
    {"-eq", Comparison::equal},
    {"==", Comparison::equal},
    {"-ne", Comparison::not_equal},
    {"!=", Comparison::not_equal},
    {"<>", Comparison::not_equal},
    {"-ge", Comparison::greater_or_equal},
    {">=", Comparison::greater_or_equal},
    {"-le", Comparison::less_or_equal},
    {"<=", Comparison::less_or_equal},
};

// `order` is negative, zero or positive as the left operand is smaller, equal or greater.
bool holds(Comparison comparison, int order) {
  switch (comparison) {
    case Comparison::less: return order < 0;
    case Comparison::greater: return order > 0;
    case Comparison::equal: return order == 0;
    case Comparison::not_equal: return order != 0;
    case Comparison::greater_or_equal: return order >= 0;
    default: return order <= 0;
  }
}

s64 number(const char *operand, int width) {
  if (*operand == '*') return s64(read_memory(leading_hex(operand + 1), width));
  u64 value = leading_hex(operand);
  // Cuts typed numbers to the width: with width 1, "1ff" becomes 0xff. Width 8 is kept apart
  // because shifting a 64-bit number by 64 is undefined. There the top bit becomes the sign, so
  // "ffffffffffffffff" is -1 and less than 0.
  return s64(width < 8 ? value & ((1ul << width * 8) - 1) : value);
}

// Returns the string that an operand means. The shell doesn't expand "${name}" in single quotes, so this function does.
// Undefined variables are empty.
std::string_view text(const char *operand) {
  if (*operand == '*') return text_in_memory(operand);
  if (*operand != '$') return operand;
  const char *end = std::strchr(operand, '}');
  if (operand[1] != '{' || !end) return "";
  // Leaves out "${" and "}": in "${ab}" the brace is at index 4, and 4 - 2 gives the two letters
  // of the name.
  HeapPtr<char> name{strndup(operand + 2, size_t(end - operand - 2))};
  const char *value = name ? env_get(name.get()) : nullptr;
  // The result must not point into `name`, which is freed on return.
  return value ? value : "";
}

int do_itest(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  int width = cmd_get_data_size(argv[0], 4);
  int order;
  // Both operands are checked before either is read from memory.
  if (!check_operand(argv[1], width) || !check_operand(argv[3], width)) return 1;
  if (width == CMD_DATA_SIZE_STR) {
    order = text(argv[1]).compare(text(argv[3]));
  } else if (width > 0) {
    s64 left = number(argv[1], width), right = number(argv[3], width);
    // Subtracting the numbers themselves could overflow; comparing twice gives -1, 0 or 1 for any
    // pair.
    order = (left > right) - (left < right);
  } else {
    puts("Invalid data width specifier\n");
    return 1;
  }
  for (const Operator &op : kOperators) {
    // Inverted because 0 means success to the shell: a comparison that holds returns 0.
    if (std::strcmp(argv[2], op.text) == 0) return !holds(op.comparison, order);
  }
  printf("Unknown operator '%s'\n", argv[2]);
  return 1;
}

}  // namespace

COMMAND(itest) = {
    .name = "itest",
    .maxargs = 4,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_itest,
    .usage = "return true/false on integer compare",
    .help = "[.b, .w, .l, .q, .s] [*]value1 <op> [*]value2",
};

}  // namespace tarn
