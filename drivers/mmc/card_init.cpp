// Brings a card from power-off to its data transfer state: supply, operating conditions, address, registers, and the
// fastest bus mode that it shares with its host.
#include <cstring>

#include "common/console/log.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "drivers/power/regulator/regulator.h"
#include "lib/error_codes.h"
#include "mmc_private.h"

namespace tarn {
namespace {

// Clears what an earlier card in the slot may have left behind.
void forget_card(mmc *card) {
  // Without a type bit in the version, is_sd returns false until an SD version is stored here.
  card->version = 0;
  card->ssr = {};
  // These values come from the extended CSD, which read_ext_csd skips for SD cards. An SD card
  // that follows an eMMC would otherwise inherit them.
  card->part_support = card->part_attr = card->wr_rel_set = 0;
  card->gen_cmd6_time = card->part_switch_time = 0;
  card->hc_wp_grp_size = 0;
  card->can_trim = false;
}

// A null supply counts as success, so boards without a switchable regulator take the same path.
int set_supply(udevice *supply, bool on) { return supply ? regulator_set_enable_if_allowed(supply, on) : 0; }

// The clock stops before the supply goes off, and the pause gives the voltage time to fall, so
// that the card really resets. An error ends the sequence at once, perhaps with the supply still
// off.
int power_cycle(mmc *card) {
  if (int ret = mmc_set_clock(card, 0, true)) return ret;
  if (int ret = set_supply(card->vmmc_supply, false)) return ret;
  if (int ret = mmc_host_power_cycle(card)) return ret;
  mdelay(2);
  return set_supply(card->vmmc_supply, true);
}

int power_up(mmc *card) {
  if (device_get_supply_regulator(card->dev, "vmmc-supply", &card->vmmc_supply)) card->vmmc_supply = nullptr;
  if (device_get_supply_regulator(card->dev, "vqmmc-supply", &card->vqmmc_supply)) card->vqmmc_supply = nullptr;
  if (power_cycle(card)) {
    // A card that wasn't switched off can't return from the lower signalling voltage of the UHS modes. So avoid them.
    card->host_caps &= ~UHS_CAPS;
    // The failed cycle may have stopped between switching off and on, so the supply is requested
    // once more.
    if (int ret = set_supply(card->vmmc_supply, true)) {
      printf("Error enabling VMMC supply : %d\n", ret);
      return ret;
    }
  }
  if (int ret = mmc_reinit(card)) return ret;
  set_bus_mode(card, MMC_LEGACY);
  set_bus_width(card, 1);
  return mmc_set_clock(card, 0, false);
}

// A card of version 2 echoes the pattern: 0x1aa is sent, and a low byte of 0xaa in the answer
// confirms it. Older cards stay silent, so an error only leaves the version at 0. This must run
// before sd_operating_conditions, which offers high capacity only to version 2.
void send_if_cond(mmc *card) {
  constexpr uint kPattern = 0xaa, kHighVoltage = 0x100;
  uint response, voltage = card->cfg->voltages & kOcrHighVoltages ? kHighVoltage : 0;
  if (send_command(card, SD_SEND_IF_COND, MMC_RSP_R7, voltage | kPattern, &response)) return;
  if ((response & 0xff) == kPattern) card->version = SD_VERSION_2;
}

int sd_operating_conditions(mmc *card) {
  uint argument = card->cfg->voltages & kOcrHighVoltages;
  if (card->version == SD_VERSION_2) argument |= kOcrHighCapacity;
  // Polls for about a second. APP_CMD applies only to the command right after it, so each round
  // repeats it. A timeout of either command is passed on and makes mmc_start_init try eMMC; a card
  // that answers but never gets ready ends in -EOPNOTSUPP, without that second try.
  for (int round = 0; round <= 1000; round++, mdelay(1)) {
    uint response;
    if (int ret = send_command(card, APP_CMD, MMC_RSP_R1, 0)) return ret;
    if (int ret = send_command(card, SD_APP_SEND_OP_COND, MMC_RSP_R3, argument, &response)) return ret;
    if (!(response & kOcrReady)) continue;
    if (card->version != SD_VERSION_2) card->version = SD_VERSION_1_0;
    card->ocr = response;
    card->high_capacity = bool(response & kOcrHighCapacity);
    card->rca = 0;
    return 0;
  }
  return -EOPNOTSUPP;
}

int mmc_operating_conditions(mmc *card) {
  (void)mmc_go_idle(card);  // a missing card is noticed below
  ulong start = get_timer(0);
  uint argument = 0;  // 0 only asks for the card's voltages
  int ret;
  // The first answer lists the card's voltages. Later rounds offer those that the host shares,
  // with the access mode that the card reported, until the ready bit appears or a second has
  // passed.
  while (!(ret = send_command(card, SEND_OP_COND, MMC_RSP_R3, argument, &card->ocr))) {
    if (card->ocr & kOcrReady) {
      card->op_cond_pending = 1;
      return 0;
    }
    if (get_timer(start) > 1000) {
      ret = -ETIMEDOUT;
      break;
    }
    argument = kOcrHighCapacity | (card->ocr & kOcrVoltages & card->cfg->voltages) | (card->ocr & kOcrAccessMode);
    udelay(100);
  }
  log_err(UCLASS_MMC, "Card did not respond to voltage select! : %d\n", ret);
  return -EOPNOTSUPP;
}

// Sets up the card's bus address, and reads its CID and CSD registers.
int identify(mmc *card) {
  auto read_register = [&](card_command command, uint argument, uint(&value)[4]) {
    mmc_cmd cmd = {.cmdidx = command, .resp_type = MMC_RSP_R2, .cmdarg = argument};
    int ret = mmc_send_cmd(card, &cmd, nullptr);
    if (!ret) memcpy(value, cmd.response, sizeof value);
    return ret;
  };
  if (int ret = with_attempts(kCommandAttempts, [&] { return read_register(ALL_SEND_CID, 0, card->cid); })) return ret;
  uint response;
  // An eMMC gets the address 1 that complete_init stored. An SD card returns its own in the upper
  // half: 0xb3680500 gives 0xb368.
  if (int ret = send_command(card, SET_RELATIVE_ADDR, MMC_RSP_R6, card_address(card), &response)) return ret;
  if (is_sd(card)) card->rca = u16(response >> 16);  // an SD card chooses its address itself
  return read_register(SEND_CSD, card_address(card), card->csd);
}

void program_driver_stage(mmc *card) {
  // The CSD tells whether the register exists, so decode_csd must have run.
  if (!card->dsr_imp || card->dsr == ~0u) return;
  (void)send_command(card, SET_DSR, MMC_RSP_NONE, (card->dsr & 0xffff) << 16);  // cards also work without it
}

void describe(const mmc *card, blk_desc *desc) {
  const uint *cid = card->cid;
  desc->lun = desc->type = desc->selected_hwpart = 0;
  desc->blksz = card->read_bl_len;
  desc->log2blksz = __builtin_ctz(card->read_bl_len);
  desc->lba = mmc_capacity(card, 0) / card->read_bl_len;
  snprintf(desc->vendor, sizeof desc->vendor, "Man %06x Snr %04x%04x", cid[0] >> 24, cid[2] & 0xffff, cid[3] >> 16);
  snprintf(desc->product, sizeof desc->product, "%c%c%c%c%c%c", cid[0] & 0xff, cid[1] >> 24, cid[1] >> 16 & 0xff,
           cid[1] >> 8 & 0xff, cid[1] & 0xff, cid[2] >> 24);
  if (is_sd(card)) desc->product[5] = '\0';  // their names are one character shorter
  snprintf(desc->revision, sizeof desc->revision, "%d.%d", cid[2] >> 20 & 0xf, cid[2] >> 16 & 0xf);
  // Area 0 must be complete by now, because the others start as copies of it. The caller's
  // descriptor must be the first of kHardwarePartitions adjoining ones.
  for (u8 area = 1; area < kHardwarePartitions; area++) {
    desc[area] = *desc;
    desc[area].hwpart = area;
    desc[area].part_type = PART_TYPE_UNKNOWN;
    desc[area].table = {};
    desc[area].lba = mmc_capacity(card, area) / card->read_bl_len;
  }
}

int complete_init(mmc *card) {
  blk_desc *desc = mmc_get_blk_desc(card);
  if (!desc) return -ENODEV;
  // Only mmc_operating_conditions sets this flag, so the card is an eMMC. Its type must be known
  // before identify, which treats the address differently for SD cards.
  if (card->op_cond_pending) {
    card->op_cond_pending = 0;
    card->version = MMC_VERSION_UNKNOWN;
    card->high_capacity = bool(card->ocr & kOcrHighCapacity);
    card->rca = 1;
  }
  // Cards send their CID and CSD only while they aren't selected, so this comes before
  // SELECT_CARD.
  if (int ret = identify(card)) return ret;
  decode_csd(card);
  program_driver_stage(card);
  if (int ret = send_command(card, SELECT_CARD, MMC_RSP_R1, card_address(card))) return ret;
  if (int ret = read_ext_csd(card)) return ret;
  if (int ret = is_sd(card) ? select_sd_mode(card) : select_mmc_mode(card)) return ret;
  card->best_mode = card->selected_mode;
  // Transfers at double data rate use blocks of 512 bytes. The descriptors take their block size
  // from here, so describe has to follow.
  if (card->ddr_mode) card->read_bl_len = card->write_bl_len = 512;
  describe(card, desc);
  return 0;
}

}  // namespace

int mmc_start_init(mmc *card) {
  // Starts again from the host's own list, because power_up may have removed the UHS modes for an
  // earlier attempt.
  card->host_caps = card->cfg->host_caps | MMC_MODE_1BIT | MMC_CAP(MMC_LEGACY);
  if (int ret = mmc_deferred_probe(card)) return ret;
  if (!mmc_getcd(card)) {
    card->has_init = 0;
    log_err(UCLASS_MMC, "MMC: no card present\n");
    return -ENOMEDIUM;
  }
  if (card->has_init) return 0;

  forget_card(card);
  if (int ret = power_up(card)) return ret;
  if (int ret = mmc_go_idle(card)) return ret;
  send_if_cond(card);
  int ret = sd_operating_conditions(card);
  if (ret == -ETIMEDOUT) ret = mmc_operating_conditions(card);  // it is no SD card
  if (!ret) card->init_in_progress = 1;
  return ret;
}

int mmc_init(mmc *card) {
  uclass_priv<mmc_uclass_priv>(card->dev)->mmc = card;
  if (card->has_init) return 0;
  if (!card->init_in_progress) {
    if (int ret = mmc_start_init(card)) return ret;
  }
  // Cleared before the outcome is known: after a failure, the next call begins with the power
  // cycle again.
  card->init_in_progress = 0;
  int ret = complete_init(card);
  card->has_init = !ret;
  return ret;
}

}  // namespace tarn
