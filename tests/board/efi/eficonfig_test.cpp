// The menus for boot options, read from the screen of an ordinary terminal.
#include <fstream>

#include "tests/board/efi/system_partition.h"

namespace tarn {
namespace {

// Each test gets its own card and freshly booted board. Tests move through the menus blindly, by
// counting arrow keys from the entry that is selected when a menu opens, so a new menu entry or
// another file on the card shifts the counts.
struct Eficonfig : testing::Test {
  // These are pointers, so two of them can't be joined by +. The tests therefore turn the first
  // one into a std::string.
  static constexpr const char *kDown = "\33[B", *kUp = "\33[A", *kEscape = "\33";

  Eficonfig() {
    partition.run("echo x > x");
    for (const char *path : {"EFI/BOOT/BOOTAA64.EFI", "initrd", "a.txt"}) partition.put("x", path);
    partition.insert_into(session);
  }

  // Waits after each Enter, because keys typed before the next menu appears are lost.
  void press(const std::string &keys) {
    // Each round types up to and including the next Enter: "\rNew\r" becomes "\r" and "New\r".
    // Without a further Enter, find returns npos and min picks the last character, so the rest
    // goes out at once and is waited for, too. Empty input never reaches the subtraction.
    for (size_t from = 0; from < keys.size();) {
      size_t to = std::min(keys.find('\r', from), keys.size() - 1) + 1;
      session.type(keys.substr(from, to - from));
      session.run_for(simboard::kSecond / 2);
      from = to;
    }
  }
  std::string screen() {
    // The stream is a temporary, so the file is closed before the script reads it. The script gets
    // everything since the start of the session, because menus are drawn by moving the cursor over
    // earlier output.
    std::ofstream(partition.folder + "/output") << session.transcript();
    return output_of(SOURCE_DIRECTORY "/tests/terminal_screen.py 80 25 < " + partition.folder + "/output");
  }
  void expect(const std::string &text) {
    EXPECT_NE(screen().find(text), std::string::npos) << text << "\n" << screen();
  }
  // Expects the main menu with its first entry selected, and ends in the editor without saving.
  // The description must bring its own line end, either "\r" or "\n".
  void add(const std::string &description) {
    press("\r");                         // Add Boot Option
    press("\r" + description);           // Description, with its end
    press(std::string(kDown) + "\r");    // File
    press("\r");                         // Select File
    press("\r");                         // the volume
    // The first Enter opens EFI, the second takes ".." back to the root. That is why EFI is chosen
    // again below. In EFI and BOOT, one Down skips "..".
    press(std::string(kDown) + "\r\r");  // EFI, after a.txt; then ".."
    press(std::string(kDown) + "\r");    // EFI again
    press(std::string(kDown) + "\r");    // BOOT
    press(std::string(kDown) + "\r");    // BOOTAA64.EFI
  }

