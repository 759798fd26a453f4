// The DSI block: a host controller that sends messages or a video stream, and its PHY with the PLL that clocks the
// lanes. At the other end may be a panel.
#pragma once

#include <array>
#include <optional>

#include "simboard/media/displays/dsi_panel.h"
#include "simboard/peripheral.h"
#include "simboard/soc/display/clocks.h"
#include "simboard/soc/display/ltdc.h"

namespace tarn::simboard {

struct DsiState {
  std::array<uint32_t, 0x440 / 4> registers{};
  std::vector<uint8_t> payload;  // of the next long message
  // The settings that the PLL took over at its last update.
  struct Pll {
    uint32_t ranges = 0, dividers = 0, output = 0;
  } pll;
  std::optional<DsiPanel> panel;
};

class Dsi : public StatefulPeripheral<DsiState> {
 public:
  Dsi(const DisplayClocks &clocks, const Clock &clock)
      : StatefulPeripheral("dsi", 0x48000000, 0x1000), clocks_(clocks), clock_(clock) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override;
  void reset_line() override;

  void connect(const DsiPanelShape &panel) { state.panel.emplace(panel); }
  const DsiPanel &state_of_panel() const { return *state.panel; }
  // Called when the panel's supply changes, or its reset ends.
  void reset_panel() {
    if (state.panel) state.panel->reset(clock_.now());
  }

  // Why the panel doesn't show this stream; empty when it does.
  std::string fault(const VideoStream &stream) const;

 private:
  uint32_t reg(uint32_t offset) const { return state.registers[offset / 4]; }
  uint64_t bits_per_second() const;  // on each lane; 0 while the PLL doesn't run
  bool transmits() const;
  void send(uint32_t header);
  std::string wrong_timing(const VideoStream &stream) const;

  const DisplayClocks &clocks_;
  const Clock &clock_;
};

}  // namespace tarn::simboard
