// An I2C controller of the SoC, in its role as bus master, with the chips on its bus. Each byte takes as long as the
// timing register says.
#pragma once

#include <memory>
#include <vector>

#include "simboard/clock.h"
#include "simboard/media/chips/i2c_chip.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

struct I2cState {
  enum class Phase {
    kIdle,
    kAddressing,   // start condition and address are being sent
    kWantsData,    // for the transmit register; the clock line is held low
    kSending,      // a byte
    kReceiving,    // a byte
    kHasData,      // in the receive register
    kWantsReload,  // the byte count is used up and more was announced
    kComplete,     // the byte count is used up; a stop or another start condition must follow
    kStopping,
  };
  uint32_t cr1 = 0, cr2 = 0, oar1 = 0, oar2 = 0, timingr = 0, timeoutr = 0;
  uint32_t flags = 0;  // those that stay until the firmware clears them
  uint8_t received = 0, sending = 0;
  uint32_t bytes_left = 0;
  Phase phase = Phase::kIdle;
  Nanoseconds phase_ends = 0;
  int selected = -1;  // chip
  uint32_t disturbance = 0;
  Nanoseconds stretch = 0;
  bool line_stuck = false;
  int waiting = -1;  // byte in the transmit register, while another one is being sent
};

class I2c : public StatefulPeripheral<I2cState> {
 public:
  I2c(std::string name, uint64_t base, uint32_t kernel_clock, Clock &clock)
      : StatefulPeripheral(std::move(name), base, 0x400), kernel_clock_(kernel_clock), clock_(clock) {}

  template <class Chip>
  Chip &connect(std::unique_ptr<Chip> chip) {
    Chip &connected = *chip;
    chips_.push_back(std::move(chip));
    return connected;
  }

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override;
  std::any save() const override;
  void restore(const std::any &saved) override;

  // In Hz, as set by the timing register.
  uint32_t bus_frequency() const { return uint32_t(kSecond / bit_time()); }

  // The next byte ends with a bus error, or with another master winning the bus.
  enum Disturbance : uint32_t { kBusError = 1 << 8, kArbitrationLost = 1 << 9 };
  void disturb_next_byte(Disturbance flag) { state.disturbance = flag; }
  // The chip stretches the clock by this time during the next byte.
  void stretch_next_byte(Nanoseconds time) { state.stretch = time; }
  // A chip that was interrupted in a read keeps the data line low.
  void hold_data_line(bool stuck) { state.line_stuck = stuck; }

 private:
  bool enabled() const { return state.cr1 & 1; }
  bool takes_next() const {
    return state.phase == I2cState::Phase::kSending && state.waiting < 0 && state.bytes_left > 1;
  }
  Nanoseconds bit_time() const;
  void advance();
  void begin(I2cState::Phase phase, int bits);
  void start();
  void stop();
  void addressed();
  void byte_done();
  void next_byte();
  void refused();
  void write_control2(uint32_t value);

  const uint32_t kernel_clock_;
  Clock &clock_;
  std::vector<std::unique_ptr<I2cChip>> chips_;
};

}  // namespace tarn::simboard
