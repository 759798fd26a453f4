// Erases and programs memory-mapped NOR flash with the Intel and AMD command sets. Between operations, the chips can be
// read like memory.
#include <algorithm>
#include <bit>
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "cfi.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/mtd/mtd.h"
#include "memory_map/mapped_flash.h"

namespace tarn {

static constinit uint flash_verbose = 1;
void flash_set_verbose(uint verbose) { flash_verbose = verbose; }

namespace cfi {
namespace {

// Status register bits of both command sets.
constexpr u8 kReady = 0x80, kEraseError = 0x20, kProgramError = 0x10, kVoltageLow = 0x08, kBlockLocked = 0x02;
constexpr u8 kBufferAborted = 0x08;  // in AMD-style chips

// --- Waiting ---

// While an AMD-style chip is busy, a bit of what is read from it changes with each read.
bool flash_toggle(const flash_info_t *info, ulong sector) {
  return read_port(info, info->start[sector]) != read_port(info, info->start[sector]);
}

void ask_status(const flash_info_t *info, ulong sector) {
  command(info, sector, uint(info->addr_unlock1), kReadStatus);
}

bool flash_is_busy(const flash_info_t *info, ulong sector) {
  if (is_intel_style(info)) return !all_chips_set(info, sector, 0, kReady);
  if (!is_amd_style(info)) return false;
  if (!info->sr_supported) return flash_toggle(info, sector);
  ask_status(info, sector);
  return !all_chips_set(info, sector, 0, kReady);
}

void leave_status(const flash_info_t *info, ulong sector) {
  command(info, sector, 0, info->cmd_reset);
  udelay(1);
}

// Combines the first byte of each of the first four words, for an error message.
ulong flash_read_long(const flash_info_t *info, ulong address) {
  auto byte = [&](uint index) { return ulong(flash_read8(address + index * info->portwidth)); };
  return byte(0) << 16 | byte(1) << 24 | byte(2) | byte(3) << 8;
}

int flash_status_check(const flash_info_t *info, ulong sector, ulong timeout_ms, const char *prompt) {
  ulong start = get_timer(0), address = info->start[sector];
  schedule();
  while (flash_is_busy(info, sector)) {
    bool late = get_timer(start) > timeout_ms;
    if (late && flash_is_busy(info, sector)) {  // ask again: something else may have caused the delay
      printf("Flash %s timeout at address %lx data %lx\n", prompt, address, flash_read_long(info, address));
      leave_status(info, sector);
      return FLASH_ERR_TIMEOUT;
    }
    if (late) break;
    udelay(1);
  }
  return FLASH_ERR_OK;
}

// --- Results ---

int intel_result(const flash_info_t *info, ulong sector, const char *prompt) {
  constexpr u8 kFailures = kEraseError | kProgramError | kVoltageLow | kBlockLocked;
  u64 status = read_port(info, info->start[sector]);
  auto any = [&](u8 bits) { return any_chip_sets(info, status, bits); };
  if (!any(kFailures)) return FLASH_ERR_OK;
  int result = FLASH_ERR_INVAL;
  printf("Flash %s error at address %lx\n", prompt, info->start[sector]);
  if (any(kEraseError) && any(kProgramError)) {
    puts("Command Sequence Error.\n");
  } else if (any(kEraseError)) {
    puts("Block Erase Error.\n");
    result = FLASH_ERR_NOT_ERASED;
  } else if (any(kProgramError)) {
    puts("Locking Error\n");
  }
  if (any(kBlockLocked)) {
    puts("Block locked.\n");
    result = FLASH_ERR_PROTECTED;
  }
  if (any(kVoltageLow)) puts("Vpp Low Error.\n");
  return result;
}

// The ready bit is also set after a failure, so check the error bits.
int amd_result(const flash_info_t *info, ulong sector) {
  ask_status(info, sector);
  u64 status = read_port(info, info->start[0]);
  auto any = [&](u8 bits) { return any_chip_sets(info, status, bits); };
  if (!any(kEraseError | kProgramError)) return FLASH_ERR_OK;
  int result = FLASH_ERR_PROG;
  if (any(kEraseError)) {
    puts("Block Erase Error.\n");
    result = FLASH_ERR_NOT_ERASED;
  } else if (any(kBufferAborted)) {
    puts("Write Buffer Abort.\n");
    result = FLASH_ERR_ABORTED;
  } else {
    puts("Program Error.\n");
  }
  command(info, 0, uint(info->addr_unlock1), kClearStatus);
  return result;
}

int flash_full_status_check(const flash_info_t *info, ulong sector, ulong timeout_ms, const char *prompt) {
  int result = flash_status_check(info, sector, timeout_ms, prompt);
  if (is_intel_style(info)) {
    if (!result) result = intel_result(info, sector, prompt);
    leave_status(info, sector);
  } else if (!result && is_amd_style(info) && info->sr_supported) {
    result = amd_result(info, sector);
  }
  return result;
}

// --- Words ---

// Programming can only change bits from 1 to 0.
bool can_become(u64 old, u64 word) { return (old & word) == word; }

// Reads the contents with plain loads. flash_read16() may go through a controller (see FlashWindow), which is slower.
u64 read_data(const flash_info_t *info, ulong address) {
  return info->portwidth == 2 ? flash_read8(address) | flash_read8(address + 1) << 8 : read_port(info, address);
}

int flash_write_cfiword(const flash_info_t *info, ulong address, u64 word) {
  u64 old = read_data(info, address);
  if (old == word) return FLASH_ERR_OK;
  if (!can_become(old, word)) return FLASH_ERR_NOT_ERASED;
  ulong sector = find_sector(info, address);
  bool interrupts = disable_interrupts();
  if (is_intel_style(info)) {
    command(info, 0, 0, kIntelClearStatus);
    command(info, 0, 0, kIntelProgram);
  } else {
    unlock(info, sector);
    command(info, sector, uint(info->addr_unlock1), kAmdProgram);
  }
  write_port(info, word, address);
  if (interrupts) enable_interrupts();
  return flash_full_status_check(info, sector, info->write_tout, "write");
}

// Completes a word with the flash's old contents before and after the new bytes.
u64 merge_word(const flash_info_t *info, ulong address, uint first, const u8 *source, uint count) {
  u64 word = 0;
  for (uint i = 0; i < info->portwidth; i++) {
    bool is_new = i >= first && i - first < count;
    word |= u64(is_new ? source[i - first] : flash_read8(address + i)) << (8 * i);
  }
  return word;
}

u64 source_word(const flash_info_t *info, const u8 *source) {
  u64 word = 0;
  for (uint i = 0; i < info->portwidth; i++) word |= u64(source[i]) << (8 * i);
  return word;
}

// --- The write buffer ---

// Returns the offset to which the write-buffer commands are sent. Most chips accept any offset in the sector.
// HyperFlash with small sectors needs the start of the 4 KiB block that is written, and some Intel-style chips need an
// offset that is a multiple of the buffer's size.
uint buffer_command_offset(const flash_info_t *info, ulong sector, ulong address, ulong buffered) {
  constexpr ulong kLargeSector = 256 << 10, kSmallBlock = 4 << 10;
  ulong unit = buffered;
  if (is_amd_style(info)) {
    if (info->manufacturer_id != kHyperflashMaker || flash_sector_size(info, sector) == kLargeSector) return 0;
    unit = kSmallBlock;
  }
  return uint((address - info->start[sector]) / unit * unit / info->portwidth >> info->chip_lsb);
}

int flash_write_cfibuffer(const flash_info_t *info, ulong address, const u8 *source, uint length, ulong buffered) {
  if (!is_intel_style(info) && !is_amd_style(info)) return FLASH_ERR_INVAL;
  const uint width = info->portwidth, words = length / width;
  bool differs = false;
  for (uint i = 0; i < words; i++) {
    u64 old = read_data(info, address + i * width), word = source_word(info, source + i * width);
    if (!can_become(old, word)) return FLASH_ERR_NOT_ERASED;
    differs |= old != word;
  }
  if (!differs) return FLASH_ERR_OK;  // for example, 0xff bytes for erased flash

  ulong sector = find_sector(info, address);
  const uint offset = buffer_command_offset(info, sector, address, buffered);
  if (is_intel_style(info)) {
    command(info, sector, 0, kIntelClearStatus);
    command(info, sector, 0, kReadStatus);
    command(info, sector, offset,
            info->vendor == CMDSET_INTEL_PROG_REGIONS ? kIntelWriteBufferOfRegion : kIntelWriteBuffer);
    if (int error = flash_status_check(info, sector, info->buffer_write_tout, "write to buffer")) return error;
  } else {
    unlock(info, sector);
    command(info, sector, offset, kAmdWriteBuffer);
  }
  command(info, sector, offset, words - 1);
  for (uint i = 0; i < words; i++) write_port(info, source_word(info, source + i * width), address + i * width);
  command(info, sector, offset, is_intel_style(info) ? kIntelConfirm : kAmdConfirmBuffer);
  return flash_full_status_check(info, sector, info->buffer_write_tout, "buffer write");
}

// --- Progress ---

// Prints a countdown from 9 during a long write.
class Countdown {
 public:
  explicit Countdown(ulong count) : scale_{count >= kSteps ? long((count + kSteps - 1) / kSteps) : 0} {}

