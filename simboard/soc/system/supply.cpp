// See supply.h.
#include "simboard/soc/system/supply.h"

#include <algorithm>

namespace tarn::simboard {

// Asks missing() for the first obstacle, in the order firewall, clock, reset, so one access
// reports at most one reason. Null means that nothing stands in the way.
bool Supply::reaches(const Peripheral &peripheral) const {
  const char *reason = missing(*peripheral.wiring);
  if (reason) peripheral.rules->violation(peripheral.name, reason);
  return !reason;
}

const char *Supply::missing(const Wiring &wiring) const {
  if (wiring.firewall_id != Wiring::kNone && !firewall_.grants(wiring.firewall_id, true))
    return "used although the firewall doesn't grant it to the loader";
  const bool by_firmware = wiring.rcc_register == Wiring::kByFirmware;
  if (!(by_firmware ? firmware_clock_runs(wiring) : rcc_.bit(wiring.rcc_register, wiring.gate_bit)))
    return "used while its clock is off";
  auto holds = [&](const ScmiState::ResetDomain &domain) { return domain.asserted && domain.name == wiring.name; };
  // Firmware resets are matched by name, and a peripheral that isn't in the list counts as
  // released. server_ must have been set by then.
  if (by_firmware ? std::ranges::any_of(server_->state.resets, holds) : rcc_.bit(wiring.rcc_register, wiring.reset_bit))
    return "used while it is held in reset";
  return nullptr;
}

// The clock is looked up by name once for each Wiring, and its index kept. The index clocks.size()
// stands for "no such clock", which counts as running.
bool Supply::firmware_clock_runs(const Wiring &wiring) const {
  auto &clocks = server_->state.clocks;
  auto [known, fresh] = clock_numbers_.try_emplace(&wiring, 0);
  if (fresh) {
    const ScmiState::Clock *clock = server_->clock(wiring.name);
    known->second = clock ? size_t(clock - clocks.data()) : clocks.size();
  }
  return known->second >= clocks.size() || clocks[known->second].on;
}

}  // namespace tarn::simboard
