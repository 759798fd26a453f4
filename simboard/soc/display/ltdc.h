// The display controller. It has the panel's timings and one layer with a window, and reads the layer's picture from
// memory line by line, all the time. What is written to the layer's registers takes effect at the next reload.
#pragma once

#include <array>
#include <expected>

#include "simboard/bus.h"
#include "simboard/media/displays/picture.h"
#include "simboard/peripheral.h"
#include "simboard/soc/system/rifsc.h"

namespace tarn::simboard {

// The controller's output: a picture, and the blanking around it in pixels and lines.
struct VideoStream {
  struct Direction {
    unsigned sync, back, active, total;
    unsigned front() const { return total - active - back - sync; }
  };
  Direction columns, lines;
  uint64_t pixel_clock;
  Picture picture;
};

struct LtdcState {
  static constexpr size_t kRegisters = 0x200 / 4;
  std::array<uint32_t, kRegisters> written{}, shown{};
};

class Ltdc : public StatefulPeripheral<LtdcState> {
 public:
  static constexpr unsigned kLayerFirewallId = 120;  // for the layer's registers; the others have the block's own ID

  Ltdc(const Bus &bus, const Rifsc &firewall)
      : StatefulPeripheral("ltdc", 0x48010000, 0x1000), bus_(bus), firewall_(firewall) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override { state = {}; }
  void reset_line() override { state = {}; }

  std::vector<MemoryRange> memory_in_use() const override;

  // Returns the reason if there is no output.
  std::expected<VideoStream, std::string> output(uint64_t pixel_clock) const;

 private:
  int pitch() const;
  std::string draw_layer(VideoStream &stream) const;

  const Bus &bus_;
  const Rifsc &firewall_;
};

}  // namespace tarn::simboard
