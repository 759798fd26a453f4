// Devices that reset the board or switch it off.
#pragma once

#include "lib/types.h"

namespace tarn {

struct cmd_tbl;
struct udevice;

enum sysreset_t : int {
  SYSRESET_WARM,
  SYSRESET_COLD,
  SYSRESET_POWER,
  SYSRESET_POWER_OFF,
  SYSRESET_COUNT,
};

// request() returns -EINPROGRESS once the reset has been started.
struct sysreset_ops {
  int (*request)(udevice *dev, sysreset_t type);
  int (*get_status)(udevice *dev, char *buf, int size);
  int (*get_last)(udevice *dev);
};

[[nodiscard]] int sysreset_request(udevice *dev, sysreset_t type);
[[nodiscard]] int sysreset_get_status(udevice *dev, char *buf, int size);

// Asks every reset device in turn, then again for the next stronger kind of reset.
[[nodiscard]] int sysreset_walk(sysreset_t type);
[[noreturn]] void sysreset_walk_halt(sysreset_t type);

int do_reset(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
int do_poweroff(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);

}  // namespace tarn
