// Tests of the simulated board itself, with small guest programs, so that a fault of the board isn't mistaken for one
// of the loader.
#include "simboard/board.h"

#include <gtest/gtest.h>

#include "simboard/device_tree.h"

namespace tarn::simboard {

namespace {

// Runs small programs on a whole Board, or uses single devices through their registers, and checks
// the output, registers, memory, fuses and clock afterwards. Recorder is the far end of a serial
// line: `input` holds the bytes that the port may still fetch, and `output` collects what it has
// sent. A board must be started before it runs, and run returns once something stops the
// processor. The calls named preset and hold act from outside the guest, and so reach what its own
// writes can't change.
struct Recorder : SerialPeer {
  bool has_byte() override { return !input.empty(); }
  uint8_t take_byte() override {
    uint8_t byte = uint8_t(input.front());
    input.erase(0, 1);
    return byte;
  }
  void put_byte(uint8_t byte) override { output.push_back(char(byte)); }
  std::string input, output;
};

Bytes program(std::initializer_list<uint32_t> words) {
  Bytes bytes(words.size() * 4);
  // Copies the words in the byte order of the host, which must therefore be little-endian like the
  // guest's instructions.
  memcpy(bytes.data(), std::data(words), bytes.size());
  return bytes;
}

class ExceptionTest : public testing::TestWithParam<int> {};

TEST_P(ExceptionTest, AreDeliveredAtEveryLevel) {
  Board board({.image = read_file(GUEST_PROGRAMS "/exceptions.bin"), .exception_level = GetParam()});
  Recorder console;
  board.console().connect(&console);
  board.start(Reset::kPowerOn);
  ASSERT_EQ(board.run(), Cpu::Stop::kPowerOff);
  EXPECT_EQ(console.output,
            "96000010 00000048 50000010 \n"  // read from an empty address
            "02000000 0000004c 50000010 \n"  // undefined instruction, which leaves the fault address register unchanged
            "96000050 00000054 50000010 \n"  // write to an empty address
            "f2000123 00000058 50000010 \n"  // breakpoint
            "96000010 0000005c 400dffe0 \n"
            "96000021 00000064 400e001d \n"
            "96000061 0000006c 897ffffd \n"
            "00000000 ");  // x9 did not survive the secure call
  EXPECT_GE(board.clock.now(), 3 * kSecond);
  EXPECT_LT(board.clock.now(), 3 * kSecond + kSecond / 5);  // skipping time in a waiting loop may overshoot a little
  // Three seconds pass with so few instructions only if the board skips the time spent waiting
  // instead of executing every round of the loop.
  EXPECT_LT(board.clock.state.instructions, 20000u);
}

// All three exception levels share one expected output, so nothing that the guest prints may
// depend on its level.
INSTANTIATE_TEST_SUITE_P(Levels, ExceptionTest, testing::Values(1, 2, 3));

// The processor executes the new code after the host has replaced code in memory, and the old code again after a saved
// state was restored.
TEST(Snapshot, RestoresMemoryCodeAndRegisters) {
  // The guest is an endless loop: add to x0, call the firmware, jump back two instructions to the
  // addition.
  constexpr uint32_t kAddOne = 0x91000400, kAddTwo = 0x91000800, kCallFirmware = 0xd4000003, kBack = 0x17fffffe;
  Board board({.image = program({kAddOne, kCallFirmware, kBack}), .tree_place = TreePlace::kInX2});
  struct Counter : SecureService {
    Outcome call(CallRegisters &x) override {
      last = x[0];
      // Makes run return after each call, so that one step is one round of the loop.
      cpu->request_stop();
      return Outcome::kReturn;
    }
    Cpu *cpu;
    uint64_t last = 0;
  };
  auto service = std::make_unique<Counter>();
  // The reference stays valid after the move below, which passes on the ownership but leaves the
  // object where it is.
  Counter &counter = *service;
  counter.cpu = &board.cpu;
  board.firmware.add(std::move(service));
  auto step = [&] {
    board.run();
    return counter.last;
  };
  board.start(Reset::kPowerOn);
  EXPECT_EQ(step(), 1u);
  EXPECT_EQ(step(), 2u);
  auto saved = board.save();
  EXPECT_EQ(step(), 3u);
  for (int round = 0; round < 2; round++) {
    board.preset(kLoaderAddress, kAddTwo);
    board.preset(kRamBase, 0x1234);
    board.bsec.program(60, 1);
    // In round 0, x0 is 3 after the step above, so adding two gives 5. The second restore at the
    // end of that round sets x0 back to 2, so round 1 gets 4, and its code is replaced directly
    // after a restore, with no step in between.
    EXPECT_EQ(step(), 4u + (round == 0));
    board.restore(*saved);
    EXPECT_EQ(board.memory.at(kRamBase, 1)[0], std::byte{0});
    EXPECT_EQ(board.bsec.read_fuse(60), 0u);
    EXPECT_EQ(step(), 3u);
    if (round == 0) board.restore(*saved);
  }
}

TEST(Peripherals, SemaphoresBelongToTheirHolder) {
  Rifsc firewall;
  constexpr uint32_t kId = 31, kRules = 0x100 + 8 * kId, kSemaphore = kRules + 4;
  firewall.write(kRules, 4, 0x20003);
  EXPECT_EQ(firewall.read(kRules, 4), 0u) << "only the secure firmware can change the rules";
  firewall.preset(kRules, 0x20003);
  firewall.write(kSemaphore, 4, 1);
  // Bit 0 says that the semaphore is taken, and the holder's number begins at bit 4: 0x11 for the
  // guest, 0x21 after hold has given it to number 2. The guest's writes then neither take nor free
  // it.
  EXPECT_EQ(firewall.read(kSemaphore, 4), 0x11u);
  firewall.write(kSemaphore, 4, 0);
  EXPECT_EQ(firewall.read(kSemaphore, 4), 0u);
  firewall.hold(kId, 2);
  firewall.write(kSemaphore, 4, 1);
  firewall.write(kSemaphore, 4, 0);
  EXPECT_EQ(firewall.read(kSemaphore, 4), 0x21u);
}

TEST(Peripherals, SerialPortTakesItsSettingsOnlyWhileOff) {
  Clock clock;
  Usart port("port", 0, 64'000'000, clock);
  Recorder peer;
  port.connect(&peer);
  peer.input = "ab";
  // The port is still off, so this byte is lost and must not appear in the output below. Nor is
  // the waiting input reported, as flag 0x20 stays clear.
  port.write(0x28, 4, 'x');
  EXPECT_EQ(port.read(0x1c, 4) & 0x20, 0u);
  port.write(0x0c, 4, 0x22c);
  port.write(0x00, 4, 0xd);
  // Ignored, because the port is on. The rate still follows from the first divisor: 64,000,000 /
  // 556 = 115107, rounded down.
  port.write(0x0c, 4, 0x100);
  EXPECT_EQ(port.baud_rate(), 115107u);
  port.write(0x28, 4, 'y');
  EXPECT_EQ(peer.output, "y");
  port.damage_next_byte(Usart::kFraming);
  // 0x20 reports a waiting byte and 0x02 its framing error. Clearing the errors leaves 0x20 set
  // until the byte is read.
  EXPECT_EQ(port.read(0x1c, 4) & 0x2f, 0x22u);
  port.write(0x20, 4, 0xb);
  EXPECT_EQ(port.read(0x1c, 4) & 0x2f, 0x20u);
  EXPECT_EQ(port.read(0x24, 4), uint32_t('a'));
  port.write(0x00, 4, 0);
  port.write(0x00, 4, 0xd);
  EXPECT_EQ(port.read(0x24, 4), uint32_t('b')) << "switching the port off doesn't lose a waiting byte";
}

TEST(DeviceTree, DamagedTreesCauseNoCrash) {
  Bytes tree = read_file(BUILD_DIRECTORY "/vexor-board.dtb");
  Bytes patched = tree;
  set_memory_size(patched, uint64_t(4) << 30);
  EXPECT_NE(patched, tree);
  // A fixed start value makes every run damage the same bytes, so a crash can be repeated.
  uint32_t random = 1;
  for (int round = 0; round < 2000; round++) {
    Bytes damaged = tree;
    for (int i = 0; i < 4; i++) {
      random = random * 1664525 + 1013904223;
      damaged[(random >> 8) % damaged.size()] = std::byte(random >> 3);
    }
    // Cuts off 0 to 63 bytes, so that structures at the end are incomplete too. Nothing is
    // expected of the result; the calls only have to return.
    damaged.resize(damaged.size() - round % 64);
    set_memory_size(damaged, uint64_t(2) << 30);
  }
}

}  // namespace

}  // namespace tarn::simboard
