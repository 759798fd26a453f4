// Serial NOR flash chips of several makers, at the controller with one data line and at the octal one.
#include <algorithm>
#include <optional>

#include "simboard/media/flash/spi_nand.h"
#include "simboard/media/flash/spi_nor.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::SpiNor;

// Both nodes claim four data lines, although the first controller has only one.
const std::string kFourLines = "spi-tx-bus-width = <4>; spi-rx-bus-width = <4>; m25p,fast-read; ";
// At the octal controller, the SPI NAND node is replaced by a NOR flash. For `sf probe`, 0:0 is
// the chip at the first controller and 1:0 the one at the octal controller.
const std::string kNodes =
    "soc@0 { bus@42080000 { spi@40230000 { spi-nor@0 { " + kFourLines +
    "}; }; }; ommanager@40500000 { spi@40440000 { /delete-node/ spi-nand@0; flash@0 { compatible = \"jedec,spi-nor\"; "
    "reg = <0>; spi-max-frequency = <100000000>; " +
    kFourLines + "}; }; }; };";

struct Place {
  const char *chip, *device;  // `device` is the argument of "sf probe"
};

struct SpiNorChips : testing::TestWithParam<Place> {
  SpiNorChips() {
    session.boot_to_prompt();
    session.run_ok(std::string("sf probe ") + GetParam().device);
  }
  // `format` needs exactly one %lx, for the offset. The output is returned unchecked, so a caller
  // has to look at it or at the memory.
  std::string at(const char *format, uint64_t offset) {
    char command[200];
    snprintf(command, sizeof command, format, offset);
    return session.run_command(command);
  }
  // Reads the image directly, so mistakes that cancel out when the loader writes and reads are
  // still found.
  Bytes stored(uint64_t offset, size_t length) {
    Bytes bytes(length);
    chip->image().read(offset, bytes);
    return bytes;
  }

  // `chip` must be declared before `session`: members are initialised in this order, and the
  // callback of the session uses the chip.
  std::shared_ptr<SpiNor> chip = std::make_shared<SpiNor>(simboard::spi_nor_kind(GetParam().chip));
  Session session{{.tree = board_tree_with(kNodes), .spi_nand = true, .spi_nor = true}, [&](Board &board) {
                    if (GetParam().device[0] == '0') board.spi.connect(0, chip);
                    else board.octal2.connect(0, chip);
                  }};
};

}  // namespace

TEST_P(SpiNorChips, HoldWhatWasWritten) {
  constexpr size_t kLength = 0x3123;
  const uint64_t size = chip->image().size();
  session.run_ok("random 90000000 4000 1");
  auto written = session.memory(0x90000000, kLength);
  // The first range doesn't start at a page, the second crosses the middle, and the third is near
  // the end. The middle of a 32 MiB chip is at 0x1000000, where addresses of 3 bytes end: 0x1234
  // bytes are below it and 0x1eef above.
  for (uint64_t offset : {uint64_t(0x10), size / 2 - 0x1234, size - 0x4000}) {
    EXPECT_NE(at("sf write 90000000 %lx 3123", offset).find("Written: OK"), std::string::npos);
    EXPECT_TRUE(std::ranges::equal(stored(offset, kLength), written)) << offset;
    // Memory is cleared first, so the bytes must really come from the flash.
    at("mw.b 98000000 0 4000; sf read 98000000 %lx 3123", offset);
    EXPECT_TRUE(std::ranges::equal(session.memory(0x98000000, kLength), written)) << offset;
  }
  // The two ranges include what was written at the first and the third offset, so the erases have
  // something to remove. 0x40000 bytes are one whole sector of the S25FS512S.
  for (uint64_t offset : {uint64_t(0), size - 0x40000}) {
    EXPECT_NE(at("sf erase %lx 40000", offset).find("Erased: OK"), std::string::npos);
    EXPECT_TRUE(std::ranges::all_of(stored(offset, 0x40000), [](std::byte b) { return b == std::byte(0xff); }));
  }
}

