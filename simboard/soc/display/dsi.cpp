// See dsi.h.
#include "simboard/soc/display/dsi.h"

#include <cmath>

namespace tarn::simboard {

namespace {

constexpr uint32_t kVersion = 0x3134312a;  // "141*"

enum Register : uint32_t {
  kIdentification = 0x00,
  kPower = 0x04,
  kChannel = 0x0c,
  kColour = 0x10,
  kMode = 0x34,
  kVideoMode = 0x38,
  kPacketSize = 0x3c,
  kSyncTime = 0x48,
  kBackTime = 0x4c,
  kLineTime = 0x50,
  kSyncLines = 0x54,
  kBackLines = 0x58,
  kFrontLines = 0x5c,
  kActiveLines = 0x60,
  kCommandMode = 0x68,
  kHeader = 0x6c,
  kPayload = 0x70,
  kMessageStatus = 0x74,
  kClockLane = 0x94,
  kPhyReset = 0xa0,
  kPhyInterface = 0xa4,
  kPhyStatus = 0xb0,
  kPhyTest = 0xb4,
  kWrapperConfig = 0x400,
  kWrapperControl = 0x404,
  kPllRanges = 0x430,
  kPllDividers = 0x434,
  kPllOutput = 0x438,
  kPhyControl = 0x43c,
};

// Both are bit 0 or value 1, but of different registers: kPowered belongs to kPower, kCommands to
// kMode.
constexpr uint32_t kPowered = 1, kCommands = 1;
constexpr uint32_t kPhyOn = 7;  // out of shut-down and reset, with its clock
constexpr uint32_t kByteClockOn = 1 << 8, kPllUpdate = 1 << 16;
constexpr uint32_t kVideoToLink = 1 << 3;
// Reads of kMessageStatus always give this: send() handles a message during the write of its
// header, so the firmware has nothing to wait for.
constexpr uint32_t kEverythingEmpty = 0x15;
constexpr uint32_t kLowPowerMessages = 0x10f7f00;

// Registers that can be set only while the host controller is off.
bool is_set_up_while_off(uint32_t offset) {
  return (offset >= kChannel && offset <= 0x14) || (offset >= kMode && offset <= kActiveLines);
}

// `b` is the expected value, and the tolerance is 1% of it.
bool differ(double a, double b) { return std::abs(a - b) > 0.01 * b; }

}  // namespace

void Dsi::reset(Reset) {
  reset_line();
  reset_panel();
}

// The panel is a device of its own and survives a reset of the host, so it is moved out before the
// state is cleared. Registers, collected payload and the PLL settings in use are lost.
void Dsi::reset_line() {
  auto panel = std::move(state.panel);
  state = {};
  state.panel = std::move(panel);
}

// The rate of one lane, or 0 if the PHY has no valid clock; status reads and transmits() rely on
// that 0. For example, a 20 MHz reference needs 3 in the range field. With 48 and 0 in the divider
// fields the oscillator runs at 20 * 50 / 1 = 1000 MHz, and an output field of 1 halves that to
// 500 MHz, which gives 1000 Mbit/s.
uint64_t Dsi::bits_per_second() const {
  const auto &pll = state.pll;
  uint64_t reference = clocks_.dsi_reference();
  if ((reg(kPhyReset) & kPhyOn) != kPhyOn || !pll.dividers || !reference) return 0;
  // The PHY must be told the frequency of its reference clock, and the oscillator's frequency is limited.
  constexpr unsigned kSlowest = 17'000'000, kMega = 1'000'000;
  // A reference below 17 MHz wraps around to a huge number, which can't match the six-bit field,
  // so it also ends in 0.
  if ((pll.ranges >> 2 & 0x3f) != (reference - kSlowest) / kMega) return 0;
  uint64_t oscillator = reference * ((pll.dividers >> 4 & 0xfff) + 2) / ((pll.dividers & 0xf) + 1);
  if (oscillator < 300 * kMega || oscillator > 1300 * kMega) return 0;
  return 2 * (oscillator >> (pll.output >> 28 & 3));
}

bool Dsi::transmits() const {
  return (reg(kPower) & kPowered) && bits_per_second() && (reg(kPhyControl) & kByteClockOn) && !(reg(kPhyTest) & 1);
}

uint32_t Dsi::read(uint32_t offset, unsigned) {
  constexpr uint32_t kLockedAndStopped = 5;
  switch (offset) {
    case kIdentification: return kVersion;
    case kMessageStatus: return kEverythingEmpty;
    case kPhyStatus: return bits_per_second() ? kLockedAndStopped : 0;
    // A narrow read gets its bytes shifted down: offset 0x35 returns register 0x34 shifted right
    // by 8. The bits above the width aren't masked here.
    default: return offset / 4 < state.registers.size() ? reg(offset & ~3u) >> offset % 4 * 8 : 0;
  }
}

void Dsi::write(uint32_t offset, unsigned width, uint32_t value) {
  if (width != 4 || offset % 4) return violation("its registers must be written as whole words", offset);
  if (offset / 4 >= state.registers.size() || offset == kIdentification || offset == kPhyStatus) return;
  if (is_set_up_while_off(offset) && (reg(kPower) & kPowered))
    return violation("its mode and timings can be set only while it is switched off", offset);
  if (offset == kPayload) {
    // The lowest byte goes first: 0x04030201 adds 01, 02, 03, 04. The bytes collect until a header
    // is written.
    for (int i = 0; i < 4; i++) state.payload.push_back(uint8_t(value >> 8 * i));
    return;
  }
  if (offset == kHeader) return send(value);
  // The PLL takes over its three registers only when the update bit goes from 0 to 1, so this must
  // compare with the old value before it is overwritten below. Later changes to the dividers have
  // no effect until the firmware clears the bit and sets it again.
  if (offset == kPhyControl && value & ~reg(offset) & kPllUpdate)
    state.pll = {reg(kPllRanges), reg(kPllDividers), reg(kPllOutput)};
  state.registers[offset / 4] = value;
}

// A message that can't be sent is lost.
void Dsi::send(uint32_t header) {
  // The payload is taken before any check, so that the bytes of a lost message don't end up in the
  // next one.
  std::vector<uint8_t> message = std::exchange(state.payload, {});
  bool low_power = (reg(kCommandMode) & kLowPowerMessages) == kLowPowerMessages;
  if (!transmits() || reg(kMode) != kCommands || reg(kWrapperControl) & kVideoToLink || !state.panel) return;
  // Without low-power mode for all kinds of message, the clock lane must be running.
  if (!low_power && !(reg(kClockLane) & 1)) return;

  enum Type : uint8_t { kShort = 0x05, kShortWithParameter = 0x15, kLong = 0x39 };
  uint8_t first = uint8_t(header >> 8), second = uint8_t(header >> 16);
  if (header >> 6 & 3) return;  // for another receiver on the same link
  switch (header & 0x3f) {
    case kShort: message = {first}; break;
    case kShortWithParameter: message = {first, second}; break;
    case kLong: {
      // A long message has its length in the two header bytes and its data in whole payload words.
      // Header 0x0539 means 5 bytes, so 8 must have been written, and the 3 that fill up the last
      // word are cut off.
      size_t length = first | second << 8;
      if (message.size() != ((length + 3) & ~size_t(3)))
        return violation("a message is not as long as its header says");
      message.resize(length);
      break;
    }
    default: return;
  }
  state.panel->receive(message, clock_.now());
}

// Needs a connected panel, as its shape is read without a check. The link is judged before the
// panel's own reason.
std::string Dsi::fault(const VideoStream &stream) const {
  if (!transmits()) return "the DSI host or its PHY is off";
  constexpr uint32_t kEightBits = 5;
  if (reg(kMode) == kCommands || !(reg(kWrapperControl) & kVideoToLink) || !(reg(kClockLane) & 1))
    return "the DSI host doesn't send video";
  if (reg(kColour) != kEightBits || (reg(kWrapperConfig) >> 1 & 7) != kEightBits)
    return "the DSI host sends other colours than the panel expects";
  // The field holds the number of lanes less one, so 1 stands for two lanes.
  if ((reg(kPhyInterface) & 3) + 1 != state.panel->shape->lanes) return "the DSI host uses another number of lanes";
  if (std::string problem = wrong_timing(stream); !problem.empty()) return problem;
  std::string reason = state.panel->dark_because();
  return reason.empty() ? "" : "the panel " + reason;
}

std::string Dsi::wrong_timing(const VideoStream &stream) const {
  const auto &[columns, lines, pixel_clock, picture] = stream;
  if (reg(kPacketSize) != columns.active || reg(kActiveLines) != lines.active || reg(kSyncLines) != lines.sync ||
      reg(kBackLines) != lines.back || reg(kFrontLines) != lines.front())
    return "the DSI host is set to other timings than the display controller";
  // A lane carries one byte per byte clock. The rate can't be 0 here, because fault() has checked
  // transmits() first.
  double byte_clock = double(bits_per_second()) / 8, line_time = double(columns.total) / double(pixel_clock);
  // The register counts byte clocks. At 62.5 MHz a line of 20 µs is 1250 of them, and 1238 to 1262
  // are accepted.
  if (differ(reg(kLineTime) / byte_clock, line_time)) return "the DSI host is set to a wrong line time";
  constexpr double kBytesPerPixel = 3;
  // The pixels of a line are spread over the lanes and must fit into the line time: 480 columns on
  // two lanes are 720 bytes each, or about 11.5 µs at 62.5 MHz.
  if (columns.active * kBytesPerPixel / state.panel->shape->lanes / byte_clock > line_time)
    return "the DSI link is too slow for the picture";
  return {};
}

}  // namespace tarn::simboard
