// Starts a system from a card: by itself after power-on, and by commands.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <span>
#include <unistd.h>

#include "simboard/media/cards/emmc.h"
#include "simboard/media/cards/sd_card.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

namespace fs = std::filesystem;
using simboard::Emmc;
using simboard::Image;
using simboard::SdCard;

// The first two values are boot contexts that a test presets in a Tamp register, to choose the
// card that the system starts from after power-on. kTree is the address where
// StartsWithoutUserInput looks for the device tree once the system has run.
constexpr uint32_t kFromSdCard = 0x1100, kFromEmmc = 0x2200, kTree = 0x95800000;

// The labels differ in how they name the device tree. "first" gives a path relative to the menu's
// own folder, so ../board.dtb means /boot/board.dtb. "second" gives only a folder, and the loader
// has to find oftree in it.
constexpr char kMenu[] = R"(menu title Systems
timeout 10
default first
label first
  menu label The first system
  linux /boot/Image
  initrd /boot/initrd
  fdt ../board.dtb
  kaslrseed
  append root=first
label second
  linux /boot/Image
  fdtdir /boot/trees
  append root=second
label broken
  linux /boot/missing
)";

// A card with a partition table and a file system, made by the ordinary tools.
const std::string &card_file() {
  // The card is built once, at the first call, and then shared by the tests of this process. The
  // process number in the folder's name keeps test programs that run at the same time apart.
  static const std::string file = [] {
    fs::path folder = fs::path{testing::TempDir()} / ("boot-card-" + std::to_string(getpid()));
    fs::create_directories(folder / "root/boot/extlinux");
    std::ofstream(folder / "root/boot/extlinux/extlinux.conf") << kMenu;
    fs::copy_file(GUEST_PROGRAMS "/kernel.bin", folder / "root/boot/Image");
    fs::copy_file(BUILD_DIRECTORY "/vexor-board.dtb", folder / "root/boot/board.dtb");
    fs::create_directory(folder / "root/boot/trees");
    fs::copy_file(BUILD_DIRECTORY "/vexor-board.dtb", folder / "root/boot/trees/oftree");
    std::ofstream(folder / "root/boot/initrd") << std::string(100'000, 'r');
    // Sector 2048 of 512 bytes is 1 MiB, hence seek=1 with blocks of 1M. Without conv=notrunc, dd
    // would cut the card off after the file system and lose the second partition and the backup
    // table at the end. Attribute 2 marks partition 1 as bootable; partition 2 gets the rest of
    // the 16 MiB and no file system.
    output_of("cd " + folder.string() +
              " && PATH=$PATH:/usr/sbin && truncate -s 16M card && truncate -s 12M part &&"
              " sgdisk --new=1:2048:+12M --new=2:0:0 --attributes=1:set:2 card && mke2fs -q -t ext4 -d root part &&"
              " dd if=part of=card bs=1M seek=1 conv=notrunc status=none && rm -r root part");
    return (folder / "card").string();
  }();
  return file;
}

class CardBoot : public testing::Test {
 protected:
  // Removes the whole folder, and with it the changed copy of the card that one of the tests puts
  // beside the original.
  static void TearDownTestSuite() { fs::remove_all(fs::path{card_file()}.parent_path()); }
  // Each call opens the shared file anew, and changes stay in memory, so what one test writes
  // can't reach another.
  static Image image() { return Image{card_file(), Image::Changes::kKeptInMemory}; }
  // Carriage returns are removed so that callers can search for text across line ends with a plain
  // \n. A wrong end is reported but doesn't stop the test, so the output is still compared.
  static std::string printed_until_power_off(Session &session) {
    EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff) << session.transcript();
    std::string output = session.transcript();
    std::erase(output, '\r');
    return output;
  }
};

TEST_F(CardBoot, StartsWithoutUserInput) {
  for (bool emmc : {false, true}) {
    constexpr uint64_t kContext = simboard::Tamp::kBase + simboard::Tamp::kBootContext;
    // The boot context and the card are handed to the constructor because nothing is typed here:
    // the loader has to find both by itself.
    Session session{{.presets = {{kContext, emmc ? kFromEmmc : kFromSdCard}}}, [&](Board &board) {
                      if (emmc) board.emmc_slot().insert(std::make_shared<Emmc>(image()));
                      else board.sd_slot().insert(std::make_shared<SdCard>(image(), 1));
                    }};
    std::string output = printed_until_power_off(session);
    for (const char *expected : {"Found /boot/extlinux/extlinux.conf\n", "1:\tThe first system\n",
                                 "append: root=first\n", "\nStarting kernel ...\n"})
      EXPECT_NE(output.find(expected), output.npos) << expected << " in\n" << output;
    // The span over the literal includes its final zero byte, so only the complete name matches.
    // Finding it shows that the menu's kaslrseed line had an effect.
    const auto tree = session.memory(kTree, 0x20000);
    EXPECT_FALSE(std::ranges::search(tree, std::as_bytes(std::span("kaslr-seed"))).empty());
  }
}