INSTANTIATE_TEST_SUITE_P(, SpiNorChips,
                         testing::Values(Place{"W25Q128JV", "0:0"}, Place{"W25Q256FV", "1:0"},
                                         Place{"MX25L25635E", "0:0"}, Place{"MX25L25635E", "1:0"},
                                         Place{"S25FL128L", "0:0"}, Place{"S25FL128L", "1:0"},
                                         Place{"S25FS512S", "0:0"}, Place{"S25FS512S", "1:0"},
                                         Place{"S25HL512T", "0:0"}, Place{"S25HL512T", "1:0"}),
                         [](auto &info) {
                           // Some chips are tested at both controllers, so the name of the chip
                           // alone would not be unique.
                           return info.param.chip + std::string(info.param.device[0] == '0' ? "OneLine" : "FourLines");
                         });

struct SpiNorProtection : testing::Test {
  // The chip has to exist before the session, whose callback connects it. The session is optional
  // because the kind of chip is known only here.
  void start(const char *name) {
    chip = std::make_shared<SpiNor>(simboard::spi_nor_kind(name));
    session.emplace(BoardOptions{.tree = board_tree_with(kNodes), .spi_nand = true},
                    [&](Board &board) { board.octal2.connect(0, chip); });
    session->boot_to_prompt();
    session->run_ok("sf probe 1:0");
  }
  std::shared_ptr<SpiNor> chip;
  std::optional<Session> session;
};

// Older chips disable their four data lines if only the first status register is written. One of these lines is then
// the write-protect pin again, so if it is low, the protection can't be removed.
TEST_F(SpiNorProtection, KeepsFourLines) {
  start("W25Q128BV");
  chip->faults().write_protect_pin = true;
  // This locks the last quarter of 16 MiB. The read and the unlock that follow must both still
  // work after that change of the status register.
  session->run_ok("random 90000000 1000 1; sf write 90000000 0 1000; sf protect lock c00000 400000");
  EXPECT_EQ(chip->protected_range().length, 4u << 20);
  session->run_ok("sf read 98000000 0 1000; cmp.b 90000000 98000000 1000");
  session->run_ok("sf protect unlock 0 1000000");
  EXPECT_EQ(chip->protected_range().length, 0u);
}

TEST_F(SpiNorProtection, LargeChipsHaveAFourthBit) {
  start("W25Q256JV-M");
  // Sizes that double from 64 KiB to 32 MiB are ten different ones, too many for three bits.
  session->run_ok("sf protect lock 0 80000");
  EXPECT_EQ(chip->protected_range().start, 0u);
  EXPECT_EQ(chip->protected_range().length, 0x80000u);
  session->run_ok("sf protect lock 0 2000000");
  EXPECT_EQ(chip->protected_range().length, 0x2000000u);
  // The upper half must stay locked, from 0x1000000 on. The write then shows that the lower half
  // is free.
  session->run_ok("sf protect unlock 0 1000000");
  EXPECT_EQ(chip->protected_range().start, 0x1000000u);
  session->run_ok("sf write 90000000 0 1000");
}

// A chip that was delivered locked, and that the loader can't unlock.
TEST(LockedSpiNor, FailedWritesAndErasesAreReported) {
  auto chip = std::make_shared<SpiNor>(simboard::spi_nor_kind("MX25L12805D"));
  // If the chip weren't locked at the start, the test would prove nothing.
  ASSERT_GT(chip->protected_range().length, 0u);
  Session session{{.spi_nor = true}, [&](Board &board) { board.spi.connect(0, chip); }};
  session.boot_to_prompt();
  session.run_ok("sf probe; random 90000000 1000 1");
  EXPECT_NE(session.run_command("sf write 90000000 0 1000").find("Written: ERROR -30"), std::string::npos);
  // The zeros go directly into the image, past the lock, so the range isn't blank already when the
  // erase is tried.
  chip->image().write(0x20000, Bytes(0x100));
  EXPECT_NE(session.run_command("sf erase 20000 10000").find("Erased: ERROR -30"), std::string::npos);
  EXPECT_NE(session.run_command("sf erase 0 1000000").find("Erased: ERROR -30"), std::string::npos);
}

