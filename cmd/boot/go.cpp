// "go": calls a program in memory.
#include "arch/foreign_call.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int do_go(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  ulong address = numbers.hex(1);
  if (numbers.refused() || !check_range(address, 1, memory_at(address))) return CMD_RET_FAILURE;
  printf("## Starting application at 0x%08lX ...\n", address);
  flush();
  using Program = ulong(int argc, char *const *argv);
  ulong result = call_program(reinterpret_cast<Program *>(address), argc - 1, argv + 1);
  printf("## Application terminated, rc = 0x%lX\n", result);
  return result ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(go) = {.name = "go",
               .maxargs = 16,
               .cmd_rep = cmd_always_repeatable,
               .cmd = do_go,
               .usage = "start application at address 'addr'",
               .help =
                   "addr [arg ...]\n"
                   "    - start application at address 'addr'\n"
                   "      passing 'arg' as arguments"};

}  // namespace tarn
