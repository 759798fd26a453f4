// What depends on the medium that the loader was started from: variables for boot scripts, where the environment and
// the metadata of firmware updates are stored, and silence on a serial port that a host tool uses.
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"

namespace tarn {

namespace {

BoardOptions started_from(uint32_t context) {
  return {.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, context}}};
}

TEST(BootSource, SetsBootVariablesAndSelectsTheEnvironment) {
  struct {
    uint32_t context;
    const char *device, *instance, *environment;
  } cases[] = {
      {0x3100, "nand", "0", "UBI"},     {0x4100, "nor", "1", "SPIFlash"}, {0x6200, "usb", "0", "nowhere"},
      {0x7100, "spi-nand", "0", "UBI"}, {0x8100, "nor", "0", "Flash"},    {0x5600, "serial", "1", ""},
      {0x4103, "usb", "0", "SPIFlash"},  // started from NOR, but a download is requested
  };
  for (auto &c : cases) {
    Session session{started_from(c.context)};
    session.boot_to_prompt();
    // After a start over a serial port, the console is off until the loader has checked that the host tool uses another
    // port. The environment is loaded before that, so the message about it isn't printed.
    std::string environment = *c.environment ? std::string("Loading Environment from ") + c.environment : "";
    EXPECT_NE(session.transcript().find(environment), std::string::npos) << std::hex << c.context;
    EXPECT_EQ(session.run_command("echo $boot_device $boot_instance"), std::string(c.device) + " " + c.instance + "\n")
        << std::hex << c.context;
  }
}

TEST(BootSource, ForcedModesRunOneCommand) {
  Session session{started_from(0x6011)};
  session.boot_to_prompt();
  // The board offers its card to the host as a disk, but there is no card.
  EXPECT_NE(session.transcript().find("Enter UMS!"), std::string::npos) << session.transcript();
  EXPECT_NE(session.transcript().find("Card did not respond"), std::string::npos) << session.transcript();
  EXPECT_EQ(session.run_command("echo x$preboot"), "x\n");
}

TEST(BootSource, TheConsoleIsSilentWhileAHostToolUsesIt) {
  Session session{started_from(0x5200)};
  session.run_for(5 * kSecond);
  EXPECT_EQ(session.transcript(), "\x1f");  // the protocol starts with a NACK
}

TEST(BootSource, UpdateMetadataLivesOnTheBootMedium) {
  struct {
    uint32_t context;
    const char *compatible;
  } cases[] = {
      {0x4100, "compatible = \"q-tarn,fwu-mdata-mtd\""},
      {0x1100, "compatible = \"unset\""},
      {0x6200, nullptr},
  };
  Bytes tree = board_tree_with(R"(fwu-mdata { compatible = "unset"; };
      soc@0 { ommanager@40500000 { spi@40430000 { flash@0 { }; }; }; };)");
  for (auto &c : cases) {
    BoardOptions options = started_from(c.context);
    options.tree = tree;
    Session session{options};
    session.boot_to_prompt();
    session.run_command("fdt addr $fdtcontroladdr");
    std::string node = session.run_command("fdt list /fwu-mdata");
    EXPECT_EQ(node.find("fwu-mdata {") != std::string::npos, c.compatible != nullptr) << node;
    if (c.compatible) {
      EXPECT_NE(node.find(c.compatible), std::string::npos) << node;
    }
  }
}

TEST(BootSource, AMissingStoreForUpdateMetadataStopsTheBoard) {
  BoardOptions options = started_from(0x4100);
  options.tree = board_tree_with("fwu-mdata { compatible = \"unset\"; };");
  Session session{options};
  session.expect("initcall sequence");
  session.expect("Please RESET the board");
}

TEST(Diagnostics, BoardInfoCacheAndTimerCommands) {
  Session session = Session::booted();
  std::string info = session.run_command("bdinfo");
  for (const char *line : {"-> size     = 0x0000000040000000\n", "Build       = 64-bit\n", "devicetree  = board\n"})
    EXPECT_NE(info.find(line), std::string::npos) << line << info;
  EXPECT_EQ(session.run_command("dcache off"), "");
  EXPECT_EQ(session.run_command("dcache"), "Data (writethrough) Cache is OFF\n");
  EXPECT_EQ(session.run_command("dcache on"), "");
  EXPECT_EQ(session.run_command("icache"), "Instruction Cache is ON\n");
  EXPECT_NE(session.run_command("icache nothing").find("Usage:"), std::string::npos);
  session.run_command("timer start");
  session.run_command("sleep 1.5");
  EXPECT_EQ(session.run_command("timer get").substr(0, 3), "1.5");
}

TEST(Diagnostics, TimeStampsAreStashed) {
  Session session = Session::booted();
  session.run_ok("bootstage stash");
  EXPECT_EQ(session.word(0x8700000c), 0xb00757a3u);
  session.run_ok("bootstage unstash");
  EXPECT_EQ(session.run_command("bootstage stash ffffffffffffffff"), "No bootstage stash area defined\n");
  EXPECT_NE(session.run_command("bootstage stash 90000000 x").find("Usage:"), std::string::npos);
}

TEST(Diagnostics, APanicMessageIsNotAFormatString) {
  Session session = Session::booted();
  session.type("panic %s%s%s%n\n");
  session.expect("\n%s%s%s%n");
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
}

}  // namespace

}  // namespace tarn