// If the given size is the exact size of the ramdisk, a file that overlaps its end has damaged it. A larger size may
// just be an upper bound: then there is only a warning.
TEST_F(CardBoot, APartlyOverwrittenRamdiskIsRejected) {
  Session session = Session::booted();
  session.board().sd_slot().insert(std::make_shared<SdCard>(image(), 1));
  // The size is saved at once because the next load changes filesize. The ramdisk has 100000
  // bytes, 186a0 in hexadecimal, so it ends at 950186a0, and the tree loaded to 95010000 lies
  // inside it.
  session.run_ok("load mmc 0 90000000 /boot/Image; load mmc 0 95000000 /boot/initrd; setenv size $filesize");
  session.run_ok("load mmc 0 95010000 /boot/board.dtb");
  EXPECT_NE(session.run_command("booti 90000000 95000000:$size 95010000").find("ERROR: RD image overlaps FDT image"),
            std::string::npos);
  // 100000 is hexadecimal here, so it is more than the real size and counts as an upper bound.
  // This time the system starts and there is no prompt to wait for, so the command is typed and
  // the session runs to its end.
  session.type("booti 90000000 95000000:100000 95010000\r");
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff) << session.transcript();
  EXPECT_NE(session.transcript().find("WARNING: RD image overlaps FDT image"), std::string::npos);
}

// A card that answers, but whose blocks can't be read any more: each attempt takes seconds.
std::shared_ptr<SdCard> dying_card() {
  Image worn{64 << 20};
  worn.damage(0, worn.size());
  return std::make_shared<SdCard>(worn, 2);
}

TEST_F(CardBoot, AFailingCardCausesOnlyShortDelays) {
  constexpr uint64_t kContext = simboard::Tamp::kBase + simboard::Tamp::kBootContext;
  // The loader itself has to come from the eMMC, since nothing can be read from the SD card.
  Session session{{.presets = {{kContext, kFromEmmc}}}, [&](Board &board) {
                    board.emmc_slot().insert(std::make_shared<Emmc>(image()));
                    board.sd_slot().insert(dying_card());
                  }};
  session.boot_to_prompt();
  for (const char *command :
       {"part list mmc 0", "part list mmc 0 -bootable list", "part start mmc 0 root start", "ls mmc 0:auto",
        "gpt enumerate mmc 0", "gpt setenv mmc 0 root", "dfu 0 mmc 0 list", "efidebug dh"}) {
    const auto start = session.board().clock.now();
    // The result is ignored, as only the time matters. The limit of 2000 seconds is far above the
    // 20 allowed, so a slow command is still measured and reported by name. Times are read from
    // the board's clock.
    session.run_command(command, 2000 * kSecond);
    EXPECT_LT(session.board().clock.now() - start, 20 * kSecond) << command;
  }
  EXPECT_NE(session.run_command("part list mmc 0").find("** Can't read mmc 0 **\n"), std::string::npos);
  const auto start = session.board().clock.now();
  // mmc0 is the dying SD card and mmc1 the eMMC, so the 40 seconds cover giving up on the first
  // and running the system of the second.
  session.type("setenv boot_targets mmc0 mmc1; run distro_bootcmd\r");
  EXPECT_EQ(session.run_to_end(2000 * kSecond), Session::End::kPowerOff) << session.transcript();
  EXPECT_LT(session.board().clock.now() - start, 40 * kSecond) << session.transcript();
}

// Both cards have the same system. The SD card is tried first, and fails permanently from one of its reads on: then the
// eMMC's system must start.
TEST_F(CardBoot, TheSecondCardBootsIfTheFirstFailsAtAnyRead) {
  bool reached = true;
  // The steps grow with the position: 1, 2, 3, 4, 6, 8, 11, 14, 18 and so on. Early reads are
  // tested one by one, and later ones are sampled to keep the number of starts small.
  for (unsigned at = 1; reached; at += 1 + at / 4) {
    SCOPED_TRACE(at);
    Session session = Session::booted();
    auto card = std::make_shared<SdCard>(image(), 1);
    // Odd positions make the card stop answering, even ones make it report errors. Both kinds keep
    // occurring because the sequence mixes odd and even numbers.
    const bool silent = at % 2;
    card->planned_faults() = {.at = at, .faults = {.silent = silent, .reports_errors = !silent}, .lasting = true};
    session.board().sd_slot().insert(card);
    session.board().emmc_slot().insert(std::make_shared<Emmc>(image()));
    const auto start = session.board().clock.now();
    session.type("setenv boot_targets mmc0 mmc1; run distro_bootcmd\r");
    EXPECT_EQ(session.run_to_end(300 * kSecond), Session::End::kPowerOff) << session.transcript();
    EXPECT_LT(session.board().clock.now() - start, 60 * kSecond) << session.transcript();
    // A value of 0 after the run counts as a fault that was reached. The first run that leaves the
    // position standing has started the system with fewer reads, so later positions would test
    // nothing new.
    reached = !card->planned_faults().at;
  }
}

