// See scmi_server.h.
#include "simboard/firmware/scmi_server.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace tarn::simboard {

namespace {

// Turns the bytes of a request into a query or change of the simulated clocks, reset domains and
// supplies, and builds the bytes of the response. `answer` splits the header and hands the payload
// to the handler of its protocol; `Response::take` then puts the handler's status behind the
// echoed header. The handlers work on the server's shared `state` and read the whole payload
// before they look up a resource, so a request of the wrong length changes nothing.
// `serve_channel` wraps `answer` for shared memory, and `ScmiDoorbell::call` runs it on the
// channel that `open_channel` has marked as free.
enum Status : int32_t {
  kSuccess = 0,
  kNotSupported = -1,
  kInvalidParameters = -2,
  kDenied = -3,
  kNotFound = -4,
  kOutOfRange = -5,
  kProtocolError = -10,
};

enum Protocol : uint32_t { kClockProtocol = 0x14, kResetProtocol = 0x16, kVoltageProtocol = 0x17 };

// Reads the 32-bit words of a request one after the other. A request must have exactly the words that it needs: see
// `exact`.
class Words {
 public:
  explicit Words(ScmiServer::Message payload) : payload_(payload) {}
  // A missing word reads as 0 and is remembered in `complete_`, so a handler can take all its
  // words first and check once with `exact`. Until then, the 0 must not be taken for a real value.
  uint32_t take() {
    if (payload_.size() < 4) {
      complete_ = false;
      return 0;
    }
    uint32_t word;
    // Copied, because the payload may start at an address that is not aligned for a 32-bit load.
    std::memcpy(&word, payload_.data(), 4);
    payload_ = payload_.subspan(4);
    return word;
  }
  // Both halves are needed: a missing word clears `complete_`, while surplus words or a tail of 1
  // to 3 bytes leave the payload non-empty.
  bool exact() const { return complete_ && payload_.empty(); }

 private:
  ScmiServer::Message payload_;
  bool complete_ = true;
};

// A response. After an error, it has only the header and the status.
class Response {
 public:
  // The success is a placeholder that keeps bytes 4 to 7 for the status. Handlers can append their
  // values behind it before the outcome is known.
  explicit Response(uint32_t header) { word(header).word(kSuccess); }
  Response &word(uint32_t value) {
    auto bytes = std::as_bytes(std::span(&value, 1));
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    return *this;
  }
  // The field has a fixed size of 16 bytes. At most 15 characters are copied, so it ends with a
  // zero even if the name is longer.
  Response &name(std::string_view text) {
    char field[16] = {};
    text.copy(field, sizeof(field) - 1);
    auto bytes = std::as_bytes(std::span(field));
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    return *this;
  }
  ScmiServer::Reply take(Status status) {
    // Drops the values that a handler appended before it failed; 8 bytes are the header and the
    // status.
    if (status) bytes_.resize(8);
    std::memcpy(&bytes_[4], &status, 4);
    // The bytes are moved out, so a response can be taken only once.
    return std::move(bytes_);
  }

