// The card slots with their cards, used directly as the data sheets describe.
#include <cstring>
#include <filesystem>
#include <unistd.h>

#include <gtest/gtest.h>

#include "simboard/board.h"
#include "simboard/media/cards/emmc.h"
#include "simboard/media/cards/sd_card.h"

namespace tarn::simboard {

namespace {

// Drives the card slot register by register, as a driver would, with data passing through a buffer
// in the board's memory. A test calls put_in first, then identify_sd or identify_emmc, which leave
// the card selected and its address in `rca`; only then can blocks be moved. Each command leaves
// its response in `word`, where the next one overwrites it. Time is simulated, so waiting means
// advancing the board's clock. The last test uses Image alone, without slot or board.
constexpr uint32_t kBuffer = 0x90000000;
constexpr uint32_t kNone = 0, kShort = 1 << 8, kUnchecked = 2 << 8, kLong = 3 << 8;
// The four lowest bits are failures. The tests meet two of them: 4 if no card answers a command,
// and 2 if the data doesn't arrive intact.
constexpr uint32_t kFailures = 0xf, kResponded = 1 << 6, kSent = 1 << 7, kDataEnd = 1 << 8;

Bytes pattern(size_t size, uint8_t seed) {
  Bytes bytes(size);
  // i * 7 alone would repeat every 256 bytes. The second term makes neighbouring blocks differ, so
  // a misplaced block is noticed: byte 0 is the seed, byte 512 the seed plus 2.
  for (size_t i = 0; i < size; i++) bytes[i] = std::byte(uint8_t(i * 7 + i / 256 + seed));
  return bytes;
}

class CardTest : public testing::Test {
 protected:
  // Starts the board anew, so calling it again with the same card acts as a power cycle. The bus
  // begins slow and one bit wide, as cards expect during identification.
  void put_in(std::shared_ptr<Card> card) {
    slot.insert(std::move(card));
    board.start(Reset::kPowerOn);
    slot.write(0x00, 4, 3);
    set_bus(400'000, 1, false);
  }

  void set_bus(uint32_t frequency, uint32_t width, bool ddr) {
    // The slot's clock of 200 MHz is divided by twice the divider: 400 kHz needs 250, 25 MHz needs
    // 4. Widths of 1, 4 and 8 become 0, 1 and 2.
    slot.write(0x04, 4, 200'000'000 / frequency / 2 | (width / 4) << 14 | (ddr ? 1 << 18 : 0));
  }

  uint32_t wait_for(uint32_t flags) {
    uint32_t status = 0;
    // The number of attempts is limited, so a flag that never comes fails a test instead of
    // hanging it. The caller then gets a status without the flags.
    for (int i = 0; i < 100'000 && !((status = slot.read(0x34, 4)) & flags); i++) board.clock.firmware_waits();
    return status;
  }

  // Returns the flags at the end of the command.
  uint32_t command(unsigned index, uint32_t argument, uint32_t response = kShort, uint32_t extra = 0) {
    slot.write(0x0c, 4, 0);
    // Old flags must be cleared before the command starts, or wait_for would return at once
    // because of them.
    slot.write(0x38, 4, ~0u);
    slot.write(0x24, 4, ~0u);
    slot.write(0x08, 4, argument);
    // Bit 12 starts the command, so the argument has to be in place by now.
    slot.write(0x0c, 4, index | response | extra | 1 << 12);
    // A command without a response can only report that it was sent.
    uint32_t status = wait_for(response ? kResponded | kFailures : kSent);
    word = slot.read(0x14, 4);
    return status & (kFailures | kResponded | kSent);
  }

  // Returns the flags at the end of the data phase.
  uint32_t move(unsigned index, uint32_t argument, size_t length, bool from_card, uint32_t block_log2 = 9) {
    // Length, direction and buffer must be set before the command, whose extra bit 6 announces the
    // data. Only kDataEnd without a failure flag means success.
    slot.write(0x28, 4, uint32_t(length));
    slot.write(0x2c, 4, block_log2 << 4 | (from_card ? 2 : 0));
    slot.write(0x58, 4, kBuffer);
    slot.write(0x50, 4, 1);
    EXPECT_EQ(command(index, argument, kShort, 1 << 6), kResponded);
    return wait_for(kDataEnd | kFailures) & (kDataEnd | kFailures);
  }
  void stop() {
    EXPECT_EQ(command(12, 0, kShort, 1 << 7), kResponded);
    settle();
  }
  // Skips simulated time, in which the card finishes writing or changing a setting.
  void settle() { board.clock.state.skipped += 10 * kMillisecond; }

  void identify_sd(uint32_t capacity_flag) {
    command(0, 0, kNone);
    EXPECT_EQ(command(8, 0x1aa), kResponded);
    do {
      EXPECT_EQ(command(55, 0), kResponded);
      EXPECT_EQ(command(41, 0x300000 | capacity_flag, kUnchecked), kResponded);
    } while (!(word >> 31));
    EXPECT_EQ(command(2, 0, kLong), kResponded);
    EXPECT_EQ(command(3, 0), kResponded);
    // An SD card chooses its own address and reports it in the upper half, whereas identify_emmc
    // assigns one.
    rca = word & 0xffff0000;
    EXPECT_EQ(command(7, rca), kResponded);
    set_bus(25'000'000, 1, false);
  }

  void identify_emmc() {
    command(0, 0, kNone);
    do EXPECT_EQ(command(1, 0x40300080, kUnchecked), kResponded);
    while (!(word >> 31));
    EXPECT_EQ(command(2, 0, kLong), kResponded);
    EXPECT_EQ(command(3, rca = 1 << 16), kResponded);
    EXPECT_EQ(command(7, rca), kResponded);
    set_bus(25'000'000, 1, false);
  }

  // Returns whether the card has accepted the value.
  bool set(uint32_t index, uint32_t value) {
    // The argument holds the access mode (3 writes a byte), the index and the value: set(183, 6)
    // sends 0x03b70600.
    EXPECT_EQ(command(6, 3 << 24 | index << 16 | value << 8), kResponded);
    settle();
    // The response to command 6 comes before the change is carried out, so an error shows only in
    // the status that is asked for afterwards.
    command(13, rca);
    return !(word & kSwitchError);
  }

  std::span<std::byte> memory(size_t size) { return board.memory.at(kBuffer, size); }

  Board board{{.image = Bytes(4), .tree_place = TreePlace::kInX2}};
  Sdmmc &slot = board.sd_slot();
  uint32_t word = 0, rca = 0;
};

TEST_F(CardTest, SdCardsKeepBlocksAtBothKindsOfAddress) {
  for (auto [capacity, flag, unit] :
       {std::tuple{SdCard::Capacity::kStandard, 0u, 512u}, std::tuple{SdCard::Capacity::kHigh, 1u << 30, 1u}}) {
    auto card = std::make_shared<SdCard>(Image(64 << 20), 1, capacity);
    put_in(card);
    identify_sd(flag);
    Bytes content = pattern(8 * 512, uint8_t(unit));
    std::ranges::copy(content, memory(content.size()).begin());
    EXPECT_EQ(move(25, 100 * unit, content.size(), false), kDataEnd);
    stop();
    Bytes stored(content.size());
    card->image().read(100 * 512, stored);
    EXPECT_EQ(stored, content);
    EXPECT_EQ(move(17, 101 * unit, 512, true), kDataEnd);
    EXPECT_TRUE(std::ranges::equal(memory(512), std::span(content).subspan(512, 512)));
    EXPECT_EQ(command(1, 0, kUnchecked), 4u) << "only an eMMC answers this";
  }
}

TEST_F(CardTest, TransferTimeDependsOnTheNumberOfBits) {
  put_in(std::make_shared<SdCard>(Image(64 << 20)));
  identify_sd(0);
  // The bits of a block, its command and its response. At 25 MHz on one line, 1000 such reads take
  // about 168 ms, and the limit allows a quarter more.
  constexpr unsigned kBlocks = 1000, kBits = 512 * 8 + 2 * 48;
  const Nanoseconds start = board.clock.now();
  for (unsigned i = 0; i < kBlocks; i++) ASSERT_EQ(move(17, i * 512, 512, true), kDataEnd);
  EXPECT_LT(board.clock.now() - start, kBlocks * kBits * kSecond / 25'000'000 * 5 / 4);
}

TEST_F(CardTest, DataPassesOnlyIfBothSidesUseTheSameBusMode) {
  put_in(std::make_shared<SdCard>(Image(64 << 20)));
  identify_sd(0);
  // Only the slot changes its width here. The data fails until the card has been switched too, by
  // command 6 after command 55.
  set_bus(25'000'000, 4, false);
  EXPECT_EQ(move(17, 0, 512, true), 2u);
  EXPECT_EQ(command(55, rca), kResponded);
  EXPECT_EQ(command(6, 2), kResponded);
  EXPECT_EQ(move(17, 0, 512, true), kDataEnd);
  set_bus(50'000'000, 4, false);
  EXPECT_EQ(move(17, 0, 512, true), 2u) << "too fast";
  set_bus(25'000'000, 4, false);
  // Without command 55 before it, command 6 switches the card's speed and answers with a block of
  // 64 bytes. That block must pass over the bus as well, so the slot returns to 25 MHz first.
  EXPECT_EQ(move(6, 0x80fffff1, 64, true, 6), kDataEnd);
  set_bus(50'000'000, 4, false);
  EXPECT_EQ(move(17, 0, 512, true), kDataEnd);
}

TEST_F(CardTest, ThePowerFailsAfterTheChosenBlock) {
  auto card = std::make_shared<SdCard>(Image(64 << 20));
  put_in(card);
  identify_sd(0);
  std::ranges::fill(memory(8 * 512), std::byte(0x77));
  board.power.cut_after(3);
  // The result is ignored, as the power fails during the transfer. Only the first three of eight
  // blocks may reach the image.
  move(25, 0, 8 * 512, false);
  EXPECT_TRUE(board.power.is_cut());
  Bytes stored(8 * 512);
  card->image().read(0, stored);
  EXPECT_EQ(std::ranges::count(stored, std::byte(0x77)), 3 * 512);
}

TEST_F(CardTest, EmmcSettingsAreCheckedAndTakeEffect) {
  auto card = std::make_shared<Emmc>(Image(uint64_t(4) << 30));
  put_in(card);
  identify_emmc();
  EXPECT_EQ(command(55, rca), 4u) << "only an SD card answers this";
  EXPECT_EQ(move(8, 0, 512, true), kDataEnd);
  EXPECT_EQ(memory(512)[192], std::byte(8));
  EXPECT_FALSE(set(192, 7)) << "read-only";
  EXPECT_FALSE(set(183, 6)) << "double data rate needs high-speed timing";
  EXPECT_TRUE(set(185, 1));
  EXPECT_TRUE(set(183, 6));
  // The slot follows only after the card has accepted both settings, since both sides must agree
  // for the next transfer.
  set_bus(50'000'000, 8, true);

  EXPECT_TRUE(set(179, 1));  // the first boot area
  std::ranges::fill(memory(512), std::byte(0x33));
  EXPECT_EQ(move(24, 5, 512, false), kDataEnd);
  settle();
  // Protects the boot area. The next write still ends without a failure flag on the bus, and only
  // the card's status and the unchanged 0x33 show that it was refused.
  EXPECT_TRUE(set(173, 1));
  std::ranges::fill(memory(512), std::byte(0x44));
  EXPECT_EQ(move(24, 5, 512, false), kDataEnd);
  settle();
  command(13, rca);
  EXPECT_TRUE(word & kWriteProtected);
  Bytes block(512), user(512);
  card->image(Emmc::kBoot1).read(5 * 512, block);
  card->image().read(5 * 512, user);
  EXPECT_EQ(block, Bytes(512, std::byte(0x33)));
  EXPECT_EQ(user, Bytes(512));
  EXPECT_FALSE(set(179, 4)) << "there is no such area yet";

  EXPECT_TRUE(set(143, 2));  // 2 units of 8 MiB
  // Completes the partitioning, which takes effect at the next power-on. Hence the card is put in
  // again before area 4 is selected, and it has 2 * 8 = 16 MiB.
  EXPECT_TRUE(set(155, 1));
  put_in(card);
  identify_emmc();
  EXPECT_TRUE(set(179, 4));
  EXPECT_EQ(card->image(Emmc::kGeneral1).size(), 16u << 20);
  EXPECT_FALSE(set(143, 1)) << "can be set only once";
}

TEST(Image, CopiesShareUnchangedData) {
  // The process number keeps tests that run at the same time from sharing a file.
  std::filesystem::path file = testing::TempDir() + "image-" + std::to_string(getpid());
  Image blank(1 << 20, std::byte(0xff));
  blank.write(4000, pattern(5000, 1));
  blank.save_as(file);

  Image original(file, Image::Changes::kKeptInMemory);
  original.write(10, pattern(100, 2));
  Image copy = original;
  copy.write(50, pattern(10, 3));
  Bytes bytes(100), in_file(100), expected = pattern(100, 2);
  original.read(10, bytes);
  EXPECT_EQ(bytes, expected);
  copy.read(10, bytes);
  // The copy was changed at 50 and is read from 10 on, so the change appears at index 40. The
  // original, read before, must not show it.
  std::ranges::copy(pattern(10, 3), expected.begin() + 40);
  EXPECT_EQ(bytes, expected);
  // The file still has 0xff here, because the changes to both images stayed in memory.
  Image(file, Image::Changes::kKeptInMemory).read(10, in_file);
  EXPECT_EQ(in_file, Bytes(100, std::byte(0xff)));
  Image(file, Image::Changes::kWrittenToFile).write(10, expected);
  Image(file, Image::Changes::kKeptInMemory).read(10, in_file);
  EXPECT_EQ(in_file, expected);
  std::filesystem::remove(file);
}

}  // namespace

}  // namespace tarn::simboard
