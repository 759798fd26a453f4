// See ethernet_phy.h.
#include "simboard/media/network/ethernet_phy.h"

namespace tarn::simboard {

namespace {

// Simulates the registers of an Ethernet transceiver and derives its link from them, the partner's
// abilities and the current time. No timer runs: negotiating or resetting just stores the moment
// when it will be over, and later calls compare `now` with it. Register writes, a new partner and
// power-on change the state; the status registers are computed from link() when they are read.
// power_on() must come before clocks_delayed(), which expects the delay registers to exist.
enum Register : unsigned {
  kControl,
  kStatus,
  kId1,
  kId2,
  kAdvertisement,
  kPartner,
  kGigabitControl = 9,
  kGigabitStatus = 10,
  kMmdControl = 13,
  kMmdData = 14,
  kExtendedStatus = 15,
  kPage = 31,
};

constexpr uint16_t kReset = 1 << 15, kNegotiation = 1 << 12, kPowerDown = 1 << 11, kIsolate = 1 << 10;
constexpr uint16_t kRestart = 1 << 9, kFullDuplex = 1 << 8, kSpeed100 = 1 << 13, kSpeed1000 = 1 << 6;
constexpr uint16_t kAbilities = 0x7949, kNegotiated = 1 << 5, kLinkUp = 1 << 2;
constexpr uint16_t kGigabitFull = 1 << 9, kReceiversFine = 3 << 12;

constexpr Nanoseconds kNegotiationTime = 1500 * kMillisecond, kForcedLinkTime = 100 * kMillisecond;
constexpr Nanoseconds kResetTime = 20 * kMillisecond, kClockStartTime = 80 * kMillisecond;

// Vendor-specific registers: page and number.
constexpr std::pair<uint16_t, uint16_t> kTransmitDelay{0xd08, 17}, kReceiveDelay{0xd08, 21}, kPhyStatus{0xa43, 26};
constexpr uint16_t kTransmitDelayOn = 1 << 8, kReceiveDelayOn = 1 << 3;

}  // namespace

void EthernetPhy::power_on(Nanoseconds now) {
  control_ = kNegotiation | kFullDuplex | kSpeed1000;
  advertised_ = 0x01e1;
  gigabit_advertised_ = kGigabitFull;
  page_ = 0;
  // The receive delay starts switched off, so clocks_delayed() is false until a register write
  // turns it on.
  vendor_ = {{kTransmitDelay, kTransmitDelayOn}, {kReceiveDelay, 0}};
  ready_at_ = now + kNegotiationTime;
  link_was_lost_ = true;
}

// Zero for both kinds of abilities means that nothing is connected.
void EthernetPhy::plug_into(uint16_t abilities, uint16_t gigabit_abilities, Nanoseconds now) {
  partner_ = abilities;
  partner_gigabit_ = gigabit_abilities;
  negotiate(now);
}

void EthernetPhy::negotiate(Nanoseconds now) {
  ready_at_ = now + (control_ & kNegotiation ? kNegotiationTime : kForcedLinkTime);
  link_was_lost_ = true;
}

EthernetPhy::Link EthernetPhy::link(Nanoseconds now) const {
  bool connected = partner_ || partner_gigabit_;
  if (!connected || now < ready_at_ || now < reset_until_ || control_ & (kPowerDown | kIsolate)) return {};
  // Without negotiation, the control register alone sets speed and duplex; the partner only has to
  // be there. The bit for 1000 wins if both speed bits are set.
  if (!(control_ & kNegotiation))
    return {control_ & kSpeed1000 ? 1000u : control_ & kSpeed100 ? 100u : 10u, (control_ & kFullDuplex) != 0};
  // The own gigabit bit, 0x200, is shifted by two to meet the partner's bit for the same mode,
  // 0x800.
  if (gigabit_advertised_ << 2 & partner_gigabit_ & 0x800) return {1000, true};
  // The fastest common mode wins, so the order of the tests matters. For example, 0x01e1 & 0x0061
  // leaves 0x0061, which gives 10 with full duplex.
  uint16_t common = advertised_ & partner_;
  if (common & 0x100) return {100, true};
  if (common & 0x080) return {100, false};
  if (common & 0x040) return {10, true};
  if (common & 0x020) return {10, false};
  return {};
}

bool EthernetPhy::clocks_delayed() const {
  return vendor_.at(kTransmitDelay) & kTransmitDelayOn && vendor_.at(kReceiveDelay) & kReceiveDelayOn;
}

// Can't be const, as looking up a missing entry in mmd_ creates it as 0. The clock returns 80 ms
// after the end of a reset, and stops during a link if the register permits that.
bool EthernetPhy::has_clock(Nanoseconds now) {
  constexpr uint16_t kMayStopClock = 1 << 10;
  return now >= reset_until_ + kClockStartTime && !(control_ & (kPowerDown | kIsolate)) &&
         !(mmd_[{3, 0}] & kMayStopClock && link(now).speed);
}

// Reading has a side effect: the first read with a link clears link_was_lost_ but still leaves out
// kLinkUp, and the next one reports it. Reads without a link keep the flag.
uint16_t EthernetPhy::status(Nanoseconds now) {
  bool connected = partner_ || partner_gigabit_;
  uint16_t value = kAbilities;
  if (control_ & kNegotiation && connected && now >= ready_at_) value |= kNegotiated;
  // A loss of the link is reported once, even if the link is up again.
  if (link(now).speed && !std::exchange(link_was_lost_, false)) value |= kLinkUp;
  return value;
}

uint16_t EthernetPhy::vendor_status(Nanoseconds now) const {
  Link at = link(now);
  if (!at.speed) return 0;
  uint16_t speed = at.speed == 1000 ? 2 : at.speed == 100 ? 1 : 0;
  // 1000 with full duplex gives 0x20 | 0x08 | 0x04 = 0x2c.
  return uint16_t(speed << 4 | at.full_duplex << 3 | kLinkUp);
}

uint16_t EthernetPhy::read(unsigned reg, Nanoseconds now) {
  const bool negotiated = control_ & kNegotiation && now >= ready_at_;
  switch (reg) {
    // The reset bit is never stored in control_; it reads as set until the reset time is over, so
    // software can poll it.
    case kControl: return control_ | (now < reset_until_ ? kReset : 0);
    case kStatus: return status(now);
    case kId1: return 0x001c;
    case kId2: return 0xc916;
    case kAdvertisement: return advertised_;
    case kPartner: return negotiated ? partner_ : 0;
    case kGigabitControl: return gigabit_advertised_;
    case kGigabitStatus:
      return negotiated && partner_gigabit_ ? partner_gigabit_ | (link(now).speed == 1000 ? kReceiversFine : 0) : 0;
    case kMmdControl: return mmd_control_;
    // The top two bits of mmd_control_ choose between the address (both zero) and the register
    // behind it.
    case kMmdData: return mmd_control_ >> 14 ? extended() : mmd_address_;
    case kExtendedStatus: return 0x2000;
    case kPage: return page_;
  }
  if (reg < 16) return 0;
  // Must precede the lookup in vendor_: this register is computed, and a value written to it is
  // not read back.
  if (std::pair{page_, uint16_t(reg)} == kPhyStatus) return vendor_status(now);
  auto found = vendor_.find({page_, uint16_t(reg)});
  return found == vendor_.end() ? 0 : found->second;
}

void EthernetPhy::write_control(uint16_t value, Nanoseconds now) {
  // vendor_ and page_ keep their values here, unlike at power-on.
  if (value & kReset) {
    control_ = kNegotiation | kFullDuplex | kSpeed1000;
    advertised_ = 0x01e1;
    gigabit_advertised_ = kGigabitFull;
    reset_until_ = now + kResetTime;
    mmd_.clear();
    return negotiate(now);
  }
  // Restart is a command and isn't stored. Writing an unchanged value without it leaves a running
  // link alone.
  uint16_t old = std::exchange(control_, value & ~(kReset | kRestart));
  if (value & kRestart || (old ^ control_) & (kNegotiation | kSpeed100 | kSpeed1000 | kFullDuplex)) negotiate(now);
}

void EthernetPhy::write(unsigned reg, uint16_t value, Nanoseconds now) {
  // During a reset, writes to all registers are dropped.
  if (now < reset_until_) return;
  switch (reg) {
    case kControl: return write_control(value, now);
    case kAdvertisement: advertised_ = value; return;
    case kGigabitControl: gigabit_advertised_ = value; return;
    case kMmdControl: mmd_control_ = value; return;
    case kMmdData: (mmd_control_ >> 14 ? extended() : mmd_address_) = value; return;
    case kPage: page_ = value; return;
  }
  // Numbers from 16 on belong to the selected page, except kPage itself, which is handled above.
  // Other numbers below 16 ignore writes.
  if (reg >= 16) vendor_[{page_, uint16_t(reg)}] = value;
}

}  // namespace tarn::simboard
