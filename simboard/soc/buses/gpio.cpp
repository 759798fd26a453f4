// See gpio.h.
#include "simboard/soc/buses/gpio.h"

#include "simboard/soc/register_block.h"

namespace tarn::simboard {

namespace {

// Models a bank of I/O lines as the processor sees it through registers, and as the board sees it
// through levels. Register accesses find their word in the state with setting() and are masked
// with usable(), so that the loader only touches lines it may use. What a line carries is not
// stored but worked out by levels() from the bank's settings, the board's resistors and outside
// drivers. write() and drive() run inside change(), which compares the levels before and after and
// reports the differences; preset(), reset() and add_resistor() bypass it.
enum Register : uint32_t {
  kMode = 0x00,
  kOutputType = 0x04,
  kSpeed = 0x08,
  kPull = 0x0c,
  kInput = 0x10,
  kOutput = 0x14,
  kSetAndReset = 0x18,
  kFunction = 0x20,
  kReset = 0x28,
  kSecure = 0x30,
  kDelay = 0x40,
  kTiming = 0x48,
  kCompartments = 0x50,
  kEnd = kCompartments + 8 * GpioState::kLines,
};

constexpr unsigned kLoader = 1;
// The bank's pull-ups are weak: some 50 kOhm, which have to charge the 100 nF that many boards give a button.
constexpr Nanoseconds kRiseTime = 6 * kMillisecond;

}  // namespace

// Expects an offset rounded down to a whole word. Registers with 4 bits per line come in pairs:
// 0x24 gives function[1], whose lowest field belongs to line (0x24 - 0x20) * 2 = 8.
std::optional<Gpio::Setting> Gpio::setting(uint32_t offset) {
  switch (offset) {
    case kMode: return Setting{&state.mode, 2, 0};
    case kOutputType: return Setting{&state.open_drain, 1, 0};
    case kSpeed: return Setting{&state.speed, 2, 0};
    case kPull: return Setting{&state.pull, 2, 0};
    case kOutput: return Setting{&state.output, 1, 0};
    case kFunction:
    case kFunction + 4: return Setting{&state.function[offset / 4 % 2], 4, (offset - kFunction) * 2};
    case kDelay:
    case kDelay + 4: return Setting{&state.delay[offset / 4 % 2], 4, (offset - kDelay) * 2};
    case kTiming:
    case kTiming + 4: return Setting{&state.timing[offset / 4 % 2], 4, (offset - kTiming) * 2};
    default: return std::nullopt;
  }
}

bool Gpio::may_use(unsigned line) const {
  uint32_t rules = state.compartment[line], semaphore = state.semaphore[line];
  if (!(lines_ >> line & 1) || state.secure >> line & 1) return false;
  if (!(rules & 1)) return true;
  // A shared line (bit 1) belongs to whoever holds its semaphore. While nobody does, the owner is
  // 0, which is not the loader, so the line is closed to it until it takes the semaphore.
  uint32_t owner = rules & 2 ? (semaphore & 1 ? semaphore : 0) : rules;
  return (owner >> 4 & 3) == kLoader;
}

uint32_t Gpio::usable(const Setting &setting) const {
  uint32_t mask = 0, field = (1u << setting.bits) - 1;
  for (unsigned i = 0; i < 32 / setting.bits && setting.first_line + i < GpioState::kLines; i++)
    if (may_use(setting.first_line + i)) mask |= field << i * setting.bits;
  return mask;
}

uint32_t Gpio::levels() const {
  uint32_t levels = 0;
  for (unsigned line = 0; line < GpioState::kLines; line++) {
    // The sources are applied from weakest to strongest, each overriding the one before: own
    // pull-up, board resistor, output, outside driver. An open-drain output set to 1 lets go of
    // the line, so the weaker sources decide.
    uint32_t bit = 1u << line, pull = state.pull >> 2 * line & 3;
    bool high = pull == 1 && clock_.now() >= state.raised_at[line];
    if (state.resistor & bit) high = state.resistor_level & bit;
    if (mode(line) == Mode::kOutput && !(state.open_drain & state.output & bit)) high = state.output & bit;
    if (state.driven & bit) high = state.driven_level & bit;
    if (high) levels |= bit;
  }
  return levels & lines_;
}

template <class Change>
void Gpio::change(Change change) {
  uint32_t before = levels();
  change();
  for (unsigned line = 0; line < GpioState::kLines; line++) {
    // A rise that is under way keeps its end, so unrelated register writes in the meantime don't
    // prolong it.
    if (before >> line & 1) state.raised_at[line] = 0;  // the capacitor is charged
    else if (clock_.now() >= state.raised_at[line]) state.raised_at[line] = clock_.now() + kRiseTime;
  }
  uint32_t after = levels();
  for (unsigned line = 0; changed && line < GpioState::kLines; line++)
    if ((before ^ after) >> line & 1) changed(line, after >> line & 1);
}

uint32_t Gpio::read(uint32_t offset, unsigned) {
  uint32_t shift = offset % 4 * 8;
  offset &= ~3u;
  if (auto found = setting(offset)) return (*found->word & usable(*found)) >> shift;
  if (offset >= kCompartments && offset < kEnd) {
    unsigned line = (offset - kCompartments) / 8;
    return (offset % 8 ? state.semaphore[line] : state.compartment[line]) >> shift;
  }
  if (offset == kSecure) return state.secure >> shift;
  if (offset != kInput) return 0;
  // An analog line has no digital input, and reads as 0.
  uint32_t value = levels() & usable({nullptr, 1, 0});
  for (unsigned line = 0; line < GpioState::kLines; line++)
    if (mode(line) == Mode::kAnalog) value &= ~(1u << line);
  return value >> shift;
}

void Gpio::write(uint32_t offset, unsigned width, uint32_t value) {
  change([&] {
    uint32_t word = offset & ~3u;
    if (auto found = setting(word)) {
      uint32_t mask = usable(*found), merged = RegisterBlock::merge(*found->word, offset, width, value);
      *found->word = (*found->word & ~mask) | (merged & mask);
      return;
    }
    // Bytes that a narrow write leaves out count as 0 here, and so neither set nor reset a line.
    uint32_t written = RegisterBlock::merge(0, offset, width, value), ours = usable({nullptr, 1, 0});
    // Setting a line wins over resetting it.
    if (word == kSetAndReset) state.output = (state.output & ~(written >> 16 & ours)) | (written & 0xffff & ours);
    if (word == kReset) state.output &= ~(written & ours);
    if (word >= kCompartments && word < kEnd && word % 8) write_semaphore((word - kCompartments) / 8, written & 1);
  });
}

void Gpio::write_semaphore(unsigned line, bool take) {
  uint32_t rules = state.compartment[line], &semaphore = state.semaphore[line];
  // The loader needs a line that is shared (both low bits) and its own bit among the compartments,
  // bit 17. A refused attempt changes nothing, so the firmware learns the outcome by reading the
  // semaphore back.
  if ((rules & 3) != 3 || !(rules >> (16 + kLoader) & 1)) return;
  bool taken = semaphore & 1, ours = (semaphore >> 4 & 3) == kLoader;
  if (take && !taken) semaphore = 1 | kLoader << 4;
  if (!take && taken && ours) semaphore = 0;
}

void Gpio::preset(uint32_t offset, uint32_t value) {
  if (auto found = setting(offset)) *found->word = value;
  else if (offset == kSecure) state.secure = value;
  else if (offset >= kCompartments && offset < kEnd)
    (offset % 8 ? state.semaphore : state.compartment)[(offset - kCompartments) / 8] = value;
}

void Gpio::reset(Reset) {
  // Only what the board connects survives. Reservations are cleared too, so they have to be made
  // again after a reset.
  GpioState fresh;
  fresh.driven = state.driven;
  fresh.driven_level = state.driven_level;
  fresh.resistor = state.resistor;
  fresh.resistor_level = state.resistor_level;
  state = fresh;
}

void Gpio::drive(unsigned line, std::optional<bool> level) {
  change([&] {
    uint32_t bit = 1u << line;
    state.driven = level ? state.driven | bit : state.driven & ~bit;
    state.driven_level = level.value_or(false) ? state.driven_level | bit : state.driven_level & ~bit;
  });
}

void Gpio::add_resistor(unsigned line, bool level) {
  uint32_t bit = 1u << line;
  state.resistor |= bit;
  state.resistor_level = level ? state.resistor_level | bit : state.resistor_level & ~bit;
}

}  // namespace tarn::simboard
