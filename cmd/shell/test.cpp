// "test": conditions of scripts, evaluated strictly from left to right.
#include <cstring>

#include "common/text/format.h"
#include "fs/fs.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

enum class Operation {
  text_equal,
  text_differs,
  text_before,
  text_after,
  equal,
  not_equal,
  less,
  less_or_equal,
  greater,
  greater_or_equal,
  negate,
  or_,
  and_,
  text_empty,
  text_present,
  file_exists,
};

struct Operator {
  int position;  // of the operator word in its term
  const char *text;
  Operation operation;
  int words;  // of the whole term
};

// The first match is used: "! = x" compares the strings "!" and "x".
constexpr Operator kOperators[] = {
    {1, "=", Operation::text_equal, 3},    {1, "!=", Operation::text_differs, 3},
    {1, "<", Operation::text_before, 3},   {1, ">", Operation::text_after, 3},
    {1, "-eq", Operation::equal, 3},       {1, "-ne", Operation::not_equal, 3},
    {1, "-lt", Operation::less, 3},        {1, "-le", Operation::less_or_equal, 3},
    {1, "-gt", Operation::greater, 3},     {1, "-ge", Operation::greater_or_equal, 3},
    {0, "!", Operation::negate, 1},        {0, "-o", Operation::or_, 1},
    {0, "-a", Operation::and_, 1},         {0, "-z", Operation::text_empty, 2},
    {0, "-n", Operation::text_present, 2}, {0, "-e", Operation::file_exists, 4},
};

const Operator *find_operator(char *const words[], int count) {
  for (const Operator &op : kOperators) {
    if (count > op.position && std::strcmp(words[op.position], op.text) == 0) return &op;
  }
  return nullptr;
}

bool file_exists(const char *interface, const char *device, const char *path) {
  auto volume = fs::open(interface, device);
  return volume && volume->exists(path);
}

bool evaluate(Operation operation, char *const words[]) {
  auto text_order = [&] { return std::strcmp(words[0], words[2]); };
  auto left = [&] { return leading_number(words[0]); };
  auto right = [&] { return leading_number(words[2]); };
  switch (operation) {
    case Operation::text_equal: return text_order() == 0;
    case Operation::text_differs: return text_order() != 0;
    case Operation::text_before: return text_order() < 0;
    case Operation::text_after: return text_order() > 0;
    case Operation::equal: return left() == right();
    case Operation::not_equal: return left() != right();
    case Operation::less: return left() < right();
    case Operation::less_or_equal: return left() <= right();
    case Operation::greater: return left() > right();
    case Operation::greater_or_equal: return left() >= right();
    case Operation::text_empty: return !*words[1];
    case Operation::text_present: return *words[1];
    case Operation::file_exists: return file_exists(words[1], words[2], words[3]);
    default: return false;
  }
}

int do_test(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return 1;
  bool result = false, earlier = false, negated = false;
  Operation connective = Operation::negate;  // none
  char *const *words = argv + 1;
  for (int left = argc - 1; left > 0;) {
    const Operator *op = find_operator(words, left);
    // Malformed conditions are true. Scripts rely on this, as in "test ! env exists name".
    if (!op || left < op->words) return 0;
    switch (op->operation) {
      case Operation::negate: negated = !negated; break;
      case Operation::or_:
      case Operation::and_:
        earlier = result;
        connective = op->operation;
        break;
      default:
        result = evaluate(op->operation, words) != negated;
        negated = false;
        if (connective == Operation::or_) result = earlier || result;
        if (connective == Operation::and_) result = earlier && result;
        connective = Operation::negate;
    }
    words += op->words;
    left -= op->words;
  }
  return !result;
}

}  // namespace

COMMAND(test) = {
    .name = "test",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_test,
    .usage = "minimal test like /bin/sh",
    .help = "[args..]",
};

}  // namespace tarn