// The partition table can still be read, so UEFI looks for a file system in each unreadable partition.
TEST_F(CardBoot, ManyUnreadablePartitionsCauseNoLongDelay) {
  Session session = Session::booted();
  auto card = std::make_shared<SdCard>(Image{64 << 20}, 2);
  session.board().sd_slot().insert(card);
  std::string partitions = "name=p,size=1M";
  for (int i = 0; i < 15; i++) partitions += ";name=p,size=1M";
  // UEFI is started by efidebug while the card is still good, so it is already running when the
  // rescan below finds the partitions again.
  session.run_ok("mmc dev 0; gpt write mmc 0 '" + partitions + "'; efidebug dh");
  // Sectors 0 to 33 hold the protective MBR, the GPT header and 32 sectors of entries, and they
  // stay readable. The damage extends well past the 16 partitions of 1 MiB each.
  card->image().damage(34 * 512, 32 << 20);
  const auto start = session.board().clock.now();
  session.run_ok("mmc rescan", 2000 * kSecond);
  EXPECT_LT(session.board().clock.now() - start, 30 * kSecond);
}

TEST_F(CardBoot, TheMenuStartsTheOtherSystem) {
  Session session = Session::booted();
  session.board().sd_slot().insert(std::make_shared<SdCard>(image(), 1));
  session.type("setenv boot_targets mmc0; run distro_bootcmd\r");
  session.expect("Enter choice: ");
  // The number is the label's position in the menu. The expected text has the tree's retrieval
  // directly after the append line, so an attempt at another file name in between would fail the
  // test.
  session.type("2\r");
  EXPECT_NE(printed_until_power_off(session).find("append: root=second\nRetrieving file: /boot/trees/oftree\n## "),
            std::string::npos);
}

TEST_F(CardBoot, TheScanStartsWhatItFinds) {
  Session session = Session::booted();
  session.run_command("setenv boot_targets mmc0");
  std::string output = session.run_ok("bootflow scan");  // there is no card
  EXPECT_NE(output.find("to search all media, first run \"setenv boot_targets\"\n"), std::string::npos) << output;
  output = session.run_command("bootflow scan -l");
  EXPECT_TRUE(output.starts_with("Flags not supported: enable CONFIG_BOOTSTD_FULL\nbootflow - Boot flows\n")) << output;
  // The card is inserted only now because a scan that finds a system doesn't return to the prompt,
  // which the two commands above need.
  session.board().sd_slot().insert(std::make_shared<SdCard>(image(), 1));
  session.type("bootflow scan mmc1\r");  // the argument is ignored: boot_targets decides
  EXPECT_NE(printed_until_power_off(session).find("** Booting bootflow 'mmc@48220000.bootdev.part_1' with extlinux\n"),
            std::string::npos);
}

TEST_F(CardBoot, TheScanFindsASystemAfterPartitionsWereDeleted) {
  const std::string card = card_file() + "-with-gaps";
  // The new partition 5 covers the same sectors as the deleted partition 1, so the file system in
  // it stays intact. Numbers 1 to 4 are now unused, and the search must not stop at the first gap.
  output_of("cp " + card_file() + " " + card + " && PATH=$PATH:/usr/sbin sgdisk --delete=1 --delete=2" +
            " --new=5:2048:+12M --attributes=5:set:2 " + card);
  Session session = Session::booted();
  session.board().sd_slot().insert(std::make_shared<SdCard>(Image{card, Image::Changes::kKeptInMemory}, 1));
  session.type("setenv boot_targets mmc0; bootflow scan\r");
  EXPECT_NE(printed_until_power_off(session).find("part_5' with extlinux\n"), std::string::npos);
}

TEST_F(CardBoot, TheScanSearchesTheUserAreaOfAnEmmc) {
  Session session = Session::booted();
  session.board().emmc_slot().insert(std::make_shared<Emmc>(image()));
  // This selects the eMMC's hardware partition 1, a boot partition. The image is in the user area,
  // so the scan has to switch back before it can find anything.
  session.run_ok("setenv boot_targets mmc1; mmc dev 1 1");
  session.type("bootflow scan\r");
  EXPECT_NE(printed_until_power_off(session).find("append: root=first\n"), std::string::npos);
}

// Loading a file must not overwrite the running loader, whatever address a variable contains.
TEST_F(CardBoot, FilesNeverOverwriteTheLoader) {
  Session session = Session::booted();
  session.board().sd_slot().insert(std::make_shared<SdCard>(image(), 1));
  // The override picks "second" without a menu. With this kernel address, the first sysboot can
  // read its menu file to 95900000 and must fail only at the kernel. The second one gives the bad
  // address for the menu file itself.
  session.run_command("setenv kernel_addr_r bf800000; setenv pxe_label_override second");
  std::string output = session.run_command("sysboot mmc 0:1 any 95900000 /boot/extlinux/extlinux.conf");
  EXPECT_NE(output.find("Skipping second for failure retrieving kernel\n"), output.npos) << output;
  output = session.run_command("sysboot mmc 0:1 any bf800000 /boot/extlinux/extlinux.conf");
  EXPECT_NE(output.find("Error reading config file\n"), output.npos) << output;
  // The answer shows that the loader still works after both refusals.
  EXPECT_EQ(session.run_command("echo alive"), "alive\n");
}

}  // namespace
}  // namespace tarn
