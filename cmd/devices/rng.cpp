// The "rng" command: prints random bytes.
#include "drivers/rng/rng.h"

#include <algorithm>

#include "common/text/format.h"
#include "drivers/core/uclass.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int do_rng(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  constexpr size_t kMostBytes = 64;
  Numbers numbers{argc, argv};
  int number = int(numbers.hex(1));
  size_t count = numbers.hex(2, kMostBytes);
  if (numbers.refused()) return CMD_RET_FAILURE;
  udevice *dev;
  if (uclass_get_device_by_seq(UCLASS_RNG, number, &dev)) {
    printf("No RNG device\n");
    return CMD_RET_FAILURE;
  }
  if (!count) return CMD_RET_SUCCESS;
  u8 bytes[kMostBytes];
  count = std::min(count, kMostBytes);
  if (dm_rng_read(dev, bytes, count)) {
    printf("Reading RNG failed\n");
    return CMD_RET_FAILURE;
  }
  print_hex_dump_bytes("", DUMP_PREFIX_OFFSET, bytes, count);
  return CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(rng) = {
    .name = "rng",
    .maxargs = 3,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_rng,
    .usage = "print bytes from the hardware random number generator",
    .help = "[dev [n]]\n  - print n random bytes(max 64) read from dev\n",
};

}  // namespace tarn
