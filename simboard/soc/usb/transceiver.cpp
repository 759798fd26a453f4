// See transceiver.h.
#include "simboard/soc/usb/transceiver.h"

#include <algorithm>
#include <iterator>

namespace tarn::simboard {

namespace {

// Decides whether a USB controller gets its clock, by checking the state of the supply, clock
// gate, reset and frequency setting on each call. The first obstacle found is reported as text,
// and an empty text means that the clock runs. The firmware server must have been set before, as
// the supplies are read from it.
constexpr uint64_t kSelectable[] = {19'200'000, 20'000'000, 24'000'000};
constexpr unsigned kResetBit = 0, kGateBit = 1, kSourceBit = 15;
constexpr uint64_t kOscillator = 20'000'000;
constexpr Nanoseconds kStartTime = 75 * kMicrosecond;

}  // namespace

uint64_t UsbTransceiver::reference_clock() const {
  if (!rcc_.bit(ties_.clock_register, kGateBit)) return 0;
  if (rcc_.bit(ties_.clock_register, kSourceBit)) return kOscillator;
  return server_->clock_rate(ties_.generator);
}

std::string UsbTransceiver::fault() const {
  auto is_off = [](const ScmiState::Supply &supply) { return supply.name == "usb" && !supply.on; };
  if (std::ranges::any_of(server_->state.supplies, is_off)) return "the supply of its transceiver is off";
  uint64_t clock = reference_clock();
  if (!clock) return "its transceiver has no clock";
  if (rcc_.bit(ties_.clock_register, kResetBit)) return "its transceiver is held in reset";
  unsigned selected = syscfg_.setting(ties_.control) >> ties_.selection_bit & 7;
  // The three-bit setting is an index into the table: 2 stands for 24 MHz, and 3 to 7 have no
  // entry. It must match the clock that actually arrives.
  if (selected >= std::size(kSelectable) || kSelectable[selected] != clock)
    return "its transceiver is set to another frequency than its clock has";
  if (rcc_.changed_within(kStartTime, ties_.clock_register)) return "its transceiver's clock isn't stable yet";
  return {};
}

}  // namespace tarn::simboard
