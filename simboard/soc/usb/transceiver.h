// The USB transceivers. Their settings lie in the system controller, clock gate and reset in the clock controller. Each
// clocks a USB controller, whose registers can't be reached without it.
#pragma once

#include <string>

#include "simboard/firmware/scmi_server.h"
#include "simboard/soc/system/rcc.h"
#include "simboard/soc/system/syscfg.h"

namespace tarn::simboard {

class UsbTransceiver {
 public:
  struct Ties {
    uint32_t clock_register;  // in the clock controller
    uint32_t control;         // in the system controller
    unsigned selection_bit;   // where `control` says how fast the reference clock is
    std::string_view generator;
  };
  static constexpr Ties kHost{0x800, 0x2400, 4, "generator_64"}, kDualRole{0x804, 0x2800, 12, "generator_65"};

  UsbTransceiver(const Ties &ties, const Rcc &rcc, const Syscfg &syscfg) : ties_(ties), rcc_(rcc), syscfg_(syscfg) {}
  void set_firmware(const ScmiServer &server) { server_ = &server; }

  // Why it gives no clock; empty when it does.
  std::string fault() const;
  // The dual-role one: which end of the cable it has been told to be.
  bool is_device() const { return syscfg_.setting(ties_.control) >> 5 & 1; }

 private:
  uint64_t reference_clock() const;

  const Ties &ties_;
  const Rcc &rcc_;
  const Syscfg &syscfg_;
  const ScmiServer *server_ = nullptr;
};

}  // namespace tarn::simboard
