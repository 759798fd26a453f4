// The actual clock rates of the display's blocks. They come from generators of the secure firmware, through the gates
// and switches of the clock controller. All in Hz; 0 while a clock is off.
#pragma once

#include <string_view>

#include "simboard/firmware/scmi_server.h"
#include "simboard/soc/system/rcc.h"

namespace tarn::simboard {

class DisplayClocks {
 public:
  explicit DisplayClocks(const Rcc &rcc) : rcc_(rcc) {}
  void set_firmware(const ScmiServer &server) { server_ = &server; }

  uint64_t pixels() const { return behind(kLtdc, "generator_27"); }
  // The pixel clock if the display controller uses a transmitter's clock instead of its own.
  uint64_t pixels_following(uint64_t transmitter) const { return runs(kLtdc) ? transmitter : 0; }
  uint64_t dsi_reference() const { return behind(kDsi, rcc_.bit(kDsi, kFromOscillator) ? "crystal" : "generator_28"); }
  uint64_t lvds_reference() const {
    return behind(kLvds, rcc_.bit(kLvds, kFromOscillator) ? "crystal" : "generator_32");
  }

 private:
  static constexpr uint32_t kLtdc = 0x840, kDsi = 0x844, kLvds = 0x850;
  static constexpr unsigned kFromOscillator = 15, kReset = 0, kGate = 1;

  bool runs(uint32_t block) const { return rcc_.bit(block, kGate) && !rcc_.bit(block, kReset); }
  uint64_t behind(uint32_t gate, std::string_view generator) const {
    return runs(gate) ? server_->clock_rate(generator) : 0;
  }

  const Rcc &rcc_;
  const ScmiServer *server_ = nullptr;
};

}  // namespace tarn::simboard
