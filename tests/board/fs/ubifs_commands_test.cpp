// Files on NAND flash: a volume that mkfs.ubifs has made is written, mounted, read and booted from.
#include "simboard/media/flash/raw_nand.h"
#include "tests/board/flash/ubi_image.h"
#include "tests/images.h"

namespace tarn {
namespace {

using simboard::RawNand;

// The session is left unbooted at first, so that the chip is on the board before the loader
// starts. Each test then begins with an attached UBI partition and a filled volume that is not
// mounted.
struct UbifsCommands : testing::Test {
  UbifsCommands() {
    session.board().connect(std::make_shared<RawNand>(simboard::raw_nand_shape("ONFI-1G-X8")));
    session.boot_to_prompt();
    const std::string volume = ubifs_image(
        {{"boot.scr",
          LegacyImage{.type = 6}.with(several_files({"echo The script runs from $devtype $devnum:$distro_bootpart"}))},
         {"numbers", output_of("seq 20000")}});
    session.write_memory(0x90000000, volume);
    session.run_ok("setenv mtdids nand0=nand0; setenv mtdparts 'mtdparts=nand0:1m(first),16m(UBI)'");
    session.run_ok("ubi part UBI; ubi create boot 700000");
    // The loader takes the size as hexadecimal digits without a prefix, so a decimal number would
    // write the wrong length.
    session.run_ok("ubi write 90000000 boot " + (std::ostringstream{} << std::hex << volume.size()).str());
  }

  Session session{{.nand = true}};
};

TEST_F(UbifsCommands, MountListLoad) {
  const std::string numbers = output_of("seq 20000");
  session.run_ok("ubifsmount ubi0:boot");
  std::string listing = session.run_ok("ubifsls");
  // Up to 9999, the numbers take 48888 bytes, and the 10001 after that take 6 each: 48888 + 60006
  // = 108894, or 0x1a95e.
  EXPECT_NE(listing.find("\t   108894  "), std::string::npos) << listing;
  EXPECT_EQ(session.run_ok("ls ubi ubi0:boot /"), listing);
  EXPECT_EQ(session.run_ok("ubifsload 91000000 /numbers; echo $filesize"),
            "Loading file '/numbers' to addr 0x91000000...\nDone\n1a95e\n");
  auto loaded = session.memory(0x91000000, numbers.size());
  EXPECT_TRUE(std::ranges::equal(loaded, std::as_bytes(std::span(numbers))));

  // Only the requested number of bytes is written.
  session.run_ok("mw.b 92000000 ee 2000; ubifsload 92000000 numbers 1001; cmp.b 91000000 92000000 1001");
  // The load fills offsets 0 to 0x1000, so the next byte must still have the value from mw.
  EXPECT_EQ(session.memory(0x92001001, 1)[0], std::byte(0xee));
  EXPECT_TRUE(session.run_ok("load ubi ubi0:boot 91000000 numbers").starts_with("108894 bytes read in "));
  session.run_ok("test -e ubi ubi0:boot /numbers; ubifsls numbers");

  const struct {
    const char *command, *message;
  } refused[] = {
      {"ubifsload 91000000 nothing", "** File not found nothing **\n"},
      {"ubifsload $fdtcontroladdr numbers", "There is no free memory at 0x"},
      {"ubifsload 91000000", "Usage:\n"},
      {"load ubi ubi0:boot 91000000 numbers 10 1", "multiple of 4096\n"},
      {"ubifsls nothing", "** File not found nothing **\n"},
  };
  for (auto &c : refused) {
    std::string output = session.run_command(c.command);
    EXPECT_NE(output.find(c.message), std::string::npos) << c.command << ": " << output;
    // The status has to be asked for right after the command, since the next command replaces it.
    EXPECT_EQ(session.run_command("echo $?"), "1\n") << c.command;
  }

  EXPECT_EQ(session.run_ok("ubifsumount"), "Unmounting UBIFS volume boot!\n");
  EXPECT_EQ(session.run_command("ubifsumount"), "No UBIFS volume mounted!\n");
  EXPECT_EQ(session.run_command("ubifsls"), "UBIFS not mounted, use ubifsmount to mount volume first!\n");
}

// Scripts may load a file up to a limit, and give that limit as the ramdisk's size.
TEST_F(UbifsCommands, OnlyTheSizeOfAWholeFileCountsAsExact) {
  session.write_memory(0x90000000, LegacyImage{}.with("kernel"));
  session.run_ok("ubifsmount ubi0:boot");
  // The whole file ends at 0x95000000 + 0x1a95e = 0x9501a95e, past the device tree at 0x95010000.
  // In the first two cases, $filesize is this exact size, as the limit 0x100000 is larger than the
  // file, and the overlap is an error. The sizes 0x100000 and 0x18000 reach past the tree as well,
  // but count as limits, so no overlap is reported.
  const struct {
    const char *load, *size;
    bool refused;
  } cases[] = {
      {"ubifsload 95000000 numbers", "$filesize", true},
      {"ubifsload 95000000 numbers 100000", "$filesize", true},
      {"ubifsload 95000000 numbers", "100000", false},
      {"ubifsload 95000000 numbers 18000", "18000", false},
  };
  for (auto &c : cases) {
    // Each of the loads writes past 0x95010000, so the tree has to be copied there afterwards.
    session.run_ok(std::string(c.load) + "; fdt move $fdtcontroladdr 95010000");
    std::string output = session.run_command(std::string("bootm start 90000000 95000000:") + c.size + " 95010000");
    EXPECT_EQ(output.find("ERROR: RD image overlaps FDT image") != std::string::npos, c.refused)
        << c.load << " " << c.size << "\n"
        << output;
  }
}

TEST_F(UbifsCommands, AMountedVolumeCanBeRemoved) {
  // This names the volume by its number; as the first one created, boot has number 0.
  session.run_ok("ubifsmount ubi0_0");
  EXPECT_NE(session.run_ok("ubi remove boot").find("Unmounting UBIFS volume boot!\n"), std::string::npos);
  std::string output = session.run_command("ubifsmount ubi0:boot");
  EXPECT_NE(output.find("Error reading superblock on volume 'ubi0:boot' errno=-19!\n"), std::string::npos) << output;
}

// The script's variables are expanded on the board when it runs, so the printed device shows where
// the loader found it.
TEST_F(UbifsCommands, TheBootScriptIsFound) {
  EXPECT_NE(session.run_command("run bootcmd_ubifs0").find("The script runs from ubi ubi0:boot\n"), std::string::npos)
      << session.transcript();
}

}  // namespace
}  // namespace tarn
