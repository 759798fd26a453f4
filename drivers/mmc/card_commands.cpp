// Basic commands of SD cards and MMC: status, block length, settings, and waiting for a busy card.
#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "mmc_private.h"

namespace tarn {

int send_command(mmc *card, card_command command, uint response_type, uint argument, uint *response) {
  mmc_cmd cmd = {.cmdidx = command, .resp_type = response_type, .cmdarg = argument};
  int ret = mmc_send_cmd(card, &cmd, nullptr);
  *response = cmd.response[0];
  return ret;
}

int send_command(mmc *card, card_command command, uint response_type, uint argument) {
  uint response;
  return send_command(card, command, response_type, argument, &response);
}

int read_data(mmc *card, card_command command, uint argument, void *buffer, uint size) {
  mmc_cmd cmd = {.cmdidx = command, .resp_type = MMC_RSP_R1, .cmdarg = argument};
  mmc_data data = {.dest = static_cast<char *>(buffer), .flags = MMC_DATA_READ, .blocks = 1, .blocksize = size};
  return mmc_send_cmd(card, &cmd, &data);
}

int send_app_command(mmc *card) { return send_command(card, APP_CMD, MMC_RSP_R1, card_address(card)); }

int mmc_set_clock(mmc *card, uint clock, bool disable) {
  if (!disable) {
    if (clock > card->cfg->f_max) clock = card->cfg->f_max;
    if (clock < card->cfg->f_min) clock = card->cfg->f_min;
  }
  card->clock = clock;
  card->clk_disable = disable;
  return mmc_set_ios(card);
}

int mmc_go_idle(mmc *card) {
  mdelay(1);
  card->block_length = 0;
  if (int ret = send_command(card, GO_IDLE_STATE, MMC_RSP_NONE, 0)) return ret;
  mdelay(2);
  card->hwpart = 0;
  return 0;
}

int mmc_send_status(mmc *card, uint *status) {
  return with_attempts(kCommandAttempts,
                       [&] { return send_command(card, SEND_STATUS, MMC_RSP_R1, card_address(card), status); });
}

int mmc_set_blocklen(mmc *card, int len) {
  if (card->ddr_mode) return 0;  // in DDR mode, it's always 512
  if (card->block_length == len) return 0;
  int ret = with_attempts(kCommandAttempts, [&] { return send_command(card, SET_BLOCKLEN, MMC_RSP_R1, uint(len)); });
  card->block_length = ret ? 0 : len;
  return ret;
}

int mmc_send_ext_csd(mmc *card, u8 *ext_csd) { return read_data(card, SEND_EXT_CSD, 0, ext_csd, sizeof(ExtCsd)); }

int wait_written(mmc *card, int timeout_ms, uint errors) {
  int ret = mmc_wait_dat0(card, 1, timeout_ms * 1000);
  if (ret && ret != -ENOSYS) return ret;
  for (int result = 0;; timeout_ms--, mdelay(1)) {
    uint status;
    if ((ret = mmc_send_status(card, &status))) return ret;
    // A card may stay busy for a while after an error, and rejects other commands until it is ready. So go on waiting.
    if (status & errors && !result) {
      log_err(UCLASS_MMC, "Status Error: 0x%08x\n", status);
      result = -ECOMM;
    }
    if ((status & kReadyForData) && (status & kStateMask) != kStateProgramming) return result;
    if (timeout_ms <= 0) {
      log_err(UCLASS_MMC, "Timeout waiting card ready\n");
      return -ETIMEDOUT;
    }
  }
}

int mmc_switch(mmc *card, u8 set, u8 index, u8 value) {
  constexpr uint kWriteByte = 0x03000000, kDefaultTimeoutMs = 500;
  uint timeout_ms = card->gen_cmd6_time ? card->gen_cmd6_time * 10u : kDefaultTimeoutMs;
  if (set == kCommandSetNormal && index == EXT_CSD_PARTITION_CONFIG && card->part_switch_time)
    timeout_ms = card->part_switch_time * 10u;

  ulong start = get_timer(0);
  uint argument = kWriteByte | uint(index) << 16 | uint(value) << 8;
  int ret = with_attempts(kDataAttempts, [&] { return send_command(card, SWITCH, MMC_RSP_R1b, argument); });
  if (ret) return ret;
  ret = mmc_wait_dat0(card, 1, int(timeout_ms * 1000));
  if (ret && ret != -ENOSYS) return ret;

  do {
    uint status;
    if (!mmc_send_status(card, &status)) {
      if (status & kSwitchError) return -EIO;
      if ((status & kReadyForData) && (status & kStateMask) == kStateTransfer) return 0;
    }
    udelay(100);
  } while (get_timer(start) < timeout_ms);
  return -ETIMEDOUT;
}

int mmc_set_dsr(mmc *card, u16 val) {
  card->dsr = val;
  return 0;
}

}  // namespace tarn
