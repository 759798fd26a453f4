// See ethernet_mac.h.
#include "simboard/soc/network/ethernet_mac.h"

#include <array>
#include <cstring>

namespace tarn::simboard {

namespace {

// Models the Ethernet controller's registers, its management transfers and the DMA that carries
// frames between guest memory and a Network. Work happens inside register accesses and attend: a
// write to the transmit tail sends what the ring offers, while arriving frames pass the filter
// into state.fifo and go from there through store into the receive ring. Frames get through only
// while passes_frames holds. After a software reset, writes are refused until a read of kDmaMode
// finds it over. Ring lists and lengths must be set before the DMA starts, since write_running
// refuses to change them afterwards.
enum Register : uint32_t {
  kMacConfiguration = 0x000,
  kPacketFilter = 0x008,
  kReceiveQueueControl0 = 0x0a0,
  kVersion = 0x110,
  kFeature0 = 0x11c,
  kFeature1 = 0x120,
  kFeature2 = 0x124,
  kMdioAddress = 0x200,
  kMdioData = 0x204,
  kAddress0High = 0x300,
  kAddress0Low = 0x304,
  kTransmitQueueMode = 0xd00,
  kTransmitQueueDebug = 0xd08,
  kReceiveQueueMode = 0xd30,
  kReceiveQueueDebug = 0xd38,
  kDmaMode = 0x1000,
  kChannelControl = 0x1100,
  kTransmitControl = 0x1104,
  kReceiveControl = 0x1108,
  kTransmitListHigh = 0x1110,
  kTransmitList = 0x1114,
  kReceiveListHigh = 0x1118,
  kReceiveList = 0x111c,
  kTransmitTail = 0x1120,
  kReceiveTail = 0x1128,
  kTransmitRingLength = 0x112c,
  kReceiveRingLength = 0x1130,
  kCurrentTransmitDescriptor = 0x1144,
  kCurrentReceiveDescriptor = 0x114c,
  kChannelStatus = 0x1160,
};

constexpr uint32_t kReceiverOn = 1 << 0, kTransmitterOn = 1 << 1, kFullDuplex = 1 << 13, kSpeed100 = 1 << 14;
constexpr uint32_t kNotGigabit = 1 << 15, kStripPadding = 1 << 20, kStripChecksum = 1 << 21;
constexpr uint32_t kPromiscuous = 1 << 0, kPassAllMulticast = 1 << 4;
constexpr uint32_t kMdioBusy = 1 << 0, kMdioClause45 = 1 << 1, kMdioOperation = 3 << 2, kMdioRead = 3 << 2;
constexpr uint32_t kMdioWrite = 1 << 2;
constexpr uint32_t kSoftwareReset = 1 << 0, kStart = 1 << 0;
constexpr uint32_t kQueueEnabled = 2 << 2, kHardwareFlowControl = 1 << 7;
constexpr uint32_t kOwn = 1u << 31, kFirst = 1 << 29, kLast = 1 << 28, kBufferValid = 1 << 24, kLength = 0x7fff;

constexpr uint32_t kBusWidth = 8, kFifoSize = 16384;
constexpr uint32_t kFeatures1 = 7 << 6 | 7;  // 128 << 7 bytes for each direction
// Frame sizes leave out the checksum: 60 bytes and 4 of checksum make Ethernet's minimum of 64.
constexpr size_t kHeader = 14, kAddresses = 12, kShortestFrame = 60, kLongestFrame = 1518, kChecksum = 4;
constexpr unsigned kMainClock = 1, kTransmitClock = 8, kReceiveClock = 10;
constexpr uint32_t kClockRegister = 0x7f0;
constexpr Nanoseconds kResetTime = 20 * kMicrosecond;
constexpr Nanoseconds kMdioTime = 64 * 400;  // bits of a frame at 2.5 MHz

Frame padded(Frame frame) {
  if (frame.size() < kShortestFrame) frame.resize(kShortestFrame);
  return frame;
}

// The field is big-endian: bytes 08 00 give 0x0800. The frame must hold a whole header, which
// receive ensures before it queues one.
uint16_t type_of(const Frame &frame) {
  return uint16_t(std::to_integer<unsigned>(frame[kAddresses]) << 8 | std::to_integer<unsigned>(frame[kAddresses + 1]));
}

}  // namespace

// Copied to and from guest memory as raw bytes, so the order and size of these four words are the
// ring's format, and stride counts on their 16 bytes.
struct EthernetMac::Descriptor {
  uint32_t buffer, second_buffer, length, control;
};

// When attend is next due depends on the network, so the clock must hear of the change.
void EthernetMac::plug_into(std::shared_ptr<Network> network) {
  network_ = std::move(network);
  clock_.alarm_changed();
}

void EthernetMac::reset(Reset kind) {
  // The transceiver lives in state but is a separate chip: it is set aside while the rest is
  // cleared, and only a power-on restarts it.
  EthernetPhy phy = state.phy;
  if (kind == Reset::kPowerOn) phy.power_on(clock_.now());
  state = {};
  state.phy = phy;
  if (network_) network_->restart();
}

// Shares ownership of the network, so a saved state keeps it alive and restore plugs the same one
// in again, even if another has replaced it since.
struct SavedEthernetMac {
  EthernetMacState state;
  std::shared_ptr<Network> network;
};

std::any EthernetMac::save() const { return SavedEthernetMac{state, network_}; }

void EthernetMac::restore(const std::any &saved) {
  const auto &from = std::any_cast<const SavedEthernetMac &>(saved);
  state = from.state;
  network_ = from.network;
  if (network_) network_->restart();
}

uint32_t EthernetMac::reg(uint32_t offset) const {
  auto found = state.registers.find(offset);
  return found == state.registers.end() ? 0 : found->second;
}

bool EthernetMac::clock_runs(unsigned bit) const {
  return rcc_.bit(wiring ? wiring->rcc_register : kClockRegister, bit);
}

// The receive clock comes from the transceiver, through pins that the system controller must connect.
bool EthernetMac::has_receive_clock() const {
  return clock_runs(kReceiveClock) && (syscfg_.read(kInterfaceRegister, 4) & kInterfaceMask) == kRgmii;
}

// Speed and duplex of the MAC must be those of the link, and the transceiver must delay the clocks to match the data.
bool EthernetMac::passes_frames() const {
  EthernetPhy::Link link = state.phy.link(clock_.now());
  uint32_t configuration = reg(kMacConfiguration);
  // With kNotGigabit clear the speed is 1000, whatever kSpeed100 says; only when it is set does
  // kSpeed100 choose between 100 and 10.
  unsigned speed = !(configuration & kNotGigabit) ? 1000 : configuration & kSpeed100 ? 100 : 10;
  return link.speed == speed && link.full_duplex == ((configuration & kFullDuplex) != 0) &&
         state.phy.clocks_delayed() && has_receive_clock() && clock_runs(kTransmitClock) && network_;
}

// ---------------------------------------------------------------------------------------------------- registers

uint32_t EthernetMac::read(uint32_t offset, unsigned) {
  // Takes in the frames that are due first, so that the queue's fill level and the current
  // descriptor are up to date in the answer.
  attend();
  switch (offset) {
    case kVersion: return 0x3152;
    case kFeature1: return kFeatures1;
    case kFeature0:
    case kFeature2:
    case kTransmitQueueDebug: return 0;
    // The number of queued frames is in the upper half: three frames read as 0x00030020.
    case kReceiveQueueDebug: return uint32_t(state.fifo.size()) << 16 | (state.fifo.empty() ? 0 : 2 << 4);
    case kMdioAddress: return reg(offset) | (clock_.now() < state.mdio_busy_until ? kMdioBusy : 0);
    // mdio already has the result when the transfer starts; it stays hidden until the transfer's
    // time is over.
    case kMdioData: return clock_.now() < state.mdio_busy_until ? 0 : state.mdio_result;
    case kDmaMode: {
      // The reset ends only in this read, so the firmware must poll here. Besides the elapsed time
      // it takes both clocks and a clocked transceiver; if one is missing, the bit stays set
      // however long the firmware waits.
      if (state.resetting && clock_.now() >= state.reset_until && has_receive_clock() && clock_runs(kTransmitClock) &&
          state.phy.has_clock(clock_.now()))
        state.resetting = false;
      return reg(offset) | (state.resetting ? kSoftwareReset : 0);
    }
    case kCurrentTransmitDescriptor: return state.transmit_next;
    case kCurrentReceiveDescriptor: return state.receive_next;
  }
  return reg(offset);
}

void EthernetMac::write(uint32_t offset, unsigned width, uint32_t value) {
  if (width != 4) return violation("its registers must be written as whole words", offset);
  attend();
  if (state.resetting) return violation("written while its reset is not over", offset);
  switch (offset) {
    case kFeature0:
    case kFeature1:
    case kFeature2:
    case kVersion: return;
    case kMdioAddress: return mdio(value);
    case kMdioData: state.mdio_result = uint16_t(value); return;
    // Writing a 1 clears that bit; bits written as 0 stay as they are.
    case kChannelStatus: state.registers[offset] &= ~value; return;
    case kDmaMode:
      if (!(value & kSoftwareReset)) break;
      // Registers, queue and ring positions go; the transceiver and a running management transfer
      // are left alone.
      state.registers.clear();
      state.fifo.clear();
      state.transmit_next = state.receive_next = 0;
      state.resetting = true;
      state.reset_until = clock_.now() + kResetTime;
      return;
    case kTransmitQueueMode: value &= ~1u; break;  // the queue is flushed at once
  }
  write_running(offset, value);
}

void EthernetMac::write_running(uint32_t offset, uint32_t value) {
  // Both are taken from the registers before this write, so the write that starts a direction is
  // not itself judged as a change during operation.
  bool sends = reg(kTransmitControl) & kStart, receives = reg(kReceiveControl) & kStart;
  // Writing the same value again is allowed even while the DMA runs.
  bool changes = value != reg(offset);
  if (sends && changes && (offset == kTransmitList || offset == kTransmitRingLength))
    return violation("the transmit ring is changed while the DMA works on it", offset);
  if (receives && changes && (offset == kReceiveList || offset == kReceiveRingLength))
    return violation("the receive ring is changed while the DMA works on it", offset);
  if ((sends || receives) && changes && offset == kChannelControl)
    return violation("the distance of the descriptors is changed while the DMA works on them", offset);
  if ((offset == kTransmitList || offset == kReceiveList || offset == kTransmitTail || offset == kReceiveTail) &&
      value % kBusWidth)
    return violation("a descriptor is not aligned to a bus word", offset);
  if ((offset == kTransmitListHigh || offset == kReceiveListHigh) && value)
    return violation("there is no memory at such a high descriptor address", offset);
  // The mask finds a receiver bit that goes from 0 to 1, so this must come before the register is
  // stored. Rewriting the register with the receiver already on drops nothing.
  if (offset == kMacConfiguration && value & ~reg(offset) & kReceiverOn && network_)
    // Frames that arrived while the receiver was off are lost.
    while (network_->receive(clock_.now())) continue;
  // Stored before the switch, because receive and store read the tail and the other settings back
  // through reg.
  state.registers[offset] = value;
  switch (offset) {
    // A new list address also moves the DMA to the start of that ring.
    case kTransmitList: state.transmit_next = value; break;
    case kReceiveList: state.receive_next = value; break;
    // Only a write to the tail sends, so the transmitter, its queue and its DMA must be on by
    // then.
    case kTransmitTail: transmit(value); break;
    case kReceiveTail:
      state.receive_suspended = false;
      receive();
      break;
    case kReceiveControl:
      // Only a real start lifts the suspension; other changes to this register while receiving
      // leave it in place.
      if (value & kStart && !receives) state.receive_suspended = false;
      break;
  }
  clock_.alarm_changed();
}

void EthernetMac::mdio(uint32_t command) {
  const Nanoseconds now = clock_.now();
  // Without the busy bit the command is only stored and no transfer starts.
  if (!(command & kMdioBusy)) {
    state.registers[kMdioAddress] = command;
    return;
  }
  if (now < state.mdio_busy_until)
    return violation("a transfer to the transceiver is started while another one is running", kMdioAddress);
  state.registers[kMdioAddress] = command & ~kMdioBusy;
  state.mdio_busy_until = now + kMdioTime;
  // 0x00a1000d, for example, reads register 1 of the transceiver at address 5.
  unsigned phy = command >> 21 & 0x1f, number = command >> 16 & 0x1f;
  bool answers = phy == state.phy.address && !(command & kMdioClause45);
  // If no transceiver answers, a read gives all ones, as on an idle management bus.
  if ((command & kMdioOperation) == kMdioRead) state.mdio_result = answers ? state.phy.read(number, now) : 0xffff;
  else if ((command & kMdioOperation) == kMdioWrite && answers) state.phy.write(number, state.mdio_result, now);
}

// ---------------------------------------------------------------------------------------------------- descriptors

uint32_t EthernetMac::stride() const { return sizeof(Descriptor) + (reg(kChannelControl) >> 18 & 7) * kBusWidth; }

// The length register holds the index of the last descriptor, one less than their number. With a
// list at 0x1000, a stride of 16 and a length of 3, the last is at 0x1030, and 0x1000 follows it.
uint32_t EthernetMac::next_descriptor(uint32_t current, uint32_t list, uint32_t length_register) const {
  uint32_t last = list + (reg(length_register) & 0x3ff) * stride();
  return current == last ? list : current + stride();
}

bool EthernetMac::fetch(uint32_t address, Descriptor &descriptor) {
  if (bus_.read(address, std::as_writable_bytes(std::span(&descriptor, 1)))) return true;
  violation("there is no memory where its descriptor should be");
  return false;
}

void EthernetMac::transmit(uint32_t tail) {
  if (!(reg(kTransmitControl) & kStart) || !(reg(kMacConfiguration) & kTransmitterOn)) return;
  if ((reg(kTransmitQueueMode) & 3 << 2) != kQueueEnabled) return;
  Frame frame;
  // The tail is exclusive: the descriptor it points to is not sent. A descriptor that the firmware
  // still owns also ends the run.
  while (state.transmit_next != tail) {
    Descriptor descriptor;
    if (!fetch(state.transmit_next, descriptor) || !(descriptor.control & kOwn)) return;
    if (descriptor.control & kFirst) frame.clear();
    uint32_t length = descriptor.length & 0x3fff;
    if (!length) return violation("a descriptor without data is to be sent");
    size_t old = frame.size();
    // A frame may be spread over several descriptors; each adds its bytes at the end until one is
    // marked kLast.
    frame.resize(old + length);
    if (!bus_.read(descriptor.buffer, std::span(frame).subspan(old)))
      return violation("there is no memory where a frame to send should be");
    // Clearing kOwn in memory hands the descriptor back to the firmware, so it comes after the
    // data has been read.
    descriptor.control &= ~kOwn;
    bus_.write(state.transmit_next, std::as_bytes(std::span(&descriptor, 1)));
    state.transmit_next = next_descriptor(state.transmit_next, reg(kTransmitList), kTransmitRingLength);
    if (!(descriptor.control & kLast)) continue;
    if (frame.size() < kHeader) return violation("a frame without a whole header is to be sent");
    // A frame that is too long or cannot pass is dropped silently; its descriptors have already
    // gone back as if it had been sent.
    if (passes_frames() && frame.size() <= kLongestFrame) {
      network_->send(padded(std::move(frame)), clock_.now());
    }
    // The frame may have been moved from; clearing it gives the next one a known, empty start.
    frame.clear();
  }
}

bool EthernetMac::accepts(const Frame &frame) const {
  uint32_t filter = reg(kPacketFilter);
  if (filter & kPromiscuous) return true;
  const auto *to = reinterpret_cast<const uint8_t *>(frame.data());
  constexpr std::array<uint8_t, 6> kBroadcast{0xff, 0xff, 0xff, 0xff, 0xff, 0xff};
  if (!memcmp(to, kBroadcast.data(), 6)) return true;
  // The lowest bit of the first byte marks a group address.
  if (to[0] & 1) return filter & kPassAllMulticast;
  // The registers hold the address with its first byte lowest: 02:54:41:52:4e:01 is 0x52415402 in
  // the low one and 0x014e in the lower half of the high one, whose other half is ignored.
  uint32_t low = reg(kAddress0Low), high = reg(kAddress0High);
  return !memcmp(to, &low, 4) && !memcmp(to + 4, &high, 2);
}

// Moves frames from the network into the queue, and from there into memory as long as there are descriptors.
void EthernetMac::receive() {
  const Nanoseconds now = clock_.now();
  // If this is false, the loop still takes frames from the network, but drops them.
  bool takes_frames = listens() && (reg(kReceiveQueueControl0) & 3) && passes_frames();
  for (;;) {
    // Emptying the queue into memory comes first in each round, so the room it frees counts for
    // the next frame.
    while (!state.fifo.empty() && !state.receive_suspended && reg(kReceiveControl) & kStart) {
      if (!store(state.fifo.front())) break;
      state.fifo.pop_front();
    }
    size_t queued = 0;
    for (const Frame &frame : state.fifo) queued += frame.size();
    // Full means that a frame of the greatest length might not fit: with more than 14866 bytes
    // queued, 1518 more would exceed 16384.
    bool full = queued + kLongestFrame > kFifoSize;
    // With flow control the other end waits; without it, what does not fit is lost.
    if (!network_ || (full && takes_frames && reg(kReceiveQueueMode) & kHardwareFlowControl)) return;
    std::optional<Frame> frame = network_->receive(now);
    if (!frame) return;
    if (!takes_frames || full || frame->size() < kHeader) continue;
    // Padding comes before queuing, so the sizes summed above are those of whole frames.
    if (Frame whole = padded(std::move(*frame)); accepts(whole)) state.fifo.push_back(std::move(whole));
  }
}

bool EthernetMac::store(const Frame &received) {
  // Works on a copy, because the original stays at the head of the queue and is tried again if it
  // cannot be stored now.
  Frame frame = received;
  uint32_t configuration = reg(kMacConfiguration);
  const uint16_t type = type_of(frame);
  // Below 0x600 the field is a length, not a type: a 60-byte frame with length 38 is cut to 14 +
  // 38 = 52 bytes. Otherwise, unless the checksum is to be stripped, four zero bytes stand in its
  // place so that the length is right.
  if (type < 0x600 && configuration & kStripPadding && kHeader + type < frame.size()) frame.resize(kHeader + type);
  else if (!(configuration & kStripChecksum)) frame.resize(frame.size() + kChecksum);

  // The size is in bits 1 to 14 and is rounded down to whole bus words: 1522 becomes 1520.
  const uint32_t room = reg(kReceiveControl) >> 1 & 0x3fff & ~(kBusWidth - 1);
  if (!room) {
    violation("its receive buffers have no size");
    return false;
  }
  // A frame that is longer than a buffer continues in the next one. Descriptors for the whole frame must be available.
  std::vector<std::pair<uint32_t, Descriptor>> parts;
  // This first pass only collects descriptors. Memory and receive_next stay untouched until there
  // are enough, so giving up here leaves the ring as it was.
  uint32_t at = state.receive_next;
  for (size_t covered = 0; covered < frame.size(); covered += room) {
    Descriptor descriptor;
    if (at == reg(kReceiveTail)) {  // the descriptor at the tail is not used
      state.receive_suspended = true;
      return false;
    }
    if (!fetch(at, descriptor)) return false;
    // The count stops a frame larger than the whole ring. Descriptors keep kOwn during this pass,
    // so the walk would otherwise meet the first ones again and use them twice.
    if (!(descriptor.control & kOwn) || parts.size() > (reg(kReceiveRingLength) & 0x3ff)) {
      state.receive_suspended = true;
      return false;
    }
    if (!(descriptor.control & kBufferValid)) {
      violation("a receive descriptor has no buffer");
      return false;
    }
    parts.emplace_back(at, descriptor);
    at = next_descriptor(at, reg(kReceiveList), kReceiveRingLength);
  }
  std::span<const std::byte> left(frame);
  for (auto &[address, descriptor] : parts) {
    auto part = left.first(std::min<size_t>(room, left.size()));
    if (!bus_.write(descriptor.buffer, part)) {
      violation("there is no memory where a received frame should go");
      return false;
    }
    left = left.subspan(part.size());
    bool first = address == parts.front().first, last = left.empty();
    // The whole descriptor is replaced: kOwn is gone, and so is the buffer address, which the
    // firmware must fill in again before reuse. Only the last part carries a length, that of the
    // entire frame.
    descriptor = {0, 0, 0, (first ? kFirst : 0) | (last ? kLast | (uint32_t(frame.size()) & kLength) : 0)};
    bus_.write(address, std::as_bytes(std::span(&descriptor, 1)));
  }
  // Moves on only after every part is written; a failure above leaves the position at the frame's
  // first descriptor.
  state.receive_next = at;
  clock_.end_of_wait();
  return true;
}

const char *EthernetMac::at_work() const {
  if (reg(kReceiveControl) & kStart) return "it still receives frames into memory";
  return reg(kTransmitControl) & kStart ? "its transmitter still reads memory" : nullptr;
}

bool EthernetMac::is_in_use() const {
  // Pauses of up to this long between transfers still count as use, so firmware that polls the
  // transceiver does not seem to stop in between. A busy time of 0 means that no transfer has been
  // started.
  constexpr Nanoseconds kBetweenTransfers = 100 * kMillisecond;
  return listens() || (state.mdio_busy_until && clock_.now() < state.mdio_busy_until + kBetweenTransfers);
}

bool EthernetMac::listens() const { return reg(kMacConfiguration) & kReceiverOn; }

Nanoseconds EthernetMac::attend() {
  if (!network_ || !listens()) return Network::kNever;
  // Due frames are taken before asking for the next time, so the answer concerns those still to
  // come.
  receive();
  return network_->next_frame_at(clock_.now());
}

}  // namespace tarn::simboard
