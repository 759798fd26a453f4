// The "panic" command.
#include "common/panic/panic.h"

#include "shell/command.h"

namespace tarn {
namespace {

int do_panic(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) { panic_str(argc > 1 ? argv[1] : ""); }

}  // namespace

COMMAND(panic) = {
    .name = "panic",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_panic,
    .usage = "Panic with optional message",
    .help = "[message]",
};

}  // namespace tarn
