// Starts systems whose menu and files come from a server on the network.
#include "served_folder.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

// Boots the board from a folder that is served over the network. PxeBoot fills the folder with
// this menu, a kernel, a device tree and a ramdisk; the tests plug it in, then let a system run
// until it powers off, or disturb the loader's search for files. Results are read from the
// console's output, so the expected texts depend on the names, sizes and labels chosen here.
constexpr char kMenu[] = R"(menu title Systems on the network
timeout 10
default first
label first
  menu label The first system
  linux Image
  initrd initrd
  fdt board.dtb
  append root=first
label second
  linux Image
  append root=second
)";

class PxeBoot : public testing::Test {
 protected:
  PxeBoot() {
    create_directories(folder_.path() / "pxelinux.cfg");
    folder_.put("pxelinux.cfg/default", kMenu);
    std::filesystem::copy_file(std::filesystem::path{GUEST_PROGRAMS "/kernel.bin"}, folder_.path() / "Image");
    std::filesystem::copy_file(std::filesystem::path{BUILD_DIRECTORY "/vexor-board.dtb"}, folder_.path() / "board.dtb");
    // These 100000 bytes, 186a0 in hex, appear in the output that the first test expects.
    folder_.put("initrd", random_bytes(100'000));
  }

  // Carriage returns are removed, so that the tests can look for lines that end in a plain
  // newline.
  static std::string printed_until_power_off(Session &session) {
    EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff) << session.transcript();
    // The memory belongs to the system now: nothing may still be received into it.
    EXPECT_FALSE(session.board().ethernet.read(0, 4) & 3);
    std::string output = session.transcript();
    std::erase(output, '\r');
    return output;
  }

  ServedFolder folder_;
};

TEST_F(PxeBoot, StartsWithoutUserInput) {
  // The network is plugged in by the set-up callback, because the loader must find it during its
  // own start.
  Session session{{}, [&](Board &board) { board.ethernet.plug_into(folder_.network()); }};
  std::string output = printed_until_power_off(session);
  // The search begins with a file named after the hardware type 01 and the board's MAC address.
  // The folder has none, so it goes on until pxelinux.cfg/default.
  for (const char *expected :
       {"Retrieving file: pxelinux.cfg/01-02-54-41-52-4e-01\n", "1:\tThe first system\n",
        "Bytes transferred = 100000 (186a0 hex)\n", "append: root=first\n", "\nStarting kernel ...\n"})
    EXPECT_NE(output.find(expected), output.npos) << expected << " in\n" << output;
}

TEST_F(PxeBoot, IsFoundByTheBootflowScan) {
  Session session = Session::booted();
  session.board().ethernet.plug_into(folder_.network());
  session.type("bootflow scan\r");
  session.expect("** Booting bootflow 'eth1@482c0000.bootdev.0' with pxe");
  session.expect("Enter choice: ");
  session.type("2\r");
  std::string output = printed_until_power_off(session);
  EXPECT_NE(output.find("append: root=second\n"), output.npos) << output;
}

TEST_F(PxeBoot, OneCtrlCEndsTheWholeSearch) {
  Session session = Session::booted();
  session.board().ethernet.plug_into(folder_.network());
  session.run_ok("setenv ipaddr 10.0.2.15; setenv serverip 10.0.2.99");
  session.type("pxe get\r");
  session.expect("Loading: ");
  session.type("\x03");
  std::string output = session.read_until(Session::kPrompt);
  EXPECT_NE(output.find("Abort"), output.npos);
  EXPECT_EQ(output.find("Retrieving"), output.npos) << output;
}

TEST_F(PxeBoot, ADeadServerIsAskedOnce) {
  Session session = Session::booted();
  session.board().ethernet.plug_into(folder_.network());
  std::string output =
      session.run_command("setenv ipaddr 10.0.2.15; setenv serverip 10.0.2.99; pxe get", 300 * kSecond);
  // The first and the last occurrence are the same if there is at most one.
  EXPECT_EQ(output.find("Retrieving"), output.rfind("Retrieving")) << output;
}

TEST_F(PxeBoot, TheSearchForUefiProgramsRestoresVariables) {
  // Without a menu, the scan goes on to UEFI programs. Afterwards, the variable that was set must
  // have its value, and the other must not exist.
  std::filesystem::remove_all(folder_.path() / "pxelinux.cfg");
  Session session = Session::booted();
  session.board().ethernet.plug_into(folder_.network());
  session.run_command("setenv bootp_vci mine; bootflow scan", 600 * kSecond);
  EXPECT_EQ(session.run_command("printenv bootp_vci"), "bootp_vci=mine\n");
  EXPECT_NE(session.run_command("printenv bootp_arch").find("not defined"), std::string::npos);
}

// The menu's picture must overwrite neither the menu itself nor a file that a script has loaded.
TEST_F(PxeBoot, AMenusPictureOverwritesNoLoadedFile) {
  folder_.put("picture.bmp", "BM" + random_bytes(10'000));
  folder_.put("pxelinux.cfg/default", "menu background picture.bmp\ntimeout 10\ndefault a\nlabel a\n  linux missing\n");
  Session session = Session::booted();
  session.board().ethernet.plug_into(folder_.network());
  // The loader's numbers are hexadecimal: 3000 is 12288 bytes, more than the picture's 10002. A
  // picture loaded over the file would make the comparison with its copy fail below.
  session.run_ok("mw.b $loadaddr 5a 3000; cp.b $loadaddr 90000000 3000; dhcp; pxe get");
  // The second round shows whether the first picture has damaged the menu.
  for (int start = 0; start < 2; start++) {
    std::string output = session.run_command("pxe boot");
    EXPECT_NE(output.find("Bytes transferred = 10002 "), output.npos) << output;
    EXPECT_NE(output.find("Retrieving file: missing\n"), output.npos) << output;
  }
  session.run_ok("cmp.b $loadaddr 90000000 3000");
}

// Boot loaders look for their other files on the server that they were loaded from.
TEST_F(PxeBoot, AUefiProgramKnowsWhereItCameFrom) {
  create_directories(folder_.path() / "boot");
  std::filesystem::copy_file(std::filesystem::path{BUILD_DIRECTORY "/firmware/efi_applications/hello_world.efi"},
                             folder_.path() / "boot/hello.efi");
  Session session = Session::booted();
  session.board().ethernet.plug_into(folder_.network("boot/hello.efi"));
  // Three ways to load the same program: by the scan, as DHCP's boot file, and by name. After
  // each, the program must print its path and a network device.
  for (const char *command :
       {"setenv boot_targets dhcp; bootflow scan", "setenv autoload yes; dhcp 90000000; bootefi 90000000",
        "tftpboot 90000000 boot/hello.efi; bootefi 90000000"}) {
    std::string output = session.run_command(command, 600 * kSecond);
    EXPECT_NE(output.find("File path: /boot\\hello.efi\n"), output.npos) << command << "\n" << output;
    EXPECT_NE(output.find("/MAC("), output.npos) << command << "\n" << output;
  }
}

}  // namespace
}  // namespace tarn
