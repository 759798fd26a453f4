// See dwc3.h. Here are the registers, the events and the cable; the endpoints are in dwc3_endpoints.cpp.
#include "simboard/soc/usb/dwc3.h"

#include <algorithm>
#include <utility>

#include "simboard/soc/usb/dwc3_registers.h"

namespace tarn::simboard {

using namespace dwc3;

namespace {

constexpr Nanoseconds kResetTime = 10 * kMicrosecond;
constexpr unsigned kHost = 1, kDevice = 2;  // roles of the port
// Setting in the system controller: there is no transceiver for super speed, so the controller needn't wait for its
// clock.
constexpr uint32_t kPortControl = 0x4800, kWithoutSuperSpeed = 0x18;

constexpr unsigned kHighSpeed = 0, kFullSpeed = 1, kFullSpeed48 = 3;

}  // namespace

// A register that was never written reads as zero, so emptying the map is enough to reset it.
uint32_t Dwc3::reg(uint32_t offset) const {
  auto found = state.registers.find(offset);
  return found == state.registers.end() ? 0 : found->second;
}

void Dwc3::reset(Reset) {
  state = {};
  if (computer_) computer_->restart();
}

void Dwc3::restore(const std::any &saved) {
  StatefulPeripheral::restore(saved);
  // The computer isn't part of the saved state and starts from the beginning, so the device must
  // count as unseen until the next bus reset.
  state.attached = false;
  if (computer_) computer_->restart();
}

const char *Dwc3::left_undone() const {
  bool runs = is_host() ? host_.runs(UsbController::kXhci) : bool(reg(kDeviceControl) & kRun);
  return runs ? "it still transfers from and to memory" : nullptr;
}

// The soft reset of the device side keeps only the global registers.
void Dwc3::reset_device() {
  // Undelivered events, the endpoints and reset_until go back to their initial values too. That's
  // why write_control() sets reset_until only after calling this.
  std::erase_if(state.registers, [](auto &entry) { return entry.first >= kEventAddressLow; });
  Dwc3State fresh;
  fresh.registers = std::move(state.registers);
  state = std::move(fresh);
}

bool Dwc3::resetting() const {
  // Both bits of the setting are needed. Without them, a reset that was begun doesn't end, however
  // much time passes; reset_until is zero if there was none.
  bool has_clocks = (syscfg_.setting(kPortControl) & kWithoutSuperSpeed) == kWithoutSuperSpeed;
  return state.reset_until && (clock_.now() < state.reset_until || !has_clocks);
}

bool Dwc3::is_host() const { return (reg(kGlobalControl) >> 12 & 3) == kHost; }

// ---------------------------------------------------------------------------------------------------- registers

uint32_t Dwc3::read(uint32_t offset, unsigned width) {
  if (!reachable(transceiver_.fault(), offset)) return ~0u;
  if (offset < kXhciEnd) return is_host() ? host_.read(UsbController::kXhci, offset, width) : 0;
  // read_device() works on whole words, so a narrower read shifts its bytes down: at offset 2 of a
  // word, by 16 bits.
  return read_device(offset & ~3u) >> (offset % 4 * 8);
}

uint32_t Dwc3::read_device(uint32_t offset) {
  if (offset >= kEndpointCommands && offset < kEndpointCommandsEnd) {
    // Each endpoint has 16 bytes: three parameters, then the command. Offset 0x2c from the start
    // is 44, so endpoint 2 and, with remainder 12, its command.
    const Dwc3Endpoint &endpoint = state.endpoints[(offset - kEndpointCommands) / 16];
    return offset % 16 == 12 ? endpoint.command : endpoint.parameters[offset % 16 / 4];
  }
  switch (offset) {
    case kId: return kRelease;
    case kHardware0: return 2;  // both roles
    case kHardware1: return kEventBuffers << 15 | 1 << 24;
    case kHardware3: return 1 << 2 | kEndpointCount << 12 | kInCount << 18;
    case kHardware7: return 1024 << 16 | 1024;
    case kEventCount: return state.event_count;
    // write_control() doesn't store this bit. It is derived from the time, so firmware that polls
    // it sees it disappear when the reset is over.
    case kDeviceControl: return reg(offset) | (resetting() ? kSoftReset : 0);
    case kDeviceStatus: {
      bool halted = !(reg(kDeviceControl) & kRun);
      // Counts microframes of 125 µs in 14 bits, and so wraps after 16384 of them, about 2
      // seconds.
      uint32_t frame = uint32_t(clock_.now() / (kMillisecond / 8)) & 0x3fff;
      unsigned speed = state.speed == UsbSpeed::kHigh ? kHighSpeed : kFullSpeed;
      return speed | frame << 3 | state.link << 18 | uint32_t(halted) << 22;
    }
  }
  return reg(offset);
}

void Dwc3::write(uint32_t offset, unsigned width, uint32_t value) {
  if (!reachable(transceiver_.fault(), offset)) return;
  if (offset < kXhciEnd) {
    if (is_host()) return host_.write(UsbController::kXhci, offset, width, value);
    return violation("its host registers are used although the port is in device mode", offset);
  }
  if (width != 4) return violation("its registers must be written as whole words", offset);
  // The registers below kEventAddressLow, which reset_device() keeps, can be written even during
  // the reset.
  if (offset >= kEventAddressLow && resetting()) return violation("written while its reset is not over", offset);
  if (offset >= kEndpointCommands && offset < kEndpointCommandsEnd) {
    unsigned number = (offset - kEndpointCommands) / 16;
    // Parameters are only stored; writing the command with kActive set runs it at once. The bit is
    // stripped, so a later read shows the command as finished.
    if (offset % 16 != 12) state.endpoints[number].parameters[offset % 16 / 4] = value;
    else if (value & kActive) command(number, value & ~kActive);
  } else if (offset == kDeviceControl) {
    write_control(value);
  } else if (offset == kEventCount) {
    // The firmware writes how many bytes of events it has handled: with 12 outstanding, writing 8
    // leaves 4. The limit keeps the count from wrapping below zero, and the space gained may let
    // waiting events through.
    state.event_count -= std::min(state.event_count, value & 0xffff);
    deliver_events();
  } else {
    // A new address means a new ring, which is filled from its beginning.
    if (offset == kEventAddressLow) state.event_place = 0;
    // Only a change of the bit from 0 to 1 resets. Writing the register again with the bit still
    // set has no further effect.
    if (offset == kGlobalControl && value & ~reg(offset) & kCoreReset) reset_device();
    if (offset == kEndpointsEnabled)
      for (unsigned i = 0; i < state.endpoints.size(); i++) state.endpoints[i].enabled = value >> i & 1;
    // A new address takes effect at the end of the request that sets it.
    if (offset == kDeviceConfiguration && !state.in_transfer) state.address = value >> 3 & 0x7f;
    // The generic command is stored without kActive, so that firmware waiting for its end finds it
    // done.
    state.registers[offset] = offset == kGenericCommand ? value & ~kActive : value;
  }
  clock_.alarm_changed();
}

void Dwc3::write_control(uint32_t value) {
  // A soft reset takes precedence: the other bits of the same write, kRun among them, are dropped.
  if (value & kSoftReset) {
    reset_device();
    state.reset_until = clock_.now() + kResetTime;
    return;
  }
  if (value & ~reg(kDeviceControl) & kRun && !(reg(kEventSize) & 0xffff))
    return violation("it is started without memory for its events", kDeviceControl);
  // The exchange stores the new value and yields the old one. The link changes only if kRun did,
  // so setting other bits while running doesn't disturb a connection.
  const bool switched = (value ^ std::exchange(state.registers[kDeviceControl], value)) & kRun;
  if (switched) state.link = value & kRun ? unsigned(kDetecting) : unsigned(kDisabled);
}

// ---------------------------------------------------------------------------------------------------- events

void Dwc3::device_event(unsigned type, unsigned information) {
  if (!(reg(kDeviceEvents) >> type & 1)) return;
  // Bit 0 marks an event of the device. Endpoint events leave it clear, as their number begins at
  // bit 1.
  state.events.push_back(1 | type << 8 | information << 16);
  deliver_events();
}

// The first three types of event are only reported if the endpoint was configured for them.
void Dwc3::endpoint_event(unsigned number, unsigned type, unsigned status, unsigned parameters) {
  const Dwc3Endpoint &endpoint = state.endpoints[number];
  // Bit 7 + type of the second configuration word enables the event: type 1 needs bit 8.
  if (type <= kNotReady && !(endpoint.configuration[1] >> (7 + type) & 1)) return;
  state.events.push_back(number << 1 | type << 6 | status << 12 | parameters << 16);
  deliver_events();
}

void Dwc3::deliver_events() {
  const uint32_t size = reg(kEventSize) & 0xffff;
  // event_count is what the firmware hasn't handled yet. With a ring of 4096 bytes and 4092
  // outstanding, one more event fits and the next waits for a write to kEventCount. If the size is
  // zero the loop isn't entered, so the remainder below is never taken by zero.
  while (!state.events.empty() && state.event_count + 4 <= size) {
    uint64_t address = uint64_t(reg(kEventAddressHigh)) << 32 | reg(kEventAddressLow);
    // The event is removed only after it was written, so a failed one stays first in the queue.
    if (!bus_.write(address + state.event_place, std::as_bytes(std::span(&state.events.front(), 1))))
      return violation("there is no memory where its events should go");
    state.events.pop_front();
    state.event_place = (state.event_place + 4) % size;
    state.event_count += 4;
    clock_.end_of_wait();
  }
}

// ---------------------------------------------------------------------------------------------------- the cable

void Dwc3::plug_into(std::shared_ptr<UsbComputerEnd> computer) {
  // A disconnect is reported only when the cable is pulled out, not when one computer replaces
  // another.
  if (computer_ && !computer) unplugged();
  computer_ = std::move(computer);
  if (computer_) computer_->restart();
  clock_.alarm_changed();
}

Nanoseconds Dwc3::attend() {
  // While events wait for space in memory, the controller doesn't respond to the computer.
  if (!computer_ || !state.events.empty()) return UsbComputerEnd::kNever;
  return computer_->attend(*this, clock_.now());
}

// Role, kRun, transceiver and both PHY resets must all be right. The endpoints check this for each
// packet too, and don't answer if it fails.
bool Dwc3::is_connected() const {
  return (reg(kGlobalControl) >> 12 & 3) == kDevice && reg(kDeviceControl) & kRun && transceiver_.is_device() &&
         transceiver_.fault().empty() && !((reg(kUsb2Phy) | reg(kUsb3Phy)) & kPhyReset);
}

UsbSpeed Dwc3::reset_bus(UsbSpeed fastest) {
  unsigned wanted = reg(kDeviceConfiguration) & 7;
  // The firmware can only lower the speed: either full-speed setting gives full speed, and all
  // others give the fastest that the computer offers.
  bool full = wanted == kFullSpeed || wanted == kFullSpeed48;
  state.speed = full ? UsbSpeed::kFull : fastest;
  state.attached = state.bus_reset = true;
  state.link = kU0;
  state.waiting_setup.reset();
  // Until the next setup packet, endpoint 0 then answers data and status packets with NAK at best.
  state.in_transfer = false;
  device_event(kUsbReset);
  device_event(kConnectionDone);
  return state.speed;
}

void Dwc3::suspend() {
  state.link = kU3;
  device_event(kLinkChange, kU3);
}

void Dwc3::resume() {
  state.link = kU0;
  device_event(kWakeUp);
  device_event(kLinkChange, kU0);
}

void Dwc3::unplugged() {
  // Only a device that has been through a bus reset reports the disconnect, and only once.
  if (!std::exchange(state.attached, false)) return;
  state.link = kDetecting;
  state.in_transfer = false;
  state.waiting_setup.reset();
  device_event(kDisconnect);
}

}  // namespace tarn::simboard