  SystemPartition partition;
  Session session = Session::booted();
};

TEST_F(Eficonfig, AddsOrdersAndDeletesOptions) {
  press("eficonfig\r");
  expect("  ** UEFI Maintenance Menu **");
  add("First of all the options, cut here: 1234567890\r");
  // The description is cut to 31 characters. The space after "h" in the expected text shows that
  // nothing follows.
  expect("Description: First of all the options, cut h ");
  expect("File: mmc 0:1/EFI\\BOOT\\BOOTAA64.EFI");
  press(std::string(kDown) + kDown + kDown + kDown + "\r");  // Save
  expect("  ** UEFI Maintenance Menu **");
  add("Second\n");
  press(std::string(kDown) + kDown + kDown + kDown + "\r");

  press(std::string(kDown) + kDown + "\r");
  expect("[*]  First of all the options, cut h");
  // One Down reaches this option, so another one that the test didn't add is ahead of it.
  press(std::string(kDown) + "+ ");  // moves it to the top and deactivates it
  expect("[ ]  First of all the options, cut h");
  // Ctrl+S stores the order. Escape then only has to leave the main menu.
  press("\x13");
  press(kEscape);
  session.expect(Session::kPrompt);
  std::string options = session.run_command("efidebug boot dump; efidebug boot order");
  EXPECT_NE(options.find("label: Second"), std::string::npos) << options;
  EXPECT_NE(options.find("/EFI\\BOOT\\BOOTAA64.EFI"), std::string::npos) << options;
  // With X for the option that was there before, the order went from X, First, Second to First, X,
  // Second. The deactivated option is left out when it is stored, so Second has position 2 and
  // there is no position 3.
  EXPECT_NE(options.find(" 2: Boot0002: Second"), std::string::npos) << options;
  EXPECT_EQ(options.find(" 3:"), std::string::npos) << options;

  press("eficonfig\r");
  press(std::string(kDown) + kDown + kDown + "\r");
  press("\r");
  // Each Escape is typed by its own call, as the pause after it tells the key from the start of an
  // arrow key's sequence.
  press(std::string(kEscape));
  press(kEscape);
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.run_command("efidebug boot dump").find("Second"), std::string::npos);
}

TEST_F(Eficonfig, DamagedAndForeignOptionsDontBlockTheOthers) {
  // Boot0001 isn't a valid load option. The second Boot0002 has the same name as the valid one but
  // another GUID, so it is a separate variable and must not be taken for a boot option.
  session.run_ok(
      "env set -e -nv -bs -rt Boot0001 nonsense; efidebug boot add -b 2 Whole mmc 0:1 /a.txt; efidebug boot order 1 2; "
      "env set -e -guid 67029eb5-0af2-f6b1-da53-fcb566dd1ce6 -nv -bs -rt Boot0002 foreign");
  std::string options = session.run_command("efidebug boot dump");
  EXPECT_NE(options.find("Boot0001: invalid load option\nBoot0002:\n"), std::string::npos) << options;
  EXPECT_EQ(options.find("ERROR"), std::string::npos) << options;
  // Searching again from just behind the first match finds nothing if the name is listed once.
  EXPECT_EQ(options.find("Boot0002", options.find("Boot0002") + 1), std::string::npos) << options;

  press("eficonfig\r");
  press(std::string(kDown) + kDown + "\r");  // Change Boot Order
  expect("[*]  Whole");
  press(kEscape);
  press(std::string(kDown) + kDown + kDown + "\r");  // Delete Boot Option
  expect("  ** Select Boot Option **");
  press("\r");
  press(kEscape);
  press(kEscape);
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.run_command("efidebug boot dump").find("Whole"), std::string::npos);
}

// Fields that aren't edited keep their contents.
TEST_F(Eficonfig, ChangesAnOptionThatExists) {
  session.run_ok("efidebug boot add -b 1 Old mmc 0:1 EFI/BOOT/BOOTAA64.EFI -s quiet; efidebug boot order 1");
  press("eficonfig\r");
  press(std::string(kDown) + "\r");  // Edit Boot Option
  press("\r");
  expect("  ** Edit Boot Option ** ");
  expect("Description: Old ");
  expect("File: mmc 0:1/EFI\\BOOT\\BOOTAA64.EFI");
  expect("Optional Data: quiet");
  // The typed text replaces the old description instead of being appended to it.
  press("\rNew\r");
  press(std::string(kDown) + kDown + "\r");                  // Initrd File
  press("\r");                                               // Select File
  press("\r");                                               // the volume
  press(std::string(kDown) + kDown + "\r");                  // initrd, after a.txt and EFI
  press(std::string(kDown) + kDown + kDown + kDown + "\r");  // Save
  press(kEscape);
  press(kEscape);
  session.expect(Session::kPrompt);
  const std::string options = session.run_command("efidebug boot dump; efidebug boot order");
  // The optional data is stored in UTF-16, so the dump shows a dot for the zero byte after each
  // letter, and two more for the terminating zero. Boot0001 in the order shows that the option
  // kept its number.
  for (const char *part : {"label: New\n", "/EFI\\BOOT\\BOOTAA64.EFI\n  initrd_path: /", "/initrd\n", "q.u.i.e.t...",
                           " 1: Boot0001: New\n"})
    EXPECT_NE(options.find(part), std::string::npos) << part << options;
}

TEST_F(Eficonfig, LeavingTheFileBrowserLeadsToTheEditor) {
  press("eficonfig\r");
  press("\r");                       // Add Boot Option
  press(std::string(kDown) + "\r");  // File
  press("\r");                       // Select File
  expect("  ** Select Volume **");
  press(kEscape);
  expect("  ** Add Boot Option ** ");
}

TEST_F(Eficonfig, SavesNoIncompleteBootOption) {
  press("eficonfig\r");
  press("\r");
  // Up on the first entry must stay there. If it wrapped around, four times Down would miss Save.
  press(std::string(kUp) + kDown + kDown + kDown + kDown + "\r");
  expect("Boot Description is empty!");
  press("x");
  press("\rName\r");
  // Escape drops the text being typed, so the earlier name has to be there still.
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
