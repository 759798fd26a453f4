// The extended CSD register of an eMMC, with the names of the standard.
#pragma once

#include "lib/types.h"

namespace tarn {

enum ext_csd_index : u8 {
  EXT_CSD_ENH_START_ADDR = 136,
  EXT_CSD_ENH_SIZE_MULT = 140,
  EXT_CSD_GP_SIZE_MULT = 143,
  EXT_CSD_PARTITION_SETTING = 155,
  EXT_CSD_PARTITIONS_ATTRIBUTE = 156,
  EXT_CSD_MAX_ENH_SIZE_MULT = 157,
  EXT_CSD_PARTITIONING_SUPPORT = 160,
  EXT_CSD_RST_N_FUNCTION = 162,
  EXT_CSD_WR_REL_PARAM = 166,
  EXT_CSD_WR_REL_SET = 167,
  EXT_CSD_RPMB_SIZE_MULT = 168,
  EXT_CSD_BOOT_WP = 173,
  EXT_CSD_BOOT_WP_STATUS = 174,
  EXT_CSD_ERASE_GROUP_DEF = 175,
  EXT_CSD_BOOT_BUS_CONDITIONS = 177,
  EXT_CSD_PARTITION_CONFIG = 179,
  EXT_CSD_BUS_WIDTH = 183,
  EXT_CSD_HS_TIMING = 185,
  EXT_CSD_REV = 192,
  EXT_CSD_DEVICE_TYPE = 196,
  EXT_CSD_PARTITION_SWITCH_TIME = 199,
  EXT_CSD_SEC_COUNT = 212,
  EXT_CSD_HC_WP_GRP_SIZE = 221,
  EXT_CSD_HC_ERASE_GRP_SIZE = 224,
  EXT_CSD_BOOT_SIZE_MULT = 226,
  EXT_CSD_SEC_FEATURE_SUPPORT = 231,
  EXT_CSD_GENERIC_CMD6_TIME = 248,
};

constexpr u8 kPartitioningSupported = 0x1, kEnhancedAttributeSupported = 0x2;  // PARTITIONING_SUPPORT
constexpr u8 kPartitionSettingCompleted = 0x1;
// Aligned to whole cache lines, because the controller writes it by DMA.
struct alignas(64) ExtCsd {
  u8 byte[512];

  u32 little_endian(uint index, int bytes) const {
    u32 value = 0;
    while (bytes-- > 0) value = value << 8 | byte[index + uint(bytes)];
    return value;
  }
  // The size of a write-protect group, in blocks. This is the unit of the sizes of enhanced areas and general-purpose
  // partitions.
  u32 write_protect_group() const { return 1024u * byte[EXT_CSD_HC_ERASE_GRP_SIZE] * byte[EXT_CSD_HC_WP_GRP_SIZE]; }
};

}  // namespace tarn
