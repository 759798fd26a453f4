// Systems other than Linux get their own kind of hand-over.
#include <sstream>

#include "tests/board/session.h"
#include "tests/images.h"

namespace tarn {
namespace {

// The commands below spell these addresses out as hex text without a prefix, and kCounter is also
// encoded in the first instruction of count_up, so a change here has to be repeated there.
constexpr uint32_t kImage = 0x8f800000, kLoad = 0xa0000000, kCounter = 0x91000000;
// Values for the os field of a legacy image's header, which decides the kind of hand-over.
enum : uint8_t { kNetbsd = 2, kVxworks = 14, kProgram = 17, kRtems = 18, kPlan9 = 23 };

// The length comes from the first zero byte, so the text in memory must be terminated; reading 200
// bytes doesn't limit it.
std::string_view text_at(Session &session, uint64_t address) {
  return reinterpret_cast<const char *>(session.memory(address, 200).data());
}

class OtherSystems : public testing::Test {
 protected:
  // Starts a program that prints how it was entered, and reads its registers into `x`.
  void start(uint8_t os, const std::string &command, const char *announcement) {
    Bytes program = simboard::read_file(GUEST_PROGRAMS "/kernel.bin");
    std::string payload{reinterpret_cast<char *>(program.data()), program.size()};
    session.write_memory(kImage, LegacyImage{.os = os, .load = kLoad, .entry = kLoad}.with(payload));
    // The command is typed rather than run with run_ok(), since a started system doesn't come back
    // to the prompt.
    session.type(command + "\r");
    session.expect(announcement);
    session.expect("\n");
    ASSERT_EQ(session.run_to_end(), Session::End::kPowerOff) << session.transcript();
    std::string output = session.transcript();
    // The program's report begins with its own address as 16 digits. Searching for the padded form
    // skips the loader's messages, which print the same address as a0000000.
    std::istringstream line(output.substr(output.find("00000000a0000000 ")));
    uint64_t address, level;
    // The address and level are read only to get to the four registers behind them.
    line >> std::hex >> address >> level >> x[0] >> x[1] >> x[2] >> x[3];
    ASSERT_TRUE(line) << output;
  }

