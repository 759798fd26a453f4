// A chip on an I2C bus, which receives start conditions, bytes and stop conditions, and answers.
#pragma once

#include <any>
#include <cstdint>

namespace tarn::simboard {

class I2cChip {
 public:
  I2cChip(uint16_t address, bool ten_bit = false) : address(address), ten_bit(ten_bit) {}
  virtual ~I2cChip() = default;

  const uint16_t address;
  const bool ten_bit;

  // select() is called if the chip's address follows a (repeated) start condition. To acknowledge the address or a
  // written byte, the chip returns true.
  virtual bool select(bool read) = 0;
  virtual bool write(uint8_t byte) = 0;
  virtual uint8_t read() = 0;
  virtual void stop() = 0;

  virtual std::any save() const = 0;
  virtual void restore(const std::any &saved) = 0;
};

}  // namespace tarn::simboard
