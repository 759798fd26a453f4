// Reads, writes and erases the blocks of a card: the operations of its block device.
#include <cstring>

#include "common/console/log.h"
#include "common/dma/dma.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "mmc_private.h"

namespace tarn {
namespace {

constexpr int kBusyTimeoutMs = 3000;
constexpr uint kOutOfRange = 1u << 31, kWriteProtected = 1 << 26, kBadData = 0x380000;  // bits of the card status
constexpr char kBeyondEnd[] = "MMC: block number 0x%llx exceeds max(0x%llx)\n";

// The maximum number of blocks per transfer if the controller can't access the caller's buffer, so that the data goes
// through a bounce buffer.
constexpr lbaint_t kBounceBlocks = 128;

// Returns the card of a block device, or null if it isn't ready for transfers.
mmc *ready_card(udevice *dev) {
  mmc *card = mmc_get_mmc_dev(dev_get_parent(dev));
  return card && card->has_init ? card : nullptr;
}

// The number of blocks of the hardware partition that is currently selected.
lbaint_t blocks_on(const mmc *card) { return mmc_capacity(card, card->hwpart) / card->read_bl_len; }

bool within_card(const mmc *card, lbaint_t start, lbaint_t count) {
  return start <= blocks_on(card) && count <= blocks_on(card) - start;
}

uint block_address(const mmc *card, lbaint_t block, uint block_length) {
  return uint(card->high_capacity ? block : block * block_length);
}

// Some cards also send blocks that they can't correct, and report the error only in their next response. After several
// blocks, it may concern the one behind them, which the card reads ahead, so they are read again in smaller parts.
bool transfer(mmc *card, lbaint_t start, uint count, char *destination) {
  mmc_cmd cmd = {.cmdidx = count > 1 ? READ_MULTIPLE_BLOCK : READ_SINGLE_BLOCK,
                 .resp_type = MMC_RSP_R1,
                 .cmdarg = block_address(card, start, card->read_bl_len)};
  mmc_data data = {.dest = destination, .flags = MMC_DATA_READ, .blocks = count, .blocksize = card->read_bl_len};
  if (mmc_send_cmd(card, &cmd, &data)) return false;
  uint status;
  if (count == 1) return mmc_send_status(card, &status) || !(status & kBadData);
  if (send_command(card, STOP_TRANSMISSION, is_sd(card) ? MMC_RSP_R1b : MMC_RSP_R1, 0, &status)) {
    log_err(UCLASS_MMC, "mmc fail to send stop cmd\n");
    return false;
  }
  uint half = count / 2;
  return !(status & kBadData) || (transfer(card, start, half, destination) &&
                                  transfer(card, start + half, count - half, destination + half * card->read_bl_len));
}

// Ends a write of several blocks. Only the response to this command reports blocks that the card rejected.
bool stop_writing(mmc *card, uint errors) {
  uint status;
  if (send_command(card, STOP_TRANSMISSION, MMC_RSP_R1b, 0, &status)) {
    printf("mmc fail to send stop cmd\n");
    return false;
  }
  if (status & errors) log_err(UCLASS_MMC, "Status Error: 0x%08x\n", status);
  return !(status & errors);
}

bool transfer(mmc *card, lbaint_t start, uint count, const char *source) {
  mmc_cmd cmd = {.cmdidx = count > 1 ? WRITE_MULTIPLE_BLOCK : WRITE_BLOCK,
                 .resp_type = MMC_RSP_R1,
                 .cmdarg = block_address(card, start, card->write_bl_len)};
  mmc_data data = {.src = source, .flags = MMC_DATA_WRITE, .blocks = count, .blocksize = card->write_bl_len};
  bool sent = !mmc_send_cmd(card, &cmd, &data);
  if (!sent) printf("mmc write failed\n");
  uint errors = kStatusErrors;
  if (count > 1 && start + count == blocks_on(card)) errors &= ~kOutOfRange;  // the card may mean the block behind
  bool stopped = sent && (count == 1 || stop_writing(card, errors));
  return !wait_written(card, kBusyTimeoutMs, errors) && stopped && !(cmd.response[0] & kWriteProtected);
}

// Transfers all blocks, at most `most` with each command: reads them, or writes them if `Byte` is const. Returns
// `count`, or 0 on failure.
template <class Byte>
ulong transfer_all(mmc *card, lbaint_t start, lbaint_t count, Byte *buffer, uint length, lbaint_t most) {
  if (mmc_set_blocklen(card, int(length))) return 0;
  if (!DmaTransfer::goes_directly(buffer, count * length, kCardReach) && most > kBounceBlocks) most = kBounceBlocks;
  for (lbaint_t done = 0; done < count;) {
    uint piece = uint(count - done < most ? count - done : most);
    if (!transfer(card, start + done, piece, buffer + done * length)) return 0;
    done += piece;
  }
  return count;
}

bool erase_blocks(mmc *card, lbaint_t start, lbaint_t count, uint argument) {
  card_command first = is_sd(card) ? SD_ERASE_WR_BLK_START : ERASE_GROUP_START;
  card_command last = is_sd(card) ? SD_ERASE_WR_BLK_END : ERASE_GROUP_END;
  if (!send_command(card, first, MMC_RSP_R1, block_address(card, start, card->write_bl_len)) &&
      !send_command(card, last, MMC_RSP_R1, block_address(card, start + count - 1, card->write_bl_len)) &&
      !send_command(card, ERASE, MMC_RSP_R1b, argument))
    return true;
  printf("mmc erase failed\n");
  return false;
}

}  // namespace

ulong mmc_bread(udevice *dev, lbaint_t start, lbaint_t blkcnt, void *dst) {
  if (!blkcnt) return 0;
  mmc *card = ready_card(dev);
  if (!card) return 0;
  if (!within_card(card, start, blkcnt)) {
    log_err(UCLASS_MMC, kBeyondEnd, start + blkcnt, blocks_on(card));
    return 0;
  }
  lbaint_t most = lbaint_t(mmc_get_b_max(card, dst, blkcnt));
  return transfer_all(card, start, blkcnt, static_cast<char *>(dst), card->read_bl_len, most);
}

ulong mmc_bwrite(udevice *dev, lbaint_t start, lbaint_t blkcnt, const void *src) {
  mmc *card = ready_card(dev);
  if (!card) return 0;
  if (!within_card(card, start, blkcnt)) {
    printf(kBeyondEnd, start + blkcnt, blocks_on(card));
    return 0;
  }
  return transfer_all(card, start, blkcnt, static_cast<const char *>(src), card->write_bl_len, card->cfg->b_max);
}

ulong mmc_berase(udevice *dev, lbaint_t start, lbaint_t blkcnt) {
  constexpr uint kTrim = 1, kWholeGroups = 0;
  mmc *card = ready_card(dev);
  if (!card) return ~0ul;
  if (!within_card(card, start, blkcnt)) {
    printf(kBeyondEnd, start + blkcnt, blocks_on(card));
    return 0;
  }

  uint group = card->erase_grp_size, argument = kWholeGroups;
  if (start % group || blkcnt % group) {
    if (card->can_trim) argument = kTrim;
    else
      printf("\n\nCaution! Your devices Erase group is 0x%x\nThe erase range would be change to 0x%llx~0x%llx\n\n",
             group, start / group * group, (start + blkcnt + group - 1) / group * group - 1);
  }
  uint most = is_sd(card) && card->ssr.au ? card->ssr.au : group;
  for (lbaint_t done = 0; done < blkcnt;) {
    lbaint_t piece = blkcnt - done < most ? blkcnt - done : most;
    if (!erase_blocks(card, start + done, piece, argument)) return done;
    if (wait_written(card, kBusyTimeoutMs, kStatusErrors | kWriteProtectEraseSkip)) return 0;
    done += piece;
  }
  return blkcnt;
}

}  // namespace tarn
