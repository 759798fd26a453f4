// See lvds.h.
#include "simboard/soc/display/lvds.h"

namespace tarn::simboard {

namespace {

// The registers are stored as written, and what the transmitter does is derived from them whenever
// it is asked. bits_per_second() computes a lane's rate from a PHY's PLL settings, from which the
// pixel clock and the status follow. sent_bit() looks up which bit an output carries in a slot;
// fault() uses it to check the clock and the data-enable signal, and received() to work out which
// colours arrive. Wrong wiring of colour bits is thus no fault but shows in the received picture.
enum Register : uint32_t {
  kControl = 0x00,
  kSlots = 0x04,  // two words for each lane: first the clock's lane, then the data lanes
  kFirstLink = 0x2c,
  kFirstPhy = 0x1000,
  kSecondPhy = 0x1100,
  kPhyEnable = 0x11b0,
};

// Offsets from a PHY's base.
enum PhyRegister : uint32_t {
  kLanes = 0x00,
  kPllControl = 0xc0,
  kDividers = 0xc4,
  kStatus = 0xc8,
  kMultiplier = 0xcc,
  kBias = 0xe8,
};

// The transmitter's codes for the bit in a slot: 0 to 7 are those of red, followed by green, blue and others.
constexpr uint8_t kGreen = 8, kBlue = 16, kHSync = 24, kVSync = 25, kEnable = 26, kControlBit = 27, kOne = 30,
                  kZero = 31;
// Outputs 0 to 3 are the data lanes as the panel sees them, and output 4 is its clock.
constexpr unsigned kDataLanes = 4, kSlotsPerLane = 7, kClockOutput = 4;
using BitMap = uint8_t[kDataLanes][kSlotsPerLane];
// A row is a lane and a column a slot; the entry is the code that the panel expects there.
// kVesa[0][0] is green's bit 0, and the plain numbers 0 to 7 are bits of red.
constexpr BitMap kVesa = {
    {kGreen + 0, 5, 4, 3, 2, 1, 0},
    {kBlue + 1, kBlue + 0, kGreen + 5, kGreen + 4, kGreen + 3, kGreen + 2, kGreen + 1},
    {kEnable, kVSync, kHSync, kBlue + 5, kBlue + 4, kBlue + 3, kBlue + 2},
    {kControlBit, kBlue + 7, kBlue + 6, kGreen + 7, kGreen + 6, 7, 6},
};
// The upper bits of each colour are on the first lanes, so that a panel with 18-bit colour doesn't need the last one.
constexpr BitMap kJeida = {
    {kGreen + 2, 7, 6, 5, 4, 3, 2},
    {kBlue + 3, kBlue + 2, kGreen + 7, kGreen + 6, kGreen + 5, kGreen + 4, kGreen + 3},
    {kEnable, kVSync, kHSync, kBlue + 7, kBlue + 6, kBlue + 5, kBlue + 4},
    {kControlBit, kBlue + 1, kBlue + 0, kGreen + 1, kGreen + 0, 1, 0},
};
constexpr uint8_t kClockPattern[kSlotsPerLane] = {kOne, kOne, kZero, kZero, kZero, kOne, kOne};

}  // namespace

// All bits of both masks must be set, and a divider of 0 counts as a stopped PLL, which also keeps
// the division valid. Multiplying first loses no precision: 24 MHz * 49 / (2 * 2) gives 294
// Mbit/s, thus a pixel clock of 42 MHz.
uint64_t Lvds::bits_per_second(uint32_t phy) const {
  constexpr uint32_t kPllOn = 0x101, kLanesOn = 0x3000111;
  uint64_t reference = clocks_.lvds_reference(), multiplier = reg(phy + kMultiplier);
  uint64_t before = reg(phy + kDividers) >> 16, behind = reg(phy + kDividers) & 0xffff;
  if ((reg(phy + kPllControl) & kPllOn) != kPllOn || (reg(phy + kLanes) & kLanesOn) != kLanesOn || !before || !behind)
    return 0;
  return reference * multiplier / (before * behind);
}

uint64_t Lvds::pixel_clock() const { return bits_per_second(kFirstPhy) / kSlotsPerLane; }

uint32_t Lvds::read(uint32_t offset, unsigned) {
  uint32_t at = offset & ~3u;
  if (at / 4 >= state.registers.size()) return 0;
  // The status is computed from the present settings and not stored, so the PLL is locked as soon
  // as it is set up, and what is written to this register never shows.
  for (uint32_t phy : {kFirstPhy, kSecondPhy})
    if (at == uint32_t(phy) + kStatus) return bits_per_second(phy) ? 1 : 0;
  return reg(at) >> offset % 4 * 8;
}

void Lvds::write(uint32_t offset, unsigned width, uint32_t value) {
  if (width != 4 || offset % 4) return violation("its registers must be written as whole words", offset);
  if (offset / 4 < state.registers.size()) state.registers[offset / 4] = value;
}

// Each output of a link has four bits that choose its lane.
unsigned Lvds::sent_bit(unsigned output, unsigned slot) const {
  // A lane's first word holds slots 0 to 3 with five bits each, the second slots 4 to 6. For lane
  // 2 and slot 5 this reads bits 5 to 9 of the word at 0x04 + 16 + 4 = 0x18.
  constexpr unsigned kInFirstWord = 4, kBits = 5, kLastLane = 4;
  unsigned lane = reg(kFirstLink) >> 4 * output & 0xf;
  // The field can name lanes up to 15, but only the clock's and four data lanes have slots. Lane 5
  // would already read kFirstLink itself as a slot word.
  if (lane > kLastLane) return kZero;
  return reg(kSlots + 8 * lane + slot / kInFirstWord * 4) >> slot % kInFirstWord * kBits & 0x1f;
}

std::string Lvds::fault(const VideoStream &stream) const {
  constexpr uint32_t kOn = 1, kTwoLinks = 1 << 5;
  if (!(reg(kControl) & kOn) || !(reg(kPhyEnable) & 1) || !(reg(uint32_t{kFirstPhy} + kBias) & 1))
    return "the LVDS transmitter is off";
  if (reg(kControl) & kTwoLinks) return "half of the pixels are sent on a second link, which the panel doesn't have";
  constexpr unsigned kFewest = 50, kMost = 75;
  // The division rounds down, so a rate just below 76 still passes. The product is computed in 64
  // bits, and neither total may be 0, which holds for streams from Ltdc::output().
  uint64_t pictures_per_second = stream.pixel_clock / (uint64_t{stream.columns.total} * stream.lines.total);
  if (pictures_per_second < kFewest || pictures_per_second > kMost)
    return "the pixel clock is too fast or too slow for the panel";
  for (unsigned slot = 0; slot < kSlotsPerLane; slot++)
    if (sent_bit(kClockOutput, slot) != kClockPattern[slot]) return "the LVDS link has no clock";
  // Both bit orders have the data-enable signal in this place, so the check needs no knowledge of
  // the panel's order.
  if (sent_bit(2, 0) != kEnable) return "the LVDS link doesn't send the data-enable signal where the panel expects it";
  return {};
}

Picture Lvds::received(const Picture &sent, BitOrder order) const {
  constexpr unsigned kColourBits = 24;
  const BitMap &map = order == BitOrder::kVesa ? kVesa : kJeida;
  // For each colour bit that the panel decodes, this holds the code that is sent in its slot.
  // Codes from 24 on are control signals and not part of the picture.
  uint8_t source[kColourBits] = {};
  bool in_order = true;
  for (unsigned lane = 0; lane < kDataLanes; lane++)
    for (unsigned slot = 0; slot < kSlotsPerLane; slot++)
      if (uint8_t bit = map[lane][slot]; bit < kColourBits) {
        source[bit] = uint8_t(sent_bit(lane, slot));
        in_order &= source[bit] == bit;
      }
  if (in_order) return sent;

  Picture result(sent.width, sent.height);
  for (size_t i = 0; i < sent.pixels.size(); i++)
    for (unsigned bit = 0; bit < kColourBits; bit++) {
      // A source may be a constant one, or another colour's bit; other codes leave the bit 0. If
      // the registers have the JEIDA order and the panel expects VESA, its red bit 0 comes from
      // red bit 2, so a red of 4 arrives as 1.
      bool set =
          source[bit] == kOne || (source[bit] < kColourBits && sent.pixels[i][source[bit] / 8] >> source[bit] % 8 & 1);
      if (set) result.pixels[i][bit / 8] |= uint8_t(1 << bit % 8);
    }
  return result;
}

}  // namespace tarn::simboard
