// The Ethernet transceiver on the module: a gigabit chip with paged vendor registers. Its link comes up some time after
// the start of the negotiation, in the fastest mode that both ends support.
#pragma once

#include <cstdint>
#include <map>
#include <utility>

#include "simboard/clock.h"

namespace tarn::simboard {

class EthernetPhy {
 public:
  EthernetPhy() { power_on(0); }

  unsigned address = 1;
  // What the other end of the cable offers, as in registers 5 and 10; both 0 when nothing is plugged in.
  static constexpr uint16_t kPartner100 = 0x45e1, kPartner1000 = 0x0800;
  void plug_into(uint16_t abilities, uint16_t gigabit_abilities, Nanoseconds now);
  void unplug(Nanoseconds now) { plug_into(0, 0, now); }

  uint16_t read(unsigned reg, Nanoseconds now);
  void write(unsigned reg, uint16_t value, Nanoseconds now);
  void power_on(Nanoseconds now);

  struct Link {
    unsigned speed = 0;  // 0: no link
    bool full_duplex = false;
    bool operator==(const Link &) const = default;
  };
  Link link(Nanoseconds now) const;
  // Whether the chip delays the clocks of its interface to the MAC. It must, because nothing else on the module does.
  bool clocks_delayed() const;
  // Whether the chip gives the MAC a receive clock. It starts that some time after a reset. It stops it while it is
  // powered down or isolated, and, if it was told so, while the other end saves energy because nothing is sent.
  bool has_clock(Nanoseconds now);

 private:
  void write_control(uint16_t value, Nanoseconds now);
  void negotiate(Nanoseconds now);
  uint16_t status(Nanoseconds now);
  uint16_t vendor_status(Nanoseconds now) const;
  uint16_t &extended() { return mmd_[{uint16_t(mmd_control_ & 0x1f), mmd_address_}]; }

  uint16_t control_, advertised_, gigabit_advertised_, page_;
  uint16_t mmd_control_ = 0, mmd_address_ = 0;
  std::map<std::pair<uint16_t, uint16_t>, uint16_t> vendor_, mmd_;
  uint16_t partner_ = kPartner100, partner_gigabit_ = kPartner1000;
  Nanoseconds ready_at_ = 0;  // when the negotiation is over
  Nanoseconds reset_until_ = 0;
  bool link_was_lost_ = true;  // since the status was last read
};

}  // namespace tarn::simboard
