// The commands that restart the board and switch it off.
#include "drivers/sysreset/sysreset.h"
#include "shell/command.h"

namespace tarn {

COMMAND(reset) = {
    .name = "reset",
    .maxargs = 2,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_reset,
    .usage = "Perform RESET of the CPU",
    .help = "- cold boot without level specifier\nreset -w - warm reset if implemented",
};

COMMAND(poweroff) = {
    .name = "poweroff",
    .maxargs = 1,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_poweroff,
    .usage = "Perform POWEROFF of the device",
    .help = "",
};

}  // namespace tarn
