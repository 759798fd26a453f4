// See memory_card.h.
#include "simboard/media/cards/memory_card.h"

#include <algorithm>
#include <stdexcept>
#include <string>
#include <utility>

namespace tarn::simboard {

namespace {

// Runs the states of a card and the data phases that SD cards and eMMC share. command() filters by
// power, faults, clock and busy time, then calls answer() of the derived class, which may come
// back to common_command(). A read or write command sets position and mode; send() or receive()
// then moves the data, in one or several calls, and stop() ends a transfer of multiple blocks.
// Errors gather in state.errors until status() reports and clears them. Nothing waits: busy times
// are compared with the time that the host passes in.
constexpr uint32_t kIdentificationFrequency = 400'000;
constexpr Nanoseconds kProgrammingTime = 200 * kMicrosecond, kErasingTime = 2 * kMillisecond;

enum Command : unsigned {
  kGoIdle = 0,
  kAllSendCid = 2,
  kSetDsr = 4,
  kSelect = 7,
  kSendCsd = 9,
  kSendCid = 10,
  kStopTransmission = 12,
  kSendStatus = 13,
  kSetBlockLength = 16,
  kReadSingle = 17,
  kReadMultiple = 18,
  kWriteSingle = 24,
  kWriteMultiple = 25,
};

// Rounds down to whole blocks: 1536 bytes give 512, and a single block gives 0.
size_t half(size_t length) { return length / 2 / kCardBlock * kCardBlock; }

}  // namespace

// Bit 127 is the top bit of words[0], and a field may cross words, as bits 73 to 62 do. Bits are
// only added, so the field must be zero before.
void MemoryCard::set_bits(std::array<uint32_t, 4> &words, unsigned high, unsigned low, uint64_t value) {
  for (unsigned bit = low; bit <= high; bit++, value >>= 1) words[3 - bit / 32] |= uint32_t(value & 1) << bit % 32;
}

void MemoryCard::set_old_capacity(std::array<uint32_t, 4> &csd, uint64_t size) {
  constexpr unsigned kMultiplier = 7;  // units of 2^(7 + 2) blocks
  unsigned log2_block = size > (uint64_t(1) << 30) ? 10 : 9;
  set_bits(csd, 83, 80, log2_block);
  set_bits(csd, 25, 22, log2_block);
  // The field has 12 bits and holds one less than the number of units. 1 GiB in units of 256 KiB
  // gives 4095, the maximum; above that, blocks of 1024 bytes double the unit, and 2 GiB gives
  // 4095 again.
  set_bits(csd, 73, 62, (size >> (kMultiplier + 2 + log2_block)) - 1);
  set_bits(csd, 49, 47, kMultiplier);
}

void MemoryCard::check_size(const Image &image, std::string_view kind) {
  // The largest unit of set_old_capacity(), so that it can express such a size without a
  // remainder.
  constexpr uint64_t kStep = 512 * 1024;
  if (image.size() && image.size() % kStep == 0) return;
  throw std::runtime_error("the size of " + std::string(kind) + " must be a multiple of 512 KiB, not " +
                           std::to_string(image.size()) + " bytes");
}

CardResponse MemoryCard::status(const CardBus &bus) {
  // Programming exists only in the status word; state.mode remains kTransfer meanwhile.
  bool programming = is_busy(bus.now) && state.mode == Mode::kTransfer;
  uint32_t mode = uint32_t(programming ? Mode::kProgramming : state.mode);
  // Reading the errors clears them. The mode goes in from bit 9, so the order of the enum matters:
  // an idle card in kTransfer reports 4 << 9 plus the ready bit, 0x900.
  uint32_t word = std::exchange(state.errors, 0) | mode << 9;
  return {{programming ? word : word | kReadyForData}};
}

// Keeps power, the areas and the faults, and returns everything else to its defaults. This
// includes busy_until, so a reset also frees a card that would stay busy forever.
void MemoryCard::go_idle() {
  MemoryCardState fresh;
  fresh.powered = state.powered;
  fresh.areas = std::move(state.areas);
  fresh.faults = state.faults;
  fresh.planned_faults = state.planned_faults;
  state = std::move(fresh);
}

CardResponse MemoryCard::send_register(const CardBus &bus, std::span<const std::byte> content) {
  CardResponse response = status(bus);
  state.register_data.assign(content.begin(), content.end());
  state.position = 0;
  // Makes transfer_ended() return to kTransfer after one data phase.
  state.multiple = false;
  state.mode = Mode::kSending;
  return response;
}

void MemoryCard::be_busy(const CardBus &bus, Nanoseconds time, const CardFaults &faults) {
  // The later end wins: if the card is busy until 200 µs, an operation that would end at 150 µs
  // doesn't shorten that.
  state.busy_until = faults.stays_busy ? kForever : std::max(state.busy_until, bus.now + time + faults.delay);
}

void MemoryCard::set_powered(bool on) {
  if (on == state.powered) return;
  state.powered = on;
  // `powered` must be set before, because go_idle() carries it over. lose_power() comes last, so
  // that a derived class can replace settings that the reset has touched.
  go_idle();
  lose_power();
}

MemoryCard::Response MemoryCard::command(const CardBus &bus, unsigned index, uint32_t argument) {
  if (!state.powered || state.faults.silent || !bus.frequency) return {};
  bool identified = state.mode >= Mode::kStandby;
  // Before a card reaches standby, it doesn't answer at more than 400 kHz.
  if (!identified && bus.frequency > kIdentificationFrequency) return {};
  // Handled before the busy check, since a reset must get through to a busy card. It has no
  // response.
  if (index == kGoIdle) {
    go_idle();
    return {};
  }
  if (is_busy(bus.now) && index != kSendStatus && index != kStopTransmission) return refuse();
  return answer(bus, index, argument);
}

MemoryCard::Response MemoryCard::common_command(const CardBus &bus, unsigned index, uint32_t argument) {
  auto long_response = [](std::array<uint32_t, 4> words) { return CardResponse{words, CardResponse::Kind::kLong}; };
  const Mode mode = state.mode;
  auto in = [&](Mode wanted) { return mode == wanted; };
  switch (index) {
    case kAllSendCid:
      if (!in(Mode::kReady)) return refuse();
      state.mode = Mode::kIdentification;
      return long_response(cid());
    case kSetDsr: return {};
    case kSelect: {
      if (argument >> 16 != state.rca) {  // addressed to another card
        // Selecting another address deselects this card, without a response.
        if (in(Mode::kTransfer)) state.mode = Mode::kStandby;
        return {};
      }
      if (!in(Mode::kStandby)) return refuse();
      CardResponse response = status(bus);
      state.mode = Mode::kTransfer;
      return response;
    }
    case kSendCsd:
    case kSendCid:
      if (argument >> 16 != state.rca) return {};
      if (!in(Mode::kStandby)) return refuse();
      return long_response(index == kSendCsd ? csd() : cid());
    case kSendStatus:
      if (argument >> 16 != state.rca) return {};
      return mode >= Mode::kStandby ? status(bus) : refuse();
    case kStopTransmission: return stop(bus);
    case kSetBlockLength:
      if (!in(Mode::kTransfer) || state.ddr) return refuse();
      // Set before status(), so this very response reports it. The block length itself stays at
      // 512 bytes.
      if (argument != kCardBlock) state.errors |= kWrongBlockLength;
      return status(bus);
    case kReadSingle:
    case kReadMultiple: return start_transfer(bus, Mode::kSending, index == kReadMultiple, argument);
    case kWriteSingle:
    case kWriteMultiple: return start_transfer(bus, Mode::kReceiving, index == kWriteMultiple, argument);
    default: return refuse();
  }
}

// Stores the position even if it is bad, and leaves the reason in state.errors. Only byte
// addresses can be misaligned.
bool MemoryCard::address_is_good(uint32_t address, uint64_t *position) {
  *position = high_capacity ? address * uint64_t(kCardBlock) : address;
  if (*position % kCardBlock) state.errors |= kMisaligned;
  else if (*position >= area_size(state.area)) state.errors |= kOutOfRange;
  else return true;
  return false;
}

MemoryCard::Response MemoryCard::start_transfer(const CardBus &bus, Mode direction, bool multiple, uint32_t address) {
  if (state.mode != Mode::kTransfer) return refuse();
  // Checked before status(), so the response already contains address errors. With a bad address
  // the mode stays kTransfer, and send() and receive() then move nothing.
  bool good = address_is_good(address, &state.position);
  if (direction == Mode::kReceiving && state.faults.refuses_at_once) state.errors |= kWriteProtected;
  CardResponse response = status(bus);
  // send() takes leftover register data as a sign that a register is being read, so it has to go
  // before blocks are read.
  state.register_data.clear();
  state.multiple = multiple;
  if (good) state.mode = direction;
  return response;
}

MemoryCard::Response MemoryCard::stop(const CardBus &bus) {
  if (state.mode != Mode::kSending && state.mode != Mode::kReceiving) return refuse();
  const bool beyond_end = state.faults.ends_out_of_range && state.position == area_size(state.area);
  if (beyond_end) state.errors |= kOutOfRange;
  // The card has also read the block behind the last one.
  bool next_is_damaged = state.mode == Mode::kSending && image(state.area).is_damaged(state.position, kCardBlock);
  if (state.faults.sends_bad_blocks && next_is_damaged) state.errors |= kReadFailed;
  CardResponse response = status(bus);
  // status() has just cleared the error, so setting it again puts it in the next response too.
  if (beyond_end) state.errors |= kOutOfRange;
  if (state.mode == Mode::kReceiving) be_busy(bus, kProgrammingTime);
  state.mode = Mode::kTransfer;
  return response;
}

bool MemoryCard::settings_agree(const CardBus &bus) const {
  return bus.width == state.width && bus.ddr == state.ddr && bus.frequency <= highest_frequency();
}

CardFaults MemoryCard::begin(MediumOperation operation) {
  CardFaults faults = state.planned_faults.during(operation, state.faults);
  // Overwritten by each operation, so the card counts as inserted again once one begins without
  // this fault.
  state.withdrawn = faults.withdrawn;
  return faults;
}

bool MemoryCard::arrives_damaged(const CardBus &bus, const CardFaults &faults, size_t length) {
  // The caller's copy of the faults still has the old count: with 1, this transfer is damaged and
  // the next one isn't. kAlways is negative and never counts down.
  if (state.faults.damaged_transfers > 0) state.faults.damaged_transfers--;
  constexpr size_t kShort = 8;
  bool too_fast = faults.damages_above && bus.frequency > faults.damages_above && length > kShort;
  return too_fast || faults.damaged_transfers || !settings_agree(bus);
}

CardTransfer MemoryCard::send(const CardBus &bus, std::span<std::byte> data) {
  if (state.mode != Mode::kSending || !state.powered) return {};
  bool is_register = !state.register_data.empty();
  uint64_t end = is_register ? state.register_data.size() : area_size(state.area);
  // A register or a transfer of multiple blocks can go on to its end; a single read stops after
  // one block.
  uint64_t limit = is_register || state.multiple ? end - state.position : kCardBlock;
  size_t length = std::min<uint64_t>(data.size(), limit);
  // Reading a register is not an operation on the medium, so it doesn't go through begin().
  const CardFaults faults = is_register ? state.faults : begin(kReads);
  if (faults.silent || faults.withdrawn) {
    transfer_ended();
    return {};
  }
  if (arrives_damaged(bus, faults, length)) {
    transfer_ended();
    // One block of filler moves and is marked as bad. The position doesn't advance.
    std::ranges::fill(data.first(std::min(length, kCardBlock)), std::byte(0x5a));
    return {std::min(length, kCardBlock), true};
  }
  if (is_register) {
    std::copy_n(state.register_data.begin() + long(state.position), length, data.begin());
  } else {
    const Image &blocks = image(state.area);
    if (faults.reports_errors) {
      length = half(length);
      state.errors |= kReadFailed;
    } else if (blocks.is_damaged(state.position, length)) {
      // Finds the blocks before the first damaged one: if the third of four is damaged, 1024 bytes
      // are good. The range is known to contain damage, which ends the loop.
      size_t good = 0;
      while (!blocks.is_damaged(state.position + good, kCardBlock)) good += kCardBlock;
      if (!faults.sends_bad_blocks) length = good;
      state.errors |= kReadFailed;
    } else if (length < data.size() && state.multiple) {
      state.errors |= kOutOfRange;
    }
    blocks.read(state.position, data.first(length));
  }
  state.position += length;
  transfer_ended();
  return {length};
}

CardTransfer MemoryCard::receive(const CardBus &bus, std::span<const std::byte> data, size_t block_size) {
  if (state.mode != Mode::kReceiving || !state.powered || block_size != kCardBlock) return {};
  Image &blocks = image(state.area);
  uint64_t limit = state.multiple ? area_size(state.area) - state.position : kCardBlock;
  size_t length = std::min<uint64_t>(data.size(), limit);
  const CardFaults faults = begin(kWrites);
  // Checked before be_busy(), so discarded data causes no programming time.
  if (arrives_damaged(bus, faults, length)) {  // the card discards damaged data
    transfer_ended();
    return {std::min(length, kCardBlock), true};
  }
  be_busy(bus, kProgrammingTime, faults);
  if (length < data.size() && state.multiple) state.errors |= kOutOfRange;
  const bool breaks_off = faults.silent || faults.withdrawn;
  // A write that breaks off or fails stores the first half: 1024 of 2048 bytes. When it breaks
  // off, the host also learns that just this half moved; with a mere error, the full length counts
  // as moved.
  const size_t stored = breaks_off || faults.reports_errors ? half(length) : length;
  if (faults.reports_errors) state.errors |= kGeneralError;
  // Protected data still moves in full but isn't stored, and the error waits for the next status.
  if (faults.write_protected || is_protected(state.position)) state.errors |= kWriteProtected;
  else if (!faults.refuses_at_once) blocks.program(state.position, data.first(stored), kCardBlock);
  state.position += length;
  transfer_ended();
  return {breaks_off ? stored : length};
}

MemoryCard::Response MemoryCard::erase(const CardBus &bus, std::byte erased, bool whole_groups, uint64_t group_size) {
  // Made first, so errors found below appear in the next response and not in this one.
  CardResponse response = status(bus);
  if (!state.erase_start || !state.erase_end) {
    state.errors |= kWrongEraseOrder;
    return response;
  }
  uint64_t start = *state.erase_start, last = *state.erase_end;
  // The borders serve for one erase, whether or not it succeeds.
  state.erase_start = state.erase_end = {};
  Image &blocks = image(state.area);
  if (whole_groups) {
    start -= start % group_size;
    // `last` is the start of the last block, and moves to the last block of its group. With groups
    // of 524288 bytes, 524800 becomes 1048064, one block before 1048576.
    last += group_size - last % group_size - kCardBlock;
  }
  if (start > last || last >= area_size(state.area)) {
    state.errors |= kWrongEraseRange;
    return response;
  }
  // Comes after the checks, so an erase with a wrong order or range doesn't count as an operation.
  const CardFaults faults = begin(kErases);
  if (faults.silent || faults.withdrawn) return {};
  be_busy(bus, kErasingTime, faults);
  if (faults.reports_errors) state.errors |= kGeneralError;
  else if (faults.write_protected || is_protected(start)) state.errors |= kWriteProtected;
  else blocks.fill(start, last - start + kCardBlock, erased, kCardBlock);
  return response;
}

}  // namespace tarn::simboard
