// The real-time clock: a calendar in BCD on a supply of its own. Its registers must be unlocked with two keys, and the
// calendar can be set only while it is stopped.
#pragma once

#include "simboard/clock.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

struct RtcState {
  struct Calendar {
    unsigned second = 0, minute = 0, hour = 0, day = 1, month = 1, year = 0, weekday = 1;
  } calendar;
  Nanoseconds ticked = 0;  // when the calendar's present second began
  uint32_t prescaler = 0x007f00ff, control = 0, security = 0, compartment = 0;
  uint32_t frozen_date = 0;  // between reading the time and reading the date
  bool date_frozen = false;
  int keys_seen = 0;  // 2: unlocked
  bool wants_setting = false;
  Nanoseconds setting_from = 0;
  Nanoseconds synchronised_from = 0;
};

class Rtc : public StatefulPeripheral<RtcState> {
 public:
  static constexpr uint64_t kBase = 0x46000000;
  static constexpr uint32_t kKernelClock = 32768;

  explicit Rtc(const Clock &clock) : StatefulPeripheral("rtc", kBase, 0x400), clock_(clock) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void preset(uint32_t offset, uint32_t value) override;
  void reset(Reset kind) override;
  const char *left_undone() const override {
    return state.keys_seen == 2 ? "its registers are still open for writing" : nullptr;
  }

 private:
  bool stands_still() const { return state.wants_setting && clock_.now() >= state.setting_from; }
  Nanoseconds second_length() const;
  void advance();
  uint32_t status() const;
  void restart();

  const Clock &clock_;
};

}  // namespace tarn::simboard
