// What a peripheral needs before the processor can reach its registers: a running clock, no reset, and the firewall's
// consent. An access without them is reported as a violation.
#pragma once

#include <unordered_map>

#include "simboard/firmware/scmi_server.h"
#include "simboard/peripheral.h"
#include "simboard/soc/system/rcc.h"
#include "simboard/soc/system/rifsc.h"

namespace tarn::simboard {

class Supply {
 public:
  Supply(const Rcc &rcc, const Rifsc &firewall) : rcc_(rcc), firewall_(firewall) {}
  void set_firmware(const ScmiServer &server) { server_ = &server; }

  // Whether the processor's access reaches the peripheral. If it doesn't, the reason is reported as a violation.
  bool reaches(const Peripheral &peripheral) const;

 private:
  bool firmware_clock_runs(const Wiring &wiring) const;
  const char *missing(const Wiring &wiring) const;

  const Rcc &rcc_;
  const Rifsc &firewall_;
  const ScmiServer *server_ = nullptr;
  mutable std::unordered_map<const Wiring *, size_t> clock_numbers_;
};

}  // namespace tarn::simboard
