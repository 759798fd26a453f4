// The Ethernet port by itself: registers set as a driver would, descriptors written into the board's RAM.
#include <cstring>

#include <gtest/gtest.h>

#include "simboard/board.h"

namespace tarn::simboard {
namespace {

// Operates the Ethernet port as a driver does: it resets the controller, sets up the transceiver
// over the management bus, and exchanges frames through two rings of four descriptors in RAM. A
// descriptor belongs to the hardware while kOwn is set, and a write to a ring's tail pointer tells
// the hardware how far it may go. Time passes only when a test calls pass(), so the tests can tell
// what happens at once from what takes a while. start() has to come before any traffic.
constexpr uint32_t kRing = 0x80001000, kReceiveRing = 0x80002000, kBuffers = 0x80010000, kBufferSize = 1600;
constexpr uint32_t kOwn = 1u << 31, kFirst = 1 << 29, kLast = 1 << 28, kBufferValid = 1 << 24;

Frame frame_of(std::initializer_list<int> bytes) {
  Frame frame;
  for (int byte : bytes) frame.push_back(std::byte(byte));
  return frame;
}

// "Who has 10.0.2.2? Tell 10.0.2.15"
const Frame kQuestion = frame_of({0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 2, 0,  0, 0, 0,  1, 8, 6, 0, 1, 8, 0,  6, 4, 0,
                                  1,    2,    0,    0,    0,    0,    1, 10, 0, 2, 15, 0, 0, 0, 0, 0, 0, 10, 0, 2, 2});

class EthernetTest : public testing::Test {
 protected:
  EthernetTest() : board_({.image = Bytes(4096), .tree = read_file(BUILD_DIRECTORY "/vexor-board.dtb")}) {
    board_.start(Reset::kPowerOn);
    board_.rcc.preset(0x7f0, 1 << 1 | 1 << 8 | 1 << 10);
    board_.syscfg.write(EthernetMac::kInterfaceRegister, 4, EthernetMac::kRgmii);
  }

  uint32_t read(uint32_t offset) { return port_.read(offset, 4); }
  void write(uint32_t offset, uint32_t value) { port_.write(offset, 4, value); }
  void pass(Nanoseconds time) {
    board_.clock.state.skipped += time;
    board_.clock.look_at_alarm();
  }

  // Bit 0 marks the bus as busy, and 0xd asks for a read where write_phy() uses 5 for a write. The
  // value in 0x204 counts only once the busy bit is clear again.
  uint16_t read_phy(uint32_t address, uint32_t number) {
    write(0x200, number << 16 | address << 21 | 5 << 8 | 0xd);
    pass(kMillisecond);
    EXPECT_EQ(read(0x200) & 1, 0u);
    return uint16_t(read(0x204));
  }
  void write_phy(uint32_t number, uint16_t value) {
    // The value has to be in place before the next write, which starts the transfer to the
    // transceiver.
    write(0x204, value);
    write(0x200, number << 16 | 1 << 21 | 5 << 8 | 5);
    pass(kMillisecond);
  }

  void reset() {
    write(0x1000, 1);
    pass(100 * kMillisecond);  // the transceiver's clock starts late
    EXPECT_EQ(read(0x1000), 0u);
  }
  void start() {
    reset();
    write_phy(31, 0xd08);
    write_phy(21, 8);
    // Gives the transceiver time to negotiate a link before the controller is switched on.
    pass(2 * kSecond);
    write(0xd00, 0xa);
    write(0xd30, 0x20);
    write(0xa0, 2);
    write(0x8, 1);
    // The receive descriptors are armed before the receiver is enabled, so it finds buffers from
    // the start.
    for (uint32_t i = 0; i < 4; i++) arm(i);
    write(0x1108, 1600 << 1);
    write(0x1114, kRing);
    write(0x111c, kReceiveRing);
    // The ring lengths are given less one: 3 means four descriptors.
    write(0x112c, 3);
    write(0x1130, 3);
    write(0x1104, 1);
    write(0x1108, read(0x1108) | 1);
    write(0x0, 1 << 13 | 1 << 20 | 1 << 21 | 3);
    // The hardware stops short of the descriptor at the tail pointer, so of the four armed ones it
    // may use 0, 1 and 2.
    write(0x1128, kReceiveRing + 3 * 16);
  }

  struct Descriptor {
    uint32_t words[4];
  };
  Descriptor &descriptor(uint32_t ring, uint32_t index) {
    return *reinterpret_cast<Descriptor *>(board_.memory.at(ring + index * 16, 16).data());
  }
  void arm(uint32_t index) {
    descriptor(kReceiveRing, index) = {{kBuffers + index * kBufferSize, 0, 0, kOwn | kBufferValid}};
  }
  void send(uint32_t index, const Frame &frame) {
    // The frame lies 16 buffer sizes in, well behind the four receive buffers.
    uint32_t buffer = kBuffers + 16 * kBufferSize, length = uint32_t(frame.size());
    std::ranges::copy(frame, board_.memory.at(buffer, length).begin());
    descriptor(kRing, index) = {{buffer, 0, length, kOwn | kFirst | kLast | length}};
    // Points to the descriptor after this one. For index 3, (3 + 1) % 4 is 0, so the pointer wraps
    // to the start of the ring.
    write(0x1120, kRing + (index + 1) % 4 * 16);
    EXPECT_EQ(descriptor(kRing, index).words[3] & kOwn, 0u);
  }
  // Returns nothing if the hardware still owns the descriptor.
  std::optional<Frame> received(uint32_t index) {
    Descriptor &at = descriptor(kReceiveRing, index);
    if (at.words[3] & kOwn) return std::nullopt;
    auto bytes = board_.memory.at(kBuffers + index * kBufferSize, at.words[3] & 0x7fff);
    return Frame(bytes.begin(), bytes.end());
  }

