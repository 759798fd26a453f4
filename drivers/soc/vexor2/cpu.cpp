// The SoC's steps of start-up: the caches before and after relocation, the boot context that the earlier boot stage
// left in a backup register, and the environment variables made from it.

#include "arch/arm/cpu/armv8/cpu.h"

#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/misc/misc.h"
#include "drivers/soc/soc.h"
#include "env/env.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

struct BackupRegisters {
  static constexpr Reg32 boot_context{0x280};
  static constexpr Field device_and_instance{boot_context, 15, 8};
  static constexpr Field forced_mode{boot_context, 7, 0};
};

Mmio backup_registers() { return Mmio{kBackupRegisters}; }

constexpr u32 kMmcControllers[] = {0x48220000, 0x48230000, 0x48240000};
constexpr u32 kUarts[] = {0x40330000, 0x400e0000, 0x400f0000, 0x40100000, 0x40110000,
                          0x40220000, 0x40370000, 0x40380000, 0x402c0000};

// The first translation tables. They are in .data, because the device tree may be in the memory of .bss when they are
// written.
constexpr ulong kEarlyTablesSize = 0x10000;
alignas(4096) [[gnu::section(".data.early_tlb")]] u8 early_tlb[kEarlyTablesSize] = {};

void enable_console() { gd->flags &= ~(GD_FLG_SILENT | GD_FLG_DISABLE_CONSOLE); }

void set_boot_variables(const char *device, const char *instance) {
  env_set("boot_device", device);
  env_set("boot_instance", instance);
}

void set_boot_variables(const char *device, int instance) {
  env_set("boot_device", device);
  env_set_ulong("boot_instance", instance);
}

void set_mmc_boot_variables(u32 instance) {
  char name[20];
  if (!get_mmc_boot_name(instance, name)) return;
  udevice *dev;
  if (uclass_find_device_by_name(UCLASS_MMC, name, &dev))
    printf("mmc%d = %s not found in device tree!\n", instance - 1, name);
  else set_boot_variables("mmc", dev_seq(dev));
}

void set_uart_boot_variables(u32 instance) {
  if (instance < 1 || instance > std::size(kUarts)) return;
  char name[20];
  snprintf(name, sizeof(name), "serial@%x", kUarts[instance - 1]);
  udevice *dev;
  if (uclass_find_device_by_name(UCLASS_SERIAL, name, &dev)) {
    enable_console();
    log_err(LOGC_ARCH, "uart%d = %s not found in device tree!\n", instance, name);
    return;
  }
  set_boot_variables("serial", dev_seq(dev));
  // On the console's own port, a host tool is communicating with us, so don't print anything.
  if (gd->cur_serial_dev != dev) {
    enable_console();
    log_info(LOGC_ARCH, "serial boot with console enabled!\n");
  }
}

void set_boot_device() {
  switch (get_boot_device()) {
    case BOOT_FLASH_SD:
    case BOOT_FLASH_EMMC: set_mmc_boot_variables(get_boot_instance()); break;
    case BOOT_SERIAL_UART: set_uart_boot_variables(get_boot_instance()); break;
    case BOOT_SERIAL_USB: set_boot_variables("usb", "0"); break;
    case BOOT_FLASH_NAND: set_boot_variables("nand", "0"); break;
    case BOOT_FLASH_NOR: set_boot_variables("nor", "1"); break;
    case BOOT_FLASH_SPINAND: set_boot_variables("spi-nand", "0"); break;
    case BOOT_FLASH_HYPERFLASH: set_boot_variables("nor", "0"); break;
    default: set_boot_variables("invalid", ""); log_err(LOGC_ARCH, "unexpected boot mode = %x\n", get_bootmode());
  }
}

// Each command clears "preboot" first, so that it runs only once.
void set_forced_boot() {
  u32 mode = get_forced_boot_mode();
  switch (mode) {
    case BOOT_VEXAPROG: set_boot_variables("usb", "0"); break;
    case BOOT_UMS_MMC0:
    case BOOT_UMS_MMC1:
    case BOOT_UMS_MMC2: {
      log_info(LOGC_ARCH, "Enter UMS!\n");
      char command[40];
      snprintf(command, sizeof(command), "env set preboot; ums 0 mmc %d", mode - BOOT_UMS_MMC0);
      env_set("preboot", command);
      break;
    }
    case BOOT_FASTBOOT:
      log_info(LOGC_ARCH, "Enter fastboot!\n");
      env_set("preboot", "env set preboot; fastboot 0");
      break;
    case BOOT_RECOVERY: env_set("preboot", "env set preboot; run altbootcmd"); break;
  }
  set_forced_boot_mode(BOOT_NORMAL);
}

void set_serial_number() {
  constexpr int kSerialOtp = 5;
  if (env_get("serial#")) return;
  udevice *dev;
  u32 serial[3];
  if (get_otp_device(&dev) || misc_read(dev, kSerialOtp * 4, serial, sizeof(serial)) != sizeof(serial)) return;
  char text[25];
  snprintf(text, sizeof(text), "%08X%08X%08X", serial[0], serial[1], serial[2]);
  env_set("serial#", text);
}

}  // namespace

u32 get_bootmode() { return backup_registers().get(BackupRegisters::device_and_instance); }
u32 get_forced_boot_mode() { return backup_registers().get(BackupRegisters::forced_mode); }
void set_forced_boot_mode(u32 mode) { backup_registers().set(BackupRegisters::forced_mode, mode); }

bool get_mmc_boot_name(u32 instance, char name[20]) {
  if (instance < 1 || instance > std::size(kMmcControllers)) return false;
  snprintf(name, 20, "mmc@%x", kMmcControllers[instance - 1]);
  return true;
}

// The address of the device tree, saved before there is a stack. This variable is in .data, because the device tree may
// be in the memory of .bss when it is written.
extern "C" {
[[gnu::section(".data.nt_fw_dtb")]] ulong nt_fw_dtb = 0;
}

ulong get_vexor_bl2_dtb() { return nt_fw_dtb; }

void *board_fdt_blob_setup(int *err) {
  *err = 0;
  if (nt_fw_dtb < kDramBase || fdt_magic(nt_fw_dtb) != FDT_MAGIC) return _end;
  auto tree = reinterpret_cast<void *>(nt_fw_dtb);
  // Memory below the loader won't be mapped. A tree from there goes to where an appended one would be.
  return nt_fw_dtb < kTextBase ? memcpy(_end, tree, fdt_totalsize(tree)) : tree;
}

int arch_cpu_init() {
  dcache_disable();  // if another loader has started this one, its translation tables are about to be overwritten
  icache_enable();
  gd->arch.tlb_size = kEarlyTablesSize;
  gd->arch.tlb_addr = reinterpret_cast<ulong>(early_tlb);
  dcache_enable();
  return 0;
}

int mach_cpu_init() {
  if (get_boot_device() == BOOT_SERIAL_UART) gd->flags |= GD_FLG_SILENT | GD_FLG_DISABLE_CONSOLE;
  return 0;
}

void enable_caches() {
  dcache_disable();
  gd->arch.tlb_fillptr = 0;
  dcache_enable();
}

int print_cpuinfo() {
  char name[20];
  get_soc_name(name);
  printf("CPU: %s\n", name);
  return 0;
}

int arch_misc_init() {
  set_boot_device();
  set_forced_boot();
  set_serial_number();
  (void)setup_mac_address();  // without one, the interface gets a random address
  return 0;
}

int ft_system_setup(void *blob, bd_info *bd) { return 0; }

}  // namespace tarn
