// The menus for boot options, read from the screen of an ordinary terminal.
#include <filesystem>
#include <fstream>

#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::Image;
using simboard::SdCard;

struct Eficonfig : testing::Test {
  static constexpr const char *kDown = "\33[B", *kUp = "\33[A", *kEscape = "\33";

  Eficonfig() {
    char name[] = "/tmp/eficonfigXXXXXX";
    folder = mkdtemp(name);
    output_of("cd " + folder +
              " && truncate -s 40M card && PATH=$PATH:/usr/sbin sgdisk --new=1:2048:+36M --typecode=1:ef00"
              " card && truncate -s 36M part && mkfs.vfat part && mmd -i part ::/EFI ::/EFI/BOOT && echo x > x &&"
              " mcopy -i part x ::/EFI/BOOT/BOOTAA64.EFI && mcopy -i part x ::/initrd && mcopy -i part x ::/a.txt &&"
              " dd if=part of=card seek=2048 conv=notrunc status=none");
    session.board().sd_slot().insert(std::make_shared<SdCard>(Image(folder + "/card", Image::Changes::kKeptInMemory)));
  }
  ~Eficonfig() override { std::filesystem::remove_all(folder); }

  void press(const std::string &keys) {
    session.type(keys);
    session.run_for(simboard::kSecond);
  }
  std::string screen() {
    std::ofstream(folder + "/output") << session.transcript();
    return output_of(SOURCE_DIRECTORY "/tests/terminal_screen.py 80 25 < " + folder + "/output");
  }
  void expect(const std::string &text) {
    EXPECT_NE(screen().find(text), std::string::npos) << text << "\n" << screen();
  }
  void add(const std::string &description) {
    press("\r");                         // Add Boot Option
    press("\r" + description + "\r");    // Description
    press(std::string(kDown) + "\r");    // File
    press("\r");                         // Select File
    press("\r");                         // the volume
    press(std::string(kDown) + "\r\r");  // EFI, behind a.txt; then ".."
    press(std::string(kDown) + "\r");    // EFI again
    press(std::string(kDown) + "\r");    // BOOT
    press(std::string(kDown) + "\r");    // BOOTAA64.EFI
  }

  std::string folder;
  Session session = Session::booted();
};

TEST_F(Eficonfig, AddsOrdersAndDeletesOptions) {
  press("eficonfig\r");
  expect("  ** UEFI Maintenance Menu **");
  add("First of all the options, cut here: 1234567890");
  expect("Description: First of all the options, cut h ");
  expect("File: mmc 0:1/EFI\\BOOT\\BOOTAA64.EFI");
  press(std::string(kDown) + kDown + kDown + kDown + "\r");  // Save
  expect("  ** UEFI Maintenance Menu **");
  add("Second");
  press(std::string(kDown) + kDown + kDown + kDown + "\r");

  press(std::string(kDown) + kDown + "\r");
  expect("[*]  First of all the options, cut h");
  press(std::string(kDown) + "+ ");  // to the top, and off
  expect("[ ]  Second");
  press("\x13");
  press(kEscape);
  session.expect(Session::kPrompt);
  std::string options = session.run_command("efidebug boot dump; efidebug boot order");
  EXPECT_NE(options.find("description: Second"), std::string::npos) << options;
  EXPECT_NE(options.find("\\EFI\\BOOT\\BOOTAA64.EFI"), std::string::npos) << options;
  EXPECT_EQ(options.find(" 2:"), std::string::npos) << options;

  press("eficonfig\r");
  press(std::string(kDown) + kDown + kDown + "\r");
  press("\r");
  press(std::string(kEscape));
  press(kEscape);
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.run_command("efidebug boot dump").find("First of all"), std::string::npos);
}

TEST_F(Eficonfig, SavesNothingThatIsNotComplete) {
  press("eficonfig\r");
  press("\r");
  press(std::string(kUp) + kDown + kDown + kDown + kDown + "\r");
  expect("Boot Description is empty!");
  press("x");
  press("\rName\r");
  press("\rOther");
  press(kEscape);
  expect("Description: Name ");
  press(std::string(kDown) + kDown + kDown + kDown + "\r");
  expect("File is not selected!");
  press("x");
  press(kEscape);
  expect("  ** UEFI Maintenance Menu **");
  press(kEscape);
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.run_command("efidebug boot dump").find("Name"), std::string::npos);
  EXPECT_NE(session.run_command("eficonfig now").find("Usage:"), std::string::npos);
}

}  // namespace
}  // namespace tarn
