// The SPI controller and the NOR flash chips connected to it, used directly as the data sheets describe.
#include "simboard/media/flash/spi_nor.h"

#include <gtest/gtest.h>

#include "simboard/board.h"

namespace tarn::simboard {

namespace {

using Message = std::vector<uint8_t>;

// Drives the controller's registers the way a driver would, without a program on the processor.
// solder() has to come first in each test, because it creates the chip and sets up the controller.
// After each command, command() also checks that no rule was broken.
class SpiNorTest : public testing::Test {
 protected:
  void solder(uint64_t size) {
    chip = std::make_shared<SpiNor>(Image(size, std::byte(0xff)));
    board.spi.connect(0, chip);
    board.start(Reset::kPowerOn);
    // The level is set before the line becomes an output, so that the chip isn't selected for a
    // moment.
    select(false);
    board.gpio('I').write(0x00, 4, 1 << 8);  // line 4 is an output
    board.spi.write(0x08, 4, 0x00000007);    // half the kernel clock, packets of one frame
    board.spi.write(0x0c, 4, 0x84400000);
  }
  void select(bool selected) { board.gpio('I').write(0x18, 4, selected ? 1 << 20 : 1 << 4); }

  // Sends the bytes, and returns the `answer` bytes that follow.
  Message command(Message sent, size_t answer = 0) {
    // A byte is received for every byte sent, so the message is padded with 0xff to keep the clock
    // running for the answer.
    size_t count = sent.size() + answer;
    sent.resize(count, 0xff);
    // The length is set before the controller is turned on, and the transfer is started only when
    // the chip is selected.
    board.spi.write(0x04, 4, uint32_t(count));
    board.spi.write(0x00, 4, 0x1901);
    select(true);
    board.spi.write(0x00, 4, 0x1b01);
    Message received;
    // Bit 1 of the status asks for another byte and bit 0 announces a received one. `looks` ends
    // the loop if the transfer gets stuck.
    for (size_t written = 0, looks = 0; received.size() < count && looks < 100'000; looks++) {
      uint32_t status = board.spi.read(0x14, 4);
      if (status & 2) board.spi.write(0x20, 1, sent[written++]);
      if (status & 1) received.push_back(uint8_t(board.spi.read(0x30, 1)));
    }
    EXPECT_TRUE(board.spi.read(0x14, 4) & 8);
    board.spi.write(0x18, 4, 0xff8);
    board.spi.write(0x00, 4, 0x1900);
    select(false);
    EXPECT_EQ(board.rules.report(), std::nullopt);
    // Drops what arrived while the command was being sent. For {0x05} with 2 answer bytes, 3 are
    // received and the first is removed.
    received.erase(received.begin(), received.end() - long(answer));
    return received;
  }
  // Long enough for any programming or erasing in these tests to finish.
  void settle() { board.clock.state.skipped += 100 * kSecond; }
  // Also used for erasing and for writing the status register, which need write enable as well.
  void program(Message message) {
    command({0x06});
    command(std::move(message));
    settle();
  }

