// The class of SD and MMC host controllers: reads their device-tree nodes, starts all slots, and finds cards for
// callers.
#include "common/console/log.h"
#include "common/events/event.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"
#include "mmc_private.h"

namespace tarn {
namespace {

struct HostFlag {
  const char *property;
  uint capabilities;
};
constexpr HostFlag kHostFlags[] = {
    {"cap-sd-highspeed", MMC_CAP(SD_HS)},    {"cap-mmc-highspeed", MMC_CAP(MMC_HS) | MMC_CAP(MMC_HS_52)},
    {"sd-uhs-sdr12", MMC_CAP(UHS_SDR12)},    {"sd-uhs-sdr25", MMC_CAP(UHS_SDR25)},
    {"sd-uhs-sdr50", MMC_CAP(UHS_SDR50)},    {"sd-uhs-sdr104", MMC_CAP(UHS_SDR104)},
    {"sd-uhs-ddr50", MMC_CAP(UHS_DDR50)},    {"mmc-ddr-1_8v", MMC_CAP(MMC_DDR_52)},
    {"mmc-ddr-1_2v", MMC_CAP(MMC_DDR_52)},   {"mmc-hs200-1_8v", MMC_CAP(MMC_HS_200)},
    {"mmc-hs200-1_2v", MMC_CAP(MMC_HS_200)}, {"mmc-hs400-1_8v", MMC_CAP(MMC_HS_400)},
    {"mmc-hs400-1_2v", MMC_CAP(MMC_HS_400)}, {"mmc-hs400-enhanced-strobe", MMC_CAP(MMC_HS_400_ES)},
};

int mmc_blk_probe(udevice *dev) {
  mmc *card = mmc_get_mmc_dev(dev_get_parent(dev));
  return card ? mmc_init(card) : -ENODEV;
}

int mmc_select_hwpart(udevice *bdev, int hwpart) {
  mmc *card = mmc_get_mmc_dev(dev_get_parent(bdev));
  if (!card) return -ENODEV;
  if (hwpart >= int(kHardwarePartitions)) return -EINVAL;
  if (card->part_config == kNoHardwarePartitions) return hwpart ? -EMEDIUMTYPE : 0;
  return card->hwpart == hwpart ? 0 : mmc_switch_part(card, uint(hwpart));
}

void probe_all_hosts(const uclass *hosts) {
  udevice *dev;
  // Probe in the order of the device numbers. The next loop reports failures.
  for (int number = 0; !uclass_find_device_by_seq(UCLASS_MMC, number, &dev); number++) (void)device_probe(dev);
  for (udevice &host : devices(hosts)) {
    if (int ret = device_probe(&host)) log_err(UCLASS_MMC, "%s - probe failed: %d\n", host.name, ret);
  }
}

constexpr blk_ops mmc_blk_ops = {
    .read = mmc_bread,
    .write = mmc_bwrite,
    .erase = mmc_berase,
    .select_hwpart = mmc_select_hwpart,
};

}  // namespace

int mmc_bind(udevice *dev, mmc *card, mmc_config *cfg) {
  if (!dev_get_driver_ops(dev)) return -ENOSYS;
  udevice *bdev;
  if (int ret = blk_create_devicef(dev, "mmc_blk", "blk", UCLASS_MMC, dev_seq(dev), 512, 0, &bdev)) return ret;
  event_dm medium{bdev};
  if (int ret = event_notify(EVT_MEDIUM_BOUND, &medium, sizeof medium)) return ret;
  card->cfg = cfg;
  card->priv = card->dev = dev;
  card->dsr = ~0u;
  card->dsr_imp = 0;
  card->user_speed_mode = MMC_MODES_END;
  auto *desc = uclass_plat<blk_desc>(bdev);
  desc->removable = 1;
  desc->part_type = cfg->part_type;
  return 0;
}

int mmc_of_parse(udevice *dev, mmc_config *cfg) {
  u32 width = dev_read_u32_default(dev, "bus-width", 1);
  switch (width) {
    case 8: cfg->host_caps |= MMC_MODE_8BIT | MMC_MODE_4BIT; break;
    case 4: cfg->host_caps |= MMC_MODE_4BIT; break;
    case 1: break;
    default: dev_err(dev, "Invalid \"bus-width\" value %u!\n", width); return -EINVAL;
  }
  cfg->host_caps |= MMC_MODE_1BIT;
  cfg->f_max = dev_read_u32_default(dev, "max-frequency", cfg->f_max);
  for (const HostFlag &flag : kHostFlags) {
    if (dev_read_bool(dev, flag.property)) cfg->host_caps |= flag.capabilities;
  }
  if (dev_read_bool(dev, "non-removable")) {
    cfg->host_caps |= MMC_CAP_NONREMOVABLE;
  } else {
    if (dev_read_bool(dev, "cd-inverted")) cfg->host_caps |= MMC_CAP_CD_ACTIVE_HIGH;
    if (dev_read_bool(dev, "broken-cd")) cfg->host_caps |= MMC_CAP_NEEDS_POLL;
  }
  if (dev_read_bool(dev, "no-1-8-v")) cfg->host_caps &= ~MMC_LOW_VOLTAGE_CAPS;
  return 0;
}

int mmc_initialize(bd_info *) {
  static bool initialized;
  if (initialized) return 0;
  initialized = true;
  uclass *hosts;
  if (int ret = uclass_get(UCLASS_MMC, &hosts)) return ret;
  probe_all_hosts(hosts);
  print_mmc_devices(',');
  mmc_do_preinit();
  return 0;
}

void print_mmc_devices(char separator) {
  bool first = true;
  for (udevice &dev : probed_devices(UCLASS_MMC)) {
    const mmc *card = mmc_get_mmc_dev(&dev);
    if (!card) continue;
    if (!first) printf(runtime_format(separator == '\n' ? "\n" : "%c "), separator);
    first = false;
    const blk_desc *desc = mmc_get_blk_desc(const_cast<mmc *>(card));
    printf("%s: %d", card->cfg->name, desc ? desc->devnum : dev_seq(&dev));
    if (card->has_init) printf(" (%s)", is_sd(card) ? "SD" : "eMMC");
  }
  printf("\n");
}

void mmc_do_preinit() {
  uclass *hosts = uclass_find(UCLASS_MMC);
  if (!hosts) return;
  for (udevice &dev : devices(hosts)) {
    mmc *card = mmc_get_mmc_dev(&dev);
    if (!card) continue;
    card->user_speed_mode = MMC_MODES_END;
    if (card->preinit) (void)mmc_start_init(card);  // on failure, mmc_init() tries again
  }
}

mmc *mmc_get_mmc_dev(const udevice *dev) {
  return device_active(dev) ? uclass_priv<mmc_uclass_priv>(dev)->mmc : nullptr;
}

blk_desc *mmc_get_blk_desc(mmc *card) {
  udevice *bdev;
  return blk_find_from_parent(card->dev, &bdev) ? nullptr : uclass_plat<blk_desc>(bdev);
}

mmc *find_mmc_device(int dev_num) {
  udevice *bdev;
  if (blk_find_device(UCLASS_MMC, dev_num, &bdev)) {
    printf("MMC Device %d not found\n", dev_num);
    return nullptr;
  }
  return mmc_get_mmc_dev(dev_get_parent(bdev));
}

int get_mmc_num() {
  int highest = blk_find_max_devnum(UCLASS_MMC);
  return highest < 0 ? 0 : highest + 1;
}

mmc *init_mmc_device(int dev, bool force_init) {
  mmc *card = find_mmc_device(dev);
  if (!card) {
    printf("no mmc device at slot %x\n", dev);
    return nullptr;
  }
  if (force_init || !mmc_getcd(card)) card->has_init = 0;
  bool known = card->has_init;
  if (mmc_init(card)) return nullptr;
  blk_desc *desc = mmc_get_blk_desc(card);
  blk_forget(desc);
  // The slot may contain another card than before.
  if (!known && device_active(desc->bdev)) part_changed(desc);
  return card;
}

// Calls an operation of the host's driver, or returns `missing` if the driver doesn't have it.
template <class... Arguments>
static int call_host(mmc *card, int (*dm_mmc_ops::*operation)(udevice *, Arguments...), int missing,
                     std::type_identity_t<Arguments>... arguments) {
  auto function = driver_ops<dm_mmc_ops>(card->dev)->*operation;
  return function ? function(card->dev, arguments...) : missing;
}

int mmc_send_cmd(mmc *card, mmc_cmd *cmd, mmc_data *data) {
  return call_host(card, &dm_mmc_ops::send_cmd, -ENOSYS, cmd, data);
}
int mmc_set_ios(mmc *card) { return call_host(card, &dm_mmc_ops::set_ios, -ENOSYS); }
int mmc_getcd(mmc *card) { return call_host(card, &dm_mmc_ops::get_cd, -ENOSYS); }
int mmc_getwp(mmc *card) { return call_host(card, &dm_mmc_ops::get_wp, -ENOSYS); }
int mmc_wait_dat0(mmc *card, int state, int timeout_us) {
  return call_host(card, &dm_mmc_ops::wait_dat0, -ENOSYS, state, timeout_us);
}
int mmc_deferred_probe(mmc *card) { return call_host(card, &dm_mmc_ops::deferred_probe, 0); }
int mmc_reinit(mmc *card) { return call_host(card, &dm_mmc_ops::reinit, 0); }
int mmc_host_power_cycle(mmc *card) { return call_host(card, &dm_mmc_ops::host_power_cycle, 0); }
int mmc_get_b_max(mmc *card, void *dst, lbaint_t blkcnt) {
  return call_host(card, &dm_mmc_ops::get_b_max, int(card->cfg->b_max), dst, blkcnt);
}

UCLASS_DRIVER(mmc) = {
    .name = "mmc",
    .id = UCLASS_MMC,
    .per_device_auto = sizeof(mmc_uclass_priv),
    .flags = UCF_SEQ_ALIAS,
};

DRIVER(mmc_blk) = {
    .name = "mmc_blk",
    .id = UCLASS_BLK,
    .probe = mmc_blk_probe,
    .ops = &mmc_blk_ops,
};

}  // namespace tarn
