// UBI volumes on a board that starts from NAND flash: they hold its settings, too.
#include "simboard/media/flash/spi_nor.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

TEST(UbiOnBoard, SettingsAndVolumesSurviveAPowerCycle) {
  constexpr uint32_t kStartedFromNand = 0x3100;
  Session session = Session::booted(
      {.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, kStartedFromNand}}, .nand = true});
  session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000; ubi create kernel 90000 static");
  session.run_ok("random 90000000 81234 1; ubi write 90000000 kernel 81234");
  for (const char *greeting : {"hello", "goodbye"}) {
    session.run_ok(std::string{"setenv greeting "} + greeting + "; saveenv");
  }
  session.run_ok("crc32 90000000 81234 98000000");
  uint32_t sum = session.word(0x98000000);

  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_command("echo $greeting"), "goodbye\n");
  session.run_ok("ubi read 90000000 kernel; crc32 90000000 $filesize 98000000");
  EXPECT_EQ(session.word(0x98000000), sum);
  EXPECT_NE(session.run_command("ubi read bf800000 kernel").find("There is no free memory"), std::string::npos);
}

// After some reads, the chip stops working and returns only ones, like erased memory. UBI must neither format it nor
// continue with only some of its blocks, and must find all data once the chip works again.
template <class Faults>
void attach_to_hanging_chip(const char *flash, Faults hangs, auto connect) {
  Session session = Session::booted({.spi_nor = true, .nand = true});
  auto &chip = connect(session.board());
  session.run_ok(std::string{"setenv mtdids nor1=nor1; setenv mtdparts "} + flash + ":8m(files)");
  session.run_ok(
      "ubi part files; ubi create system 100000; random 90000000 100000 1; ubi write 90000000 system 100000");
  session.run_ok("crc32 90000000 100000 98000000; ubi detach");
  const uint32_t sum = session.word(0x98000000);
  const auto before = session.board().save();
  for (unsigned at : {1, 2, 3, 7, 20}) {
    SCOPED_TRACE(testing::Message() << flash << ", read " << at);
    session.board().restore(*before);
    chip.planned_faults() = {.at = at, .faults = hangs, .lasting = true, .among = simboard::kReads};
    EXPECT_NE(session.run_command("ubi part files", 100 * kSecond).find("UBI init error"), std::string::npos);
    EXPECT_EQ(chip.planned_faults().at, 0u);
    chip.faults() = {};
    session.run_command("nand markbad 800000");  // resets a NAND chip
    session.run_ok("ubi part files; ubi read 91000000 system; crc32 91000000 100000 98000000");
    EXPECT_EQ(session.word(0x98000000), sum);
  }
}

TEST(UbiOnBoard, AHangingChipIsNotTreatedAsEmpty) {
  using simboard::Image, simboard::SpiNor;
  attach_to_hanging_chip(
      "nand0", simboard::FlashFaults{.stays_busy = true}, [](Board & board) -> auto & { return *board.fmc.chip(0); });
  attach_to_hanging_chip(
      "nor1", simboard::SpiNorFaults{.silent = true}, [](Board & board) -> auto & {
        auto chip = std::make_shared<SpiNor>(Image(16 << 20, std::byte(0xff)));
        board.spi.connect(0, chip);
        return *chip;
      });
}

}  // namespace
}  // namespace tarn
