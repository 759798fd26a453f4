// A serial EEPROM on an I2C bus, with offsets of one or two bytes. A write stays within a page: after the page's last
// byte it continues at the first. After the stop condition, the chip doesn't answer while it programs the page.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

#include "simboard/clock.h"
#include "simboard/media/chips/i2c_chip.h"

namespace tarn::simboard {

class I2cEeprom : public I2cChip {
 public:
  struct Shape {
    uint32_t size, page;
    int offset_bytes;
  };
  static constexpr Shape kSmall{256, 8, 1}, kLarge{8192, 32, 2};

  I2cEeprom(uint16_t address, Shape shape, const Clock &clock, bool ten_bit = false)
      : I2cChip(address, ten_bit), shape_(shape), clock_(clock) {
    state_.cells.assign(shape.size, 0xff);
  }

  std::vector<uint8_t> &cells() { return state_.cells; }
  void fill(uint32_t offset, std::string_view text) { std::ranges::copy(text, state_.cells.begin() + offset); }
  bool write_protected = false;

  bool select(bool read) override {
    if (clock_.now() < state_.burning_until) return false;
    if (!read) state_.offset_bytes_seen = 0;
    return true;
  }

  bool write(uint8_t byte) override {
    if (state_.offset_bytes_seen < shape_.offset_bytes) {
      state_.offset = (state_.offset_bytes_seen++ ? state_.offset << 8 | byte : byte) % shape_.size;
      return true;
    }
    if (write_protected) return false;
    state_.latched.push_back({state_.offset, byte});
    uint32_t page = state_.offset & ~(shape_.page - 1);
    state_.offset = page | ((state_.offset + 1) & (shape_.page - 1));
    return true;
  }

  uint8_t read() override {
    uint8_t byte = state_.cells[state_.offset];
    state_.offset = (state_.offset + 1) % shape_.size;
    return byte;
  }

  void stop() override {
    if (state_.latched.empty()) return;
    for (auto [offset, byte] : state_.latched) state_.cells[offset] = byte;
    state_.latched.clear();
    state_.burning_until = clock_.now() + 5 * kMillisecond;
  }

  std::any save() const override { return state_; }
  void restore(const std::any &saved) override { state_ = std::any_cast<const State &>(saved); }

 private:
  struct Latched {
    uint32_t offset;
    uint8_t byte;
  };
  struct State {
    std::vector<uint8_t> cells;
    std::vector<Latched> latched;
    uint32_t offset = 0;
    int offset_bytes_seen = 0;
    Nanoseconds burning_until = 0;
  };

  const Shape shape_;
  const Clock &clock_;
  State state_;
};

}  // namespace tarn::simboard
