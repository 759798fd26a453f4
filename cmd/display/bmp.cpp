// The "bmp" command: shows pictures, or what is known about them.
#include <cstring>

#include "boot/image.h"
#include "common/text/format.h"
#include "drivers/video/video.h"
#include "env/env.h"
#include "shell/command.h"

namespace tarn {
namespace {

int do_bmp_info(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc > 2) return CMD_RET_USAGE;
  return bmp_info(argc == 2 ? hextoul(argv[1], nullptr) : image_load_addr);
}

int position(const char *text) { return strcmp(text, "m") ? int(simple_strtol(text, nullptr, 10)) : BMP_ALIGN_CENTER; }

int do_bmp_display(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc == 3 || argc > 4) return CMD_RET_USAGE;
  int x = 0, y = 0;
  if (argc == 4) {
    x = position(argv[2]);
    y = position(argv[3]);
  }
  return bmp_display(argc > 1 ? hextoul(argv[1], nullptr) : image_load_addr, x, y);
}

constexpr cmd_tbl kSubcommands[] = {
    {.name = "info", .maxargs = 3, .cmd = do_bmp_info},
    {.name = "display", .maxargs = 5, .cmd = do_bmp_display},
};

int do_bmp(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  return cmd_run_simple_subcommand(cmdtp, kSubcommands, flag, argc, argv);
}

}  // namespace

COMMAND(bmp) = {
    .name = "bmp",
    .maxargs = 5,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_bmp,
    .usage = "manipulate BMP image data",
    .help =
        "info <imageAddr>          - display image info\n"
        "bmp display <imageAddr> [x y] - display image at x,y",
};

}  // namespace tarn