  Board board{BoardOptions{}};
  std::shared_ptr<SpiNor> chip;
};

}  // namespace

TEST_F(SpiNorTest, ProgrammingClearsBitsOfOnePage) {
  solder(16 << 20);
  // The ID has three bytes and repeats for as long as the chip is read.
  EXPECT_EQ(command({0x9f}, 6), (Message{0xef, 0x70, 0x18, 0xef, 0x70, 0x18}));
  command({0x02, 0, 0, 0, 0x55});
  EXPECT_EQ(command({0x03, 0, 0, 0}, 1), Message{0xff}) << "write enable is missing";
  command({0x06});
  // Bit 1 is write enable. Bit 0 joins it while the chip is busy, which makes 3.
  EXPECT_EQ(command({0x05}, 2), (Message{2, 2}));
  // The address is two bytes before the end of a page. 0x11 and 0x22 fit, and 0x33 goes to the
  // start of the same page, 0x010200.
  command({0x02, 0x01, 0x02, 0xfe, 0x11, 0x22, 0x33});
  EXPECT_EQ(command({0x05}, 1), Message{3});
  EXPECT_EQ(command({0x03, 0x01, 0x02, 0xfe}, 1), Message{0xff}) << "busy";
  settle();
  EXPECT_EQ(command({0x05}, 1), Message{0});
  EXPECT_EQ(command({0x03, 0x01, 0x02, 0xfe}, 3), (Message{0x11, 0x22, 0xff}));
  EXPECT_EQ(command({0x0b, 0x01, 0x02, 0x00, 0}, 2), (Message{0x33, 0xff})) << "programming wraps within the page";
  program({0x02, 0x01, 0x02, 0xfe, 0xf0});
  // 0x11 & 0xf0 is 0x10.
  EXPECT_EQ(command({0x03, 0x01, 0x02, 0xfe}, 1), Message{0x10});
  // Any address in the block will do: 0x01ffff erases the 64 KiB from 0x010000 on.
  program({0xd8, 0x01, 0xff, 0xff});
  EXPECT_EQ(command({0x03, 0x01, 0x02, 0xfe}, 2), (Message{0xff, 0xff}));
}

TEST_F(SpiNorTest, ProtectedBlocksKeepTheirData) {
  solder(16 << 20);
  program({0x01, 0x14});  // the upper quarter
  // The first protected address, 0xc00000. The next line programs the last page below it.
  program({0x02, 0xc0, 0, 0, 0});
  program({0x02, 0xbf, 0xff, 0, 0});
  EXPECT_EQ(command({0x03, 0xc0, 0, 0}, 1), Message{0xff});
  EXPECT_EQ(command({0x03, 0xbf, 0xff, 0}, 1), Message{0});
  // Erasing the whole chip is refused while any part is protected, so even the unprotected page
  // keeps its zero.
  program({0xc7});
  EXPECT_EQ(command({0x03, 0xbf, 0xff, 0}, 1), Message{0});
  // The protection is kept without power.
  board.start(Reset::kPowerOn);
  EXPECT_EQ(chip->status(), 0x14);
}

TEST_F(SpiNorTest, LargeChipsTakeLongAddressesAndDescribeThemselves) {
  solder(32 << 20);
  EXPECT_EQ(command({0x5a, 0, 0, 0, 0}, 4), (Message{'S', 'F', 'D', 'P'}));
  // Command 0x12 takes four address bytes. 0x01000000 is the first address that three bytes can't
  // reach, and if the top byte were lost, the data would appear at 0.
  program({0x12, 0x01, 0, 0, 0, 0x77});
  EXPECT_EQ(command({0x03, 0, 0, 0}, 1), Message{0xff});
  // From here on, 0x03 takes four address bytes too.
  command({0xb7});
  EXPECT_EQ(command({0x03, 0x01, 0, 0, 0}, 1), Message{0x77});
  board.start(Reset::kSystem);
  EXPECT_TRUE(chip->uses_long_addresses()) << "the chip has no reset line";
}

// The status flag only says that one packet has arrived. Reading more than that is a violation.
TEST_F(SpiNorTest, ReadingDataTooEarlyIsAViolation) {
  solder(16 << 20);
  // Only receives, so packets arrive although nothing is written for sending.
  board.spi.write(0x0c, 4, 0x84400000 | 2 << 17);
  board.spi.write(0x04, 4, 3);
  board.spi.write(0x00, 4, 0x1901);
  board.spi.write(0x00, 4, 0x1b01);
  EXPECT_TRUE(board.spi.read(0x14, 4) & 1);
  board.rules.set_found(nullptr);  // no program is running that a report could point to
  // Reads two bytes at once, while the flag promises only one.
  board.spi.read(0x30, 2);
  EXPECT_NE(board.rules.report(), std::nullopt);
}

}  // namespace tarn::simboard
