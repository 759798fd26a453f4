// The cable between a USB device and a computer, as single transactions: what one end sends and how the other answers.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "simboard/clock.h"

namespace tarn::simboard {

enum class UsbSpeed { kFull, kHigh };
using UsbSetup = std::array<std::byte, 8>;

inline UsbSetup setup_packet(uint8_t type, uint8_t request, uint16_t value, uint16_t index, uint16_t length) {
  const uint8_t raw[] = {type,
                         request,
                         uint8_t(value),
                         uint8_t(value >> 8),
                         uint8_t(index),
                         uint8_t(index >> 8),
                         uint8_t(length),
                         uint8_t(length >> 8)};
  UsbSetup setup;
  std::ranges::copy(std::as_bytes(std::span(raw)), setup.begin());
  return setup;
}

// The device's end.
class UsbDeviceEnd {
 public:
  enum class Answer {
    kAck,
    kNak,    // not ready: try again
    kStall,  // not supported, or the endpoint is halted
    kNone,   // no answer, for example because no device has this address
  };

  virtual ~UsbDeviceEnd() = default;
  virtual bool is_connected() const = 0;  // visible to the computer
  // Returns the highest speed that both ends support.
  virtual UsbSpeed reset_bus(UsbSpeed fastest) = 0;
  virtual void suspend() = 0;
  virtual void resume() = 0;
  virtual Answer setup(uint8_t address, const UsbSetup &packet) = 0;
  virtual Answer out(uint8_t address, uint8_t endpoint, std::span<const std::byte> packet) = 0;
  virtual Answer in(uint8_t address, uint8_t endpoint, std::vector<std::byte> &packet) = 0;
  virtual void unplugged() = 0;
};

// The computer's end.
class UsbComputerEnd {
 public:
  static constexpr Nanoseconds kNever = ~Nanoseconds(0);

  virtual ~UsbComputerEnd() = default;
  // Handles what is due, and returns when to call it again. It is also called whenever the device has changed
  // something.
  virtual Nanoseconds attend(UsbDeviceEnd &device, Nanoseconds now) = 0;
  // The board or its port was reset, the board went back to a saved state, or the cable was plugged in.
  virtual void restart() = 0;
};

}  // namespace tarn::simboard
