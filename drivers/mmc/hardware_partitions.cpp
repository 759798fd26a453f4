// The hardware partitions of an eMMC: selecting one, creating them (which is possible only once in a card's life), and
// the settings of the boot areas.
#include <cstring>

#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "mmc_private.h"

namespace tarn {
namespace {

int set_byte(mmc *card, uint index, u8 value) { return mmc_switch(card, kCommandSetNormal, u8(index), value); }

// Marks the selected partition as unknown first: even if the command times out, the card may have switched.
int set_partition_config(mmc *card, u8 config) {
  // One past the last valid number, so it matches no real area. Callers set the true number
  // through follow_access once the card has confirmed the switch.
  card->hwpart = kHardwarePartitions;
  return set_byte(card, EXT_CSD_PARTITION_CONFIG, config);
}

// Cached blocks are dropped for the whole device, because the same block number now refers to
// another area.
void follow_access(mmc *card, uint hwpart) {
  card->hwpart = u8(hwpart);
  if (const blk_desc *desc = mmc_get_blk_desc(card)) blkcache_invalidate(desc->uclass_id, desc->devnum);
}

// The values for the card's fields from ENH_START_ADDR to PARTITIONS_ATTRIBUTE, except PARTITION_SETTING, which makes
// the layout permanent.
struct Layout {
  u32 enhanced_start = 0, enhanced_size = 0;  // sizes are in write-protect groups
  u32 gp_size[4] = {};
  u8 attributes = 0;
  u32 total_enhanced = 0;
};

// The group size must not be zero, since plan_layout divides by it. All three values come from the
// card's initialisation, so that must have succeeded before.
int check_support(const mmc *card) {
  const char *problem = card->version < MMC_VERSION_4_41 ? "eMMC >= 4.4 required for enhanced user data area\n"
                        : !(card->part_support & kPartitioningSupported) ? "Card does not support partitioning\n"
                        : !card->hc_wp_grp_size                          ? "Card does not define HC WP group size\n"
                                                                         : nullptr;
  if (!problem) return 0;
  log_err(UCLASS_MMC, "%s", problem);
  return -EMEDIUMTYPE;
}

// Turns sizes in blocks into write-protect groups, without any access to the card. With groups of
// 16384 blocks, a size of 49152 becomes 3, and 50000 is refused because it isn't a multiple.
int plan_layout(const mmc *card, const mmc_hwpart_conf *conf, Layout *layout) {
  uint group = card->hc_wp_grp_size;
  if (conf->user.enh_size) {
    if (conf->user.enh_size % group || conf->user.enh_start % group) {
      log_err(UCLASS_MMC, "User data enhanced area not HC WP group size aligned\n");
      return -EINVAL;
    }
    // Block-addressed cards take the start in blocks, others in bytes.
    layout->enhanced_start = card->high_capacity ? conf->user.enh_start : conf->user.enh_start * 512;
    layout->enhanced_size = layout->total_enhanced = conf->user.enh_size / group;
    layout->attributes = 1;
  }
  for (int i = 0; i < 4; i++) {
    const auto &part = conf->gp_part[i];
    if (part.size % group) {
      log_err(UCLASS_MMC, "GP%i partition not HC WP group size aligned\n", i + 1);
      return -EINVAL;
    }
    layout->gp_size[i] = part.size / group;
    if (!part.size || !part.enhanced) continue;
    // Bit 0 belongs to the user area, so the first general-purpose partition has bit 1 and the
    // fourth has bit 4. An empty partition gets no bit, even if it is marked as enhanced.
    layout->attributes |= 2 << i;
    layout->total_enhanced += layout->gp_size[i];
  }
  if (!layout->attributes || (card->part_support & kEnhancedAttributeSupported)) return 0;
  log_err(UCLASS_MMC, "Card does not support enhanced attribute\n");
  return -EMEDIUMTYPE;
}

// Returns the new value for EXT_CSD_WR_REL_SET.
u8 write_reliability(const mmc_hwpart_conf *conf, u8 value) {
  // Changes one bit only if the caller asked for it, and keeps the card's setting otherwise. With
  // a value of 0x1f, clearing the second general-purpose partition changes bit 2 and gives 0x1b.
  auto apply = [&](int bit, bool change, bool set) {
    if (change) value = u8((value & ~(1 << bit)) | set << bit);
  };
  apply(0, conf->user.wr_rel_change, conf->user.wr_rel_set);
  for (int i = 0; i < 4; i++) apply(i + 1, conf->gp_part[i].wr_rel_change, conf->gp_part[i].wr_rel_set);
  return value;
}

// Compares the plan with the card's own limits before anything is written. The reliability setting
// only needs the card's support if it would really change.
int check_card(const ExtCsd &ext, const Layout &layout, u8 reliability) {
  constexpr u8 kHostControlled = 1;
  u32 most = ext.little_endian(EXT_CSD_MAX_ENH_SIZE_MULT, 3);
  if (layout.total_enhanced > most) {
    log_err(UCLASS_MMC, "Total enhanced size exceeds maximum (%u > %u)\n", layout.total_enhanced, most);
    return -EMEDIUMTYPE;
  }
  if (reliability != ext.byte[EXT_CSD_WR_REL_SET] && !(ext.byte[EXT_CSD_WR_REL_PARAM] & kHostControlled)) {
    printf("Card does not support host controlled partition write reliability settings\n");
    return -EMEDIUMTYPE;
  }
  if (ext.byte[EXT_CSD_PARTITION_SETTING] & kPartitionSettingCompleted) {
    log_err(UCLASS_MMC, "Card already partitioned\n");
    return -EPERM;
  }
  return 0;
}

// Writes the lowest byte first, to match ExtCsd::little_endian: 0x012345 in 3 bytes is stored as
// 0x45, 0x23, 0x01. An error leaves the earlier bytes written.
int write_number(mmc *card, uint index, u32 value, int bytes) {
  for (; bytes--; value >>= 8) {
    if (int ret = set_byte(card, index++, u8(value))) return ret;
  }
  return 0;
}

int write_layout(mmc *card, const ExtCsd &ext, const Layout &layout) {
  // The sizes are in high-capacity groups, so the card has to use these before it gets the layout.
  // The erase size is updated with it, because erasing now covers larger groups.
  if (!(ext.byte[EXT_CSD_ERASE_GROUP_DEF] & 1)) {
    if (int ret = set_byte(card, EXT_CSD_ERASE_GROUP_DEF, 1)) return ret;
    card->erase_grp_size = ext.byte[EXT_CSD_HC_ERASE_GRP_SIZE] * 1024u;
  }
  if (int ret = write_number(card, EXT_CSD_ENH_START_ADDR, layout.enhanced_start, 4)) return ret;
  if (int ret = write_number(card, EXT_CSD_ENH_SIZE_MULT, layout.enhanced_size, 3)) return ret;
  for (uint i = 0; i < 4; i++) {
    if (int ret = write_number(card, EXT_CSD_GP_SIZE_MULT + 3 * i, layout.gp_size[i], 3)) return ret;
  }
  return set_byte(card, EXT_CSD_PARTITIONS_ATTRIBUTE, layout.attributes);
}

}  // namespace

int mmc_switch_part(mmc *card, uint part_num) {
  constexpr u8 kAccess = 0x7;
  if (part_num > kAccess) return -EINVAL;
  // Replaces only the access bits and so keeps the boot settings: 0x48 with partition 1 becomes
  // 0x49.
  u8 config = u8((card->part_config & ~kAccess) | part_num);
  int ret = with_attempts(kDataAttempts, [&] { return set_partition_config(card, config); });
  // -ENODEV is accepted for the user area, which then counts as selected.
  if (ret && !(ret == -ENODEV && part_num == 0)) return ret;
  follow_access(card, part_num);
  return 0;
}

int mmc_hwpart_config(mmc *card, const mmc_hwpart_conf *conf, mmc_hwpart_conf_mode mode) {
  if (mode > MMC_HWPART_CONF_COMPLETE) return -EINVAL;
  if (int ret = check_support(card)) return ret;
  Layout layout;
  if (int ret = plan_layout(card, conf, &layout)) return ret;
  ExtCsd ext;
  if (int ret = mmc_send_ext_csd(card, ext.byte)) return ret;
  // Worked out from the card's current register, so that check_card can test it even in the mode
  // that only checks.
  u8 reliability = write_reliability(conf, ext.byte[EXT_CSD_WR_REL_SET]);
  if (int ret = check_card(ext, layout, reliability)) return ret;
  if (mode == MMC_HWPART_CONF_CHECK) return 0;

  if (int ret = write_layout(card, ext, layout)) return ret;
  if (mode == MMC_HWPART_CONF_SET) return 0;
  // The card accepts this register only once, and only before the setting is completed. So it is
  // left alone in the SET mode, and written here just before the final step.
  if (reliability != ext.byte[EXT_CSD_WR_REL_SET]) {
    if (int ret = set_byte(card, EXT_CSD_WR_REL_SET, reliability)) return ret;
  }
  // Must stay last: it fixes everything written above, and the card applies the layout after its
  // next power cycle.
  return set_byte(card, EXT_CSD_PARTITION_SETTING, kPartitionSettingCompleted);
}

// Uses a command sequence that only the cards of some makers support.
int mmc_boot_partition_size_change(mmc *card, ulong bootsize, ulong rpmbsize) {
  constexpr uint kUnitsPerMiB = 8;
  // The card expects these four commands in exactly this order. Sizes are sent in units of 128
  // KiB, so 4 MiB becomes 32.
  for (uint argument : {0xefac62ecu, 0x00cbaea7u, uint(bootsize * kUnitsPerMiB), uint(rpmbsize * kUnitsPerMiB)}) {
    if (int ret = send_command(card, VENDOR_RESIZE, MMC_RSP_R1b, argument)) return ret;
  }
  return 0;
}

int mmc_set_boot_bus_width(mmc *card, u8 width, u8 reset, u8 mode) {
  // The values aren't masked, so width must be 0 to 3 and reset 0 or 1. Width 2, reset 0 and mode
  // 1 give 0x0a.
  return set_byte(card, EXT_CSD_BOOT_BUS_CONDITIONS, u8(width | reset << 2 | mode << 3));
}

int mmc_set_part_conf(mmc *card, u8 ack, u8 part_num, u8 access) {
  // With ack 1, part_num 1 and access 0, this is 0x48. access isn't masked and must be at most 7.
  u8 config = u8((ack & 3) << 6 | (part_num & 0x1f) << 3 | access);
  if (int ret = set_partition_config(card, config)) return ret;
  // Stored only after success, because mmc_switch_part builds its later values from it.
  card->part_config = config;
  follow_access(card, config & 7);
  if (blk_desc *desc = mmc_get_blk_desc(card)) (void)blk_name_area(desc, card->hwpart);  // can't fail: already selected
  return 0;
}

// The card can store this choice only once, so it can't be taken back.
int mmc_set_rst_n_function(mmc *card, u8 enable) { return set_byte(card, EXT_CSD_RST_N_FUNCTION, enable); }

int mmc_boot_wp(mmc *card) {
  constexpr u8 kUntilPowerOff = 0x01;
  return set_byte(card, EXT_CSD_BOOT_WP, kUntilPowerOff);
}

int mmc_boot_wp_single_partition(mmc *card, int partition) {
  // Both values include the bit of kUntilPowerOff, so this protection also ends with the supply.
  constexpr u8 kOnlyFirst = 0x81, kOnlySecond = 0x83;
  switch (partition) {
    case 0: return set_byte(card, EXT_CSD_BOOT_WP, kOnlyFirst);
    case 1: return set_byte(card, EXT_CSD_BOOT_WP, kOnlySecond);
    // Any number other than 0 and 1 protects the boot areas together.
    default: return mmc_boot_wp(card);
  }
}

}  // namespace tarn