  void advance(ulong bytes) {
    if (!flash_verbose) return;
    left_ -= long(bytes);
    if (!scale_ || left_ > 0) return;
    if (step_ % 5) putc('.');
    else printf("%d", step_ / 5);
    step_--;
    left_ += scale_;
  }

 private:
  static constexpr int kSteps = 45;
  long scale_, left_ = 0;
  int step_ = kSteps;
};

void announce_change(const flash_info_t *info, ulong address, ulong length) {
  if (info->mtd) mtd_announce_change(info->mtd, address - info->start[0], length);
}

}  // namespace
}  // namespace cfi

int write_buff(flash_info_t *info, const u8 *src, ulong addr, ulong cnt) {
  using namespace cfi;
  announce_change(info, addr, cnt);
  FlashCommands commands;
  const uint width = info->portwidth;
  Countdown countdown{cnt};
  auto write_partial = [&](uint first, uint count) {
    int error = flash_write_cfiword(info, addr - first, merge_word(info, addr - first, first, src, count));
    addr += count;
    src += count;
    cnt -= count;
    countdown.advance(count);
    return error;
  };

  if (uint first = uint(addr % width))
    if (int error = write_partial(first, uint(std::min<ulong>(width - first, cnt)))) return error;

  const ulong buffered = std::max<ulong>(ulong(info->buffer_size) * width / info->chipwidth, width);
  // While its buffer is being filled, a chip returns its status to all reads. So data that comes from the flash itself
  // is copied first.
  HeapPtr<u8> copy;
  if (info->buffer_size > 1 && flash_get_info(ulong(src))) {
    copy.reset(static_cast<u8 *>(malloc(buffered)));
    if (!copy) return FLASH_ERR_ABORTED;
  }
  while (cnt >= width) {
    ulong piece = width;
    int error;
    if (info->buffer_size > 1) {
      // A buffer write must not cross a multiple of the buffer's size.
      piece = std::min(buffered - addr % buffered, cnt) / width * width;
      if (copy) memcpy(copy.get(), src, piece);
      error = flash_write_cfibuffer(info, addr, copy ? copy.get() : src, uint(piece), buffered);
    } else {
      error = flash_write_cfiword(info, addr, source_word(info, src));
    }
    if (error) return error;
    addr += piece;
    src += piece;
    cnt -= piece;
    countdown.advance(piece);
    if (info->buffer_size > 1 && cnt && (cnt & 0xffff) < buffered && ctrlc()) return FLASH_ERR_ABORTED;
  }
  return cnt ? write_partial(0, uint(cnt)) : FLASH_ERR_OK;
}

int flash_erase(flash_info_t *info, int s_first, int s_last) {
  using namespace cfi;
  if (!flash_is_known(info)) {
    puts("Can't erase unknown flash type - aborted\n");
    return 1;
  }
  if (s_first < 0 || s_last < s_first || s_last >= info->sector_count) {
    puts("- no sectors to erase\n");
    return 1;
  }
  auto is_protected = [](u8 flag) { return flag != 0; };
  int skipped = int(std::count_if(info->protect + s_first, info->protect + s_last + 1, is_protected));
  if (skipped) printf("- Warning: %d protected sectors will not be erased!\n", skipped);
  else if (flash_verbose) putc('\n');

  announce_change(info, info->start[s_first],
                  info->start[s_last] + flash_sector_size(info, ulong(s_last)) - info->start[s_first]);
  FlashCommands commands;
  int result = skipped > s_last - s_first;  // fails if all sectors are protected
  for (int sector = s_first; sector <= s_last; sector++) {
    if (ctrlc()) {
      putc('\n');
      return 1;
    }
    if (info->protect[sector]) continue;
    if (is_intel_style(info)) {
      command(info, sector, 0, kIntelClearStatus);
      command(info, sector, 0, kIntelErase);
      command(info, sector, 0, kIntelConfirm);
    } else if (is_amd_style(info)) {
      unlock(info, sector);
      command(info, sector, uint(info->addr_unlock1), kAmdEraseSetup);
      unlock(info, sector);
      command(info, sector, 0, info->cmd_erase_sector);
    }
    if (flash_full_status_check(info, sector, info->erase_blk_tout, "erase")) result = 1;
    else if (flash_verbose) putc('.');
  }
  if (flash_verbose) puts(" done\n");
  return result;
}

}  // namespace tarn
