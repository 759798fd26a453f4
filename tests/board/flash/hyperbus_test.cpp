// The HyperFlash controller: clocks, calibration, and the memory window after a failed command.
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::HyperFlash;

// A board with additional properties in its flash node; `prepare` changes the hardware.
struct HyperBusSession : Session {
  // The extra properties are merged into the flash node of the standard tree. The constructor
  // returns at the prompt, so transcript() already holds the messages of the start.
  HyperBusSession(const std::string &properties, const std::function<void(Board &)> &prepare)
      : Session({.tree = board_tree_with("soc@0 { ommanager@40500000 { memory-controller@40430000 { flash@0 { " +
                                         properties + " }; }; }; };"),
                 .hyperflash = true},
                prepare) {
    boot_to_prompt();
  }
};

}  // namespace

TEST(HyperBusTest, TheFlashWorksAtEachFrequency) {
  // The dividers are 200 MHz over the requested frequency, rounded up so that the bus never
  // exceeds the limit: 200 / 166 = 1.2 gives 2, and 200 / 30 = 6.7 gives 7.
  constexpr struct {
    const char *frequency;
    uint32_t divider;
  } kCases[] = {{"200000000", 1}, {"166000000", 2}, {"50000000", 4}, {"30000000", 7}};
  for (auto [frequency, divider] : kCases) {
    HyperBusSession session{std::string("zq,max-frequency = <") + frequency + ">;", [](Board &) {}};
    EXPECT_NE(session.transcript().find("Flash: 64 MiB"), std::string::npos) << frequency << session.transcript();
    // The low eight bits of the register hold the divider minus one, so a divider of 7 is read as
    // 6.
    EXPECT_EQ((session.board().octal1.read(0x0c, 4) & 0xff) + 1, divider);
  }
}

TEST(HyperBusTest, AnOlderChipWithCfiIsDetected) {
  HyperBusSession session{"compatible = \"cfi-flash\";", [](Board &board) {
                            board.connect(std::make_shared<HyperFlash>(HyperFlash::kWithCfi, board.clock));
                          }};
  EXPECT_NE(session.transcript().find("Flash: 64 MiB"), std::string::npos) << session.transcript();
}

TEST(HyperBusTest, AFailedCalibrationDisablesTheFlash) {
  HyperBusSession session{"", [](Board &board) {
                            // Both receive eyes become {40, 41}, which leaves the calibration no
                            // usable phase.
                            board.octal1.eyes.receive = board.octal1.eyes.receive_late = {40, 41};
                          }};
  const std::string &start = session.transcript();
  EXPECT_NE(start.find("Can't find RX phase settings"), std::string::npos) << start;
  EXPECT_EQ(start.find("Flash: "), std::string::npos) << start;
  EXPECT_EQ(session.run_command("mtd list").find("nor0"), std::string::npos);
}

// All other code reads the flash memory through the window, so it must still work after a failed command.
TEST(HyperBusTest, TheFlashIsReadableAfterAFailedCommand) {
  Session session = Session::booted({.hyperflash = true});
  // The bytes go straight into the chip's image, so no flash command runs before the one that
  // stalls.
  session.board().octal1.hyperflash()->image().write(0, std::as_bytes(std::span("flash", 5)));
  // Only one command stalls. The erase meets it and times out with -110, which is ETIMEDOUT.
  session.board().octal1.stall_commands(1);
  std::string output = session.run_command("erase 60000000 +1000");
  EXPECT_NE(output.find("flash_write16 failed, ret=-110"), std::string::npos) << output;
  // These are the ASCII codes of "flash". They show that the window answers and also that the
  // failed erase left the sector alone.
  EXPECT_NE(session.run_ok("md.b 60000000 5").find("66 6c 61 73 68"), std::string::npos);
}

}  // namespace tarn
