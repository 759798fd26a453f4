// The parallel NAND chip, used directly as its data sheet describes.
#include "simboard/media/flash/raw_nand.h"

#include <initializer_list>

#include <gtest/gtest.h>

namespace tarn::simboard {

namespace {

using Data = std::vector<uint16_t>;

// Plays the part of the NAND controller. Each method sends an opcode, address bytes and data to
// the chip with the shared `cycle`, and violations collect in `rules`. Time stands still unless
// wait() moves it, so a method that starts an operation has to wait before it reads a result.
struct Driver {
  RawNand chip;
  Rules rules;
  // Slow enough for timing mode 0, which applies after a reset. A strobe of 25'000 is already
  // reported as too fast.
  NandCycle cycle{.strobe = 50'000, .length = 100'000};

  explicit Driver(const char *name = "ONFI-1G-X8") : Driver(raw_nand_shape(name)) {}
  explicit Driver(const RawNandShape &shape) : chip(shape) {
    chip.rules = &rules;
    // After power-on the chip accepts nothing before a reset, and the reset itself keeps it busy
    // for a while.
    command(0xff);
    wait();
  }
  void command(uint8_t opcode, std::initializer_list<int> address = {}) {
    chip.command(cycle, opcode);
    for (int byte : address) chip.address(cycle, uint8_t(byte));
  }
  // Takes the later of the two times, so that waiting for a chip that is already ready doesn't
  // turn the clock back.
  void wait() { cycle.now = std::max(cycle.now, chip.ready_at()); }
  // Leaves the chip putting out its status. To read data again, command 0x00 has to follow.
  int status() {
    command(0x70);
    return chip.read(cycle);
  }
  Data read(size_t count) {
    Data data(count);
    for (uint16_t &value : data) value = chip.read(cycle);
    return data;
  }
  // The column goes first and then the row, each with its low byte first: row 64, column 2048 is
  // sent as 0, 8, 64, 0.
  Data read_page(int row, int column, size_t count) {
    command(0x00, {column & 0xff, column >> 8, row & 0xff, row >> 8});
    command(0x30);
    wait();
    return read(count);
  }
  // Fills the chip's page buffer from the column on, then starts programming with 0x10. Whether it
  // worked is only known from the returned status.
  int program(int row, int column, const Data &data) {
    command(0x80, {column & 0xff, column >> 8, row & 0xff, row >> 8});
    for (uint16_t value : data) chip.write(cycle, value);
    command(0x10);
    wait();
    return status();
  }
  // Erasing takes no column. It affects the whole block that the row lies in, so erase(5) also
  // clears page 0.
  int erase(int row) {
    command(0x60, {row & 0xff, row >> 8});
    command(0xd0);
    wait();
    return status();
  }
};

// Bit 7 says that the chip is not write-protected, bits 5 and 6 that it is ready, and bit 0 that
// the operation failed.
constexpr int kDone = 0xe0, kFailed = 0xe1, kProtected = 0x60;

TEST(RawNand, FollowsTheRulesForProgrammingPages) {
  Driver nand;
  EXPECT_EQ(nand.program(0, 0, {0x5a, 0xa5}), kDone);
  // Bits are only cleared: 0x5a & 0x0f is 0x0a. The second byte isn't loaded this time and stays
  // 0xa5.
  EXPECT_EQ(nand.program(0, 0, {0x0f}), kDone);
  EXPECT_EQ(nand.read_page(0, 0, 3), (Data{0x0a, 0xa5, 0xff})) << "programming only clears bits";
  // The last two of the page's 2112 bytes. This is the third time that page 0 is programmed; the
  // fourth still works and the fifth fails.
  EXPECT_EQ(nand.program(0, 2110, {1, 2}), kDone);
  EXPECT_EQ(nand.program(0, 2, {1}), kDone);
  EXPECT_EQ(nand.program(0, 3, {1}), kFailed) << "programmed too often";
  // Skipping pages 1 and 2 is allowed, but going back to page 2 afterwards is not.
  EXPECT_EQ(nand.program(3, 0, {1}), kDone);
  EXPECT_EQ(nand.program(2, 0, {1}), kFailed) << "out of order";
  // Zeros at the start of the spare area are accepted even in a page that is out of order, so that
  // a block can still be marked bad.
  EXPECT_EQ(nand.program(2, 2048, {0, 0}), kDone) << "a bad block marker";
  nand.chip.flip_bit(0, 3, 0, 7);
  EXPECT_EQ(nand.read_page(3, 0, 1), Data{0x81});
  EXPECT_EQ(nand.erase(5), kDone);
  // Columns 2109 to 2112. The last one lies behind the end of the page and reads as 0xff too.
  EXPECT_EQ(nand.read_page(0, 2109, 4), Data(4, 0xff));

  // A block has 64 pages, so row 64 is the first page of block 1.
  nand.chip.mark_factory_bad(1);
  EXPECT_EQ(nand.read_page(64, 2048, 2), (Data{0, 0xff}));
  EXPECT_EQ(nand.erase(64), kFailed);
  EXPECT_EQ(nand.program(64, 0, {1}), kFailed);
  // Row 128 is in block 2, which is neither bad nor used, so that only the protection can stop the
  // programming.
  nand.chip.set_write_protect(true);
  EXPECT_EQ(nand.program(128, 0, {1}), kProtected);
  EXPECT_EQ(nand.read_page(128, 0, 1), Data{0xff});
  // Failed operations show up in the status and don't count as violations of the rules.
  EXPECT_FALSE(nand.rules.report());
}

TEST(RawNand, ColumnsCanBeChangedAndStatusAskedInBetween) {
  // `step` is the number of bytes in a column, and `ones` masks a value to the width of the bus.
  for (auto [name, step, ones] : {std::tuple{"ONFI-1G-X8", 1, 0xff}, {"ONFI-2G-X16", 2, 0xffff}}) {
    Driver nand{name};
    int third = step == 2;  // a large chip has a longer row address
    auto row = [&](int value) {
      if (third) nand.chip.address(nand.cycle, uint8_t(value));
    };
    nand.command(0x80, {0, 0, 7, 0});
    row(0);
    nand.chip.write(nand.cycle, 0x1234);
    // Moves to column 4 of the page buffer and keeps what was loaded before, so that one 0x10
    // programs both values.
    nand.command(0x85, {4, 0});
    nand.chip.write(nand.cycle, 0x5678);
    nand.command(0x10);
    EXPECT_EQ(nand.status(), 0x80) << "busy";
    nand.wait();
    nand.command(0x00, {0, 0, 7, 0});
    row(0);
    nand.command(0x30);
    nand.wait();
    // With 8 data lines only 0x34 of 0x1234 is stored. Column 1 was never loaded and reads as
    // ones.
    EXPECT_EQ(nand.read(2), (Data{uint16_t(0x1234 & ones), uint16_t(ones)}));
    nand.command(0x05, {4, 0});
    nand.command(0xe0);
    EXPECT_EQ(nand.status(), kDone);
    // Without an address, this switches from the status back to the data, at column 4 where 0x05
    // and 0xe0 had moved.
    nand.command(0x00);
    EXPECT_EQ(nand.read(1), Data{uint16_t(0x5678 & ones)});
    std::byte byte;
    nand.chip.image().read(nand.chip.page_offset(0, 7) + 4 * unsigned(step), std::span(&byte, 1));
    EXPECT_EQ(byte, std::byte(0x78));
    EXPECT_FALSE(nand.rules.report());
  }
}

TEST(RawNand, ReturnsItsIdAndParameterPages) {
  Driver nand;
  nand.command(0x90, {0});
  EXPECT_EQ(nand.read(6), (Data{0x2c, 0xf1, 0x80, 0x95, 2, 0}));
  nand.command(0x90, {0x20});
  EXPECT_EQ(nand.read(4), (Data{'O', 'N', 'F', 'I'}));
  nand.command(0xec, {0});
  nand.wait();
  Data page = nand.read(256);
  EXPECT_EQ(page[80] | page[81] << 8, 2048);
  // Column 512, which is two copies of 256 bytes further on.
  nand.command(0x05, {0, 2});
  nand.command(0xe0);
  EXPECT_EQ(nand.read(256), page) << "the third copy";
  // Selects timing mode 3. Only after that may the cycles be shortened as below.
  nand.command(0xef, {1});
  for (int value : {3, 0, 0, 0}) nand.chip.write(nand.cycle, uint16_t(value));
  nand.wait();
  nand.command(0xee, {1});
  nand.wait();
  nand.cycle.strobe = 15'000, nand.cycle.length = 30'000;
  EXPECT_EQ(nand.read(4), (Data{3, 0, 0, 0}));
  EXPECT_FALSE(nand.rules.report());
  EXPECT_THROW(raw_nand_shape(uint64_t(12345)), std::runtime_error);
}

TEST(RawNand, ReportsBrokenRules) {
  constexpr struct {
    // A part of the expected message.
    const char *rule;
    void (*act)(Driver &);
  } kCases[] = {
      {"data is read while it is busy with command 0x30",
       [](Driver &nand) {
         nand.command(0x00, {0, 0, 0, 0});
         nand.command(0x30);
         nand.read(1);
       }},
      {"a command comes while it is busy",
       [](Driver &nand) {
         nand.command(0x60, {0, 0});
         nand.command(0xd0);
         nand.command(0x00);
       }},
      {"takes 4 address bytes",
       [](Driver &nand) {
         nand.command(0x00, {0, 0, 0, 0, 0});
       }},
      {"does not belong after 0x80 with 3 address bytes",
       [](Driver &nand) {
         nand.command(0x80, {0, 0, 0});
         nand.command(0x10);
       }},
      {"too fast for timing mode 0",
       [](Driver &nand) {
         nand.cycle.strobe = 25'000;
         nand.command(0x90);
       }},
      {"not a reset",
       [](Driver &nand) {
         // Powering the chip up again undoes the reset that Driver's constructor made.
         nand.chip.set_powered(true);
         nand.command(0x90);
       }},
  };
  for (auto &[rule, act] : kCases) {
    Driver nand;
    act(nand);
    EXPECT_NE(nand.rules.report().value_or("nothing").find(rule), std::string::npos) << rule << *nand.rules.report();
  }
}

TEST(RawNand, APowerCutInterruptsProgrammingAndErasing) {
  Driver nand;
  PowerSupply power;
  nand.chip.connect(power);
  nand.program(0, 0, Data(2112, 0));
  // The supply fails in the middle of programming: of the 2112 bytes, column 1055 is still
  // programmed and column 1056, where the second half begins, is not.
  power.cut_after(2);
  nand.program(1, 0, Data(2112, 0));
  // The supply, the chip's own power state and the reset are all needed before the chip can be
  // used again.
  power.power_on();
  nand.chip.set_powered(true);
  nand.command(0xff);
  nand.wait();
  EXPECT_EQ(nand.read_page(1, 1055, 2), (Data{0, 0xff}));
  power.cut_after(1);
  nand.erase(0);
  // The power is still off here. The status looks normal, so only reading page 2 back shows that
  // nothing was stored.
  EXPECT_EQ(nand.program(2, 0, {1}), kDone) << "nothing is stored without power";
  EXPECT_EQ(nand.read_page(0, 0, 1), Data{0xff});
  EXPECT_EQ(nand.read_page(2, 0, 1), Data{0xff});
}

}  // namespace

}  // namespace tarn::simboard
