// Raw NAND and SPI NAND both have a partition "UBI": commands must use the right one.
#include "simboard/soc/system/tamp.h"
#include "tests/board/flash/ubi_image.h"

namespace tarn {
namespace {

constexpr uint32_t kFromNand = 0x3100, kFromSpiNand = 0x7100;

struct TwoFlashes : testing::Test {
  static Session started_from(uint32_t context) {
    BoardOptions options{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, context}}};
    options.nand = options.spi_nand = true;
    return Session::booted(std::move(options));
  }
  // Returns a checksum of the blocks where UBI keeps its list of volumes.
  static std::string sum_of(Session &session, const std::string &flash) {
    session.run_ok("mtd read " + flash + " 90000000 400000 100000");
    return session.run_ok("crc32 90000000 100000");
  }
};

// The name "UBI" must mean the memory that the board started from, even after commands for the other one.
TEST_F(TwoFlashes, AnAmbiguousNameMeansTheBootFlash) {
  constexpr struct {
    uint32_t context;
    const char *meant, *other;
  } kCases[] = {{0, "spi-nand0", "nand0"}, {kFromNand, "nand0", "spi-nand0"}, {kFromSpiNand, "spi-nand0", "nand0"}};
  for (const auto &c : kCases) {
    SCOPED_TRACE(c.meant);
    Session session = started_from(c.context);
    session.run_ok(std::string{"mtd erase "} + c.other + " 400000");
    const std::string before = sum_of(session, c.other);
    EXPECT_TRUE(session.run_ok("ubi detach; ubi part UBI").contains("Warning: MTD name \"UBI\" is not unique!"));
    session.run_ok("ubi create system 100000; ubi write 90000000 system 100000");
    EXPECT_EQ(sum_of(session, c.other), before);
    EXPECT_EQ(session.run_ok("ubi part UBI"), "UBI partition 'UBI' already selected\n");
  }
}

// The number of erased blocks shows which memory was used.
TEST(TwoNorFlashes, AnAmbiguousNameMeansTheBootFlash) {
  for (auto [context, blocks] : {std::pair{0x8100u, "(1 eraseblock(s))"}, {0x4100u, "(4 eraseblock(s))"}}) {
    BoardOptions options{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, context}}};
    options.hyperflash = options.spi_nor = true;
    Session session = Session::booted(std::move(options));
    session.run_ok("setenv mtdparts 'nor0:-(same);nor1:-(same)'");
    EXPECT_TRUE(session.run_ok("mtd erase same 40000 40000").contains(blocks)) << context;
  }
}

// The memory that the board started from is damaged. A system on the other memory must not be used instead.
TEST_F(TwoFlashes, ADamagedBootFlashIsNotReplacedByTheOther) {
  Session session = started_from(kFromNand);
  session.run_ok("nand erase.part UBI; random 90000000 800000 1; nand write 90000000 UBI 800000; mtd erase spi-nand0");
  session.cycle_power();
  session.boot_to_prompt();
  for (int attempt = 0; attempt < 2; attempt++) {
    std::string output = session.run_command("ubi part UBI; ubi info");
    EXPECT_NE(output.find("no UBI device selected"), output.npos) << output;
  }
}

// Saving the settings must not select another partition: a user may be in the middle of something.
TEST_F(TwoFlashes, SavingSettingsKeepsTheSelectedPartition) {
  Session session = started_from(kFromNand);
  session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000; ubi create system 20000");
  session.run_ok("ubi detach; setenv mtdparts 'nand0:4m(boot),-(UBI);spi-nand0:-(data)'; mtd erase spi-nand0");
  session.run_ok("ubi part data; ubi create system 20000");
  session.run_ok("saveenv; random 90000000 20000 1; ubi write 90000000 system 20000");
  EXPECT_EQ(session.run_command("ubi check qtarn_config; echo $?"), "1\n");

  const std::string volume = ubifs_image({{"greeting", "hello"}});
  session.write_memory(0x90000000, volume);
  session.run_ok("ubi create files 800000; ubi write 90000000 files " +
                 (std::ostringstream{} << std::hex << volume.size()).str());
  session.run_ok("ubifsmount ubi0:files; saveenv; ubifsload 91000000 greeting");
}

}  // namespace
}  // namespace tarn
