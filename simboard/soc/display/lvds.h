// The LVDS transmitter: for each pixel, it sends seven bits on each of four data lanes. Its registers select what each
// of these bits carries, which must match the panel. The display controller that sends to it runs from the clock of the
// first link.
#pragma once

#include <array>

#include "simboard/peripheral.h"
#include "simboard/soc/display/clocks.h"
#include "simboard/soc/display/ltdc.h"

namespace tarn::simboard {

struct LvdsState {
  std::array<uint32_t, 0x1200 / 4> registers{};
};

class Lvds : public StatefulPeripheral<LvdsState> {
 public:
  explicit Lvds(const DisplayClocks &clocks) : StatefulPeripheral("lvds", 0x48060000, 0x2000), clocks_(clocks) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override { state = {}; }
  void reset_line() override { state = {}; }

  uint64_t pixel_clock() const;
  // Why the panel can't use the output of the first link; empty if it can.
  std::string fault(const VideoStream &stream) const;
  // The picture as a panel decodes it.
  enum class BitOrder { kVesa, kJeida };
  Picture received(const Picture &sent, BitOrder order) const;

 private:
  uint32_t reg(uint32_t offset) const { return state.registers[offset / 4]; }
  uint64_t bits_per_second(uint32_t phy) const;  // on each lane; 0 while the link's PLL or lanes are off
  unsigned sent_bit(unsigned output, unsigned slot) const;

  const DisplayClocks &clocks_;
};

}  // namespace tarn::simboard
