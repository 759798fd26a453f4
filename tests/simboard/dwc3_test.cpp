// The USB device port by itself: a control transfer, and the mistakes of drivers that the controller reports.
#include <cstring>

#include <gtest/gtest.h>

#include "simboard/board.h"
#include "simboard/media/usb/usb_computer.h"

namespace tarn::simboard {
namespace {

// Drives the USB device port through its registers and through descriptors and events in the
// board's RAM, with a simulated computer at the other end of the cable. The fixture powers the
// port, plugs it in and configures endpoints 0 and 1, after which a test starts transfers, lets
// time pass and takes events in the order they were written. One test walks through a control
// transfer, and the other makes one driver mistake at a time and looks for it in the board's rule
// report.
constexpr uint32_t kEvents = 0x80100000, kTrb = 0x80100400, kBuffer = 0x80100800;
constexpr uint32_t kLastOwned = 0xc03;  // owned by the controller, last of its transfer, causes events

class Dwc3Test : public testing::Test {
 protected:
  Dwc3Test() : board_({.image = Bytes(4096), .tree = read_file(BUILD_DIRECTORY "/vexor-board.dtb")}) {
    board_.start(Reset::kPowerOn);
    for (uint32_t gate : {0x804, 0x808}) board_.rcc.preset(gate, 2);
    for (auto &clock : board_.scmi->state.clocks) clock.on = true;
    for (auto &supply : board_.scmi->state.supplies) supply.on = true;
    board_.syscfg.write(0x2800, 4, 3 << 5);
    board_.syscfg.write(0x4800, 4, 0x18);
    board_.usb_port.plug_into(computer_);
    write(0xc110, 2 << 12);
    write(0xc400, kEvents);
    write(0xc408, 256);
    write(0xc708, 0x1e1f);
    for (uint32_t number : {0, 1}) {
      command(number, 1, {64 << 3, 0x500 | number << 25});
      command(number, 2, {1});
    }
    // One bit for each endpoint: this enables the two that were just configured.
    write(0xc720, 3);
  }

  uint32_t read(uint32_t offset) { return board_.usb_port.read(offset, 4); }
  void write(uint32_t offset, uint32_t value) { board_.usb_port.write(offset, 4, value); }
  // The parameters go first, because writing the command register with bit 10 set is what starts
  // the command.
  void command(uint32_t number, uint32_t what, std::array<uint32_t, 2> parameters = {}) {
    write(0xc808 + 16 * number, parameters[0]);
    write(0xc804 + 16 * number, parameters[1]);
    write(0xc80c + 16 * number, what | 1 << 10);
  }
  // Each call overwrites the same descriptor at kTrb, so a test should start a second transfer
  // only when the first no longer needs it. Passing 2 as `control` clears bit 0, the mark of the
  // controller's ownership.
  void start(uint32_t number, uint32_t type, uint32_t size, uint32_t control = kLastOwned) {
    const uint32_t trb[] = {kBuffer, 0, size, type << 4 | control};
    memcpy(board_.memory.at(kTrb, sizeof trb).data(), trb, sizeof trb);
    command(number, 6, {0, kTrb});
  }
  // Moves in steps of at most a millisecond and looks at the alarm after each, so that work which
  // one alarm schedules for later can still come due within the same call. 2.5 ms pass as 1, 1 and
  // 0.5.
  void pass(Nanoseconds time) {
    for (Nanoseconds left = time; left; left -= std::min(left, kMillisecond)) {
      board_.clock.state.skipped += std::min(left, kMillisecond);
      board_.clock.look_at_alarm();
    }
  }
  // Returns 0 if there is none.
  uint32_t next_event() {
    if (!read(0xc40c)) return 0;
    uint32_t event;
    // `taken_` doesn't wrap, so a test can take no more than the 64 events that fit into the 256
    // bytes of the buffer.
    memcpy(&event, board_.memory.at(kEvents + taken_++ * 4, 4).data(), 4);
    write(0xc40c, 4);
    return event;
  }
  std::string report() { return board_.rules.report().value_or(""); }

  Board board_;
  std::shared_ptr<UsbComputer> computer_ = std::make_shared<UsbComputer>();
  uint32_t taken_ = 0;
};

constexpr uint32_t kReset = 0x101, kConnected = 0x201;
// Bit 0 stays clear in endpoint events, while kReset and kConnected have it set. event_of(1, 3) is
// 2 | 0xc0 = 0xc2.
constexpr uint32_t event_of(uint32_t number, uint32_t kind) { return number << 1 | kind << 6; }

TEST_F(Dwc3Test, ControlTransferStepByStep) {
  std::optional<UsbComputer::Result> result;
  start(0, 2, 8);
  EXPECT_EQ(read(0xc80c) >> 16 & 0x7f, 1u);
  EXPECT_EQ(read(0xc80c) & 1 << 10, 0u);
  write(0xc704, 1u << 31);
  pass(200 * kMillisecond);
  EXPECT_EQ(next_event(), kReset);
  EXPECT_EQ(next_event(), kConnected);
  // Standard request 5 sets the device's address, here to 9. It has no data stage, so the status
  // stage on endpoint 1 comes next.
  computer_->submit({.setup = UsbSetup{std::byte(0), std::byte(5), std::byte(9)},
                     .finished = [&](UsbComputer::Result how, auto) { result = how; }});
  pass(60 * kMillisecond);
  EXPECT_EQ(next_event() & 0xfff, event_of(0, 1));
  EXPECT_EQ(next_event(), event_of(1, 3) | 2 << 12) << "the computer waits for the status stage";
  EXPECT_EQ(next_event(), 0u);
  write(0xc700, 9 << 3);  // the new address, which takes effect after the status stage
  start(1, 3, 0);
  pass(kMillisecond);
  EXPECT_EQ(result, UsbComputer::Result::kDone);
  EXPECT_EQ(next_event() & 0xfff, event_of(1, 1));
  EXPECT_EQ(report(), "");
}

TEST_F(Dwc3Test, RuleViolationsAreReported) {
  const struct {
    const char *report;
    std::function<void()> breach;
  } cases[] = {
      {"not owned by the controller", [&] { start(0, 2, 8, 2); }},
      {"has 8 bytes", [&] { start(0, 2, 64); }},
      {"not a multiple of the packet size", [&] { start(0, 5, 100); }},
      {"before the computer has come to it", [&] { start(1, 3, 0); }},
      {"while another one runs", [&] { start(0, 2, 8), start(0, 2, 8); }},
      {"not configured", [&] { start(4, 1, 512); }},
      {"another endpoint's number",
       [&] {
         // Configures endpoint 2 with a 3 in the bits from 25 up, where the constructor puts the
         // endpoint's own number.
         command(2, 1, {512 << 3, 3 << 25});
       }},
      {"a transfer is ended", [&] { command(0, 8 | 9 << 16); }},
      {"its reset is not over", [&] { write(0xc704, 1 << 30), write(0xc700, 0); }},
  };
  const auto fresh = board_.save();
  for (auto &each : cases) {
    // Without this, a transfer started by one case would still be running in the next and cause a
    // different report.
    board_.restore(*fresh);
    each.breach();
    EXPECT_NE(report().find(each.report), std::string::npos) << each.report << " but: " << report();
  }
}

}  // namespace
}  // namespace tarn::simboard
