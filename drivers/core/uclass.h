// Device classes: all devices that offer one kind of service, found by position, name, number, node or driver. The
// functions named uclass_find_... only locate a device; those named uclass_get_device... also probe it.
#pragma once

#include "devicetree/ofnode_handle.h"
#include "lib/containers/linker_list.h"
#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

struct driver;
struct udevice;
struct uclass;

enum uclass_id : int {
  UCLASS_INVALID = -1,
  UCLASS_ROOT,
  UCLASS_DEMO,
  UCLASS_TEST,
  UCLASS_TEST_FDT,
  UCLASS_TEST_FDT_MANUAL,
  UCLASS_TEST_BUS,
  UCLASS_TEST_PROBE,
  UCLASS_TEST_DUMMY,
  UCLASS_TEST_DEVRES,
  UCLASS_TEST_ACPI,
  UCLASS_SPI_EMUL,
  UCLASS_I2C_EMUL,
  UCLASS_I2C_EMUL_PARENT,
  UCLASS_PCI_EMUL,
  UCLASS_PCI_EMUL_PARENT,
  UCLASS_USB_EMUL,
  UCLASS_AXI_EMUL,
  UCLASS_ACPI_PMC,
  UCLASS_ADC,
  UCLASS_AHCI,
  UCLASS_AUDIO_CODEC,
  UCLASS_AXI,
  UCLASS_BLK,
  UCLASS_BLKMAP,
  UCLASS_BOOTCOUNT,
  UCLASS_BOOTDEV,
  UCLASS_BOOTMETH,
  UCLASS_BOOTSTD,
  UCLASS_BUTTON,
  UCLASS_CACHE,
  UCLASS_CLK,
  UCLASS_CPU,
  UCLASS_CROS_EC,
  UCLASS_DISPLAY,
  UCLASS_DMA,
  UCLASS_DSA,
  UCLASS_DSI_HOST,
  UCLASS_ECDSA,
  UCLASS_EFI_LOADER,
  UCLASS_EFI_MEDIA,
  UCLASS_ETH,
  UCLASS_ETH_PHY,
  UCLASS_EXTCON,
  UCLASS_FFA,
  UCLASS_FFA_EMUL,
  UCLASS_FIRMWARE,
  UCLASS_FPGA,
  UCLASS_FUZZING_ENGINE,
  UCLASS_FS_FIRMWARE_LOADER,
  UCLASS_FWU_MDATA,
  UCLASS_GPIO,
  UCLASS_HASH,
  UCLASS_HWSPINLOCK,
  UCLASS_HOST,
  UCLASS_I2C,
  UCLASS_I2C_EEPROM,
  UCLASS_I2C_GENERIC,
  UCLASS_I2C_MUX,
  UCLASS_I2S,
  UCLASS_IDE,
  UCLASS_IOMMU,
  UCLASS_IRQ,
  UCLASS_KEYBOARD,
  UCLASS_LED,
  UCLASS_LPC,
  UCLASS_MAILBOX,
  UCLASS_MASS_STORAGE,
  UCLASS_MDIO,
  UCLASS_MDIO_MUX,
  UCLASS_MEMORY,
  UCLASS_MISC,
  UCLASS_MMC,
  UCLASS_MOD_EXP,
  UCLASS_MTD,
  UCLASS_MUX,
  UCLASS_NOP,
  UCLASS_NORTHBRIDGE,
  UCLASS_NVME,
  UCLASS_NVMXIP,
  UCLASS_P2SB,
  UCLASS_PANEL,
  UCLASS_PANEL_BACKLIGHT,
  UCLASS_PARTITION,
  UCLASS_PCH,
  UCLASS_PCI,
  UCLASS_PCI_EP,
  UCLASS_PCI_GENERIC,
  UCLASS_PHY,
  UCLASS_PINCONFIG,
  UCLASS_PINCTRL,
  UCLASS_PMIC,
  UCLASS_POWER_DOMAIN,
  UCLASS_PVBLOCK,
  UCLASS_PWM,
  UCLASS_PWRSEQ,
  UCLASS_QFW,
  UCLASS_RAM,
  UCLASS_REBOOT_MODE,
  UCLASS_REGULATOR,
  UCLASS_REMOTEPROC,
  UCLASS_RESET,
  UCLASS_RNG,
  UCLASS_RTC,
  UCLASS_SCMI_AGENT,
  UCLASS_SCSI,
  UCLASS_SERIAL,
  UCLASS_SIMPLE_BUS,
  UCLASS_SMEM,
  UCLASS_SOC,
  UCLASS_SOUND,
  UCLASS_SPI,
  UCLASS_SPI_FLASH,
  UCLASS_SPI_GENERIC,
  UCLASS_SPMI,
  UCLASS_SYSCON,
  UCLASS_SYSINFO,
  UCLASS_SYSRESET,
  UCLASS_TEE,
  UCLASS_THERMAL,
  UCLASS_TIMER,
  UCLASS_TPM,
  UCLASS_UFS,
  UCLASS_UCSI,
  UCLASS_USB,
  UCLASS_USB_DEV_GENERIC,
  UCLASS_USB_HUB,
  UCLASS_USB_GADGET_GENERIC,
  UCLASS_USB_TYPEC,
  UCLASS_VIDEO,
  UCLASS_VIDEO_BRIDGE,
  UCLASS_VIDEO_CONSOLE,
  UCLASS_VIDEO_OSD,
  UCLASS_VIRTIO,
  UCLASS_W1,
  UCLASS_W1_EEPROM,
  UCLASS_WDT,
  UCLASS_COUNT,
};