  Session session = Session::booted();
  uint64_t x[4];
};

// A boot has several steps, but only the last one runs the program.
TEST_F(OtherSystems, AProgramRunsOnceAndReturns) {
  // Sets x1 to 0x91000000, which is kCounter, adds one to the word there, and returns 0 in x0. The
  // counter thus tells how often the program was entered.
  const uint32_t count_up[] = {0xd2b22001, 0xb9400022, 0x11000442, 0xb9000022, 0xd2800000, 0xd65f03c0};
  std::string payload{reinterpret_cast<const char *>(count_up), sizeof count_up};
  session.write_memory(kImage, LegacyImage{.type = 1, .os = kProgram, .load = kLoad, .entry = kLoad}.with(payload));
  session.run_ok("mw 91000000 0");
  session.run_ok("bootm 8f800000");
  // Without autostart, bootm only loads the program. It reports the size in hex: six instructions
  // of 4 bytes are 24, or 0x18.
  EXPECT_EQ(session.word(kCounter), 0u);
  EXPECT_EQ(session.run_ok("printenv filesize"), "filesize=18\n");
  session.run_ok("setenv autostart yes; bootm 8f800000");
  EXPECT_EQ(session.word(kCounter), 1u);
}

struct Netbsd : OtherSystems, testing::WithParamInterface<const char *> {};

TEST_P(Netbsd, GetsItsCommandLine) {
  start(kNetbsd, GetParam(), "## Transferring control to NetBSD stage-2 loader (at address a0000000)");
  EXPECT_EQ(x[1], 0u) << "there is no second file";
  // The register must point to an empty string, so a null pointer wouldn't do.
  EXPECT_EQ(text_at(session, x[2]), "");
  EXPECT_EQ(text_at(session, x[3]), "root=wd0a -s");
}

// The same arguments arrive directly, through bootargs, or with the last step of a boot that is
// split into several commands.
INSTANTIATE_TEST_SUITE_P(OtherSystems, Netbsd,
                         testing::Values("bootm 8f800000 root=wd0a -s", "setenv bootargs root=wd0a -s; bootm 8f800000",
                                         "bootm start 8f800000; bootm loados; bootm go root=wd0a -s"));

TEST_F(OtherSystems, RtemsGetsTheBoardInformation) {
  start(kRtems, "bootm 8f800000", "## Transferring control to RTEMS (at address a0000000)");
  EXPECT_NE(x[0], 0u);
}

// Plan 9 reads its arguments from memory. It must not return: the board resets then.
TEST_F(OtherSystems, Plan9FindsItsConfiguration) {
  // The whole program is one arm64 "ret" instruction, so it returns at once and provokes the
  // reset.
  session.write_memory(kImage, LegacyImage{.os = kPlan9, .load = kLoad, .entry = kLoad}.with("\xc0\x03\x5f\xd6"));
  session.type("setenv confaddr 98000000; bootm 8f800000 console=0 user=glenda\r");
  session.expect("## Transferring control to Plan 9 (at address a0000000)");
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
  // Each argument ends up on a line of its own.
  EXPECT_EQ(text_at(session, 0x98000000), "console=0\nuser=glenda");
}

TEST_F(OtherSystems, VxworksBootFlagsSelectTheDeviceTreeFormat) {
  // Puts a copy of the loader's own tree at a fixed address for bootm; the dash there stands for
  // no ramdisk.
  session.run_ok("fdt move $fdtcontroladdr 95800000; fdt addr 95800000");
  start(kVxworks, "setenv bootargs 'host f=0x8'; bootm 8f800000 - 95800000", "## Starting vxWorks at 0xa0000000");
  EXPECT_NE(session.transcript().find("Using legacy DTB"), std::string::npos);
}

TEST_F(OtherSystems, VxworksCanBootAsLinuxDoes) {
  session.run_ok("fdt move $fdtcontroladdr 95800000; fdt addr 95800000");
  start(kVxworks, "setenv bootargs 'host f=0x1'; bootm 8f800000 - 95800000", "Using standard DTB");
  EXPECT_NE(session.transcript().find("Starting kernel ..."), std::string::npos);
}

// Older versions of Linux use CP15 barriers before they enable them, and none sets the two bits for WFI and WFE. The
// last two bits would give page tables another format.
TEST_F(OtherSystems, KernelsOf32BitsFindTheSettingsAfterAReset) {
  constexpr uint64_t kBarriersWork = 1 << 5, kWfiWorks = 1 << 16, kWfeWorks = 1 << 18;
  constexpr uint64_t kTexRemap = 1 << 28, kAccessFlag = 1 << 29;
  // This is a 32-bit ARM branch to itself, as arch 2 marks the image as 32-bit code.
  session.write_memory(kImage, LegacyImage{.arch = 2, .load = kLoad, .entry = kLoad}.with("\xfe\xff\xff\xea"));
  // Stopping at the hand-over shows the register as the loader left it, before the kernel could
  // change it.
  session.board().cpu.stop_at_handover(true);
  session.type("bootm 8f800000 - $fdtcontroladdr\r");
  ASSERT_EQ(session.run_to_end(), Session::End::kHandover) << session.transcript();
  uint64_t settings = session.board().cpu.read_system_register({0, 1, 0, 0});
  // The mask holds all five bits but the expected value only three, so the last two must be clear.
  // Other bits are ignored.
  EXPECT_EQ(settings & (kBarriersWork | kWfiWorks | kWfeWorks | kTexRemap | kAccessFlag),
            kBarriersWork | kWfiWorks | kWfeWorks);
}

}  // namespace
}  // namespace tarn