// Chips aren't reset together with the board, but the boot ROM expects them to be in the state after power-on.
struct WayToLeave {
  const char *command;
  Session::End end;
};
class SpiNorAtExit : public testing::TestWithParam<WayToLeave> {};

TEST_P(SpiNorAtExit, IsInItsPowerOnState) {
  // From the node of the octal controller on, the loop below changes `<4>` to `<8>`. That chip may
  // then use eight lines, while the first controller keeps its four.
  std::string nodes = kNodes;
  for (size_t at = nodes.find("ommanager"); (at = nodes.find("<4>", at)) != nodes.npos;) nodes[at + 1] = '8';
  // A chip select is still needed when the chips are removed, even if the pin controller comes first in the tree.
  nodes += R"(
    aliases { spi0 = &last; };
    soc@0 {
      bus@42080000 { /delete-node/ spi@40230000; };
      last: spi@40230000 {
        compatible = "zq,vexor25-spi"; reg = <0x40230000 0x400>; #address-cells = <1>; #size-cells = <0>;
        clocks = <&{/soc@0/clock-controller@44200000} 272>; resets = <&{/soc@0/clock-controller@44200000} 22>;
        cs-gpios = <&{/soc@0/pinctrl@44240000/gpio@442c0000} 4 1>;
        spi-nor@0 { compatible = "jedec,spi-nor"; reg = <0>; status = "disabled"; spi-max-frequency = <50000000>; };
      };
    };)";
  auto long_addresses = std::make_shared<SpiNor>(simboard::spi_nor_kind("W25Q256FV"));
  auto octal = std::make_shared<SpiNor>(simboard::spi_nor_kind("MX25LM51245G"));
  Session session{{.tree = board_tree_with(nodes), .spi_nand = true, .spi_nor = true}, [&](Board &board) {
                    board.spi.connect(0, long_addresses);
                    board.octal2.connect(0, octal);
                  }};
  session.boot_to_prompt();
  session.run_ok("sf probe 0:0; sf probe 1:0");
  // Both chips must have left their power-on state here, or the checks at the end would pass
  // without any work by the loader.
  EXPECT_TRUE(long_addresses->uses_long_addresses());
  EXPECT_TRUE(octal->is_octal());
  constexpr uint32_t kStayHere = 0x14000000;
  const uint64_t kernel[8] = {kStayHere, 0, 0x1000, 0xa, 0, 0, 0, 0x644d5241};
  session.write_memory(0x90000000, std::as_bytes(std::span(kernel)));
  session.write_memory(0x91000000,
                       simboard::read_file(BUILD_DIRECTORY "/firmware/efi_applications/after_the_loader.efi"));
  session.type(std::string(GetParam().command) + "\n");
  // The kernel jumps to itself, so after `booti` the board is still running.
  EXPECT_EQ(session.run_to_end(), GetParam().end);
  EXPECT_FALSE(long_addresses->uses_long_addresses());
  // Leaving the long addresses isn't enough: the short ones must start at 0 again, too.
  EXPECT_EQ(long_addresses->first_short_address(), 0u);
  EXPECT_FALSE(octal->is_octal());
}

// The first five characters of a command become the name of its test, so they must differ: reset,
// power, seten, boote and booti.
INSTANTIATE_TEST_SUITE_P(
    , SpiNorAtExit,
    testing::Values(WayToLeave{"reset", Session::End::kReset}, WayToLeave{"poweroff", Session::End::kPowerOff},
                    WayToLeave{"setenv efi_selftest reset system; bootefi selftest", Session::End::kReset},
                    WayToLeave{"bootefi 91000000:10000", Session::End::kReset},
                    WayToLeave{"booti 90000000 - $fdtcontroladdr", Session::End::kStillRunning}),
    [](auto &info) { return std::string(info.param.command, 5); });

}  // namespace tarn
