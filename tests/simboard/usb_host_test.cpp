// The USB host port by itself: registers set as a driver would, transfers written into the board's RAM.
#include <cstring>
#include <fstream>

#include <gtest/gtest.h>

#include "simboard/board.h"

namespace tarn::simboard {
namespace {

constexpr uint32_t kMemory = 0x80100000;
constexpr uint32_t kEhci = UsbHost::kEhci;

// Plays the part of a USB driver. The constructor powers and clocks everything the port needs, so
// that a test can take a single thing away. Tests use the registers with read() and write(), place
// transfers in RAM with put(), and let time go by with pass().
class UsbHostTest : public testing::Test {
 protected:
  UsbHostTest() : board_({.image = Bytes(4096), .tree = read_file(BUILD_DIRECTORY "/vexor-board.dtb")}) {
    // The file has to exist before it can be enlarged to 1 MiB.
    std::ofstream(image_).put(0);
    std::filesystem::resize_file(image_, 1 << 20);
    board_.start(Reset::kPowerOn);
    board_.rcc.preset(0x7fc, 2);
    board_.rcc.preset(0x800, 2);
    for (auto &clock : board_.scmi->state.clocks) clock.on = true;
    for (auto &supply : board_.scmi->state.supplies) supply.on = true;
  }
  ~UsbHostTest() override { std::filesystem::remove(image_); }

  uint32_t read(uint32_t offset) { return board_.usb_host.read(offset, 4); }
  void write(uint32_t offset, uint32_t value) { board_.usb_host.write(offset, 4, value); }
  // Goes in steps of at most a millisecond and looks at the alarm after each, so that the host can
  // do its periodic work in between. One large jump would give it a single turn.
  void pass(Nanoseconds time) {
    for (Nanoseconds left = time; left; left -= std::min(left, kMillisecond)) {
      board_.clock.state.skipped += std::min(left, kMillisecond);
      board_.clock.look_at_alarm();
    }
  }
  void put(uint32_t address, std::initializer_list<uint32_t> words) {
    memcpy(board_.memory.at(address, words.size() * 4).data(), words.begin(), words.size() * 4);
    // The controller reads RAM and not the processor's caches, so every 64-byte line that the
    // words touch is written back.
    for (uint32_t at = address & ~63u; at < address + words.size() * 4; at += 64) board_.caches.clean(at);
  }
  uint32_t word(uint32_t address) {
    uint32_t value;
    memcpy(&value, board_.memory.at(address, 4).data(), 4);
    return value;
  }

  // The process number keeps tests that run at the same time from sharing a file.
  const std::filesystem::path image_ = testing::TempDir() + "usb-stick-" + std::to_string(getpid());
  Board board_;
};

// Resetting a port shows whether its device supports high speed. Drivers leave others to the companion controller.
TEST_F(UsbHostTest, HighSpeedStickAndHubOnTheCompanion) {
  board_.usb.plug_in({image_});
  board_.usb.plug_in({.image = image_, .behind_hub = true});
  // The lowest byte of the first register tells how far the operational registers are from the
  // start.
  const uint32_t registers = kEhci + (read(kEhci) & 0xff);
  const uint32_t command = registers, ports = registers + 0x44;
  ASSERT_EQ(read(kEhci + 4) & 0xf, 2u);
  write(command, 2);
  EXPECT_EQ(read(command) & 2, 0u);
  // Routes the ports to this controller, which is then started.
  write(registers + 0x40, 1);
  write(command, read(command) | 1);
  EXPECT_EQ(read(ports) & 1, 1u);
  // The reset lasts until the driver ends it, so the bit is cleared by hand after 50 ms.
  write(ports, read(ports) | 0x100);
  pass(50 * kMillisecond);
  write(ports, read(ports) & ~0x100u);
  pass(2 * kMillisecond);
  // Connected (1) and enabled (4), with the reset (0x100) over.
  EXPECT_EQ(read(ports) & 0x105, 5u) << "enabled: high speed";
  EXPECT_EQ(read(ports + 4) & 1, 1u);
  // Gives the second port away, after which this controller no longer shows a device there.
  write(ports + 4, read(ports + 4) | 0x2000);
  EXPECT_EQ(read(ports + 4) & 1, 0u);
  EXPECT_EQ(read(0x58) & 1, 1u) << "the companion controller has taken it over";

  // GET_DESCRIPTOR(device): a queue head, followed by descriptors for the transfer's three stages.
  constexpr uint32_t kQueue = kMemory, kSetup = kMemory + 0x100, kData = kSetup + 0x40, kStatus = kData + 0x40;
  constexpr uint32_t kPacket = kMemory + 0x1000, kAnswer = kMemory + 0x2000;
  // In memory this is 80 06 00 01 00 00 12 00, a request for 18 bytes of the device descriptor.
  put(kPacket, {0x01000680, 0x00120000});
  put(kAnswer, {0});
  // Each descriptor links to the next. 0x80 marks it as active, the upper half holds the length,
  // and 0xe80, 0xd80 and 0xc80 differ in the direction: setup, in and out.
  put(kSetup, {kData, 1, 8 << 16 | 0xe80, kPacket});
  put(kData, {kStatus, 1, 1u << 31 | 18 << 16 | 0xd80, kAnswer});
  put(kStatus, {1, 1, 1u << 31 | 0x8c80, 0});
  // The queue head links to itself as the only one in the list, and its transfer starts at kSetup.
  // Only bit 5 of the command register, set below, makes the controller look at it.
  put(kQueue, {kQueue | 2, 64 << 16 | 1 << 15 | 1 << 14 | 2 << 12, 1 << 30, 0, kSetup, 1, 0, 0});
  write(registers + 0x18, kQueue);
  write(command, read(command) | 0x20);
  pass(20 * kMillisecond);
  // Neither active any more nor marked with an error.
  EXPECT_EQ(word(kStatus + 8) & 0xff, 0u);
  // The descriptor begins with 12 01 00 02: 18 bytes, type 1, USB 2.0.
  EXPECT_EQ(word(kAnswer), 0x02000112u);
  EXPECT_FALSE(board_.rules.report()) << *board_.rules.report();

  EXPECT_TRUE(board_.usb_host.left_undone());
  write(command, 0);
  // The controller needs some time to halt after its run bit is cleared.
  pass(2 * kMillisecond);
  EXPECT_FALSE(board_.usb_host.left_undone());
  write(4, 2 << 6);
  EXPECT_TRUE(board_.usb_host.left_undone()) << "the companion controller is still running";
  write(4, 0);
  EXPECT_FALSE(board_.usb_host.left_undone());
}

TEST_F(UsbHostTest, AMissingTransceiverClockIsReported) {
  board_.rcc.preset(0x800, 0);
  EXPECT_EQ(read(0), ~0u);
  EXPECT_NE(board_.rules.report().value_or("").find("transceiver has no clock"), std::string::npos);
}

}  // namespace
}  // namespace tarn::simboard
