// The USB transceivers. Their settings are in the system controller, their clock gates and resets in the clock
// controller. Each one provides the clock for a USB controller, whose registers can't be accessed without it.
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
  static constexpr Ties kHost{0x800, 0x2400, 4, "generator_57"}, kDualRole{0x804, 0x2800, 12, "generator_58"};

  UsbTransceiver(const Ties &ties, const Rcc &rcc, const Syscfg &syscfg) : ties_(ties), rcc_(rcc), syscfg_(syscfg) {}
  void set_firmware(const ScmiServer &server) { server_ = &server; }

  // Why the transceiver provides no clock; empty if it does.
  std::string fault() const;
  // For the dual-role transceiver: whether it is set to be the device's end of the cable.
  bool is_device() const { return syscfg_.setting(ties_.control) >> 5 & 1; }

 private:
  uint64_t reference_clock() const;

  const Ties &ties_;
  const Rcc &rcc_;
  const Syscfg &syscfg_;
  const ScmiServer *server_ = nullptr;
};

}  // namespace tarn::simboard
