// What can hang on a chip select of a SPI bus, at the plain controllers as well as at the octal ones.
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

// What the host does on the wires at this moment.
struct SpiWires {
  Nanoseconds now = 0;
  uint32_t frequency = 0;  // Hz
  unsigned lines = 1;      // that carry data: 1, 2, 4 or 8
  bool dtr = false;        // both edges of the clock count
};

class SpiChip {
 public:
  virtual ~SpiChip() = default;

  // The first byte behind `select` is a command; what needs it takes effect at `deselect`.
  virtual void select(const SpiWires &wires) = 0;
  virtual void deselect(const SpiWires &wires) = 0;

  // Bytes in both directions at once. Either may be empty, else they are equally long: an empty `out` leaves the lines
  // high, and what the chip says into an empty `in` is lost. A phase may come in parts, but all bytes of one call
  // belong to the same phase when more than one line is used.
  virtual void transfer(const SpiWires &wires, std::span<const std::byte> out, std::span<std::byte> in) = 0;
  // Clocks without data. Plain controllers send bytes instead, which is the same to the chip: 8 clocks on one line.
  virtual void wait(const SpiWires &wires, unsigned clocks) = 0;

  virtual void connect(PowerSupply &supply) = 0;
  virtual void set_powered(bool on) = 0;

  virtual std::any save() const = 0;
  virtual void restore(const std::any &saved) = 0;

  // Set when it joins the board.
  Rules *rules = nullptr;
  std::function<void()> wait_is_over;  // the host learns that the chip is not busy

 protected:
  // A chip passes each status that it tells through here.
  bool told_busy(bool busy) {
    if (!busy && wait_is_over) wait_is_over();
    return busy;
  }
};

}  // namespace tarn::simboard
