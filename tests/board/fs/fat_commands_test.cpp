// The commands for files, on a card that host tools have made and check afterwards.
#include <filesystem>

#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::Image;
using simboard::SdCard;

// The session boots in its member initializer, before the constructor's body runs, so the card
// goes into a board that already waits at its prompt. A test that needs the card during the boot
// has to make a session of its own.
struct FileCommands : testing::Test {
  FileCommands() {
    char name[] = "/tmp/cardXXXXXX";
    folder = mkdtemp(name);
    // FAT16 is forced, and one file name is long and has spaces, so that it needs more than a
    // short directory entry. The numbers take 9 * 2 + 90 * 3 + 900 * 4 + 9000 * 5 = 48888 bytes,
    // which is bef8 in the loader's hexadecimal output.
    output_of("cd " + folder + " && truncate -s 20M card && mkfs.vfat -F 16 card && seq 9999 > numbers &&" +
              " mcopy -i card numbers :: && mmd -i card ::/boot && head -c 1000 numbers > boot.txt &&" +
              " mcopy -i card boot.txt ::/boot/'A long name.txt'");
    // Changes stay in the image object, so the host's file "card" keeps its first contents and can
    // serve as the reference for a later comparison.
    card = std::make_shared<SdCard>(Image(folder + "/card", Image::Changes::kKeptInMemory));
    session.board().sd_slot().insert(card);
  }
  ~FileCommands() override { std::filesystem::remove_all(folder); }
  // Runs a host command that finds the card's current contents in the file "now".
  std::string tool(const std::string &command) {
    card->image().save_as(folder + "/now");
    return output_of("cd " + folder + " && " + command);
  }

  std::string folder;
  std::shared_ptr<SdCard> card;
  Session session = Session::booted();
};

TEST_F(FileCommands, LoadListAndSave) {
  const std::string numbers = output_of("seq 9999");
  EXPECT_EQ(session.run_ok("fstypes; fstype mmc 0"), "Supported filesystems: fat, ext4, ubifs\nfat\n");
  EXPECT_EQ(session.run_ok("ls mmc 0"), "    48888   numbers\n            boot/\n\n1 file(s), 1 dir(s)\n\n");
  EXPECT_EQ(session.run_ok("fatls mmc 0 boot"),
            "            ./\n            ../\n     1000   A long name.txt\n\n1 file(s), 2 dir(s)\n\n");
  EXPECT_EQ(session.run_ok("load mmc 0 90000000 numbers").find("48888 bytes read in "), 0u);
  auto loaded = session.memory(0x90000000, numbers.size());
  EXPECT_TRUE(std::ranges::equal(loaded, std::as_bytes(std::span(numbers))));
  // Without an address and a name, load takes both from the variables. The name differs in case
  // from the one on the card, which FAT ignores.
  std::string defaults = session.run_ok(
      "setenv bootfile /BOOT/a\\ long\\ name.txt; setenv loadaddr 91000000; load mmc 0; echo $fileaddr $filesize;"
      "size mmc 0 numbers; echo $filesize");
  EXPECT_TRUE(defaults.starts_with("1000 bytes read in ") && defaults.ends_with("\n91000000 3e8\nbef8\n")) << defaults;
  // This address and size don't suit direct transfers.
  session.run_ok("load mmc 0 92000003 numbers 1001 7");
  // Numbers are hexadecimal: 0x1001 bytes are 4097, read from position 7 of the file, hence the
  // comparison with the full copy at 90000007.
  EXPECT_EQ(session.run_ok("cmp.b 90000007 92000003 1001"), "Total of 4097 byte(s) were the same\n");

  session.run_ok("save mmc 0 90000003 boot/saved 2001; fatmkdir mmc 0 new; fatwrite mmc 0 90000000 new/empty 0");
  session.run_ok("fatrm mmc 0 numbers; test -e mmc 0 boot/saved");
  EXPECT_EQ(tool("mtype -i now ::/boot/saved"), numbers.substr(3, 0x2001));
  // The five entries are the directories boot and new, and the files saved, empty and the one with
  // the long name; numbers is gone.
  EXPECT_NE(tool("fsck.vfat -n now").find("\nnow: 5 files"), std::string::npos);
}

TEST_F(FileCommands, LoadWorksWithManyReservedRegions) {
  std::string regions;
  for (int i = 10; i < 50; i++) {
    // The decimal counter serves as hexadecimal digits: 10 gives a0100000 and 49 gives a0490000.
    // The 4 KiB regions don't touch, so the 40 of them can't be merged into fewer.
    const std::string address = "a0" + std::to_string(i) + "0000";
    regions += "r@" + address + " { reg = <0 0x" + address + " 0 0x1000>; }; ";
  }
  Session other{{.tree = board_tree_with("reserved-memory { " + regions + "};")}};
  other.board().sd_slot().insert(std::make_shared<SdCard>(Image(folder + "/card", Image::Changes::kKeptInMemory)));
  other.boot_to_prompt();
  other.run_ok("load mmc 0 90000000 numbers");
}

TEST_F(FileCommands, RejectedCommandsPrintTheReason) {
  const struct {
    const char *command, *message;
  } cases[] = {
      {"load mmc 0 12zz numbers", "Usage:"},
      {"load mmc 0 '' numbers", "Usage:"},
      {"load mmc 0 90000000 nothing", "Failed to load 'nothing'\n"},
      {"load mmc 0 90000000 numbers 0 ffffffffffffffff", "Failed to load 'numbers'\n"},
      {"load mmc 0 1000 numbers", "** Reading file would overwrite reserved memory **\nFailed to load 'numbers'\n"},
      {"setenv bootfile; load mmc 0 90000000", "** No boot file defined **\n"},
      {"ext4load mmc 0 90000000 numbers", "Can't set block device\n"},
      {"save mmc 0 1000 new 10", "There is no memory at 0x1000\n"},
      {"fatwrite mmc 0 90000000 'a*' 10", "FAT: illegal filename (a*)\n** Unable to write file a* **\n"},
      {"fatwrite mmc 0 90000000 new 10 1", "** Unable to write file new **\n"},
      {"fatwrite mmc 0 90000000 new filesize", "'filesize' is not a number\n"},
      {"fatrm mmc 0 boot", "Error: directory is not empty: 3\n"},
      {"fatmkdir mmc 0 Boot", "boot: already exists\n** Unable to create a directory \"Boot\" **\n"},
      {"ln mmc 0 numbers link", "** Unable to create link numbers -> link **\n"},
  };
  for (const auto &[command, message] : cases) {
    // The shell prints "failed" only for a command with an error status, so the ending checks the
    // status in addition to the message.
    std::string output = session.run_command(std::string(command) + " || echo failed");
    EXPECT_NE(output.find(message), output.npos) << command << "\n" << output;
    EXPECT_TRUE(output.ends_with("failed\n")) << command << "\n" << output;
  }
  // cmp prints nothing for equal files: no rejected command has changed the card.
  EXPECT_EQ(tool("cmp card now"), "");
}

}  // namespace
}  // namespace tarn
