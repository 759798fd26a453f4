// The bus modes: their names and speeds, which of them a card supports, and the choice of the best mode that both card
// and host support.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "mmc_private.h"

namespace tarn {
namespace {

struct BusMode {
  const char *name;
  uint clock;  // Hz; 0: the card's own `legacy_speed`
};
constexpr BusMode kBusModes[MMC_MODES_END] = {
    {"MMC legacy", 0},
    {"MMC High Speed (26MHz)", 26'000'000},
    {"SD High Speed (50MHz)", 50'000'000},
    {"MMC High Speed (52MHz)", 52'000'000},
    {"MMC DDR52 (52MHz)", 52'000'000},
    {"UHS SDR12 (25MHz)", 25'000'000},
    {"UHS SDR25 (50MHz)", 50'000'000},
    {"UHS SDR50 (100MHz)", 100'000'000},
    {"UHS DDR50 (50MHz)", 50'000'000},
    {"UHS SDR104 (208MHz)", 208'000'000},
    {"HS200 (200MHz)", 200'000'000},
    {"HS400 (200MHz)", 200'000'000},
    {"HS400ES (200MHz)", 200'000'000},
};

constexpr uint width_capability(uint width) {
  return width == 8 ? MMC_MODE_8BIT : width == 4 ? MMC_MODE_4BIT : MMC_MODE_1BIT;
}

// Ignores an error of the host controller: the next command would fail, too.
void back_to_legacy(mmc *card) {
  set_bus_mode(card, MMC_LEGACY);
  (void)mmc_set_clock(card, card->tran_speed, false);
}

// --- SD ---

// Status blocks of SD cards arrive as big-endian words.
template <uint kWords>
struct alignas(64) StatusBlock {
  be32 word[kWords];
};
using SwitchStatus = StatusBlock<16>;

constexpr uint kSwitchCheck = 0x00fffff1, kSwitchSet = 0x80fffff0;

int read_app_data(mmc *card, card_command command, void *buffer, uint size) {
  return with_attempts(kDataAttempts, [&] {
    int ret = send_app_command(card);
    return ret ? ret : read_data(card, command, 0, buffer, size);
  });
}

int read_scr(mmc *card) {
  StatusBlock<2> scr;
  if (int ret = read_app_data(card, SD_APP_SEND_SCR, &scr, 8)) return ret;
  card->scr[0] = scr.word[0];
  card->scr[1] = scr.word[1];
  return 0;
}

mmc_version sd_version(uint scr) {
  constexpr uint kSpecification3 = 1 << 15;
  switch (scr >> 24 & 0xf) {
    case 1: return SD_VERSION_1_10;
    case 2: return scr & kSpecification3 ? SD_VERSION_3 : SD_VERSION_2;
    default: return SD_VERSION_1_0;
  }
}

int read_sd_capabilities(mmc *card) {
  constexpr uint kFourBits = 1 << 18, kHighSpeedBusy = 1 << 17, kHighSpeedSupported = 1 << 17;
  card->card_caps = MMC_MODE_1BIT | MMC_CAP(MMC_LEGACY);
  if (int ret = read_scr(card)) return ret;
  card->version = sd_version(card->scr[0]);
  if (card->scr[0] & kFourBits) card->card_caps |= MMC_MODE_4BIT;
  if (card->version == SD_VERSION_1_0) return 0;  // these cards don't have SD_SWITCH_FUNC

  SwitchStatus status;
  for (uint attempt = 0; attempt < kDataAttempts; attempt++) {
    // Some newer cards don't have it, either. They work at the legacy speed.
    if (read_data(card, SD_SWITCH_FUNC, kSwitchCheck, &status, sizeof status)) return 0;
    if (!(status.word[7] & kHighSpeedBusy)) break;
  }
  if (status.word[3] & kHighSpeedSupported) card->card_caps |= MMC_CAP(SD_HS);
  return 0;
}

int set_sd_width(mmc *card, uint width) {
  if (int ret = send_app_command(card)) return ret;
  if (int ret = send_command(card, SD_APP_SET_BUS_WIDTH, MMC_RSP_R1, width == 4 ? 2 : 0)) return ret;
  set_bus_width(card, width);
  return 0;
}

int set_sd_speed(mmc *card, bus_mode mode) {
  if (card->version == SD_VERSION_1_0) return 0;
  uint speed = mode == SD_HS;
  SwitchStatus status;
  if (int ret = read_data(card, SD_SWITCH_FUNC, kSwitchSet | speed, &status, sizeof status)) return speed ? ret : 0;
  return (status.word[4] >> 24 & 0xf) == speed ? 0 : -ENOTSUPP;
}

// Reads the size of the allocation unit and the erase timeouts.
int read_sd_status(mmc *card) {
  constexpr uint allocation_units[] = {0,    32,   64,    128,   256,   512,   1024,  2048,
                                       4096, 8192, 16384, 24576, 32768, 49152, 65536, 131072};
  StatusBlock<16> status;
  if (int ret = read_app_data(card, SD_APP_SD_STATUS, &status, sizeof status)) return ret;

  uint unit = status.word[2] >> 12 & 0xf;
  if (unit <= 9 || card->version == SD_VERSION_3) card->ssr.au = allocation_units[unit];
  uint size = (status.word[2] & 0xff) << 8 | status.word[3] >> 24, timeout = status.word[3] >> 18 & 0x3f;
  if (size && timeout) {
    card->ssr.erase_timeout = timeout * 1000 / size;
    card->ssr.erase_offset = (status.word[3] >> 16 & 3) * 1000;
  }
  return 0;
}

int try_sd_mode(mmc *card, bus_mode mode, uint width) {
  if (int ret = set_sd_width(card, width)) return ret;
  if (int ret = set_sd_speed(card, mode)) return ret;
  set_bus_mode(card, mode);
  if (int ret = mmc_set_clock(card, card->tran_speed, false)) return ret;
  if (!read_sd_status(card)) return 0;
  // Some cards don't have this status. The SCR doesn't prove a high speed: it often arrives even over poor wires.
  SwitchStatus status;
  return mode == SD_HS ? read_data(card, SD_SWITCH_FUNC, kSwitchCheck, &status, sizeof status) : read_scr(card);
}

// --- MMC ---

int read_mmc_capabilities(mmc *card) {
  constexpr u32 kHighSpeed26 = 1, kHighSpeed52 = 2, kDdr52 = 0xc;
  card->card_caps = MMC_MODE_1BIT | MMC_CAP(MMC_LEGACY);
  if (card->version < MMC_VERSION_4) return 0;
  if (!card->ext_csd) {
    log_err(UCLASS_MMC, "No ext_csd found!\n");
    return -ENOTSUPP;
  }
  card->card_caps |= MMC_MODE_4BIT | MMC_MODE_8BIT;
  card->cardtype = card->ext_csd[EXT_CSD_DEVICE_TYPE];
  if (card->cardtype & kHighSpeed52) {
    card->card_caps |= MMC_CAP(MMC_HS_52);
    if (card->cardtype & kDdr52) card->card_caps |= MMC_CAP(MMC_DDR_52);
  }
  if (card->cardtype & kHighSpeed26) card->card_caps |= MMC_CAP(MMC_HS) | MMC_CAP(SD_HS);
  return 0;
}

struct ModeChoice {
  bus_mode mode;
  uint widths;
};
constexpr ModeChoice mmc_modes_by_pref[] = {
    {MMC_DDR_52, MMC_MODE_8BIT | MMC_MODE_4BIT},
    {MMC_HS_52, MMC_MODE_8BIT | MMC_MODE_4BIT | MMC_MODE_1BIT},
    {MMC_HS, MMC_MODE_8BIT | MMC_MODE_4BIT | MMC_MODE_1BIT},
    {MMC_LEGACY, MMC_MODE_8BIT | MMC_MODE_4BIT | MMC_MODE_1BIT},
};

struct WidthChoice {
  uint width;
  bool ddr;
  u8 value;  // for EXT_CSD_BUS_WIDTH
};
constexpr u8 kBusWidthDdr = 0x4;
constexpr WidthChoice ext_csd_bus_width[] = {
    {8, true, 6}, {4, true, 5}, {8, false, 2}, {4, false, 1}, {1, false, 0},
};

int set_byte(mmc *card, ext_csd_index index, u8 value) { return mmc_switch(card, kCommandSetNormal, index, value); }

int set_mmc_speed(mmc *card, bus_mode mode) {
  if (int ret = set_byte(card, EXT_CSD_HS_TIMING, mode != MMC_LEGACY)) return ret;
  if (mode != MMC_HS && mode != MMC_HS_52) return 0;
  ExtCsd ext;
  if (int ret = mmc_send_ext_csd(card, ext.byte)) return ret;
  return ext.byte[EXT_CSD_HS_TIMING] ? 0 : -ENOTSUPP;
}

// Checks that mode and width work on this board: reads the extended CSD again and compares fields that never change.
int check_transfer(mmc *card) {
  constexpr u8 read_only[] = {
      EXT_CSD_PARTITIONING_SUPPORT, EXT_CSD_HC_WP_GRP_SIZE, EXT_CSD_REV,
      EXT_CSD_HC_ERASE_GRP_SIZE,    EXT_CSD_SEC_COUNT,      EXT_CSD_SEC_COUNT + 1,
      EXT_CSD_SEC_COUNT + 2,        EXT_CSD_SEC_COUNT + 3,
  };
  ExtCsd ext;
  if (int ret = mmc_send_ext_csd(card, ext.byte)) return ret;
  for (u8 index : read_only) {
    if (ext.byte[index] != card->ext_csd[index]) return -EBADMSG;
  }
  return 0;
}

int try_mmc_mode(mmc *card, bus_mode mode, const WidthChoice &choice) {
  if (int ret = set_byte(card, EXT_CSD_BUS_WIDTH, choice.value & ~kBusWidthDdr)) return ret;
  set_bus_width(card, choice.width);
  if (int ret = set_mmc_speed(card, mode)) return ret;
  if (choice.ddr) {
    if (int ret = set_byte(card, EXT_CSD_BUS_WIDTH, choice.value)) return ret;
  }
  set_bus_mode(card, mode);
  if (int ret = mmc_set_clock(card, card->tran_speed, false)) return ret;
  return check_transfer(card);
}

}  // namespace

const char *mmc_mode_name(bus_mode mode) { return mode < MMC_MODES_END ? kBusModes[mode].name : "Unknown mode"; }

void set_bus_mode(mmc *card, bus_mode mode) {
  card->selected_mode = mode;
  card->tran_speed = mode == MMC_LEGACY ? card->legacy_speed : kBusModes[mode].clock;
  card->ddr_mode = mode == MMC_DDR_52;
}

void set_bus_width(mmc *card, uint width) {
  card->bus_width = width;
  (void)mmc_set_ios(card);  // an error shows in the next transfer
}

int select_sd_mode(mmc *card) {
  if (int ret = read_sd_capabilities(card)) return ret;
  uint common = card->card_caps & card->host_caps;
  for (bus_mode mode : {SD_HS, MMC_LEGACY}) {
    if (!(common & MMC_CAP(mode))) continue;
    for (uint width : {4, 1}) {
      if (!(common & width_capability(width))) continue;
      if (!try_sd_mode(card, mode, width)) return 0;
      back_to_legacy(card);
    }
  }
  log_err(UCLASS_MMC, "unable to select a mode\n");
  return -ENOTSUPP;
}

int select_mmc_mode(mmc *card) {
  if (int ret = read_mmc_capabilities(card)) return ret;
  uint common = card->card_caps & card->host_caps;
  if (int ret = mmc_set_clock(card, card->legacy_speed, false)) return ret;
  if (card->version < MMC_VERSION_4) return 0;

  int ret = 0;
  for (const ModeChoice &choice : mmc_modes_by_pref) {
    if (!(common & MMC_CAP(choice.mode))) continue;
    for (const WidthChoice &width : ext_csd_bus_width) {
      if (width.ddr != (choice.mode == MMC_DDR_52) || !(common & choice.widths & width_capability(width.width)))
        continue;
      if (!(ret = try_mmc_mode(card, choice.mode, width))) return 0;
      set_byte(card, EXT_CSD_BUS_WIDTH, 0);
      back_to_legacy(card);
      set_bus_width(card, 1);
    }
  }
  log_err(UCLASS_MMC, "unable to select a mode : %d\n", ret);
  return -ENOTSUPP;
}

}  // namespace tarn
