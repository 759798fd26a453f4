// Commands for the text on displays: "cls", "setcurs" and "lcdputs".
#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/video/console/vidconsole.h"
#include "drivers/video/video.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

udevice *text_console() {
  udevice *console;
  if (!uclass_first_device_err(UCLASS_VIDEO_CONSOLE, &console)) return console;
  puts("No display is on\n");
  return nullptr;
}

// Uses escape sequences, which clear serial terminals as well as displays.
int do_video_clear(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  puts("\33[2J\33[1;1H");
  return CMD_RET_SUCCESS;
}

int do_video_setcursor(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc != 3) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  int column = numbers.decimal(1), row = numbers.decimal(2);
  if (numbers.refused()) return CMD_RET_FAILURE;
  udevice *console = text_console();
  if (!console) return CMD_RET_FAILURE;
  vidconsole_position_cursor(console, uint(column), uint(row));
  return CMD_RET_SUCCESS;
}

int do_video_puts(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc != 2) return CMD_RET_USAGE;
  udevice *console = text_console();
  if (!console) return CMD_RET_FAILURE;
  int error = vidconsole_put_string(console, argv[1]);
  if (!error) error = video_sync(console->parent, false);
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(cls) = {.name = "cls",
                .maxargs = 1,
                .cmd_rep = cmd_always_repeatable,
                .cmd = do_video_clear,
                .usage = "clear screen",
                .help = ""};

COMMAND(setcurs) = {
    .name = "setcurs",
    .maxargs = 3,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_video_setcursor,
    .usage = "set cursor position within screen",
    .help = "    <col> <row> in character",
};

COMMAND(lcdputs) = {
    .name = "lcdputs",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_video_puts,
    .usage = "print string on video framebuffer",
    .help = "    <string>",
};

}  // namespace tarn
