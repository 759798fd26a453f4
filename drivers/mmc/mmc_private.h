// Shared by the files of this folder: the cards' commands and registers, with the names of their standards.
#pragma once

#include "common/dma/dma.h"
#include "drivers/mmc/ext_csd.h"
#include "drivers/mmc/mmc.h"

namespace tarn {

// What the controllers' own DMA can access: memory below 4 GiB, in whole words.
constexpr DmaReach kCardReach{.end = 4 * GiB, .alignment = 4};

// Some numbers have different meanings for SD cards, for MMC, and after APP_CMD.
enum card_command : u16 {
  GO_IDLE_STATE = 0,
  SEND_OP_COND = 1,
  ALL_SEND_CID = 2,
  SET_RELATIVE_ADDR = 3,
  SET_DSR = 4,
  SWITCH = 6,
  SELECT_CARD = 7,
  SEND_EXT_CSD = 8,
  SEND_CSD = 9,
  STOP_TRANSMISSION = 12,
  SEND_STATUS = 13,
  SET_BLOCKLEN = 16,
  READ_SINGLE_BLOCK = 17,
  READ_MULTIPLE_BLOCK = 18,
  WRITE_BLOCK = 24,
  WRITE_MULTIPLE_BLOCK = 25,
  ERASE_GROUP_START = 35,
  ERASE_GROUP_END = 36,
  ERASE = 38,
  APP_CMD = 55,
  VENDOR_RESIZE = 62,

  SD_SEND_RELATIVE_ADDR = 3,
  SD_SWITCH_FUNC = 6,
  SD_SEND_IF_COND = 8,
  SD_ERASE_WR_BLK_START = 32,
  SD_ERASE_WR_BLK_END = 33,

  SD_APP_SET_BUS_WIDTH = 6,
  SD_APP_SD_STATUS = 13,
  SD_APP_SEND_OP_COND = 41,
  SD_APP_SEND_SCR = 51,
};

// Bits of the card status, which most responses contain.
constexpr uint kSwitchError = 0x80, kReadyForData = 0x100, kWriteProtectEraseSkip = 0x8000, kStatusErrors = 0xfdf94080;
constexpr uint kStateMask = 0x1e00, kStateTransfer = 0x800, kStateProgramming = 0xe00;

// Bits of the operating-conditions register.
constexpr uint kOcrReady = 0x80000000, kOcrHighCapacity = 0x40000000, kOcrAccessMode = 0x60000000,
               kOcrVoltages = 0x007fff80, kOcrHighVoltages = 0x00ff8000;

constexpr u8 kCommandSetNormal = 1;
constexpr uint kCommandAttempts = 5, kDataAttempts = 4;

// Calls `attempt` until it returns 0, at most `count` times. Returns the last result.
template <class Attempt>
[[nodiscard]] int with_attempts(uint count, Attempt attempt) {
  int result;
  do result = attempt();
  while (result && --count);
  return result;
}

// Commands without data. The second form also gives the response's first word.
[[nodiscard]] int send_command(mmc *card, card_command command, uint response_type, uint argument);
[[nodiscard]] int send_command(mmc *card, card_command command, uint response_type, uint argument, uint *response);
// A command that reads `size` bytes as one block.
[[nodiscard]] int read_data(mmc *card, card_command command, uint argument, void *buffer, uint size);
[[nodiscard]] int send_app_command(mmc *card);  // must precede each application-specific command

inline uint card_address(const mmc *card) { return uint(card->rca) << 16; }

// Waits until the card has completed a write or an erase. Returns a negative error after a timeout, or if the card
// reports one of `errors`.
[[nodiscard]] int wait_written(mmc *card, int timeout_ms, uint errors);

void decode_csd(mmc *card);
[[nodiscard]] int read_ext_csd(mmc *card);

// set_bus_mode() only updates `card`, and set_bus_width() also the host controller. The select functions also switch
// the card itself.
void set_bus_mode(mmc *card, bus_mode mode);
void set_bus_width(mmc *card, uint width);
[[nodiscard]] int select_sd_mode(mmc *card);
[[nodiscard]] int select_mmc_mode(mmc *card);

// Operations of the card's block device.
[[nodiscard]] ulong mmc_bread(udevice *dev, lbaint_t start, lbaint_t blkcnt, void *dst);
[[nodiscard]] ulong mmc_bwrite(udevice *dev, lbaint_t start, lbaint_t blkcnt, const void *src);
[[nodiscard]] ulong mmc_berase(udevice *dev, lbaint_t start, lbaint_t blkcnt);

}  // namespace tarn
