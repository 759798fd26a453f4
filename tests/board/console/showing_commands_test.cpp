// Commands that only show something: checks one characteristic line of each.
#include <filesystem>

#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

// Runs informational commands on one board and looks for a single known line in the output of
// each. The board is prepared first: it gets a card with one FAT partition, an attached UBI
// partition and nine known bytes in its EEPROM, and the table's expected lines depend on these.
// The helper builds the card with the host's disk tools. The commands run in table order on the
// same session, so what one selects remains selected for the next.
std::shared_ptr<simboard::SdCard> card_with_one_partition() {
  using simboard::Image;
  // mkdtemp replaces the six X in this array, so it holds the real folder name for the removal
  // below.
  char folder[] = "/tmp/cardXXXXXX";
  const std::string card = std::string(mkdtemp(folder)) + "/card";
  // The card has 40960 sectors. Those after sector 2048 number 38912, the count expected from
  // "part set"; mkfs.vfat takes the same size as 19456 blocks of 1 KiB.
  output_of("truncate -s 20M " + card + " && echo start=2048,type=c | /usr/sbin/sfdisk -q " + card +
            " && /usr/sbin/mkfs.vfat -n PLAINS --offset 2048 " + card + " 19456");
  auto result = std::make_shared<simboard::SdCard>(Image(card, Image::Changes::kKeptInMemory));
  std::filesystem::remove_all(folder);
  return result;
}

TEST(Commands, PrintInformationAboutTheBoard) {
  Session session = Session::booted({.hyperflash = true, .nand = true});
  session.board().sd_slot().insert(card_with_one_partition());
  session.write_memory(0x90000000, "123456789");
  // The digits 123456789 give the well-known CRC-32 check value cbf43926, which the table expects
  // back from the EEPROM. The pause lets its write finish before it is read.
  session.run_ok("ubi part UBI; i2c dev 0; i2c write 90000000 50 0.2 9 -s; sleep 0.01");
  const struct {
    const char *command, *line;
  } cases[] = {
      {"mmc rescan; mmc list", "VEXA SD/MMC: 0 (SD)\n"},
      {"lsblk", "mmc_blk             : mmc 0, mmc 1\n"},
      {"part types", "Supported partition tables: EFI, DOS, ISO\n"},
      {"part set mmc 0 dos", "  1\t2048      \t38912 "},
      {"fatinfo mmc 0:1", "Filesystem: FAT16 \"PLAINS     \"\n"},
      {"blkcache show", "max cache entries: 32\n"},
      {"flinfo", "Bank # 1: s26hl512t flash (16 x 16)  Size: 64 MB in 288 Sectors\n"},
      {"nand info", "Device 0: nand0, sector size 128 KiB\n"},
      {"ubi info", "UBI: logical eraseblock size:    126976 bytes\n"},
      {"meminfo", "DRAM:  1 GiB\n"},
      {"regulator dev sdcard-io; regulator info", "  - min uV:        1800000\n"},
      {"pinmux list", "| pinctrl@44240000              | pinctrl_vexa                  | soc@0\n"},
      {"pinmux dev pinctrl@46200000", "dev: pinctrl@46200000\n"},
      {"i2c bus 0", "   50: eeprom@50, offset len 2, flags 0\n"},
      {"i2c crc32 50 0.2 9", "CRC32 for 00000000 ... 00000008 ==> cbf43926\n"},
      {"bootstage report", "  main_loop\n"},
      {"log categories", "\nfwu-mdata\n"},
      {"dm drivers", "mmc_blk                   022 blk "},
      {"dm static", "mod_exp_sw                0000000000000000\n"},
  };
  for (auto &[command, line] : cases) {
    // run_ok also makes a failing command an error, even if the line was printed.
    const std::string shown = session.run_ok(command);
    EXPECT_NE(shown.find(line), shown.npos) << command << ":\n" << shown;
  }
}

}  // namespace
}  // namespace tarn
