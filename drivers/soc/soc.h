// Functions of the SoC code for start-up, the board and the drivers: identification, the boot context left by the
// earlier boot stage, and the firewall that decides which peripherals this processor may use.
#pragma once

#include <span>

#include "devicetree/ofnode_handle.h"
#include "lib/types.h"

namespace tarn {

struct bd_info;
struct udevice;

// Steps of start-up.
[[nodiscard]] int arch_cpu_init();
[[nodiscard]] int mach_cpu_init();
void enable_caches();
[[nodiscard]] int print_cpuinfo();
[[nodiscard]] int arch_misc_init();
ulong get_vexor_bl2_dtb();
void *board_fdt_blob_setup(int *err);
[[nodiscard]] int ft_system_setup(void *blob, bd_info *bd);

// The boot context: a byte with the kind of controller (upper half) and its instance (lower half), and a boot mode that
// is forced for this start only.
enum boot_device : u32 {
  BOOT_FLASH_SD = 0x10,
  BOOT_FLASH_EMMC = 0x20,
  BOOT_FLASH_NAND = 0x30,
  BOOT_FLASH_NOR = 0x40,
  BOOT_SERIAL_UART = 0x50,
  BOOT_SERIAL_USB = 0x60,
  BOOT_FLASH_SPINAND = 0x70,
  BOOT_FLASH_HYPERFLASH = 0x80,
  BOOT_DEVICE_MASK = 0xf0,
};
enum forced_boot_mode : u32 {
  BOOT_NORMAL = 0,
  BOOT_FASTBOOT = 1,
  BOOT_RECOVERY = 2,
  BOOT_VEXAPROG = 3,
  BOOT_UMS_MMC0 = 16,
  BOOT_UMS_MMC1 = 17,
  BOOT_UMS_MMC2 = 18,
};
u32 get_bootmode();  // device in bits 7..4, instance in bits 3..0
inline u32 get_boot_device() { return get_bootmode() & BOOT_DEVICE_MASK; }
inline u32 get_boot_instance() { return get_bootmode() & 0xf; }
u32 get_forced_boot_mode();
void set_forced_boot_mode(u32 mode);
// Writes the node name, such as "mmc@48220000", of the SD/eMMC controller for a boot instance from 1 to 3. Returns
// false for other instances.
[[nodiscard]] bool get_mmc_boot_name(u32 instance, char name[20]);

// The registers that keep their contents over a reset. The earlier boot stage stores the boot context in them.
constexpr ulong kBackupRegisters = 0x46010000;
// This processor's number in the firewalls.
constexpr u32 kOurCid = 1;
constexpr ulong kSystemController = 1;  // driver data of the device with the SoC's miscellaneous registers

// Identification.
u32 get_cpu_dev();
u32 get_cpu_type();
u32 get_cpu_rev();
u32 get_cpu_package();
void get_soc_name(char name[20]);
int get_eth_nb();
[[nodiscard]] int setup_mac_address();
// The one-time-programmable words are accessed through a misc device. The address of a transfer selects a space: the
// copy loaded at reset, the fuses themselves, or their locks.
constexpr u32 kOtpShadow = 0, kOtpFuses = 0x80000000, kOtpLocks = 0xc0000000;
[[nodiscard]] int get_otp_device(udevice **devp);
std::span<const u8> get_otp_mirror();  // the copy of them that the secure firmware keeps in memory, if any

// Resource isolation: drivers acquire access to a peripheral, and release it after use.
[[nodiscard]] int vexa_rifsc_grant_access(ofnode device_node);
void vexa_rifsc_release_access(ofnode device_node);
[[nodiscard]] int vexa_rifsc_grant_access(udevice *dev);
void vexa_rifsc_release_access(udevice *dev);
[[nodiscard]] int vexa_rifsc_grant_access_by_id(ofnode device_node, u32 id);
void vexa_rifsc_release_access_by_id(ofnode device_node, u32 id);
// Whether access to a peripheral would be granted, without acquiring it. `firewall` is the result of
// vexa_rifsc_address(), so that callers can check many peripherals with a single lookup.
ulong vexa_rifsc_address(ofnode device_node);
[[nodiscard]] int vexa_rifsc_check_access(ulong firewall, u32 id);

}  // namespace tarn
