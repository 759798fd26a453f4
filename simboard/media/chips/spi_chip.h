// A chip at a chip select of a SPI bus, whose controller may be a plain or an octal one.
#pragma once

#include <any>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

#include "simboard/clock.h"
#include "simboard/media/chips/power_supply.h"
#include "simboard/rules.h"

namespace tarn::simboard {

// The time, and the settings of the host's bus interface at that time.
struct SpiWires {
  Nanoseconds now = 0;
  uint32_t frequency = 0;  // Hz
  unsigned lines = 1;      // data lines in use: 1, 2, 4 or 8
  bool dtr = false;        // data is transferred at both clock edges
};

class SpiChip {
 public:
  virtual ~SpiChip() = default;

  // The first byte after select() is a command. Commands that change something take effect at deselect().
  virtual void select(const SpiWires &wires) = 0;
  virtual void deselect(const SpiWires &wires) = 0;

  // Transfers bytes in both directions at once. `out` and `in` have the same length, or one of them is empty: without
  // `out` the data lines stay high, without `in` the chip's output is lost. A phase (command, address, data) may be
  // split into several calls. If more than one line is used, all bytes of a call belong to the same phase.
  virtual void transfer(const SpiWires &wires, std::span<const std::byte> out, std::span<std::byte> in) = 0;
  // Dummy clocks. Plain controllers send dummy bytes instead, which are the same to the chip: 8 clocks on one line.
  virtual void wait(const SpiWires &wires, unsigned clocks) = 0;

  virtual void connect(PowerSupply &supply) = 0;
  virtual void set_powered(bool on) = 0;

  virtual std::any save() const = 0;
  virtual void restore(const std::any &saved) = 0;

  // Set when the chip is connected to the board.
  Rules *rules = nullptr;
  std::function<void()> wait_is_over;  // called when the host reads that the chip isn't busy

 protected:
  // Called by the chip whenever the host reads its busy status, which is returned unchanged.
  bool told_busy(bool busy) {
    if (!busy && wait_is_over) wait_is_over();
    return busy;
  }
};

}  // namespace tarn::simboard
