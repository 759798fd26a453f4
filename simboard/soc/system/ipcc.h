// The controller through which two processors notify each other: 16 channels in each direction, each either free or
// occupied by a message that the other side has not acknowledged yet.
#pragma once

#include <array>
#include <functional>

#include "simboard/peripheral.h"

namespace tarn::simboard {

struct IpccState {
  std::array<uint32_t, 2> control{}, masked{0xffffffff, 0xffffffff};
  std::array<uint32_t, 2> occupied{};  // by sender: a bit for each channel with an unacknowledged message
};

class Ipcc : public StatefulPeripheral<IpccState> {
 public:
  static constexpr uint64_t kBase = 0x40490000;
  static constexpr uint32_t kChannels = 16;

  Ipcc() : StatefulPeripheral("ipcc", kBase, 0x400) {}

  // Called when a processor (0 or 1) posts a message.
  std::function<void(unsigned sender, unsigned channel)> posted;

  // These act for the firmware of a processor that isn't simulated.
  void post(unsigned sender, unsigned channel) { state.occupied.at(sender) |= 1u << channel; }
  void acknowledge(unsigned receiver, unsigned channel) { state.occupied.at(1 - receiver) &= ~(1u << channel); }
  bool occupied(unsigned sender, unsigned channel) const { return state.occupied.at(sender) >> channel & 1; }

  uint32_t read(uint32_t offset, unsigned) override {
    if (offset == kHardwareConfiguration) return kChannels;
    if (offset >= 2 * kGroup) return 0;
    unsigned processor = offset / kGroup;
    switch (offset % kGroup) {
      case kControl: return state.control[processor];
      case kMask: return state.masked[processor];
      case kOccupied: return state.occupied[processor];
      default: return 0;  // setting and clearing is write-only
    }
  }

  void write(uint32_t offset, unsigned, uint32_t value) override {
    if (offset >= 2 * kGroup) return;
    unsigned processor = offset / kGroup;
    switch (offset % kGroup) {
      case kControl: state.control[processor] = value; break;
      case kMask: state.masked[processor] = value; break;
      case kSetAndClear: set_and_clear(processor, value >> 16, value & 0xffff); break;
      default: break;
    }
  }

  void reset(Reset) override { state = {}; }

 private:
  enum Register : uint32_t { kControl = 0x0, kMask = 0x4, kSetAndClear = 0x8, kOccupied = 0xc };
  static constexpr uint32_t kGroup = 0x10, kHardwareConfiguration = 0x3f0;

  void set_and_clear(unsigned processor, uint32_t set, uint32_t clear) {
    state.occupied[1 - processor] &= ~clear;
    uint32_t newly = set & ~state.occupied[processor];
    state.occupied[processor] |= set;
    for (unsigned channel = 0; posted && channel < kChannels; channel++)
      if (newly >> channel & 1) posted(processor, channel);
  }
};

}  // namespace tarn::simboard