 private:
  ScmiServer::Reply bytes_;
};

template <class Resources>
auto *find(Resources &resources, uint32_t number) {
  // A resource's number is its index, so the order of the vectors in the state is the numbering
  // that callers see. The pointer holds only while the vector is not resized.
  return number < resources.size() ? &resources[number] : nullptr;
}

enum Rounding : uint32_t { kDown = 0, kUp = 1, kClosest = 2 };

// The rate closest to `wanted` that an integer divider can make from the source: below it, above it or either, as
// `rounding` says.
uint64_t divided_rate(uint64_t source, uint64_t wanted, uint32_t rounding) {
  // Rounding the divisor down gives the nearest rate that is not too low, and the next divisor
  // gives the one below. For a source of 100 and a wanted rate of 30, the divisors 3 and 4 give 33
  // and 25; the closest is 33. `wanted` must not be 0. If it exceeds the source, the divisor would
  // be 0 and is raised to 1.
  uint64_t low_divisor = std::max<uint64_t>(source / wanted, 1);
  uint64_t above = source / low_divisor;
  if (above == wanted) return wanted;
  uint64_t below = source / (low_divisor + 1);
  if (rounding == kUp) return above;
  // `above` is less than `wanted` only when more than the source is wanted. For 150 from a source
  // of 100, the answer is then 100 and not 50.
  if (rounding == kDown) return above < wanted ? above : below;
  auto distance = [&](uint64_t rate) { return rate > wanted ? rate - wanted : wanted - rate; };
  // On a tie, the higher rate wins.
  return distance(above) <= distance(below) ? above : below;
}

// Stores the rate that the divider really makes, so a later query can return another rate than the
// one requested. A clock with a fixed rate is refused in the same way as a denied one.
Status set_rate(ScmiState::Clock &clock, uint32_t flags, uint64_t rate) {
  constexpr uint32_t kAsynchronous = 1;
  if (clock.denied || !clock.source) return kDenied;
  if (flags & kAsynchronous) return kNotSupported;
  if (!rate) return kInvalidParameters;
  // Bits 2 and 3 of the flags select the rounding: flags of 8 give 2, which is `kClosest`.
  clock.rate = divided_rate(clock.source, rate, flags >> 2 & 3);
  return kSuccess;
}

Status clock_message(ScmiState &state, bool version3, uint32_t message, Words in, Response &out) {
  enum : uint32_t { kVersion = 0, kAttributes = 1, kClockAttributes = 3, kRateSet = 5, kRateGet = 6, kConfigSet = 7 };
  if (message == kVersion || message == kAttributes) {
    if (!in.exact()) return kProtocolError;
    out.word(message == kVersion ? version3 ? 0x30000 : 0x10000 : uint32_t(state.clocks.size()));
    return kSuccess;
  }
  // Unknown messages are refused before their payload is read, so its length does not affect the
  // answer.
  if (message != kClockAttributes && message != kRateSet && message != kRateGet && message != kConfigSet)
    return kNotSupported;
  // The order of the takes is the layout of the request. `kRateSet` has flags, number, low half
  // and high half; `kConfigSet` has number and value; the other two have only the number.
  uint32_t flags = message == kRateSet ? in.take() : 0;
  uint32_t number = in.take();
  uint64_t value = message == kRateSet || message == kConfigSet ? in.take() : 0;
  if (message == kRateSet) value |= uint64_t(in.take()) << 32;
  // The word is taken only in version 3. A version 1 request that has it, or a version 3 request
  // that lacks it, therefore fails at `exact`.
  if (message == kConfigSet && version3 && in.take()) return kInvalidParameters;  // the extended configuration
  if (!in.exact()) return kProtocolError;
  ScmiState::Clock *clock = find(state.clocks, number);
  if (!clock) return kNotFound;
  switch (message) {
    case kClockAttributes:
      out.word(clock->on).name(clock->name);
      if (version3) out.word(10);  // how long it takes to switch the clock on
      return kSuccess;
    case kRateSet: return set_rate(*clock, flags, value);
    case kRateGet: out.word(uint32_t(clock->rate)).word(uint32_t(clock->rate >> 32)); return kSuccess;
    default:
      if (value > 1) return kInvalidParameters;
      if (clock->denied) return kDenied;
      // Switching off a clock that is still needed reports success, but the clock stays on.
      clock->on = value || clock->needed;
      return kSuccess;
  }
}

Status reset_message(ScmiServer &server, uint32_t message, Words in, Response &out) {
  ScmiState &state = server.state;
  enum : uint32_t { kVersion = 0, kAttributes = 1, kDomainAttributes = 3, kReset = 4 };
  enum : uint32_t { kAutonomous = 1, kAssert = 2 };
  if (message == kVersion || message == kAttributes) {
    if (!in.exact()) return kProtocolError;
    out.word(message == kVersion ? 0x10000 : uint32_t(state.resets.size()));
    return kSuccess;
  }
  if (message != kDomainAttributes && message != kReset) return kNotSupported;
  uint32_t number = in.take(), flags = message == kReset ? in.take() : 0;
  uint32_t reset_state = message == kReset ? in.take() : 0;
  if (!in.exact()) return kProtocolError;
  ScmiState::ResetDomain *domain = find(state.resets, number);
  if (!domain) return kNotFound;
  // A denied domain refuses its attributes too, whereas a denied clock can still be read.
  if (domain->denied) return kDenied;
  if (message == kDomainAttributes) {
    out.word(0).word(0).name(domain->name);
    return kSuccess;
  }
  // Flags of 0 release the line, 1 is an autonomous reset and 2 asserts it. Both bits together, 3,
  // are refused here.
  if (reset_state || flags > kAssert) return kInvalidParameters;
  domain->asserted = flags == kAssert;  // an autonomous reset ends by itself
  // A release does not call the function. `asserted` is set beforehand, so the function sees the
  // new state.
  if (flags && server.peripheral_reset) server.peripheral_reset(domain->name);
  return kSuccess;
}

Status voltage_message(ScmiState &state, uint32_t message, Words in, Response &out) {
  enum : uint32_t {
    kVersion = 0,
    kAttributes = 1,
    kDomainAttributes = 3,
    kConfigSet = 5,
    kConfigGet = 6,
    kLevelSet = 7,
    kLevelGet = 8,
  };
  constexpr uint32_t kOn = 7;
  if (message == kVersion || message == kAttributes) {
    if (!in.exact()) return kProtocolError;
    out.word(message == kVersion ? 0x10000 : uint32_t(state.supplies.size()));
    return kSuccess;
  }
  if (message != kDomainAttributes && (message < kConfigSet || message > kLevelGet)) return kNotSupported;
  uint32_t number = in.take();
  uint32_t flags = message == kLevelSet ? in.take() : 0;
  uint32_t value = message == kConfigSet || message == kLevelSet ? in.take() : 0;
  if (!in.exact()) return kProtocolError;
  ScmiState::Supply *supply = find(state.supplies, number);
  if (!supply) return kNotFound;
  switch (message) {
    case kDomainAttributes: out.word(0).name(supply->name); return kSuccess;
    case kConfigSet:
      if (value && value != kOn) return kInvalidParameters;
      supply->on = value;
      return kSuccess;
    case kConfigGet: out.word(supply->on ? kOn : 0); return kSuccess;
    case kLevelSet:
      if (flags) return kInvalidParameters;
      // The level must be exactly one of the list; it is not rounded. The word is compared as a
      // signed number, so 0xffffffff means -1.
      if (std::ranges::find(supply->levels, int32_t(value)) == supply->levels.end()) return kOutOfRange;
      supply->level = int32_t(value);
      return kSuccess;
    default: out.word(uint32_t(supply->level)); return kSuccess;
  }
}

// The header of a channel in shared memory.
struct Channel {
  // Six words make 24 bytes, which leaves 104 bytes for the message in a channel of 0x80 bytes.
  // The struct is copied to and from shared memory as it is, so its layout must not change.
  uint32_t reserved, status, reserved1[2], flags, length;
};
constexpr uint32_t kFree = 1, kError = 2;

}  // namespace

