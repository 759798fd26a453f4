// The functions that this board implements for generic code: banner, keys and LED at start-up, variables, the location
// of the environment, and others.
#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "board/board.h"
#include "board/environment_location.h"
#include "board/firmware_images.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/flat_tree_map.h"
#include "devicetree/ofnode.h"
#include "drivers/button/button.h"
#include "drivers/core/device.h"
#include "drivers/core/syscon.h"
#include "drivers/led/led.h"
#include "drivers/soc/soc.h"
#include "drivers/usb/usb.h"
#include "drivers/video/video.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"
#include "module_variant.h"

namespace tarn {
namespace {

struct BackupRegisters {
  static constexpr Reg32 firmware_update{0x1c0};
  static constexpr Field bank{firmware_update, 3, 0};
};

// Sets the medium that holds the metadata of firmware updates.
int fdt_update_fwu_properties(void *blob, int node, const char *compatible, const char *storage) {
  constexpr int kRoom = 100;
  if (int error = fdt_increase_size(blob, kRoom)) {
    printf("fdt_increase_size: err=%s\n", fdt_strerror(error));
    return error;
  }
  if (int error = fdt_setprop_string(blob, node, "compatible", compatible)) {
    log_err(LOGC_BOARD, "Can't set compatible property\n");
    return error;
  }
  if (int found = fdt_path_offset(blob, storage); found < 0) {
    log_err(LOGC_BOARD, "Can't find %s path\n", storage);
    return found;
  }
  int error = fdt_setprop_string(blob, node, "fwu-mdata-store", storage);
  if (error) log_err(LOGC_BOARD, "Can't set fwu-mdata-store property\n");
  return error;
}

int fdt_update_fwu_mdata(void *blob) {
  int node = flat_path(blob, "/fwu-mdata");
  if (node < 0) {
    log_info(LOGC_BOARD, "no /fwu-mdata node ?\n");
    return 0;
  }
  forget_flat_tree_map();  // the tree is about to change
  switch (u32 device = get_boot_device()) {
    case BOOT_FLASH_SD: return 0;
    case BOOT_FLASH_EMMC:
      return fdt_update_fwu_properties(blob, node, "q-tarn,fwu-mdata-gpt", PERIPHERAL_BUS "/mmc@48230000");
    case BOOT_FLASH_NOR:
    case BOOT_FLASH_SPINAND:
      return fdt_update_fwu_properties(blob, node, "q-tarn,fwu-mdata-mtd",
                                       "/soc@0/ommanager@40500000/spi@40430000/flash@0");
    case BOOT_FLASH_HYPERFLASH:
      return fdt_update_fwu_properties(blob, node, "q-tarn,fwu-mdata-mtd",
                                       "/soc@0/ommanager@40500000/memory-controller@40430000/flash@0");
    default: log_info(LOGC_BOARD, "boot device not supported %d\n", device); return fdt_del_node(blob, node);
  }
}

void set_boot_led(led_state_t state) {
  const char *label = ofnode_conf_read_str("q-tarn,boot-led");
  udevice *led;
  if (label && !led_get_by_label(label, &led)) led_set_state(led, state);
}

bool is_pressed(const char *label) {
  udevice *button;
  return !button_get_by_label(label, &button) && button_get_state(button) == BUTTON_ON;
}

// Keys held at power-on select a download mode. If both are held, the second one wins.
void check_download_keys() {
  u32 mode = BOOT_NORMAL;
  if (is_pressed("User-1")) {
    log_notice(LOGC_BOARD, "VEXAProgrammer key pressed, ");
    mode = BOOT_VEXAPROG;
  }
  if (is_pressed("User-2")) {
    log_notice(LOGC_BOARD, "Fastboot key pressed, ");
    mode = BOOT_FASTBOOT;
  }
  if (mode == BOOT_NORMAL) return;
  log_notice(LOGC_BOARD, "entering download mode...\n");
  set_forced_boot_mode(mode);
}

const char *root_compatible() {
  const char *compatible = ofnode_read_string(ofnode_root(), "compatible");
  return compatible ? compatible : "";
}

constexpr efi_fw_image fw_images[] = {{
    .image_type_id = {{0x83, 0xdf, 0xd5, 0x19, 0xb0, 0x11, 0x7b, 0x45, 0xbe, 0x2c, 0x75, 0x59, 0xc1, 0x31, 0x42, 0xa5}},
    .fw_name = u"VEXOR-FIP",
    .image_index = 1,
}};

// Product ids of the USB download gadget, by its function.
constexpr u16 kProductDfu = 1, kProductFastboot = 2, kProductOther = 3;

}  // namespace

constinit const efi_capsule_update_info update_info = {.dfu_string = nullptr, .num_images = 1, .images = fw_images};

int checkboard() {
  log_info(LOGC_BOARD, "Board: vexor2 (%s)\n", root_compatible());
  fit_loader_tree(gd->fdt_blob, ModuleVariant::read());
  return 0;
}

int board_fix_fdt(void *rw_fdt_blob) { return fdt_update_fwu_mdata(rw_fdt_blob); }

int board_init() {
  set_boot_led(LEDST_ON);
  check_download_keys();
  return 0;
}

int board_late_init() {
  constexpr const char *kVendor = "vaskel,";
  const char *name = root_compatible();
  if (!strncmp(name, kVendor, strlen(kVendor))) name += strlen(kVendor);
  if (*root_compatible()) env_set("board_name", name);

  uint bank;
  fwu_plat_get_bootidx(&bank);
  env_set("bootslot", bank ? "system1" : "system0");
  return 0;
}

int ft_board_setup(void *blob, bd_info *bd) {
  // Errors are ignored: a system also starts without these two changes.
  (void)fdt_copy_fixed_partitions(blob);
  (void)fdt_simplefb_enable_and_mem_rsv(blob);
  fit_os_tree(blob, ModuleVariant::read());
  return 0;
}

void board_quiesce_devices() { set_boot_led(LEDST_OFF); }

env_location env_get_location(env_operation op, int prio) {
  if (prio) return ENVL_UNKNOWN;
  switch (get_boot_device()) {
    case BOOT_FLASH_SD:
    case BOOT_FLASH_EMMC: return ENVL_MMC;
    case BOOT_FLASH_NAND:
    case BOOT_FLASH_SPINAND: return ENVL_UBI;
    case BOOT_FLASH_NOR: return ENVL_SPI_FLASH;
    case BOOT_FLASH_HYPERFLASH: return ENVL_FLASH;
    default: return ENVL_NOWHERE;
  }
}

int mmc_get_boot() {
  char name[20];
  u32 instance = get_boot_instance();
  if (!get_mmc_boot_name(instance, name)) return 0;
  udevice *dev;
  if (uclass_find_device_by_name(UCLASS_MMC, name, &dev)) {
    log_err(LOGC_BOARD, "mmc%d = %s not found in device tree!\n", instance - 1, name);
    return 0;
  }
  return dev_seq(dev);
}

// The environment is stored on the boot device.
int mmc_get_env_dev() { return mmc_get_boot(); }
void *env_sf_get_env_addr() { return nullptr; }

int is_flash_available() {
  const driver *hyperbus = lists_driver_lookup_name("vexa_hyperbus");
  udevice *dev;
  return hyperbus && !uclass_get_device_by_driver(UCLASS_MTD, hyperbus, &dev);
}

int g_dnl_bind_fixup(usb_device_descriptor *dev, const char *name) {
  if (!strcmp(name, "usb_dnl_dfu")) dev->idProduct = kProductDfu;
  else if (!strcmp(name, "usb_dnl_fastboot")) dev->idProduct = kProductFastboot;
  else dev->idProduct = kProductOther;
  return 0;
}

bool dfu_usb_get_reset() { return false; }

void fwu_plat_get_bootidx(uint *boot_idx) { *boot_idx = Mmio{kBackupRegisters}.get(BackupRegisters::bank); }

}  // namespace tarn
