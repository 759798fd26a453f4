// An SPI controller as bus master, used by polling. Its chip selects are ordinary I/O lines.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "simboard/clock.h"
#include "simboard/media/chips/spi_chip.h"
#include "simboard/peripheral.h"
#include "simboard/soc/buses/gpio.h"

namespace tarn::simboard {

struct SpiState {
  uint32_t control1 = 0, control2 = 0, configuration1 = 0x00070007, configuration2 = 0, i2s = 0;
  uint32_t flags = 0;  // those that stay until the firmware clears them
  std::deque<std::byte> sending, received;
  uint32_t written = 0, shifted = 0;  // frames of the running transfer
  Nanoseconds shifted_until = 0;
  bool overrun = false;
};

class Spi : public StatefulPeripheral<SpiState> {
 public:
  static constexpr size_t kFifo = 16;

  Spi(std::string name, uint64_t base, uint32_t kernel_clock, Clock &clock, PowerSupply &power)
      : StatefulPeripheral(std::move(name), base, 0x400), kernel_clock_(kernel_clock), clock_(clock), power_(power) {}

  // Adds a chip select, which is active while the line is low. `line_changed` must be called for all changes on the
  // lines of its bank.
  void add_chip_select(Gpio &bank, unsigned line);
  void line_changed(const Gpio &bank, unsigned line, bool level);
  void connect(unsigned chip_select, std::shared_ptr<SpiChip> chip);

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset kind) override;
  void reset_line() override { state = {}; }
  std::any save() const override;
  void restore(const std::any &saved) override;

  uint32_t bus_frequency() const;
  // Controllers with a short counter transfer at most 1023 frames at a time.
  void set_short_counter(bool is_short) { short_counter_ = is_short; }
  // During the next transfer a received frame is lost.
  void lose_frame() { state.overrun = true; }

 private:
  struct Place {
    const Gpio *bank;
    unsigned line;
    std::shared_ptr<SpiChip> chip;
    bool selected = false;
  };

  bool enabled() const { return state.control1 & 1; }
  bool running() const;
  SpiWires wires() const { return {clock_.now(), bus_frequency(), 1, false}; }
  uint32_t packet() const { return (state.configuration1 >> 5 & 0xf) + 1; }
  uint32_t status() const;
  void look_at_status();
  void advance();
  bool shift_frame();
  void write_control1(uint32_t value);
  void configure(uint32_t &word, uint32_t value);
  void put(unsigned width, uint32_t value);
  uint32_t take(unsigned width);
  std::byte exchange(std::byte sent);

  const uint32_t kernel_clock_;
  Clock &clock_;
  PowerSupply &power_;
  bool short_counter_ = false;
  std::vector<Place> places_;
};

}  // namespace tarn::simboard
