// See usb_host.h.
#include "tests/board/usb/usb_host.h"

namespace tarn {

using simboard::kMillisecond;
using simboard::UsbComputer;

namespace {

// Plays a computer at the board's device port by giving transfers to a simulated one and letting
// the board's time run until they finish. Control, in and out transfers all go through `run`,
// which waits for the result or gives up. Callbacks keep `present_` up to date as the device comes
// and goes. `enumerate` must succeed before `in`, `out` or `say` is used, because it finds the
// bulk endpoints they need.
Bytes bytes_of(std::string_view text) {
  auto bytes = std::as_bytes(std::span(text));
  return {bytes.begin(), bytes.end()};
}

}  // namespace

// The callbacks are set before plugging in, so a device that appears at once isn't missed. They
// capture `this`, so the destructor has to clear them.
UsbHost::UsbHost(Session &session, simboard::UsbSpeed fastest)
    : session_(session), computer_(std::make_shared<UsbComputer>(fastest)) {
  computer_->attached = [this](simboard::UsbSpeed) { present_ = true; };
  computer_->detached = [this] { present_ = false; };
  plug_in();
}

// The computer is shared and may outlive this object, so no callback may keep pointing here.
UsbHost::~UsbHost() {
  unplug();
  computer_->attached = nullptr;
  computer_->detached = nullptr;
}

bool UsbHost::enumerate(Nanoseconds patience) {
  constexpr uint8_t kAddress = 7, kSetAddress = 5, kSetConfiguration = 9;
  for (Nanoseconds waited = 0; !present_ && waited < patience; waited += kMillisecond) session_.run_for(kMillisecond);
  // A new device answers at address 0. Only after it has accepted address 7 may the computer
  // switch, or this request would go to the wrong address. `patience` limits just the wait for the
  // device, not the requests.
  if (!present_ || !control(0, kSetAddress, kAddress, 0).done()) return false;
  computer_->set_address(kAddress);
  find_endpoints();
  return control(0, kSetConfiguration, 1, 0).done();
}

void UsbHost::find_endpoints() {
  constexpr uint8_t kGetDescriptor = 6, kEndpoint = 5, kBulk = 2;
  constexpr uint16_t kConfiguration = 0x200;
  const Bytes all = control(UsbComputer::kIn, kGetDescriptor, kConfiguration, 0, 1024).data;
  auto byte = [&](size_t at) { return std::to_integer<uint8_t>(all[at]); };
  in_ = out_ = 0;
  // Each descriptor starts with its length and its type, so adding the length leads to the next
  // one. A length of zero would loop forever and ends the walk. For example, 07 05 81 02 is a bulk
  // endpoint with address 0x81, which goes to `in_`. Later bulk endpoints of the same direction
  // are ignored.
  for (size_t at = 0; at + 4 <= all.size() && byte(at); at += byte(at)) {
    if (byte(at + 1) != kEndpoint || byte(at + 3) != kBulk) continue;
    uint8_t &kept = byte(at + 2) & UsbComputer::kIn ? in_ : out_;
    if (!kept) kept = byte(at + 2);
  }
}

UsbHost::Reply UsbHost::control(uint8_t type, uint8_t request, uint16_t value, uint16_t index, uint16_t length,
                                std::string_view data) {
  if (!data.empty()) length = uint16_t(data.size());
  return run({.setup = simboard::setup_packet(type, request, value, index, length),
              .data = bytes_of(data),
              .length = data.empty() ? length : size_t(0)},
             5 * kSecond);
}

UsbHost::Reply UsbHost::in(size_t length, Nanoseconds patience) {
  return run({.endpoint = in_, .length = length}, patience);
}

UsbHost::Reply UsbHost::out(std::string_view data, Nanoseconds patience) {
  return run({.endpoint = out_, .data = bytes_of(data)}, patience);
}

void UsbHost::sleep(Nanoseconds time) {
  computer_->suspend(true);
  session_.run_for(time);
  computer_->suspend(false);
}

UsbHost::Reply UsbHost::run(UsbComputer::Transfer transfer, Nanoseconds patience) {
  static uint64_t last_id = 0;
  struct Outcome {
    bool over = false;
    Reply reply;
  };
  // The callback shares ownership of the outcome, so a call that comes after this function has
  // returned still writes to valid memory. On a timeout without a callback, the caller gets the
  // default reply: failed, with no data.
  auto outcome = std::make_shared<Outcome>();
  transfer.id = ++last_id;
  transfer.finished = [outcome](Result result, Bytes data) { *outcome = {true, {result, std::move(data)}}; };
  const uint64_t id = transfer.id;
  computer_->submit(std::move(transfer));
  constexpr Nanoseconds kLook = kMillisecond / 4;
  for (Nanoseconds waited = 0; !outcome->over && waited < patience; waited += kLook) session_.run_for(kLook);
  if (!outcome->over) computer_->cancel(id);
  return outcome->reply;
}

std::string UsbHost::say(std::string_view line) {
  EXPECT_TRUE(out(line).done());
  return in(64).text();
}

std::string command_block(uint32_t tag, uint32_t length, bool in, std::string_view command) {
  std::string block = "USBC";
  for (uint32_t number : {tag, length})
    for (int shift = 0; shift < 32; shift += 8) block += char(number >> shift);
  block += char(in ? 0x80 : 0), block += char(0), block += char(command.size());
  // The block is 31 bytes: 15 for the header and 16 for the command. A command of 6 bytes gets 10
  // zeros. The command is appended before `block.size()` is evaluated, which C++17 guarantees.
  // Over 16 bytes, the subtraction would wrap around.
  return (block += command).append(31 - block.size(), '\0');
}

}  // namespace tarn
