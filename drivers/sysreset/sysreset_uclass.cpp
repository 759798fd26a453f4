// The class of devices that reset the board or switch it off.
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/console/log.h"
#include "common/panic/panic.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/firmware/psci.h"
#include "drivers/sysreset/sysreset.h"
#include "drivers/usb/host/usb_storage.h"
#include "lib/error_codes.h"
#include "shell/command.h"

namespace tarn {

int sysreset_request(udevice *dev, sysreset_t type) {
  auto ops = driver_ops<sysreset_ops>(dev);
  return ops->request ? ops->request(dev, type) : -ENOSYS;
}

int sysreset_get_status(udevice *dev, char *buf, int size) {
  auto ops = driver_ops<sysreset_ops>(dev);
  return ops->get_status ? ops->get_status(dev, buf, size) : -ENOSYS;
}

int sysreset_walk(sysreset_t type) {
  int result = -ENOSYS;
  for (int kind = type; kind < SYSRESET_COUNT && result != -EINPROGRESS; kind++) {
    for (udevice &dev : probed_devices(UCLASS_SYSRESET)) {
      result = sysreset_request(&dev, sysreset_t(kind));
      if (result == -EINPROGRESS) break;
    }
  }
  return result;
}

// Serial flash chips aren't reset with the board: put them into the state that the boot ROM expects. USB disks may lose
// their power.
static void prepare_media() {
  for (udevice &dev : devices(UCLASS_SPI_FLASH)) (void)device_remove(&dev, DM_REMOVE_NORMAL);  // failures are logged
  usb_stor_flush();
}

[[noreturn]] static void reset_now(sysreset_t type) {
  if (sysreset_walk(type) == -EINPROGRESS) mdelay(100);
  log_err(UCLASS_SYSRESET, "System reset not supported on this platform\n");
  hang();
}

void sysreset_walk_halt(sysreset_t type) {
  prepare_media();
  reset_now(type);
}

int do_reset(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc > 2) return CMD_RET_USAGE;
  bool warm = argc == 2 && !strncmp(argv[1], "-w", 2);
  printf("resetting ...\n");
  mdelay(100);
  sysreset_walk_halt(warm ? SYSRESET_WARM : SYSRESET_COLD);
}

int do_poweroff(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  do_psci_probe();
  printf("poweroff ...\n");
  prepare_media();
  mdelay(50);
  disable_interrupts();
  invoke_psci_fn(PSCI_SYSTEM_OFF, 0, 0, 0);
  enable_interrupts();
  log_err(LOGC_NONE, "Power off not supported on this platform\n");
  return CMD_RET_FAILURE;
}

// After a panic, drivers may no longer work, so they aren't used to prepare the flash chips.
RESET_FUNCTION(sysreset) = {[] {
  printf("resetting ...\n");
  mdelay(100);
  reset_now(SYSRESET_COLD);
}};

UCLASS_DRIVER(sysreset) = {.name = "sysreset", .id = UCLASS_SYSRESET};

}  // namespace tarn
