// Decodes the registers that describe a card's sizes and features: the CSD, which every card has, and the extended CSD
// of an eMMC.
#include <algorithm>
#include <cstring>

#include "common/heap/heap.h"
#include "drivers/block/blk.h"
#include "lib/error_codes.h"
#include "mmc_private.h"

namespace tarn {
namespace {

// The CSD field has four bits, but only 0 to 4 are in the table; 5 to 15 count as version 1.2.
// Only the value 4 lets read_ext_csd go on to the extended CSD.
mmc_version version_before_ext_csd(uint specification) {
  constexpr mmc_version versions[] = {MMC_VERSION_1_2, MMC_VERSION_1_4, MMC_VERSION_2_2, MMC_VERSION_3, MMC_VERSION_4};
  return specification < std::size(versions) ? versions[specification] : MMC_VERSION_1_2;
}

// The low three bits choose the base and the next four the factor, which is stored times ten to
// avoid fractions. Code 0x32 has base 2 and factor 6: 1'000'000 * 25 is 25 MHz. An unlisted base
// gives 0.
uint transfer_speed(uint code) {
  constexpr uint base[] = {10'000, 100'000, 1'000'000, 10'000'000};
  constexpr uint tenths[] = {0, 10, 12, 13, 15, 20, 25, 30, 35, 40, 45, 50, 55, 60, 70, 80};
  return (code & 7) < std::size(base) ? base[code & 7] * tenths[code >> 3 & 0xf] : 0;
}

// Needs the block length as the CSD states it, before decode_csd limits it to 512. With size 4095,
// exponent 7 and blocks of 1024 bytes, 4096 << 9 blocks make 2 GiB; the limited length would halve
// that. High-capacity cards count in steps of 512 KiB: with 512-byte blocks, size 16383 means 8
// GiB.
u64 user_capacity(const mmc *card) {
  const uint *csd = card->csd;
  u64 size = card->high_capacity ? (csd[1] & 0x3f) << 16 | csd[2] >> 16 : (csd[1] & 0x3ff) << 2 | csd[2] >> 30;
  uint exponent = card->high_capacity ? 8 : csd[2] >> 15 & 7;
  return ((size + 1) << (exponent + 2)) * card->read_bl_len;
}

// Returns how many blocks the card erases together. Erasing any of them erases all.
uint erase_group(const mmc *card) {
  constexpr uint kErasesSingleBlocks = 1 << 14;  // SD cards, except some old ones
  // The fields count in write blocks, and units converts these to 512 bytes. On an eMMC, two
  // fields of 31 with 512-byte blocks give 32 * 32 = 1024 blocks.
  const uint csd = card->csd[2], units = std::max(card->write_bl_len / 512, 1u);
  if (!is_sd(card)) return ((csd >> 10 & 0x1f) + 1) * ((csd >> 5 & 0x1f) + 1) * units;
  return csd & kErasesSingleBlocks ? 1 : ((csd >> 7 & 0x7f) + 1) * units;
}

// Indexed by the revision byte of the extended CSD, so the order matters: revision 6 is version
// 4.5, for example.
constexpr mmc_version kExtCsdVersions[] = {MMC_VERSION_4,   MMC_VERSION_4_1, MMC_VERSION_4_2,
                                           MMC_VERSION_4_3, MMC_VERSION_4_4, MMC_VERSION_4_41,
                                           MMC_VERSION_4_5, MMC_VERSION_5_0, MMC_VERSION_5_1};

bool setting_completed(const ExtCsd &ext) { return ext.byte[EXT_CSD_PARTITION_SETTING] & kPartitionSettingCompleted; }

void read_timeouts(mmc *card, const ExtCsd &ext) {
  constexpr u8 kLeastPartitionSwitchTime = 30;  // some cards report less than they need
  if (card->version >= MMC_VERSION_4_5) card->gen_cmd6_time = ext.byte[EXT_CSD_GENERIC_CMD6_TIME];
  u8 switch_time = ext.byte[EXT_CSD_PARTITION_SWITCH_TIME];
  // A reported 10 becomes 30, which is 300 ms. Zero means that the card states no time, and is
  // kept.
  if (switch_time && switch_time < kLeastPartitionSwitchTime) switch_time = kLeastPartitionSwitchTime;
  card->part_switch_time = switch_time;
}

// Reads the sizes of all hardware partitions. Returns true if the card is partitioned in any way.
bool read_partitions(mmc *card, const ExtCsd &ext) {
  constexpr u64 kBootUnit = 128 * KiB;
  // In bytes. With an erase group size of 1 and a write-protect group size of 16, this is 16384
  // blocks or 8 MiB.
  u64 unit = u64{ext.write_protect_group()} * 512;
  bool completed = setting_completed(ext), partitioned = completed;

  card->part_support = ext.byte[EXT_CSD_PARTITIONING_SUPPORT];
  // Otherwise the field keeps kNoHardwarePartitions from decode_csd.
  if ((card->part_support & kPartitioningSupported) || ext.byte[EXT_CSD_BOOT_SIZE_MULT])
    card->part_config = ext.byte[EXT_CSD_PARTITION_CONFIG];
  if (completed && (card->part_support & kEnhancedAttributeSupported))
    card->part_attr = ext.byte[EXT_CSD_PARTITIONS_ATTRIBUTE];
  card->capacity_boot = ext.byte[EXT_CSD_BOOT_SIZE_MULT] * kBootUnit;
  card->capacity_rpmb = ext.byte[EXT_CSD_RPMB_SIZE_MULT] * kBootUnit;
  for (uint i = 0; i < 4; i++) {
    // A size that was written but not completed already makes the card count as partitioned, yet
    // the area has no capacity until the setting is completed.
    u32 multiplier = ext.little_endian(EXT_CSD_GP_SIZE_MULT + 3 * i, 3);
    if (multiplier) partitioned = true;
    if (completed) card->capacity_gp[i] = multiplier * unit;
  }
  card->enh_user_start = card->enh_user_size = 0;
  if (completed) {
    card->enh_user_size = ext.little_endian(EXT_CSD_ENH_SIZE_MULT, 3) * unit;
    card->enh_user_start = ext.little_endian(EXT_CSD_ENH_START_ADDR, 4);
    // Such cards give the start in blocks, others in bytes. The field is in bytes for both.
    if (card->high_capacity) card->enh_user_start *= 512;
  }
  if ((card->part_support & kPartitioningSupported) && (ext.byte[EXT_CSD_PARTITIONS_ATTRIBUTE] & 0x1f))
    partitioned = true;
  return partitioned;
}

void read_user_capacity(mmc *card, const ExtCsd &ext) {
  u64 capacity = u64{ext.little_endian(EXT_CSD_SEC_COUNT, 4)} * 512;
  // Cards that are addressed in blocks give their capacity only here, also small ones.
  if (card->version >= MMC_VERSION_4_2 && (card->high_capacity || capacity > 2048 * MiB))
    card->capacity_user = capacity;
}

void read_erase_groups(mmc *card, const ExtCsd &ext) {
  uint high_capacity_group = ext.byte[EXT_CSD_HC_ERASE_GRP_SIZE] * 1024u;
  // Until the card is told to use high-capacity groups, the size from the CSD stays valid.
  if (ext.byte[EXT_CSD_ERASE_GROUP_DEF] && high_capacity_group) card->erase_grp_size = high_capacity_group;
  card->hc_wp_grp_size = ext.write_protect_group();
  card->wr_rel_set = ext.byte[EXT_CSD_WR_REL_SET];
  card->can_trim = ext.byte[EXT_CSD_SEC_FEATURE_SUPPORT] & 0x10;
}

int decode_ext_csd(mmc *card, ExtCsd &ext) {
  // The standard keeps later revisions compatible, so they count as the latest known one.
  card->version = kExtCsdVersions[std::min<size_t>(ext.byte[EXT_CSD_REV], std::size(kExtCsdVersions) - 1)];
  read_timeouts(card, ext);
  if (read_partitions(card, ext)) {
    // A partitioned card must use high-capacity erase groups. It forgets this setting when it is switched off.
    if (int ret = mmc_switch(card, kCommandSetNormal, EXT_CSD_ERASE_GROUP_DEF, 1)) return ret;
    // Keeps the local copy in step with the card: read_erase_groups below relies on this byte, and
    // read_ext_csd stores the copy.
    ext.byte[EXT_CSD_ERASE_GROUP_DEF] = 1;
  }
  read_user_capacity(card, ext);
  read_erase_groups(card, ext);
  return 0;
}

}  // namespace

void decode_csd(mmc *card) {
  constexpr uint kBlock = 512;
  const uint *csd = card->csd;
  if (card->version == MMC_VERSION_UNKNOWN) card->version = version_before_ext_csd(csd[0] >> 26 & 0xf);
  card->legacy_speed = transfer_speed(csd[0] & 0x7f);
  set_bus_mode(card, MMC_LEGACY);
  card->dsr_imp = csd[1] >> 12 & 1;
  card->read_bl_len = 1u << (csd[1] >> 16 & 0xf);
  card->write_bl_len = is_sd(card) ? card->read_bl_len : 1u << (csd[3] >> 22 & 0xf);
  // The capacity and the erase group are computed from the unlimited block lengths, so both must
  // precede the limits below.
  card->capacity_user = user_capacity(card);
  card->capacity_boot = card->capacity_rpmb = 0;
  memset(card->capacity_gp, 0, sizeof card->capacity_gp);
  card->erase_grp_size = erase_group(card);
  if (card->read_bl_len > kBlock) card->read_bl_len = kBlock;
  if (card->write_bl_len > kBlock) card->write_bl_len = kBlock;
  card->part_config = kNoHardwarePartitions;
}

int read_ext_csd(mmc *card) {
  // Freed before the early return, so that an SD card or an old MMC card ends up with null and not
  // with the registers of its predecessor.
  free(card->ext_csd);
  card->ext_csd = nullptr;
  if (is_sd(card) || card->version < MMC_VERSION_4) return 0;
  ExtCsd ext;
  if (int ret = mmc_send_ext_csd(card, ext.byte)) return ret;
  if (int ret = decode_ext_csd(card, ext)) return ret;
  // Allocated only after decoding succeeded, so a failure leaves the pointer null. An -ENOMEM
  // comes after the card's other fields were already updated.
  card->ext_csd = static_cast<u8 *>(malloc(sizeof ext));
  if (!card->ext_csd) return -ENOMEM;
  memcpy(card->ext_csd, &ext, sizeof ext);
  return 0;
}

// The index is the number that mmc_switch_part takes: 0 is the user area, 1 and 2 are the boot
// areas of equal size, 3 is the RPMB, and 4 to 7 are the general-purpose partitions.
u64 mmc_capacity(const mmc *card, uint hwpart) {
  const u64 capacities[] = {card->capacity_user,  card->capacity_boot,  card->capacity_boot,  card->capacity_rpmb,
                            card->capacity_gp[0], card->capacity_gp[1], card->capacity_gp[2], card->capacity_gp[3]};
  static_assert(std::size(capacities) == kHardwarePartitions);
  return hwpart < kHardwarePartitions ? capacities[hwpart] : 0;
}

}  // namespace tarn
