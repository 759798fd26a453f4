// See usb_computer.h.
#include "simboard/media/usb/usb_computer.h"

#include <algorithm>
#include <utility>

namespace tarn::simboard {

namespace {

// Carries out transfers as single transactions with the device. `submit` only queues; the work is
// done in `attend`, which first follows the plug and a wanted reset, then applies suspension, and
// then moves the front transfer of each endpoint until none gets any further. `exchange` chooses
// between a control transfer, with its stages, and a plain one; `advance` ends a transfer
// according to the answer. Callbacks run inside these calls and may submit again, so a transfer
// leaves its queue before its callback runs.
constexpr Nanoseconds kSettlingTime = 100 * kMillisecond, kResetTime = 50 * kMillisecond;
constexpr unsigned kAttempts = 3;  // to reach a device that doesn't answer
constexpr size_t kControlPacket = 64;

}  // namespace

void UsbComputer::submit(Transfer transfer) {
  Running running{std::move(transfer)};
  if (!running.setup) running.stage = Stage::kData;
  queues_[running.endpoint].push_back(std::move(running));
}

void UsbComputer::cancel(uint64_t id) {
  for (auto &[endpoint, queue] : queues_) {
    auto found = std::ranges::find(queue, id, &Running::id);
    if (found == queue.end()) continue;
    Running transfer = std::move(*found);
    queue.erase(found);
    // An empty queue must not stay in the map, because `attend` takes the front of a queue without
    // asking. The erasure invalidates the loop's iterator, hence the return after the callback.
    if (queue.empty()) queues_.erase(transfer.endpoint);
    if (transfer.finished) transfer.finished(Result::kFailed, {});
    return;
  }
}

void UsbComputer::give_up_all() {
  // The member is emptied before the first callback, so a transfer submitted by a callback lands
  // in the new map and isn't given up with the others.
  for (auto &[endpoint, queue] : std::exchange(queues_, {}))
    for (Running &transfer : queue)
      if (transfer.finished) transfer.finished(Result::kFailed, {});
}

void UsbComputer::reset_bus() {
  // Only a request: `look_at_plug` carries it out at the next `attend`. Until then the flag also
  // stops the loop in `attend`, so new transfers wait for the reset.
  wants_reset_ = true;
  give_up_all();
}

void UsbComputer::restart() {
  present_ = suspended_ = false;
  seen_at_.reset();
  give_up_all();
}

// Detects when a device is connected or disconnected. A new device must stay connected for a while before it is reset
// and used.
void UsbComputer::look_at_plug(UsbDeviceEnd &device, Nanoseconds now) {
  if (!device.is_connected()) {
    seen_at_.reset();
    if (!std::exchange(present_, false)) return;
    give_up_all();
    if (detached) detached();
    return;
  }
  // Example: a device first seen at 20 ms is reset and announced at 120 ms at the earliest, and
  // gets its first transaction from 170 ms. If it vanishes before it is announced, `detached`
  // isn't called.
  if (!seen_at_) seen_at_ = now;
  const bool fresh = !present_ && now >= *seen_at_ + kSettlingTime;
  if (!fresh && !(present_ && wants_reset_)) return;
  wants_reset_ = suspended_ = false;
  address_ = 0;
  speed_ = device.reset_bus(fastest_);
  ready_at_ = now + kResetTime;
  present_ = true;
  if (fresh && attached) attached(speed_);
}

Nanoseconds UsbComputer::attend(UsbDeviceEnd &device, Nanoseconds now) {
  look_at_plug(device, now);
  if (!present_) return seen_at_ ? *seen_at_ + kSettlingTime : now + kMillisecond;
  if (now < ready_at_) return ready_at_;
  if (wants_suspended_ != suspended_) {
    suspended_ = wants_suspended_;
    suspended_ ? device.suspend() : device.resume();
  }
  for (bool moving = !suspended_; moving;) {
    moving = false;
    std::vector<uint8_t> endpoints;  // copied, because finished transfers may submit new ones
    for (auto &[endpoint, queue] : queues_) endpoints.push_back(endpoint);
    for (uint8_t endpoint : endpoints) {
      auto found = queues_.find(endpoint);
      if (found != queues_.end() && !wants_reset_) moving |= advance(device, found->second.front());
    }
  }
  return now + kMillisecond / 8;
}

bool UsbComputer::advance(UsbDeviceEnd &device, Running &transfer) {
  bool complete = false;
  Answer answer = exchange(device, transfer, complete);
  if (answer == Answer::kNak) return false;
  // The first two silences return true, so that the packet is tried again at once; the third fails
  // the transfer. Only an acknowledgement clears the count, a NAK doesn't.
  if (answer == Answer::kNone && ++transfer.silence < kAttempts) return true;
  if (answer == Answer::kAck) transfer.silence = 0;
  if (answer == Answer::kAck && !complete) return true;
  Running over = std::move(transfer);
  auto queue = queues_.find(over.endpoint);
  queue->second.pop_front();
  if (queue->second.empty()) queues_.erase(queue);
  Result result = answer == Answer::kAck     ? Result::kDone
                  : answer == Answer::kStall ? Result::kStalled
                                             : Result::kFailed;
  if (over.finished) over.finished(result, std::move(over.data));
  return true;
}

UsbComputer::Answer UsbComputer::exchange(UsbDeviceEnd &device, Running &transfer, bool &complete) {
  if (transfer.setup) return control(device, transfer, complete);
  return data(device, transfer, transfer.endpoint, speed_ == UsbSpeed::kHigh ? 512 : 64, complete);
}

UsbComputer::Answer UsbComputer::control(UsbDeviceEnd &device, Running &transfer, bool &complete) {
  const bool in = (transfer.setup->front() & std::byte(kIn)) != std::byte(0);
  const bool has_data = in ? transfer.length : transfer.data.size();
  if (transfer.stage == Stage::kSetup) {
    Answer answer = device.setup(address_, *transfer.setup);
    if (answer == Answer::kAck) transfer.stage = has_data ? Stage::kData : Stage::kStatus;
    return answer;
  }
  if (transfer.stage == Stage::kData) {
    bool data_complete = false;
    Answer answer = data(device, transfer, in ? kIn : 0, kControlPacket, data_complete);
    if (data_complete) transfer.stage = Stage::kStatus;
    return answer;
  }
  std::vector<std::byte> nothing;
  // The status stage runs against the direction of the data: reading a descriptor ends with an
  // empty OUT packet, a request without data with an empty IN packet.
  Answer answer = in && has_data ? device.out(address_, 0, {}) : device.in(address_, 0, nothing);
  complete = answer == Answer::kAck;
  return answer;
}

UsbComputer::Answer UsbComputer::data(UsbDeviceEnd &device, Running &transfer, uint8_t endpoint, size_t longest,
                                      bool &complete) {
  if (endpoint & kIn) {
    std::vector<std::byte> packet;
    Answer answer = device.in(address_, endpoint & ~kIn, packet);
    if (answer != Answer::kAck) return answer;
    if (transfer.data.size() + packet.size() > transfer.length) return Answer::kNone;  // more data than requested
    transfer.data.insert(transfer.data.end(), packet.begin(), packet.end());
    // Example with packets of 64 bytes and a `length` of 256: a device that has 100 bytes sends 64
    // and 36, and the short packet ends the transfer.
    complete = packet.size() < longest || transfer.data.size() == transfer.length;
    return answer;
  }
  auto packet = std::span(transfer.data).subspan(transfer.moved);
  packet = packet.first(std::min(longest, packet.size()));
  Answer answer = device.out(address_, endpoint, packet);
  if (answer != Answer::kAck) return answer;
  // Counted only when acknowledged, so the same bytes go out again after a NAK. Empty data still
  // makes one empty packet.
  transfer.moved += packet.size();
  complete = transfer.moved == transfer.data.size();
  return answer;
}

}  // namespace tarn::simboard