const ScmiState::Clock *ScmiServer::clock(std::string_view name) const {
  auto found = std::ranges::find(state.clocks, name, &ScmiState::Clock::name);
  return found == state.clocks.end() ? nullptr : &*found;
}

uint64_t ScmiServer::clock_rate(std::string_view name) const {
  const ScmiState::Clock *found = clock(name);
  return found && found->on ? found->rate : 0;
}

ScmiServer::Reply ScmiServer::answer(Message request) {
  if (request.size() < 4) return {};
  uint32_t header = Words(request.first(4)).take();
  Words words(request.subspan(4));
  Response out(header);
  // For example, the header 0x5006 has message 6, type 0 and protocol 0x14, so it asks for the
  // rate of a clock.
  uint32_t message = header & 0xff, type = header >> 8 & 3, protocol = header >> 10 & 0xff;
  Status status = type ? kProtocolError : kNotSupported;
  if (!type && protocol == kClockProtocol) status = clock_message(state, clock_version3, message, words, out);
  if (!type && protocol == kResetProtocol) status = reset_message(*this, message, words, out);
  if (!type && protocol == kVoltageProtocol) status = voltage_message(state, message, words, out);
  return out.take(status);
}

void ScmiServer::open_channel(std::span<std::byte> channel) {
  Channel head{};
  head.status = kFree;
  std::memcpy(channel.data(), &head, sizeof(head));
}

// Changes a copy of the channel's header and writes it back last, after the response is in place.
// The channel must be large enough for that header.
void ScmiServer::serve_channel(std::span<std::byte> channel) {
  Channel head;
  std::memcpy(&head, channel.data(), sizeof(head));
  auto message = channel.subspan(sizeof(head));
  Reply reply;
  // Ringing without a request, or with one that is invalid, is answered with an error.
  if (!(head.status & (kFree | kError)) && head.length <= message.size()) reply = answer(message.first(head.length));
  // A request too short for its own header gives an empty reply, and ends here as well. The
  // message area then keeps its old bytes.
  if (reply.empty() || reply.size() > message.size()) {
    head.status |= kFree | kError;
  } else {
    std::ranges::copy(reply, message.begin());
    head.length = uint32_t(reply.size());
    head.status |= kFree;
  }
  // The exchange makes a fault strike once, even if the channel held no valid request. It changes
  // only the channel's header, after the normal outcome has been entered.
  switch (std::exchange(state.next_fault, ScmiFault::kNone)) {
    case ScmiFault::kNone: break;
    case ScmiFault::kStaysBusy: head.status &= ~kFree; break;
    case ScmiFault::kChannelError: head.status |= kError; break;
    case ScmiFault::kNoStatus: head.length = 4; break;
    case ScmiFault::kLengthZero: head.length = 0; break;
  }
  std::memcpy(channel.data(), &head, sizeof(head));
}

Outcome ScmiDoorbell::call(CallRegisters &x) {
  if (uint32_t(x[0]) != kFunction) return Outcome::kNotMine;
  server_.serve_channel(channel());
  // Register x0 says only that the doorbell was received; errors are reported in the channel.
  x[0] = 0;
  return Outcome::kReturn;
}

}  // namespace tarn::simboard
