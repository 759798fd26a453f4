// Raw NAND and SPI NAND both have a partition "UBI", and somebody works on one of them.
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
  // Where UBI keeps its list of volumes.
  static std::string sum_of(Session &session, const std::string &flash) {
    session.run_ok("mtd read " + flash + " 90000000 400000 100000");
    return session.run_ok("crc32 90000000 100000");
  }
};

TEST_F(TwoFlashes, TheNameMeansTheOneThatWasChangedLast) {
  constexpr struct {
    uint32_t context;
    const char *changed, *other, *change;
  } kCases[] = {
      {0, "nand0", "spi-nand0", "nand erase.part UBI"},
      {0, "spi-nand0", "nand0", "mtd erase spi-nand0"},
      {kFromSpiNand, "nand0", "spi-nand0", "nand erase.part UBI"},
      {kFromSpiNand, "nand0", "spi-nand0", "nand erase.part UBI; saveenv; setenv mtdparts nand0:-(UBI)"},
      {kFromNand, "spi-nand0", "nand0", "mtd erase spi-nand0; saveenv"},
  };
  for (const auto &c : kCases) {
    SCOPED_TRACE(c.change);
    Session session = started_from(c.context);
    if (c.context) session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000");
    session.run_ok(c.change);
    const std::string before = sum_of(session, c.other);
    std::string output = session.run_ok("ubi part UBI");
    EXPECT_NE(output.find(std::string{"Taking the one on "} + c.changed), output.npos) << output;
    session.run_ok("ubi create system 100000; ubi write 90000000 system 100000");
    EXPECT_EQ(sum_of(session, c.other), before);
  }
}

// Work on the other memory doesn't change where the board boots from, nor does booting whom the user means.
TEST_F(TwoFlashes, BootingMeansTheOneThatTheBoardStartedFrom) {
  Session session = started_from(kFromNand);
  session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000; mtd erase spi-nand0");
  auto expect = [&](const char *command, const char *memory) {
    std::string output = session.run_ok(command);
    EXPECT_NE(output.find(std::string{"Taking the one on "} + memory), output.npos) << command << "\n" << output;
  };
  session.run_ok("setenv bootcmd 'run distro_bootcmd'; setenv distro_bootcmd 'ubi part UBI'");
  for (const char *command : {"boot", "run bootcmd", "run distro_bootcmd"}) {
    expect(command, "nand0");
    expect("ubi part UBI", "spi-nand0");
  }
  // Where a boot script works itself, that counts.
  session.run_ok("setenv distro_bootcmd 'mtd erase spi-nand0; ubi part UBI'");
  expect("boot", "spi-nand0");

  session.run_ok(
      "setenv distro_bootcmd 'ubi part UBI'; setenv preboot 'mtd erase spi-nand0'; setenv bootdelay 0; saveenv");
  session.cycle_power();
  session.boot_to_prompt();
  const std::string start = session.transcript().substr(session.transcript().rfind("Hit any key"));
  EXPECT_NE(start.find("Taking the one on nand0"), start.npos) << start;
}

// Both have a partition for the loader as well.
TEST_F(TwoFlashes, EachNameMeansTheMemoryThatTheBoardStartedFrom) {
  for (auto [context, memory] : {std::pair{kFromNand, "nand0"}, {kFromSpiNand, "spi-nand0"}}) {
    Session session = started_from(context);
    std::string output = session.run_ok("mtd read boot 90000000 0 800");
    EXPECT_NE(output.find(std::string{"Taking the one on "} + memory), output.npos) << output;
  }
  // From a card: the one that somebody worked on, also for booting.
  Session session = started_from(0x1100);
  session.run_ok("mtd erase nand0 400000 100000; setenv bootcmd 'ubi part UBI'");
  std::string output = session.run_ok("boot");
  EXPECT_NE(output.find("Taking the one on nand0"), output.npos) << output;
}

// What the board started from is damaged; the other memory holds a system that nobody has asked for.
TEST_F(TwoFlashes, AfterAFailureTheOtherIsNotTaken) {
  Session session = started_from(kFromNand);
  session.run_ok("nand erase.part UBI; random 90000000 800000 1; nand write 90000000 UBI 800000; mtd erase spi-nand0");
  session.cycle_power();
  session.boot_to_prompt();
  for (int attempt = 0; attempt < 2; attempt++) {
    std::string output = session.run_command("ubi part UBI; ubi info");
    EXPECT_NE(output.find("no UBI device selected"), output.npos) << output;
  }
}

// Settings are saved between two steps of somebody's work on another partition.
TEST_F(TwoFlashes, SavingSettingsLeavesTheSelectedPartition) {
  Session session = started_from(kFromNand);
  session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000; ubi create system 20000");
  session.run_ok("mtd erase spi-nand0; ubi part UBI; ubi create system 20000");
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
