// The clock and reset controller: a configuration register for each peripheral, and its own rules on who may use them.
#pragma once

#include <array>
#include <functional>

#include "simboard/clock.h"
#include "simboard/peripheral.h"
#include "simboard/soc/system/rifsc.h"

namespace tarn::simboard {

struct RccState {
  std::array<uint32_t, 0x8d8 / 4> registers{};
  std::array<Nanoseconds, 0x8d8 / 4> changed{};  // when the loader last changed each register
};

class Rcc : public StatefulPeripheral<RccState> {
 public:
  static constexpr uint64_t kBase = 0x44200000;
  Rcc(const Rifsc &firewall, const Clock &clock)
      : StatefulPeripheral("rcc", kBase, 0x10000), firewall_(firewall), clock_(clock) {
    switch_on();
  }

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void preset(uint32_t offset, uint32_t value) override;
  void reset(Reset) override { switch_on(); }

  // Called when a peripheral is put into reset.
  std::function<void(const Wiring &)> peripheral_reset;
  std::function<void(const Wiring &)> clock_stops;  // called before the peripheral's clock stops
  // The two lines of the microcontroller: reset, and "stop before the first instruction".
  std::function<void(bool asserted)> microcontroller_reset, microcontroller_hold;

  bool bit(uint32_t offset, unsigned number) const { return state.registers[offset / 4] >> number & 1; }
  // Whether the loader has changed a register less than `time` ago.
  bool changed_within(Nanoseconds time, uint32_t offset) const {
    const Nanoseconds at = state.changed[offset / 4];
    return at && clock_.now() < at + time;
  }

 private:
  // Sets the state after a reset: the clocks that the earlier boot stage has used are still on.
  void switch_on();
  bool may_configure(uint32_t offset);
  bool grants_resource(unsigned number) const;

  const Rifsc &firewall_;
  const Clock &clock_;
};

}  // namespace tarn::simboard