  Board board_;
  EthernetMac &port_ = board_.ethernet;
};

TEST_F(EthernetTest, ResetEndsOnlyWithTheClocksOfBothDirections) {
  board_.syscfg.write(EthernetMac::kInterfaceRegister, 4, 0);
  write(0x1000, 1);
  pass(kSecond);
  EXPECT_EQ(read(0x1000), 1u);
  write(0x8, 1);
  EXPECT_TRUE(board_.rules.report());
  board_.syscfg.write(EthernetMac::kInterfaceRegister, 4, EthernetMac::kRgmii);
  // No time has passed since the interface was chosen: the pending reset ends as soon as both
  // clocks are there.
  EXPECT_EQ(read(0x1000), 0u);
}

TEST_F(EthernetTest, TransceiverNegotiatesAndShowsALossOfTheLinkOnce) {
  reset();
  // The transceiver answers at address 1. Nobody answers at 0, which reads as all ones.
  EXPECT_EQ(read_phy(0, 2), 0xffff);
  EXPECT_EQ(read_phy(1, 2), 0x001c);
  EXPECT_EQ(read_phy(1, 3), 0xc916);
  EXPECT_EQ(read_phy(1, 1) & 0x24, 0);
  pass(2 * kSecond);
  // Bit 5 says that negotiation is complete, bit 2 that the link is up. Bit 2 holds on to a loss
  // until it has been read, so the first read gives 0x20 and the second 0x24.
  EXPECT_EQ(read_phy(1, 1) & 0x24, 0x20);
  EXPECT_EQ(read_phy(1, 1) & 0x24, 0x24);
  // The other end offers only 100 Mbit/s at half duplex: that is bit 7 of 0x0081, and the 0 offers
  // no gigabit modes.
  port_.phy().plug_into(0x0081, 0, board_.clock.now());
  pass(2 * kSecond);
  EXPECT_EQ(port_.phy().link(board_.clock.now()), (EthernetPhy::Link{100, false}));
  EXPECT_EQ(read_phy(1, 1) & 4, 0);
  EXPECT_EQ(read_phy(1, 1) & 4, 4);
  write_phy(31, 0xa43);
  EXPECT_EQ(read_phy(1, 26), 1 << 4 | 4);
  EXPECT_EQ(read_phy(1, 2), 0x001c);
}

TEST_F(EthernetTest, RouterAnswersThroughTheRings) {
  start();
  // Six rounds make both rings of four wrap around.
  for (uint32_t i = 0; i < 6; i++) {
    send(i % 4, kQuestion);
    EXPECT_FALSE(received(i % 4));
    pass(kMillisecond);
    auto answer = received(i % 4);
    ASSERT_TRUE(answer) << i;
    ASSERT_GE(answer->size(), 60u);
    // Byte 21 is the low byte of the ARP operation, 2 for a reply, and byte 31 ends the sender's
    // address, 10.0.2.2.
    EXPECT_EQ((*answer)[21], std::byte(2));
    EXPECT_EQ((*answer)[31], std::byte(2));
    arm(i % 4);
    write(0x1128, kReceiveRing + i % 4 * 16);
  }
  EXPECT_FALSE(board_.rules.report());
}

TEST_F(EthernetTest, ReceivedFramesWaitForDescriptorsAndLongOnesTakeSeveral) {
  auto wire = std::make_shared<ScriptedNetwork>();
  port_.plug_into(wire);
  start();
  Frame frame = kQuestion;
  for (int i = 0; i < 5; i++) {
    frame[41] = std::byte(i);
    wire->underway.add(frame, 0);
  }
  pass(kMillisecond);
  for (uint32_t i = 0; i < 3; i++) EXPECT_EQ((*received(i))[41], std::byte(i));
  EXPECT_TRUE(port_.left_undone());
  EXPECT_FALSE(received(3));  // the hardware doesn't use the descriptor at the tail pointer
  EXPECT_NE(read(0xd38), 0u);
  arm(0);
  arm(1);
  // With the tail at descriptor 1, the hardware may use 3 and 0, just enough for the two frames
  // that wait.
  write(0x1128, kReceiveRing + 16);
  EXPECT_EQ((*received(3))[41], std::byte(3));
  EXPECT_EQ((*received(0))[41], std::byte(4));
  EXPECT_EQ(read(0xd38), 0u);
  for (uint32_t i = 0; i < 4; i++) arm(i);
  frame.resize(1700);
  wire->underway.add(frame, 0);
  write(0x1128, kReceiveRing);
  // The first 1600 bytes fill descriptor 1 and the other 100 go to descriptor 2, whose length
  // field gives the whole frame, 1700.
  EXPECT_EQ(descriptor(kReceiveRing, 1).words[3], kFirst);
  EXPECT_EQ(descriptor(kReceiveRing, 2).words[3], kLast | 1700);
}

TEST_F(EthernetTest, NothingIsSentIfMacAndLinkSpeedsDiffer) {
  start();
  write(0x0, read(0x0) | 1 << 14 | 1 << 15);  // 100 Mbit/s
  // send() still sees its descriptor handed back, so only the missing answer shows that nothing
  // went out.
  send(0, kQuestion);
  pass(kMillisecond);
  EXPECT_FALSE(received(0));
}

}  // namespace
}  // namespace tarn::simboard
