// The USB host port: OHCI for devices of full and low speed, EHCI for those of high speed. The controllers themselves
// are the emulator's (see machine.h); this class connects them to the SoC.
#pragma once

#include "simboard/peripheral.h"
#include "simboard/soc/usb/machine.h"
#include "simboard/soc/usb/transceiver.h"

namespace tarn::simboard {

class UsbHost : public Peripheral {
 public:
  static constexpr uint32_t kEhci = 0x10000;  // after the registers of OHCI

  UsbHost(uint64_t base, UsbMachine &machine, const UsbTransceiver &transceiver)
      : Peripheral("usb2", base, 0x20000), machine_(machine), transceiver_(transceiver) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  const char *left_undone() const override;
  // The controllers' state is in another process and can't be saved. Returning to a saved state resets them.
  void reset(Reset) override { machine_.stop(); }
  void reset_line() override { machine_.stop(); }
  std::any save() const override { return {}; }
  void restore(const std::any &) override { machine_.stop(); }

 private:
  UsbMachine &machine_;
  const UsbTransceiver &transceiver_;
};

}  // namespace tarn::simboard
