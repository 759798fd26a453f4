// Functions that the board implements for generic code.
#pragma once

#include "lib/types.h"

namespace tarn {

struct bd_info;
struct udevice;
struct usb_device_descriptor;

[[nodiscard]] int checkboard();
[[nodiscard]] int board_fix_fdt(void *rw_fdt_blob);
[[nodiscard]] int board_init();
[[nodiscard]] int board_late_init();
int is_flash_available();

int mmc_get_boot();
int mmc_get_env_dev();
void *env_sf_get_env_addr();

[[nodiscard]] int ft_board_setup(void *blob, bd_info *bd);
void board_quiesce_devices();

[[nodiscard]] int g_dnl_bind_fixup(usb_device_descriptor *dev, const char *name);
bool dfu_usb_get_reset();  // whether the host has reset the bus after a detach request
void fwu_plat_get_bootidx(uint *boot_idx);

}  // namespace tarn
