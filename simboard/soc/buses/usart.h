// A serial port of the SoC (the register layout with separate receive and transmit data registers), and what can be
// plugged into it.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "simboard/clock.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

// The other end of the cable. It hands over the next byte only when the port takes it, so nothing is ever lost.
class SerialPeer {
 public:
  virtual ~SerialPeer() = default;
  virtual bool has_byte() = 0;
  virtual uint8_t take_byte() = 0;
  virtual void put_byte(uint8_t byte) = 0;
};

struct UsartState {
  uint32_t cr1 = 0, control2 = 0, control3 = 0, brr = 0, guard_time = 0, receiver_timeout = 0, prescaler = 0;
  uint32_t errors = 0;  // PE, FE, NE, ORE
  uint32_t error_on_next_byte = 0;
  uint8_t last_received = 0;
  bool between_bytes = false;
  // Since when the firmware has done nothing but wait for a character.
  Nanoseconds waiting_since = 0;
  bool waiting = false;
  // When the firmware last checked for a character, and how many checks in a row came after other work, or after a long
  // pause.
  Nanoseconds last_look = 0;
  unsigned interruptions = 0, long_pauses = 0;
  Nanoseconds sent_at = 0;  // when the line will have sent what was written
};

class Usart : public StatefulPeripheral<UsartState> {
 public:
  Usart(std::string name, uint64_t base, uint32_t kernel_clock, Clock &clock)
      : StatefulPeripheral(std::move(name), base, 0x400), kernel_clock_(kernel_clock), clock_(clock) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  const char *at_work() const override { return state.cr1 & 1 ? "the port is on" : nullptr; }
  void reset(Reset) override { state = {}; }
  void reset_line() override { stop_sending(); }

  void connect(SerialPeer *peer) { peer_ = peer; }

  bool enabled() const { return state.cr1 & 1; }
  uint32_t divisor_register() const { return state.brr; }
  uint32_t baud_rate() const;
  bool has_even_parity() const;
  // Set by the board: returns true if the firmware waits for more than keys, such as for network frames.
  std::function<bool()> has_other_work;
  // Firmware that repeatedly lets much time pass between its checks for a key offers a choice: a countdown or a menu.
  bool offers_choice() const { return state.long_pauses > 2; }
  Nanoseconds waited_for_input() const { return state.waiting ? clock_.now() - state.waiting_since : 0; }

  enum LineError : uint32_t { kParity = 1, kFraming = 2, kNoise = 4, kOverrun = 8 };
  // The next byte arrives damaged.
  void damage_next_byte(LineError error) { state.error_on_next_byte |= error; }

 private:
  bool is_sending() const { return clock_.now() < state.sent_at; }
  void stop_sending();
  uint32_t status();
  void note_look();

  const uint32_t kernel_clock_;
  Clock &clock_;
  SerialPeer *peer_ = nullptr;
};

}  // namespace tarn::simboard