constexpr u32 UCF_SEQ_ALIAS = 0x1;    // sequence numbers may come from aliases of the device tree
constexpr u32 UCF_NO_AUTO_SEQ = 0x2;  // no automatic sequence numbers

struct uclass_driver {
  const char *name;
  uclass_id id;
  int (*post_bind)(udevice *dev);
  int (*pre_unbind)(udevice *dev);
  int (*pre_probe)(udevice *dev);
  int (*post_probe)(udevice *dev);
  int (*pre_remove)(udevice *dev);
  int (*child_post_bind)(udevice *dev);
  int (*child_pre_probe)(udevice *dev);
  int (*child_post_probe)(udevice *dev);
  int (*init)(uclass *uc);
  int (*destroy)(uclass *uc);
  int priv_auto;
  int per_device_auto;
  int per_device_plat_auto;
  int per_child_auto;
  int per_child_plat_auto;
  u32 flags;
};
LINKER_LIST(uclass_driver, uclass_driver)
#define UCLASS_DRIVER(entry) LINKER_LIST_ENTRY(::tarn::uclass_driver, uclass_driver, entry)

struct uclass {
  void *priv_;
  const uclass_driver *uc_drv;
  list_head dev_head;
  list_head sibling_node;
};

[[nodiscard]] int uclass_get(uclass_id id, uclass **ucp);
uclass *uclass_find(uclass_id id);
const char *uclass_get_name(uclass_id id);
void *uclass_get_priv(const uclass *uc);
uclass_id uclass_get_by_namelen(const char *name, int len);
uclass_id uclass_get_by_name(const char *name);
int uclass_get_count();
int uclass_id_count(uclass_id id);
[[nodiscard]] int dev_get_uclass_index(udevice *dev, uclass **ucp);

[[nodiscard]] int uclass_find_device(uclass_id id, int index, udevice **devp);
[[nodiscard]] int uclass_get_device(uclass_id id, int index, udevice **devp);
int uclass_find_first_device(uclass_id id, udevice **devp);
int uclass_find_next_device(udevice **devp);
[[nodiscard]] int uclass_find_device_by_namelen(uclass_id id, const char *name, int len, udevice **devp);
[[nodiscard]] int uclass_find_device_by_name(uclass_id id, const char *name, udevice **devp);
[[nodiscard]] int uclass_get_device_by_name(uclass_id id, const char *name, udevice **devp);
[[nodiscard]] int uclass_find_device_by_seq(uclass_id id, int seq, udevice **devp);
[[nodiscard]] int uclass_get_device_by_seq(uclass_id id, int seq, udevice **devp);
[[nodiscard]] int uclass_find_device_by_of_offset(uclass_id id, int node, udevice **devp);
[[nodiscard]] int uclass_get_device_by_of_offset(uclass_id id, int node, udevice **devp);
[[nodiscard]] int uclass_find_device_by_ofnode(uclass_id id, ofnode node, udevice **devp);
[[nodiscard]] int uclass_get_device_by_ofnode(uclass_id id, ofnode node, udevice **devp);
[[nodiscard]] int uclass_find_device_by_phandle_id(uclass_id id, uint phandle, udevice **devp);
[[nodiscard]] int uclass_get_device_by_phandle_id(uclass_id id, uint phandle, udevice **devp);
[[nodiscard]] int uclass_find_device_by_phandle(uclass_id id, udevice *parent, const char *name, udevice **devp);
[[nodiscard]] int uclass_get_device_by_phandle(uclass_id id, udevice *parent, const char *name, udevice **devp);
[[nodiscard]] int uclass_get_device_by_driver(uclass_id id, const driver *drv, udevice **devp);
[[nodiscard]] int uclass_first_device_drvdata(uclass_id id, ulong driver_data, udevice **devp);

void uclass_probe_all(uclass_id id);
// Single steps of an iteration that probes the devices. Those that fail are skipped, except by the _check and _err
// functions, which return the error. For loops, use the ranges in device.h.
void uclass_first_device(uclass_id id, udevice **devp);
void uclass_next_device(udevice **devp);
[[nodiscard]] int uclass_first_device_check(uclass_id id, udevice **devp);
[[nodiscard]] int uclass_next_device_check(udevice **devp);
[[nodiscard]] int uclass_first_device_err(uclass_id id, udevice **devp);

}  // namespace tarn
