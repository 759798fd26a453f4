// See sdmmc.h.
#include "simboard/soc/memory/sdmmc.h"

#include <algorithm>
#include <vector>

namespace tarn::simboard {

namespace {

// Simulates a controller that exchanges commands and data with a memory card. The card gets a
// command at once, but its result is held back until the simulated clock has passed the time
// needed on the wires. Nothing runs by itself: register accesses call bring_up_to_date(), which
// first publishes the command's result, then the end of the card's busy time, and then lets the
// data phase proceed. Data moves between card and memory in one go when its time is over. The
// firmware must switch on the power and set up data length, direction and DMA before the command
// that moves data.
enum Register : uint32_t {
  kPower = 0x00,
  kClock = 0x04,
  kArgument = 0x08,
  kCommand = 0x0c,
  kCommandResponse = 0x10,
  kResponse1 = 0x14,
  kResponse4 = 0x20,
  kDataTimer = 0x24,
  kDataLength = 0x28,
  kDataControl = 0x2c,
  kDataCount = 0x30,
  kStatus = 0x34,
  kClear = 0x38,
  kDmaControl = 0x50,
  kDmaBase = 0x58,
};

enum Status : uint32_t {
  kCommandCrcFail = 1 << 0,
  kDataCrcFail = 1 << 1,
  kCommandTimeout = 1 << 2,
  kDataTimeout = 1 << 3,
  kCommandResponded = 1 << 6,
  kCommandSent = 1 << 7,
  kDataEnd = 1 << 8,
  kDataAborted = 1 << 11,
  kDataActive = 1 << 12,
  kCommandActive = 1 << 13,
  kBusy = 1 << 20,
  kBusyEnd = 1 << 21,
  kDmaError = 1 << 27,
};
constexpr uint32_t kClearable = 0x1fe00fff;

constexpr uint32_t kPowerState = 3, kPowerCycle = 2, kPowerOn = 3;
constexpr uint32_t kDivider = 0x3ff, kDdr = 1 << 18;
constexpr uint32_t kIndex = 0x3f, kMovesData = 1 << 6, kStops = 1 << 7, kExpected = 3 << 8, kEnable = 1 << 12;
constexpr uint32_t kShort = 1 << 8, kShortWithoutCrc = 2 << 8, kLong = 3 << 8;
constexpr uint32_t kFromCard = 1 << 1;
constexpr uint32_t kWritablePower = 0x1f, kWritableClock = 0x3fffff, kWritableCommand = 0x1ffff;

constexpr unsigned kCommandBits = 48, kLongResponseBits = 136, kGap = 8, kResponseTimeout = 64;

// The field is an exponent: 9 gives 512 bytes, and the largest value, 15, gives 32768.
uint32_t block_size(uint32_t data_control) { return 1u << (data_control >> 4 & 0xf); }

}  // namespace

// A null pointer takes the card out. The old card loses its power before it is replaced, and a new
// one has power at once unless the controller is in its power-cycle state.
void Sdmmc::insert(std::shared_ptr<Card> card) {
  if (card_) card_->set_powered(false);
  card_ = std::move(card);
  if (card_switch) card_switch(card_ != nullptr);
  if (!card_) return;
  card_->connect(power_);
  card_->set_powered((state.power & kPowerState) != kPowerCycle);
}

// Must follow each use of the card that may withdraw it. Afterwards card_ can be null, so callers
// have to check it again.
void Sdmmc::look_after_card() {
  if (card_ && card_->is_withdrawn()) insert(nullptr);
}

void Sdmmc::reset(Reset kind) {
  state = {};
  if (!card_) return;
  // The card keeps its power during a reset, unless the whole board was off.
  if (kind == Reset::kPowerOn) card_->set_powered(false);
  // The cleared power register is not in the power-cycle state, so the card gets its power back
  // even if the firmware had cut it.
  card_->set_powered(true);
}

// The pointer is kept besides the contents, so restoring also undoes a removal or an exchange of
// the card. Without a card, the contents are empty.
struct SavedSdmmc {
  SdmmcState registers;
  std::shared_ptr<Card> card;
  std::any contents;
};

std::any Sdmmc::save() const { return SavedSdmmc{state, card_, card_ ? card_->save() : std::any()}; }

void Sdmmc::restore(const std::any &saved) {
  const auto &from = std::any_cast<const SavedSdmmc &>(saved);
  state = from.registers;
  card_ = from.card;
  if (card_) card_->restore(from.contents);
}

CardBus Sdmmc::wires() const {
  uint32_t divider = state.clock & kDivider;
  unsigned width = state.clock >> 14 & 3;
  // A divider of 0 passes the kernel clock on; otherwise it counts twice, so 250 turns 200 MHz
  // into 400 kHz. Width codes 0, 1 and 2 mean 1, 4 and 8 lines.
  return {clock_.now(), divider ? kernel_clock_ / (2 * divider) : kernel_clock_, width == 0 ? 1u : width * 4,
          (state.clock & kDdr) != 0};
}

bool Sdmmc::is_on() const { return (state.power & kPowerState) == kPowerOn; }

// Multiplying first keeps the precision: 48 clocks at 400 kHz are 120 microseconds.
Nanoseconds Sdmmc::card_clocks(uint64_t count) const { return count * kSecond / wires().frequency; }

uint32_t Sdmmc::read(uint32_t offset, unsigned) {
  bring_up_to_date();
  switch (offset) {
    case kPower: return state.power;
    case kClock: return state.clock;
    case kArgument: return state.argument;
    case kCommand: return state.command;
    // This echoes the index of the command register, not anything that the card sent.
    case kCommandResponse: return state.command & kIndex;
    case kDataTimer: return state.data_timer;
    case kDataLength: return state.data_length;
    case kDataControl: return state.data_control;
    case kDataCount: return state.data_count;
    case kStatus: return status();
    case kDmaControl: return state.dma_control;
    case kDmaBase: return state.dma_base;
  }
  if (offset >= kResponse1 && offset <= kResponse4) return state.response[(offset - kResponse1) / 4];
  return 0;
}

uint32_t Sdmmc::status() const {
  uint32_t value = state.flags;
  if (state.command_running) value |= kCommandActive;
  if (state.data_running) value |= kDataActive;
  // The card is asked at each read, so this bit needs no clearing by the firmware.
  if (card_ && is_on() && card_->is_busy(clock_.now())) value |= kBusy;
  return value;
}

void Sdmmc::write(uint32_t offset, unsigned width, uint32_t value) {
  if (width != 4) return;
  bring_up_to_date();
  // The settings of a data phase cannot be changed while it runs.
  bool data_settings = !state.data_running;
  // move_data() reads these registers only when the transfer's time is over, so a change would
  // redirect a transfer under way. Changes of data control and DMA control are dropped silently
  // instead.
  if (!data_settings && (offset == kDataLength || offset == kDmaBase))
    return violation("the data phase is changed while it runs", offset);
  switch (offset) {
    case kPower: set_power(value & kWritablePower); break;
    case kClock: state.clock = value & kWritableClock; break;
    case kArgument: state.argument = value; break;
    case kCommand: start_command(value & kWritableCommand); break;
    case kDataTimer: state.data_timer = value; break;
    case kDataLength: state.data_length = value & 0x1ffffff; break;
    case kDataControl:
      if (data_settings) state.data_control = value & 0x3fff;
      break;
    case kClear: state.flags &= ~(value & kClearable); break;
    case kDmaControl:
      if (data_settings) state.dma_control = value & 7;
      break;
    case kDmaBase:
      if (value & 3) return violation("the DMA buffer is not aligned to 4 bytes", offset);
      state.dma_base = value;
      break;
  }
}

void Sdmmc::set_power(uint32_t value) {
  state.power = value;
  if (!is_on()) {  // nothing moves on the wires any more
    state.command_running = state.data_running = state.waits_for_card = false;
    // Otherwise the first command after power returns would be refused because the last one is
    // still enabled.
    state.command &= ~kEnable;
  }
  if (card_) card_->set_powered((value & kPowerState) != kPowerCycle);
}

void Sdmmc::start_command(uint32_t value) {
  // Must be read before the register is overwritten. Between two commands the firmware has to
  // write the register once without the enable bit.
  bool was_enabled = state.command & kEnable;
  if (value & kEnable && was_enabled)
    return violation("a command is started while the last one is still enabled", kCommand);
  if (value & kEnable && !is_on()) return violation("a command is started without power for the card", kCommand);
  state.command = value;
  if (!(value & kEnable)) return;

  state.command_running = true;
  state.waits_for_card = false;
  uint32_t expected = value & kExpected;
  std::optional<CardResponse> response;
  // The answer is known now but stays in coming_response until command_ends, so the firmware can't
  // see it early.
  if (card_) response = card_->command(wires(), value & kIndex, state.argument);
  look_after_card();
  unsigned bits = kCommandBits;
  if (!expected) {
    state.command_result = kCommandSent;
  } else if (!response) {
    // Without an answer the command takes 48 + 64 = 112 clocks.
    state.command_result = kCommandTimeout;
    bits += kResponseTimeout;
  } else {
    using Kind = CardResponse::Kind;
    bool is_long = response->kind == Kind::kLong;
    // The length must match, and a response without CRC fails where one is expected. If the
    // firmware expects none, any response is accepted.
    bool intact = is_long == (expected == kLong) && !(response->kind == Kind::kShortWithoutCrc && expected == kShort);
    state.command_result = intact || expected == kShortWithoutCrc ? kCommandResponded : kCommandCrcFail;
    state.coming_response = response->words;
    if (is_long) state.coming_response[3] &= ~1u;
    else std::fill_n(state.coming_response.begin() + 1, 3, 0);
    // A short response ends after 48 + 8 + 48 = 104 clocks, a long one after 192.
    bits += kGap + (is_long ? kLongResponseBits : kCommandBits);
  }
  state.command_ends = clock_.now() + card_clocks(bits);
  // A stop command ends the data phase as soon as it is sent; data_count keeps what was
  // outstanding.
  if (value & kStops && state.data_running) {
    state.data_running = false;
    state.flags |= kDataAborted;
  }
  // Comes last because start_data() builds on the command's result and its end.
  if (value & kMovesData && !state.data_running) start_data();
}

void Sdmmc::start_data() {
  if (!state.data_length || state.data_length % block_size(state.data_control))
    return violation("the data length is not a multiple of the block size", kDataLength);
  if (!(state.dma_control & 1)) return violation("a data transfer is started with the DMA off", kDmaControl);
  state.data_running = true;
  state.data_count = state.data_length;
  state.timeout_starts = state.command_ends;
  // If the command fails, no data is moved, and the phase runs into the data timeout.
  state.data_stalled = state.command_result != kCommandResponded;
  CardBus bus = wires();
  // On 4 lines, 512 bytes take 1024 clocks, or 512 with both edges.
  state.data_ends = state.command_ends + card_clocks(uint64_t(state.data_length) * 8 / (bus.width * (bus.ddr ? 2 : 1)));
}

// Moves as much as the card and the memory accept; what is left stays in the counter.
void Sdmmc::move_data() {
  constexpr size_t kPart = 1 << 20;
  const bool from_card = state.data_control & kFromCard;
  const uint32_t block = block_size(state.data_control);
  std::vector<std::byte> buffer(std::min<size_t>(kPart, state.data_count));
  while (state.data_count) {
    // The counter gives the position, so each part of up to 1 MiB follows the one before.
    uint64_t address = uint64_t(state.dma_base) + (state.data_length - state.data_count);
    std::span part(buffer.data(), std::min<size_t>(buffer.size(), state.data_count));
    // Memory is read before the card is involved, so after a DMA error the card has not received
    // this part.
    if (!from_card && !bus_.read(address, part)) {
      state.flags |= kDmaError;
      return;
    }
    CardTransfer moved = !card_      ? CardTransfer{}
                         : from_card ? card_->send(wires(), part)
                                     : card_->receive(wires(), part, block);
    look_after_card();
    // Only the bytes that the card really sent reach memory, including those that precede a CRC
    // error.
    if (from_card && !bus_.write(address, part.first(moved.done))) {
      state.flags |= kDmaError;
      return;
    }
    state.data_count -= uint32_t(moved.done);
    if (moved.crc_error) {
      state.flags |= kDataCrcFail;
      return;
    }
    // A short transfer means that the card has stopped; finish_data() then waits for the data
    // timer.
    if (moved.done < part.size()) {
      state.data_stalled = true;
      return;
    }
  }
  state.flags |= kDataEnd;
}

void Sdmmc::finish_data() {
  if (state.data_stalled) {
    // The timer counts card clocks from the end of the command, not from the last byte moved.
    if (clock_.now() < state.timeout_starts + card_clocks(state.data_timer)) return;
    clock_.end_of_wait();
    state.flags |= kDataTimeout;
    state.data_stalled = false;
    // The highest time means never: the timeout is reported once, and the phase stays active
    // without moving data.
    state.data_ends = ~Nanoseconds(0);
    return;
  }
  if (clock_.now() < state.data_ends) return;
  // Must be set before the data moves, or the next register access would move the rest again after
  // an error.
  state.data_ends = ~Nanoseconds(0);
  clock_.end_of_wait();
  move_data();
  // If bytes are outstanding, the data phase stays active until a stop command ends it.
  if (!state.data_count) state.data_running = false;
}

// Does what is due by now. It is called at each register access, so the firmware can't tell that nothing happens in
// between.
void Sdmmc::bring_up_to_date() {
  if (state.command_running && clock_.now() >= state.command_ends) {
    state.command_running = false;
    clock_.end_of_wait();
    state.flags |= state.command_result;
    if (state.command_result == kCommandResponded) {
      // After a timeout or a CRC failure, the response registers keep their former values.
      state.response = state.coming_response;
      // Only commands without data wait here for the card to finish.
      state.waits_for_card = card_ && !(state.command & kMovesData) && card_->is_busy(clock_.now());
    }
  }
  if (state.waits_for_card) {
    // A card that has been removed counts as ready, and ready wins if the timer has run out as
    // well.
    bool ready = !card_ || !card_->is_busy(clock_.now());
    bool too_late = clock_.now() >= state.command_ends + card_clocks(state.data_timer);
    if (ready || too_late) {
      state.waits_for_card = false;
      clock_.end_of_wait();
      state.flags |= ready ? kBusyEnd : kDataTimeout;
    }
  }
  if (state.data_running) finish_data();
}

}  // namespace tarn::simboard
