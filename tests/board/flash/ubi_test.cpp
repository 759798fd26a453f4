// UBI volumes on a board that starts from NAND flash: they hold its settings, too.
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

TEST(UbiOnBoard, SettingsAndVolumesOutliveThePower) {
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
}

}  // namespace
}  // namespace tarn
