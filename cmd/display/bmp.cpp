// The "bmp" command: shows pictures, or information about them.
#include <cstring>

#include "boot/image.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/video/video.h"
#include "env/env.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int do_bmp_info(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc > 2) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  ulong address = numbers.hex(1, image_load_addr);
  return numbers.refused() ? CMD_RET_FAILURE : bmp_info(address);
}

int do_bmp_display(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc == 3 || argc > 4) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  auto position = [&](int index) {
    return index < argc && !strcmp(argv[index], "m") ? BMP_ALIGN_CENTER : int(numbers.distance(index, 10));
  };
  ulong address = numbers.hex(1, image_load_addr);
  int x = position(2), y = position(3);
  if (numbers.refused()) return CMD_RET_FAILURE;
  int result = bmp_display(address, x, y);
  if (result && !video_is_active()) puts("No display is on\n");
  return result;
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
