// A simple test of RAM: writes consecutive numbers to a range and reads them back.
#include <optional>

#include "arch/image_layout.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {

namespace {

constexpr ulong kServicePeriod = 0x10000;  // words between two services of the watchdog
constexpr ulong kDefaultStart = kTextBase, kDefaultEnd = 0x8D800000;

struct Pattern {
  ulong value, step;
};

// Every second pass starts from the inverse and counts down, so that nearly every bit is tested with both values.
Pattern pattern_of(ulong pattern, ulong iteration) {
  if (!(iteration & 1)) return {pattern, 1};
  return {long(pattern) >= 0 ? ~pattern : -pattern, -1ul};
}

// Returns the number of wrong words, or nothing if interrupted.
std::optional<ulong> test_pass(volatile u64 *start, ulong words, Pattern pattern) {
  printf("\rPattern %0*lX  Writing...%12s\b\b\b\b\b\b\b\b\b\b", 16, pattern.value, "");
  ulong value = pattern.value;
  for (ulong i = 0; i < words; ++i, value += pattern.step) {
    if (i % kServicePeriod == 0) schedule();
    start[i] = value;
  }
  puts("Reading...");
  ulong errors = 0;
  value = pattern.value;
  for (ulong i = 0; i < words; ++i, value += pattern.step) {
    if (i % kServicePeriod == 0) schedule();
    u64 found = start[i];
    if (found == value) continue;
    printf("\nMem error @ 0x%0*lX: found %0*lX, expected %0*lX\n", 16, ulong(start + i), 16, ulong(found), 16, value);
    ++errors;
    if (ctrlc()) return std::nullopt;
  }
  return errors;
}

int do_mem_mtest(const cmd_tbl *, int, int argc, char *const argv[]) {
  Numbers numbers{argc, argv};
  ulong start = numbers.hex(1, kDefaultStart), end = numbers.hex(2, kDefaultEnd);
  ulong pattern = numbers.hex(3), limit = numbers.hex(4);
  if (!numbers.valid()) return CMD_RET_USAGE;
  if (end < start) {
    printf("Refusing to do empty test\n");
    return CMD_RET_USAGE;
  }
  if (!check_target(start, end - start)) return CMD_RET_FAILURE;
  printf("Testing %08lx ... %08lx:\n", start, end);

  ulong total = 0;
  ulong iteration = 0;
  bool interrupted = false;
  for (; !limit || iteration < limit; ++iteration) {
    if ((interrupted = ctrlc())) break;
    printf("Iteration: %6d\r", int(iteration + 1));
    auto errors = test_pass(reinterpret_cast<volatile u64 *>(start), (end - start) / 8, pattern_of(pattern, iteration));
    if ((interrupted = !errors)) break;
    total += *errors;
  }
  printf("\nTested %d iteration(s) with %lu errors.\n", int(iteration), total);
  return interrupted || total ? 1 : 0;
}

}  // namespace

COMMAND(mtest) = {
    .name = "mtest",
    .maxargs = 5,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_mtest,
    .usage = "simple RAM read/write test",
    .help = "[start [end [pattern [iterations]]]]",
};

}  // namespace tarn
