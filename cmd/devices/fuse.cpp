// The "fuse" command: shows, compares and burns one-time-programmable words.
#include "drivers/misc/fuse.h"

#include <cstring>
#include <span>

#include "cmd/devices/confirm_programming.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "lib/error_codes.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

struct FuseRange {
  u32 bank, word;
};
constexpr int kMostArguments = 16;
using Arguments = std::span<char *const>;
using ReadFuse = int (*)(u32 bank, u32 word, u32 *val);

int access_failed() {
  printf("ERROR\n");
  return CMD_RET_FAILURE;
}

int show_words(FuseRange at, Arguments arguments, ReadFuse read, const char *title) {
  u32 count = 1;
  if (arguments.size() > 1 || (!arguments.empty() && !parse_u32(arguments[0], 0, &count))) return CMD_RET_USAGE;
  printf("%s bank %u:\n", title, at.bank);
  for (u32 i = 0; i < count; i++) {
    if (i % 4 == 0) printf("\nWord 0x%.8x:", at.word + i);
    u32 value;
    if (read(at.bank, at.word + i, &value)) return access_failed();
    printf(" %.8x", value);
  }
  printf("\n");
  return CMD_RET_SUCCESS;
}

int read_to_memory(FuseRange at, Arguments arguments) {
  u32 count = 1;
  if (arguments.empty() || arguments.size() > 2 || (arguments.size() == 2 && !parse_u32(arguments[1], 0, &count)))
    return CMD_RET_USAGE;
  ulong address = leading_hex(arguments[0]);
  if (!check_target(address, ulong{count} * sizeof(u32))) return CMD_RET_FAILURE;
  printf("Reading bank %u len %u to 0x%lx\n", at.bank, count, address);
  for (u32 i = 0; i < count; i++) {
    u32 value;
    if (fuse_read(at.bank, at.word + i, &value)) return access_failed();
    memcpy(reinterpret_cast<char *>(address) + i * sizeof(value), &value, sizeof(value));
  }
  return CMD_RET_SUCCESS;
}

int compare(FuseRange at, Arguments arguments) {
  u32 expected, value;
  if (arguments.size() != 1 || !parse_u32(arguments[0], 0, &expected)) return CMD_RET_USAGE;
  printf("Comparing bank %u:\n", at.bank);
  printf("\nWord 0x%.8x:", at.word);
  printf("\nValue 0x%.8x:", expected);
  if (fuse_read(at.bank, at.word, &value)) return access_failed();
  printf("0x%.8x\n", value);
  bool equal = value == expected;
  puts(equal ? "passed\n" : "failed\n");
  return equal ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
}

// The values for consecutive words, all parsed before the first one is written. Empty if any of them is mistyped.
class Values {
 public:
  explicit Values(Arguments texts) {
    for (const char *text : texts)
      if (!parse_u32(text, 16, &values_[count_++])) {
        count_ = 0;
        return;
      }
  }
  bool empty() const { return !count_; }
  const u32 *begin() const { return values_; }
  const u32 *end() const { return values_ + count_; }

 private:
  u32 values_[kMostArguments];
  size_t count_ = 0;
};

int program(FuseRange at, const Values &values, bool confirmed) {
  if (values.empty()) return CMD_RET_USAGE;
  for (u32 value : values) {
    printf("Programming bank %u word 0x%.8x to 0x%.8x...\n", at.bank, at.word, value);
    if (!confirmed && !confirm_programming()) return CMD_RET_FAILURE;
    if (fuse_prog(at.bank, at.word++, value)) return access_failed();
  }
  return CMD_RET_SUCCESS;
}

int override_words(FuseRange at, const Values &values) {
  if (values.empty()) return CMD_RET_USAGE;
  for (u32 value : values) {
    printf("Overriding bank %u word 0x%.8x with 0x%.8x...\n", at.bank, at.word, value);
    if (fuse_override(at.bank, at.word++, value)) return access_failed();
  }
  return CMD_RET_SUCCESS;
}

int do_fuse(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  Arguments arguments{argv + 1, size_t(argc - 1)};
  if (arguments.empty()) return CMD_RET_USAGE;
  const char *operation = arguments[0];
  arguments = arguments.subspan(1);
  bool confirmed = !arguments.empty() && !strcmp(arguments[0], "-y");
  if (confirmed) arguments = arguments.subspan(1);
  FuseRange at;
  if (arguments.size() < 2 || !parse_u32(arguments[0], 0, &at.bank) || !parse_u32(arguments[1], 0, &at.word))
    return CMD_RET_USAGE;
  arguments = arguments.subspan(2);

  if (!strcmp(operation, "read")) return show_words(at, arguments, fuse_read, "Reading");
  if (!strcmp(operation, "sense")) return show_words(at, arguments, fuse_sense, "Sensing");
  if (!strcmp(operation, "readm")) return read_to_memory(at, arguments);
  if (!strcmp(operation, "cmp")) return compare(at, arguments);
  if (!strcmp(operation, "prog")) return program(at, Values{arguments}, confirmed);
  if (!strcmp(operation, "override")) return override_words(at, Values{arguments});
  return CMD_RET_USAGE;
}

}  // namespace

bool confirm_programming() {
  printf(
      "Warning: Programming fuses is an irreversible operation!\n"
      "         This may brick your system.\n"
      "         Use this command only if you are sure of what you are doing!\n"
      "\nReally perform this fuse programming? <y/N>\n");
  if (confirm_yesno()) return true;
  printf("Fuse programming aborted\n");
  return false;
}

COMMAND(fuse) = {
    .name = "fuse",
    .maxargs = kMostArguments,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_fuse,
    .usage = "Fuse sub-system",
    .help =
        "read <bank> <word> [<cnt>] - read 1 or 'cnt' fuse words,\n"
        "    starting at 'word'\n"
        "fuse cmp <bank> <word> <hexval> - compare 'hexval' to fuse\n"
        "    at 'word'\n"
        "fuse readm <bank> <word> <addr> [<cnt>] - read 1 or 'cnt' fuse words,\n"
        "    starting at 'word' into memory at 'addr'\n"
        "fuse sense <bank> <word> [<cnt>] - sense 1 or 'cnt' fuse words,\n"
        "    starting at 'word'\n"
        "fuse prog [-y] <bank> <word> <hexval> [<hexval>...] - program 1 or\n"
        "    several fuse words, starting at 'word' (PERMANENT)\n"
        "fuse override <bank> <word> <hexval> [<hexval>...] - override 1 or\n"
        "    several fuse words, starting at 'word'",
};

}  // namespace tarn
