// Which program UEFI boots from a card with an ordinary system partition.
#include <fstream>

#include "tests/board/efi/system_partition.h"

namespace tarn {
namespace {

// A card with programs that each return a different number, and a board that starts them.
class BootManager : public testing::Test {
 protected:
  void put(int number, const std::string &path) {
    std::ifstream in{GUEST_PROGRAMS "/program.bin", std::ios::binary};
    std::string program{std::istreambuf_iterator<char>(in), {}};
    program[0x1000] = char(number << 5);  // mov x0, #number
    program[0x1001] = char(number >> 3);
    std::ofstream{medium.folder + "/program", std::ios::binary} << program;
    medium.put("program", path);
  }
  std::string boot() { return session.run_command("bootefi bootmgr"); }
  static std::string ended_with(int number) { return "## Application failed, r = " + std::to_string(number) + "\n"; }

  SystemPartition medium;
  Session session = Session::booted();
};

TEST_F(BootManager, TriesBootNextBeforeBootOrder) {
  put(1, "/EFI/BOOT/BOOTAA64.EFI");
  put(2, "/EFI/first.efi");
  put(3, "/EFI/second.efi");
  medium.insert_into(session);
  EXPECT_EQ(boot(), "BootOrder not defined\nEFI boot manager: Cannot load any image\n");
  session.run_ok("efidebug boot add -b 1 First mmc 0:1 /EFI/first.efi -s options");
  session.run_ok("efidebug boot add -B 2 Second mmc 0:1 /EFI/second.efi");
  session.run_ok("efidebug boot add -b 3 Gone mmc 0:1 /EFI/gone.efi");
  session.run_ok("efidebug boot order 4 3 1 2; efidebug boot next 2");
  EXPECT_EQ(boot(), "Booting: Second\n" + ended_with(3));
  EXPECT_EQ(boot(), "Loading Boot0003 'Gone' failed\nBooting: First\n" + ended_with(2));
  session.run_ok("env set -e -nv -bs -rt BootNext =0x00000001");
  EXPECT_EQ(boot(),
            "BootNext must be 16-bit integer\nLoading Boot0003 'Gone' failed\nBooting: First\n" + ended_with(2));
  session.run_ok("efidebug boot next 9");
  EXPECT_EQ(boot(),
            "Loading from BootNext failed, falling back to BootOrder\n"
            "Loading Boot0003 'Gone' failed\nBooting: First\n" +
                ended_with(2));
  // The boot order is kept without power.
  session.run_ok("efidebug boot order 2");
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(boot(), "Booting: Second\n" + ended_with(3));
  EXPECT_NE(session.run_command("env print -e BootCurrent").find("00000000: 02 00"), std::string::npos);
}

// If nobody types, the board starts the system that BootOrder names or, if there is none, the program with the default
// path for removable media.
TEST_F(BootManager, StartsWithoutUserInput) {
  put(4, "/EFI/BOOT/BOOTAA64.EFI");
  put(5, "/EFI/system.efi");
  medium.insert_into(session);
  session.cycle_power();
  session.expect("## Application failed, r = 4");
  session.cycle_power();
  session.boot_to_prompt();
  session.run_ok("efidebug boot add -b 1 System mmc 0:1 /EFI/system.efi; efidebug boot order 1");
  session.cycle_power();
  session.expect("Booting: System");
  session.expect("## Application failed, r = 5");
}

// A RAM disk is offered for one start only, so that the next one can offer its own.
TEST_F(BootManager, ARamDiskIsOfferedOnlyToItsBootOption) {
  put(1, "/EFI/system.efi");
  medium.run("echo 'the RAM disk' > initrd && cp " BUILD_DIRECTORY "/firmware/efi_applications/ramdisk.efi .");
  for (const char *name : {"initrd", "ramdisk.efi"}) medium.put(name, name);
  medium.insert_into(session);
  session.run_ok("efidebug boot add -b 1 System mmc 0:1 /EFI/system.efi -i mmc 0:1 /initrd; efidebug boot order 1");
  EXPECT_NE(session.run_command("efidebug test bootmgr").find("efi_start_image() returned: 1\n"), std::string::npos);
  for (int again = 0; again < 2; again++) EXPECT_EQ(boot(), "Booting: System\n" + ended_with(1));
  EXPECT_EQ(session.run_command("efidebug dh").find("VenMedia"), std::string::npos);
  session.run_ok("efidebug boot add -b 1 Reader mmc 0:1 /ramdisk.efi -i mmc 0:1 /initrd");
  EXPECT_EQ(boot(), "Booting: Reader\nthe RAM disk\n");
  session.run_ok("efidebug boot add -b 1 System mmc 0:1 /EFI/system.efi -i mmc 0:1 /gone");
  EXPECT_EQ(boot(),
            "Can't find initrd specified in Boot####\n"
            "EFI boot manager: Cannot load any image\n");
}

// The menus keep one boot option for each medium that is present.
TEST_F(BootManager, TheMenuAddsABootOptionForEachMedium) {
  put(6, "/EFI/BOOT/BOOTAA64.EFI");
  medium.insert_into(session);
  auto look_at_menu = [&] {
    session.type("eficonfig\r");
    session.expect("Maintenance Menu");
    session.run_for(kSecond);
    session.type("\33");
    session.expect(Session::kPrompt);
  };
  look_at_menu();
  look_at_menu();
  EXPECT_EQ(session.run_command("efidebug boot order"), " 1: Boot0000: mmc 0:1\n");
  EXPECT_EQ(boot(), "Booting: mmc 0:1\n" + ended_with(6));

  // If the variables are copied to another card, the menus replace the old card's option.
  const std::string old = session.run_command("efidebug boot dump");
  SystemPartition other;
  medium.tool("mcopy {} ::/qtarnefi.var " + other.folder + "/variables");
  other.put("variables", "/qtarnefi.var");
  other.insert_into(session);
  EXPECT_EQ(session.run_command("efidebug boot dump"), old);
  look_at_menu();
  EXPECT_EQ(session.run_command("efidebug boot order"), " 1: Boot0000: mmc 0:1\n");
  EXPECT_NE(session.run_command("efidebug boot dump"), old);
}

}  // namespace
}  // namespace tarn
