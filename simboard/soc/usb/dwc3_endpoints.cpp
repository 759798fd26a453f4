// See dwc3.h. The device's endpoints: commands, descriptors and packets.
#include <algorithm>

#include "simboard/soc/usb/dwc3.h"
#include "simboard/soc/usb/dwc3_registers.h"

namespace tarn::simboard {

using namespace dwc3;

namespace {

// The numbers left out follow from their neighbours: kSetResource is 2, kClearStall 5, kStart 6,
// kUpdate 7, kEnd 8 and kNewConfiguration 9. 3 isn't supported, and is reported by command().
enum Command { kConfigure = 1, kSetResource, kSetStall = 4, kClearStall, kStart, kUpdate, kEnd, kNewConfiguration };
constexpr uint32_t kReportCommand = 1 << 8;
// Stages of a control transfer, as a not-ready event names them.
enum Stage { kNoStage, kDataStage, kStatusStage };
constexpr unsigned kShort = 2, kWanted = 4, kEnded = 8;  // the reasons for an event

bool is_in(unsigned number) { return number & 1; }
bool is_control(unsigned number) { return number < 2; }
uint32_t max_packet(const Dwc3Endpoint &endpoint) { return endpoint.configuration[0] >> 3 & 0x7ff; }
// start_transfer() returns this number to the firmware in the command register, and end_transfer()
// expects it back in the same bits.
uint32_t resource(unsigned number) { return number + 1; }
uint64_t buffer(const Dwc3Trb &trb) { return uint64_t(trb.high) << 32 | trb.low; }
// Needs a current descriptor. take_packet() and give_packet() never move more than this, so for
// them the subtraction can't wrap: 1024 bytes with 512 moved leave 512.
uint32_t left(const Dwc3Endpoint &endpoint) { return (endpoint.trb->size & kSizeMask) - endpoint.moved; }

}  // namespace

// ---------------------------------------------------------------------------------------------------- commands

void Dwc3::command(unsigned number, uint32_t value) {
  Dwc3Endpoint &endpoint = state.endpoints[number];
  // Stored before the command runs, because start_transfer() replaces it with a value that
  // contains the transfer resource.
  endpoint.command = value;
  switch (value & 0xf) {
    case kConfigure: configure(endpoint, number); break;
    case kSetResource:
      // The parameters lie in reverse order, so index 2 is the first one.
      if (endpoint.parameters[2] != 1) violation("an endpoint needs one transfer resource");
      endpoint.has_resource = state.resources++ < kEndpointCount;
      break;
    case kSetStall: endpoint.stalled = true; break;
    case kClearStall: endpoint.stalled = false; break;
    case kStart: start_transfer(endpoint, number); break;
    case kUpdate:
      if (!endpoint.active) violation("a transfer is continued that was never started");
      else if (!endpoint.trb) fetch(endpoint, number);
      break;
    case kEnd: end_transfer(endpoint, number, value); break;
    case kNewConfiguration:
      // The firmware names the first resource to be given out again. With 2 in these bits,
      // endpoints 0 and 1 keep theirs, and all from 2 on must get a new one.
      state.resources = value >> 16 & 0x7f;
      for (unsigned i = value >> 16 & 0x7f; i < state.endpoints.size(); i++) state.endpoints[i].has_resource = false;
      break;
    default: violation("there is no such endpoint command");
  }
  // Comes last, so the command has taken effect when the firmware hears of it. The command's
  // number is in bits 8 to 11 of the parameters: 0x600 for kStart.
  if (value & kReportCommand) endpoint_event(number, kCommandComplete, 0, (value & 0xf) << 8);
}

void Dwc3::configure(Dwc3Endpoint &endpoint, unsigned number) {
  endpoint.configuration = {endpoint.parameters[2], endpoint.parameters[1]};
  unsigned count = is_in(number) ? kInCount : kEndpointCount - kInCount;
  // Two physical endpoints share a number, so half of the index is compared with the count for
  // that direction.
  if (number / 2 >= count) return violation("an endpoint is configured that the controller does not have");
  if ((endpoint.configuration[1] >> 25 & 0x1f) != number)
    return violation("an endpoint is configured with another endpoint's number");
  // check() takes a remainder by the packet size, so it must not be zero.
  if (!max_packet(endpoint)) violation("an endpoint is configured for packets without data");
}

void Dwc3::start_transfer(Dwc3Endpoint &endpoint, unsigned number) {
  if (!endpoint.has_resource || !endpoint.configuration[0])
    return violation("a transfer is started on an endpoint that is not configured");
  if (endpoint.active) return violation("a transfer is started while another one runs on that endpoint");
  endpoint.active = true;
  endpoint.trb_address = uint64_t(endpoint.parameters[2]) << 32 | endpoint.parameters[1];
  endpoint.command = kStart | resource(number) << 16;
  fetch(endpoint, number);
  if (!endpoint.trb) return violation("a transfer is started whose descriptor is not owned by the controller");
  const unsigned type = type_of(endpoint.trb->control);
  // The firmware must wait for the not-ready event, whose sending is remembered in `asked`, before
  // it starts a status stage.
  if ((type == kStatus2 || type == kStatus3) && !endpoint.asked)
    return violation("a status stage is started before the computer has come to it");
  // The wait has been answered, so the next one is reported again.
  endpoint.asked = false;
  // A setup packet came when no descriptor was ready for it. A setup descriptor takes it now. Any
  // other belongs to the abandoned transfer and is returned at once; after a data stage the
  // firmware is also told of a status stage, so that it goes on to the next setup.
  if (!is_control(number) || !state.waiting_setup) return;
  if (type == kSetupStage) return take_setup();
  finish_trb(number, false, kSetupPending);
  if (type == kData) announce_end();
}

void Dwc3::end_transfer(Dwc3Endpoint &endpoint, unsigned number, uint32_t value) {
  if ((value >> 16 & 0x7f) != resource(number)) return violation("a transfer is ended that is another endpoint's");
  // Only the controller's own record is dropped. The descriptor in memory isn't written back, and
  // so keeps its kOwned bit.
  endpoint.active = endpoint.asked = false;
  endpoint.trb.reset();
}

// ---------------------------------------------------------------------------------------------------- descriptors

void Dwc3::fetch(Dwc3Endpoint &endpoint, unsigned number) {
  endpoint.moved = 0;
  endpoint.trb.reset();
  // Follows one link at most: a link that leads to another link leaves the endpoint without a
  // descriptor.
  for (unsigned links = 0; links < 2; links++) {
    Dwc3Trb trb;
    if (endpoint.trb_address % sizeof trb) return violation("a descriptor does not begin at a multiple of its size");
    if (!bus_.read(endpoint.trb_address, std::as_writable_bytes(std::span(&trb, 1))))
      return violation("there is no memory where a descriptor should be");
    // The end of the prepared descriptors. trb_address keeps pointing here, so that kUpdate can
    // try the same place again.
    if (!(trb.control & kOwned)) return;
    if (type_of(trb.control) == kLink) {
      endpoint.trb_address = buffer(trb);
      continue;
    }
    endpoint.trb = trb;
    return check(endpoint, number);
  }
}

void Dwc3::check(const Dwc3Endpoint &endpoint, unsigned number) {
  const unsigned type = type_of(endpoint.trb->control);
  const uint32_t size = endpoint.trb->size & kSizeMask;
  // Types from kSetupStage to kData belong to control endpoints, and all others to the rest;
  // either mismatch is reported.
  if (is_control(number) != (type >= kSetupStage && type <= kData))
    return violation("a descriptor has a type that its endpoint does not support");
  if (type == kSetupStage && size != 8) return violation("a setup packet has 8 bytes, and its buffer must too");
  // With whole packets in the buffer, a full one always fits what is left. For packets of 512
  // bytes, 1024 is allowed and 1000 isn't.
  if (!is_in(number) && type != kSetupStage && size % max_packet(endpoint))
    return violation("the size of the buffer for received data is not a multiple of the packet size");
}

void Dwc3::finish_trb(unsigned number, bool short_packet, unsigned status) {
  Dwc3Endpoint &endpoint = state.endpoints[number];
  // Copied, because the descriptor is dropped below while its flags still decide how to go on.
  const uint32_t control = endpoint.trb->control;
  // The firmware gets back the number of bytes not moved, with the status from bit 28 up: if 100
  // bytes arrive in a buffer of 512, it reads 412. Clearing kOwned returns the descriptor.
  const uint32_t result[] = {left(endpoint) | status << 28, control & ~kOwned};
  // Only the last two words change, not the buffer's address. They are written before any event is
  // sent, so the firmware finds the result when it reads the event.
  bus_.write(endpoint.trb_address + 8, std::as_bytes(std::span(result)));
  const unsigned reasons = (short_packet ? kShort : 0) | (control & kReport ? kWanted : 0);
  endpoint.trb.reset();
  endpoint.asked = false;
  // The transfer ends at its last descriptor, with any special status, or on a short packet unless
  // the descriptor lets it continue. Otherwise the next descriptor is fetched.
  if (control & kLast || status || (short_packet && !(control & kContinueOnShort))) {
    endpoint.active = false;
    return endpoint_event(number, kComplete, reasons | (control & kLast ? kEnded : 0));
  }
  if (control & kReport || (short_packet && control & kReportShort)) endpoint_event(number, kInProgress, reasons);
  endpoint.trb_address += sizeof(Dwc3Trb);
  fetch(endpoint, number);
  if (control & kChain && !endpoint.trb) violation("a chain of descriptors breaks off");
}

// ---------------------------------------------------------------------------------------------------- packets

// The computer is waiting: the firmware is told once.
UsbDeviceEnd::Answer Dwc3::not_ready(unsigned number, unsigned stage) {
  Dwc3Endpoint &endpoint = state.endpoints[number];
  // `asked` stays set until a transfer starts or ends, a descriptor finishes or a new setup packet
  // comes, so the computer's repeated attempts make one event only.
  if (!std::exchange(endpoint.asked, true)) endpoint_event(number, kNotReady, stage);
  return Answer::kNak;
}

UsbDeviceEnd::Answer Dwc3::ready(uint8_t address, unsigned number) {
  const Dwc3Endpoint &endpoint = state.endpoints[number];
  if (!is_connected() || address != state.address || !endpoint.enabled) return Answer::kNone;
  // A stall of endpoint 0 holds for both directions of the control endpoint.
  if (endpoint.stalled || (is_control(number) && state.endpoints[0].stalled)) return Answer::kStall;
  // While events wait for space in memory nothing is moved, since that could cause more of them.
  return state.events.empty() ? Answer::kAck : Answer::kNak;
}

// A setup packet is always accepted, even during another control transfer. The firmware gets back the descriptors that
// it has prepared for the interrupted transfer.
UsbDeviceEnd::Answer Dwc3::setup(uint8_t address, const UsbSetup &packet) {
  // Doesn't use ready(), because neither a stall nor waiting events may hold up a setup packet. It
  // even ends the stall of both directions.
  if (!is_connected() || address != state.address || !state.endpoints[0].enabled) return Answer::kNone;
  state.endpoints[0].stalled = state.endpoints[1].stalled = false;
  // Only if the firmware has handled all its events does it know of the bus reset, and only then
  // is a leftover descriptor held against it. The mark is cleared either way, so this concerns the
  // first setup packet after a reset.
  const bool after_reset = std::exchange(state.bus_reset, false) && !state.event_count;
  for (unsigned number : {0, 1}) {
    Dwc3Endpoint &endpoint = state.endpoints[number];
    endpoint.asked = false;
    if (endpoint.trb && type_of(endpoint.trb->control) != kSetupStage && after_reset)
      violation("a control transfer from before a bus reset has not been ended");
    if (endpoint.trb && type_of(endpoint.trb->control) != kSetupStage) finish_trb(number, false, kSetupPending);
  }
  state.waiting_setup = packet;
  state.in_transfer = false;
  // The loop has returned the descriptors for data and status, so one that is still here is for a
  // setup packet.
  if (state.endpoints[0].trb) take_setup();
  else announce_end();
  return Answer::kAck;
}

// Reports a status stage to the firmware, for a transfer that the computer has abandoned: the firmware ends it, and
// prepares the next one.
void Dwc3::announce_end() { not_ready(state.data_in ? 0 : 1, kStatusStage); }

void Dwc3::take_setup() {
  const UsbSetup packet = *std::exchange(state.waiting_setup, std::nullopt);
  // The last two bytes of the packet are the length of the data stage. Without data, data_in stays
  // false whatever the direction bit says, and so the status stage is an IN packet.
  state.has_data = packet[6] != std::byte(0) || packet[7] != std::byte(0);
  state.data_in = state.has_data && (packet[0] & std::byte(0x80)) != std::byte(0);
  state.in_transfer = true;
  state.endpoints[1].asked = false;  // that was about an earlier transfer
  Dwc3Endpoint &endpoint = state.endpoints[0];
  if (!bus_.write(buffer(*endpoint.trb), packet)) return violation("there is no memory for a setup packet");
  // All 8 bytes count as moved, so that the firmware reads zero bytes left.
  endpoint.moved = packet.size();
  finish_trb(0, false);
}

UsbDeviceEnd::Answer Dwc3::status_stage(unsigned number) {
  Dwc3Endpoint &endpoint = state.endpoints[number];
  if (!endpoint.trb) return not_ready(number, kStatusStage);
  const unsigned type = type_of(endpoint.trb->control);
  // The firmware has prepared for the next setup packet already, so the computer must wait.
  if (type == kSetupStage) return Answer::kNak;
  // The descriptor must tell whether a data stage came before: kStatus3 if so, kStatus2 if not.
  if (type != (state.has_data ? kStatus3 : kStatus2)) {
    violation("the descriptor of a status stage is for another kind of transfer");
    return Answer::kNak;
  }
  finish_trb(number, false);
  state.in_transfer = false;
  // During the request the device still answers at its old address, also in the status stage. The
  // address that write() left in the register applies only from here on.
  state.address = reg(kDeviceConfiguration) >> 3 & 0x7f;
  return Answer::kAck;
}

UsbDeviceEnd::Answer Dwc3::out(uint8_t address, uint8_t endpoint, std::span<const std::byte> packet) {
  const unsigned number = endpoint * 2u;
  if (Answer answer = ready(address, number); answer != Answer::kAck) return answer;
  if (number == 0 && !state.in_transfer) return Answer::kNak;
  // The status stage goes against the direction of the data: after IN data the computer sends an
  // OUT packet, which carries nothing to store.
  if (number == 0 && state.data_in) return status_stage(0);
  return take_packet(number, packet);
}

UsbDeviceEnd::Answer Dwc3::take_packet(unsigned number, std::span<const std::byte> packet) {
  Dwc3Endpoint &endpoint = state.endpoints[number];
  if (!endpoint.trb || (number == 0 && type_of(endpoint.trb->control) != kData))
    return endpoint.trb ? Answer::kNak : not_ready(number, number == 0 ? kDataStage : kNoStage);
  if (packet.size() > max_packet(endpoint)) {
    violation("an endpoint is configured for smaller packets than its descriptor says");
    return Answer::kNone;
  }
  // The packet isn't taken in part. The computer has to send it again.
  if (packet.size() > left(endpoint)) return Answer::kNak;
  if (!bus_.write(buffer(*endpoint.trb) + endpoint.moved, packet)) {
    violation("there is no memory for received data");
    return Answer::kNone;
  }
  endpoint.moved += uint32_t(packet.size());
  // An empty packet is short too. For packets of 512 bytes and a buffer of 1024, two full ones
  // finish the descriptor because it is full, while 512 and then 100 finish it as short.
  const bool short_packet = packet.size() < max_packet(endpoint);
  if (short_packet || !left(endpoint)) finish_trb(number, short_packet);
  return Answer::kAck;
}

UsbDeviceEnd::Answer Dwc3::in(uint8_t address, uint8_t endpoint, std::vector<std::byte> &packet) {
  const unsigned number = endpoint * 2u + 1;
  // Cleared first, so that a refusal never carries data of an earlier packet.
  packet.clear();
  if (Answer answer = ready(address, number); answer != Answer::kAck) return answer;
  if (number == 1 && !state.in_transfer) return Answer::kNak;
  if (number == 1 && !state.data_in) return status_stage(1);
  return give_packet(number, packet);
}

// A packet may be assembled from the buffers of a chain of descriptors.
UsbDeviceEnd::Answer Dwc3::give_packet(unsigned number, std::vector<std::byte> &packet) {
  Dwc3Endpoint &endpoint = state.endpoints[number];
  if (!endpoint.trb || (number == 1 && type_of(endpoint.trb->control) != kData))
    return endpoint.trb ? Answer::kNak : not_ready(number, number == 1 ? kDataStage : kNoStage);
  const uint32_t longest = max_packet(endpoint);
  for (bool more = true; more && endpoint.trb;) {
    // The loop goes on only while the packet is below its longest size, so the subtraction can't
    // wrap. For 512 bytes, a chained buffer of 31 is followed by 481 from the next one, which
    // keeps its place in `moved` for the next packet.
    const size_t before = packet.size(), size = std::min<size_t>(longest - before, left(endpoint));
    packet.resize(before + size);
    if (!bus_.read(buffer(*endpoint.trb) + endpoint.moved, std::span(packet).subspan(before))) {
      violation("there is no memory where data to send should be");
      return Answer::kNone;
    }
    endpoint.moved += uint32_t(size);
    // Decided before finish_trb(), which replaces the descriptor with the next one or with none.
    more = endpoint.trb->control & kChain && packet.size() < longest;
    if (!left(endpoint)) finish_trb(number, false);
  }
  return Answer::kAck;
}

}  // namespace tarn::simboard
