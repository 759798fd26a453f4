// See fmc2.h.
#include "simboard/soc/memory/fmc2.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "simboard/soc/memory/bch.h"
#include "simboard/soc/register_block.h"

namespace tarn::simboard {

namespace {

// Accesses to the NAND windows become cycles on a chip, and the data bytes also pass through the
// ECC engine. begin_access() first checks that the controller is enabled and that the loader may
// use it, then picks the chip; data cycles wait for it to be ready. The engine collects bytes in
// state.sector until a sector is complete, with its parity when decoding, and then puts the result
// into the registers. Turning the engine on starts a new sector. Register writes are checked
// against the access rules of the resource that they belong to.
enum Offset : uint32_t {
  kConfiguration = 0x020,
  kNandControl = 0x080,
  kStatus = 0x084,
  kDataTiming = 0x088,
  kCommandTiming = 0x08c,  // of the address cycles as well
  kHammingResult = 0x094,
  kBchStatus = 0x254,
  kBchClear = 0x258,
  kBchParity = 0x260,
  kBchDecoding = 0x27c,
  kBchPlaces = 0x280,
  kSecure = 0x300,
  kCompartments = 0x30c,  // 8 bytes for each resource: its access rules, then its semaphore
};
constexpr unsigned kResources = 6, kNandResource = 5;

constexpr uint32_t kEnable = 1u << 31;                                     // of the whole controller
constexpr uint32_t kWaits = 1 << 1, kNandEnable = 1 << 2, kWide = 1 << 4;  // in the NAND control register
constexpr uint32_t kEngine = 1 << 6, kBch = 1 << 8, kBch8 = 1 << 24, kEncodes = 1 << 25;
// These bits may not change while the engine stays on, since they determine how many bytes it
// collects and what it does with them.
constexpr uint32_t kEngineSettings = 7 << 17 | 3 << 4 | kBch | kBch8 | kEncodes;
constexpr uint32_t kFifoEmpty = 1 << 6;
constexpr uint32_t kParityReady = 1 << 4, kDecoded = 1 << 1;
constexpr uint32_t kUncorrectable = 1 << 0, kErrorsFound = 1 << 1;

// The resource whose access rules cover a register; nullopt if the register can't be written.
std::optional<unsigned> resource_of(uint32_t offset) {
  // The banks have eight bytes each in both ranges, so 0x08 and 0x10c both belong to bank 2.
  // Result registers have no resource, which makes write() ignore them.
  constexpr uint32_t kWriteTimings = 0x104;
  if (offset < 0x20) return 1 + offset / 8;
  if (offset < 0x24) return 0;
  if (offset >= kNandControl && offset < kHammingResult) return kNandResource;
  if (offset >= kWriteTimings && offset < kWriteTimings + 0x20) return 1 + (offset - kWriteTimings) / 8;
  if (offset >= kBchStatus && offset < kBchParity) return kNandResource;
  return {};
}

// Both codes are built at the first call and then shared, as their tables take a while to compute.
const BchCode &bch_code(bool strong) {
  static const BchCode kWeak(4), kStrong(8);
  return strong ? kStrong : kWeak;
}

// The position of a data bit has 12 bits: three for the bit in its byte, nine for the byte in the sector. For each of
// these, the code has two parities: of the data bits where it is 0, and of those where it is 1.
uint32_t hamming_code(std::span<const uint8_t> sector) {
  uint32_t code = 0;
  // Clearing the lowest set bit in each step visits just the ones. A single one in bit 0 of byte 1
  // has place 8, so index bit 3 toggles bit 7 of the code and the others toggle even bits:
  // 0x555595.
  for (unsigned byte = 0; byte < sector.size(); byte++)
    for (unsigned bits = sector[byte]; bits; bits &= bits - 1) {
      unsigned place = byte << 3 | unsigned(std::countr_zero(bits));
      for (unsigned i = 0; i < 12; i++) code ^= 1u << (2 * i + (place >> i & 1));
    }
  return code;
}

}  // namespace

// The chip must exist, as it is set up before it is stored. A chip select out of range throws.
void Fmc2::connect(unsigned chip_select, std::shared_ptr<RawNand> chip) {
  chip->connect(power_);
  chip->rules = rules;
  chip->set_powered(true);
  chips_.at(chip_select) = std::move(chip);
}

// The state is emptied first, so that the access rules go too, which reset_line() alone would
// keep. The chips get power again at a power-on reset and are left alone at the others.
void Fmc2::reset(Reset kind) {
  state = {};
  reset_line();
  if (kind != Reset::kPowerOn) return;
  for (auto &chip : chips_)
    if (chip) chip->set_powered(true);
}

void Fmc2::reset_line() {
  state.sector.clear();
  std::erase_if(state.registers, [](auto &reg) { return reg.first < kSecure; });
  // The NAND controller and the engine are off in this value, and its sector size isn't the one
  // that pass_engine() accepts, so the loader has to set all three.
  state.registers[kNandControl] = 0x0007fe08;
  state.registers[kDataTiming] = state.registers[kCommandTiming] = 0x0a0a0a0a;
}

// The chips are shared objects, so keeping the pointers wouldn't preserve what they hold; their
// contents are saved beside them. restore() puts the pointers back first, so that each content
// goes to the chip it came from.
struct SavedFmc2 {
  Fmc2State state;
  std::array<std::shared_ptr<RawNand>, Fmc2::kChipSelects> chips;
  std::array<std::any, Fmc2::kChipSelects> contents;
};

std::any Fmc2::save() const {
  SavedFmc2 saved{state, chips_, {}};
  for (unsigned i = 0; i < kChipSelects; i++)
    if (chips_[i]) saved.contents[i] = chips_[i]->save();
  return saved;
}

void Fmc2::restore(const std::any &any) {
  auto &saved = std::any_cast<const SavedFmc2 &>(any);
  state = saved.state;
  chips_ = saved.chips;
  for (unsigned i = 0; i < kChipSelects; i++)
    if (chips_[i]) chips_[i]->restore(saved.contents[i]);
}

// Looks the register up without creating it; one that was never written reads as 0.
uint32_t Fmc2::reg(uint32_t offset) const {
  auto found = state.registers.find(offset);
  return found == state.registers.end() ? 0 : found->second;
}

// Whether the loader may use a resource: the configuration (0), one of the four banks (1 to 4) or the NAND controller
// (5).
bool Fmc2::grants(unsigned resource) const {
  constexpr uint32_t kLoader = 1;
  uint32_t rules = reg(kCompartments + 8 * resource), semaphore = reg(kCompartments + 8 * resource + 4);
  // A secure resource is refused whatever its rules say. Otherwise, without bit 0 in the rules
  // there is no filter; with bit 1 the semaphore must be taken by the loader, and without it the
  // rules name the owner. Thus rules of 0x11 grant access, and rules of 3 need a semaphore of
  // 0x11.
  if (reg(kSecure) >> resource & 1) return false;
  if (!(rules & 1)) return true;
  return rules & 2 ? semaphore & 1 && (semaphore >> 4 & 7) == kLoader : (rules >> 4 & 7) == kLoader;
}

uint32_t Fmc2::read(uint32_t offset, unsigned) {
  // A stalled engine never reports an empty FIFO, and its BCH results stay hidden.
  if (offset == kStatus) return reg(kStatus) | (engine_stalled_ ? 0 : kFifoEmpty);
  if (offset == kBchStatus && engine_stalled_) return 0;
  return reg(offset & ~3u) >> offset % 4 * 8;
}

void Fmc2::write(uint32_t offset, unsigned width, uint32_t value) {
  // The semaphores come before the check of the resource, because the loader must be able to take
  // one while it has no access yet. Writes to the access rules have no effect.
  if (offset >= kCompartments && offset < kCompartments + 8 * kResources) {
    if ((offset - kCompartments) % 8 == 4) write_semaphore(offset, value & 1);
    return;
  }
  auto resource = resource_of(offset);
  if (!resource) return;
  if (!grants(*resource)) return violation("a register is written that the loader may not use", offset);

  value = RegisterBlock::merge(reg(offset & ~3u), offset, width, value);
  switch (offset) {
    case kNandControl: return write_control(value);
    // Ones written here clear status bits, which otherwise stay set from one sector to the next.
    case kBchClear: state.registers[kBchStatus] &= ~value; return;
    case kStatus:
    case kBchStatus: return;
    default: state.registers[offset & ~3u] = value;
  }
}

void Fmc2::write_semaphore(uint32_t offset, bool take) {
  constexpr uint32_t kLoader = 1, kMine = 1 | kLoader << 4;
  uint32_t rules = reg(offset - 4), &semaphore = state.registers[offset];
  // The resource must be filtered and shared by semaphore, and bit 17 must admit the loader to it.
  if ((rules & 3) != 3 || !(rules >> (16 + kLoader) & 1)) return;
  // Taking a semaphore that another holds changes nothing, so the loader has to read it back to
  // learn whether it succeeded. Only its own can be released.
  if (take && !(semaphore & 1)) semaphore = kMine;
  if (!take && semaphore == kMine) semaphore = 0;
}

void Fmc2::write_control(uint32_t value) {
  uint32_t old = reg(kNandControl);
  if (old & value & kEngine && (old ^ value) & kEngineSettings)
    violation("the ECC engine is set up while it works", kNandControl);
  // Only the change from off to on clears the sector, so the engine must be turned off and on
  // again between sectors.
  if (!(old & kEngine) && value & kEngine) {
    state.sector.clear();
    state.registers[kHammingResult] = 0;
  }
  state.registers[kNandControl] = value;
}

// --- Chips ---

NandCycle Fmc2::cycle(uint32_t timings) {
  // The fields for set-up and wait count from 0, and hold lasts at least one period. The value
  // after a reset, 0x0a0a0a0a, gives 11 + 11 + 10 = 32 periods, with the wait taking 11 of them.
  constexpr uint32_t kPeriod = uint32_t(1'000'000'000'000 / kClock);  // picoseconds
  uint32_t set_up = (timings & 0xff) + 1, wait = (timings >> 8 & 0xff) + 1, hold = std::max(timings >> 16 & 0xff, 1u);
  return {clock_.now(), wait * kPeriod, (set_up + wait + hold) * kPeriod};
}

// Returns null after a violation, but also, without one, if no chip is connected to this chip
// select.
RawNand *Fmc2::begin_access(unsigned chip_select, const char *what) {
  clock_.end_of_wait();
  if (!(reg(kConfiguration) & kEnable) || !(reg(kNandControl) & kNandEnable)) {
    violation(std::string(what) + " while the controller is disabled");
    return nullptr;
  }
  if (!grants(kNandResource)) {
    violation(std::string(what) + " although the loader may not use the NAND chips");
    return nullptr;
  }
  return chips_.at(chip_select).get();
}

// While the chip is busy, its ready line stalls the bus, and the processor with it.
void Fmc2::wait_for_chip(const RawNand &chip) {
  Nanoseconds now = clock_.now();
  // The clock isn't moved on for a chip that will never be ready; the access then goes ahead while
  // it is busy.
  const bool will_be_ready = chip.ready_at() != kForever;
  if (reg(kNandControl) & kWaits && !chip.is_ready(now) && will_be_ready) clock_.state.skipped += chip.ready_at() - now;
}

// A 16-bit chip gives two bytes per cycle, rounded up: four bytes take two cycles, a single byte
// one.
unsigned Fmc2::data_cycles(unsigned width) const { return reg(kNandControl) & kWide ? (width + 1) / 2 : width; }

uint32_t Fmc2::read_data(unsigned chip_select, unsigned width) {
  RawNand *chip = begin_access(chip_select, "data is read");
  if (!chip) return ~0u;
  const bool wide = reg(kNandControl) & kWide;
  uint32_t result = 0;
  for (unsigned i = 0; i < data_cycles(width); i++) {
    // The wait comes before cycle(), which takes the time of the access from the clock.
    wait_for_chip(*chip);
    uint16_t data = chip->read(cycle(reg(kDataTiming)));
    // The engine gets the lower byte first, in the order in which the sector's bytes are numbered.
    pass_engine(uint8_t(data), false);
    if (wide) pass_engine(uint8_t(data >> 8), false);
    result |= uint32_t(wide ? data : data & 0xff) << i * (wide ? 16 : 8);
  }
  return result;
}

void Fmc2::write_data(unsigned chip_select, unsigned width, uint32_t value) {
  RawNand *chip = begin_access(chip_select, "data is written");
  if (!chip) return;
  const bool wide = reg(kNandControl) & kWide;
  for (unsigned i = 0; i < data_cycles(width); i++, value >>= wide ? 16 : 8) {
    wait_for_chip(*chip);
    uint16_t data = uint16_t(wide ? value : value & 0xff);
    chip->write(cycle(reg(kDataTiming)), data);
    pass_engine(uint8_t(data), true);
    if (wide) pass_engine(uint8_t(data >> 8), true);
  }
}

// Commands and addresses have their own timing register and, unlike data, don't wait for the chip
// to be ready.
void Fmc2::write_command(unsigned chip_select, uint8_t opcode) {
  if (RawNand *chip = begin_access(chip_select, "a command is sent")) chip->command(cycle(reg(kCommandTiming)), opcode);
}

void Fmc2::write_address(unsigned chip_select, uint8_t byte) {
  if (RawNand *chip = begin_access(chip_select, "an address is sent")) chip->address(cycle(reg(kCommandTiming)), byte);
}

// --- The ECC engine ---

void Fmc2::pass_engine(uint8_t byte, bool written) {
  constexpr uint32_t kSectorOf512 = 1 << 17, kSectorSize = 7 << 17;
  uint32_t control = reg(kNandControl);
  if (!(control & kEngine)) return;
  if ((control & kSectorSize) != kSectorOf512) return violation("the ECC engine works on sectors of 512 bytes only");
  // The Hamming code is computed over data in both directions. BCH encodes what is written and
  // decodes what is read, as set by the loader.
  bool encodes = !(control & kBch) || control & kEncodes;
  if (control & kBch && written != encodes) return violation("data passes the ECC engine in the wrong direction");
  size_t length = BchCode::kSector;
  // Decoding needs the parity too: 512 + 7 = 519 bytes, or 525 with the stronger code. A wide chip
  // delivers pairs of bytes, so one more is awaited to end on a whole cycle.
  if (!encodes) length += bch_code(control & kBch8).parity_bytes() + (control & kWide ? 1 : 0);
  if (state.sector.size() == length) return;  // the result is waiting
  state.sector.push_back(byte);
  if (state.sector.size() < length) return;
  if (encodes) encode();
  else decode();
}

void Fmc2::encode() {
  uint32_t control = reg(kNandControl);
  if (!(control & kBch)) {
    state.registers[kHammingResult] = hamming_code(state.sector);
    return;
  }
  std::vector<uint8_t> parity = bch_code(control & kBch8).parity(state.sector);
  // The words are cleared because the parity is combined into them with OR, which would mix it
  // with the last sector's.
  for (uint32_t word = 0; word < 4; word++) state.registers[kBchParity + 4 * word] = 0;
  for (uint32_t i = 0; i < parity.size(); i++)
    state.registers[kBchParity + (i & ~3u)] |= uint32_t(parity[i]) << i % 4 * 8;
  state.registers[kBchStatus] |= kParityReady;
}

void Fmc2::decode() {
  auto bytes = std::span<const uint8_t>(state.sector);
  const BchCode &code = bch_code(reg(kNandControl) & kBch8);
  // The second span may have the padding byte of a wide chip at its end, which errors() doesn't
  // look at.
  auto places = code.errors(bytes.first(BchCode::kSector), bytes.subspan(BchCode::kSector));
  for (uint32_t word = 0; word < 4; word++) state.registers[kBchPlaces + 4 * word] = 0;
  // The lines below can add registers while this reference is held, so the container must keep
  // references valid when it grows.
  uint32_t &status = state.registers[kBchDecoding];
  state.registers[kBchStatus] |= kDecoded;
  if (!places) {
    status = kUncorrectable | kErrorsFound;
    return;
  }
  // Two errors give a status of 0x22: the flag, and the count from bit 4 on.
  status = places->empty() ? 0 : kErrorsFound | uint32_t(places->size()) << 4;
  // Each register holds two places of 16 bits, the first in the lower half. Eight places fill the
  // four registers.
  for (uint32_t i = 0; i < places->size(); i++) state.registers[kBchPlaces + i / 2 * 4] |= (*places)[i] << i % 2 * 16;
}

// --- Windows ---

uint32_t NandWindow::read(uint32_t offset, unsigned width) {
  if (offset % kChipSelect < kLength) return controller_.read_data(offset / kChipSelect, width);
  violation("commands and addresses can't be read", offset);
  return ~0u;
}

void NandWindow::write(uint32_t offset, unsigned width, uint32_t value) {
  unsigned chip_select = offset / kChipSelect;
  uint32_t place = offset % kChipSelect;
  if (place < kLength) return controller_.write_data(chip_select, width, value);
  // The differences are unsigned, so a place below the window wraps round to a large number and
  // one comparison tests both ends.
  bool is_command = place - kCommand < kLength;
  // Commands and addresses are single bytes, so a wider access is refused and not split.
  if (width != 1 || (!is_command && place - kAddress >= kLength))
    return violation("there is no window for such an access", offset);
  if (is_command) controller_.write_command(chip_select, uint8_t(value));
  else controller_.write_address(chip_select, uint8_t(value));
}

}  // namespace tarn::simboard
