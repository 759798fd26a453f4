// USB: the host stack and firmware download.
#pragma once

#include "types.h"

namespace tarn {

struct cmd_tbl;

int usb_init();
int usb_stop();

int dfu_write_by_name(const char *dfu_entity_name, void *addr, uint len, const char *interface, const char *devstring);
int do_dfu(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);

}  // namespace tarn
