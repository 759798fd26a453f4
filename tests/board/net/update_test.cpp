// Firmware updates that the board fetches from a server.
#include "served_folder.h"
#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

// Builds packages with make-update, hands them to the board by TFTP or straight in its memory, and
// lets dfu write them to an SD card. The variable dfu_alt_info tells where the piece of a given
// name belongs; the tests then compare the card's image with the files. They also cover packages
// that must be refused, for a missing or empty file or a piece without a fitting place.
TEST(UpdateFromServer, EachPieceIsWrittenToItsLocationOnTheCard) {
  ServedFolder folder;
  folder.put("loader", random_bytes(1'000'000));
  folder.put("logo", random_bytes(7'001));
  output_of("cd " + folder.path().string() +
            " && " SOURCE_DIRECTORY "/scripts/make-update package package loader=loader logo=logo");

  Session session = Session::booted();
  auto card = std::make_shared<simboard::SdCard>(simboard::Image(16 << 20));
  session.board().sd_slot().insert(card);
  session.board().ethernet.plug_into(folder.network());
  // Places are counted in hexadecimal blocks of 512 bytes: the logo's 7001 bytes take 14 of its 16
  // blocks.
  session.run_ok("dhcp; setenv dfu_alt_info 'logo raw 0x800 0x10;loader raw 0x1000 0x1000'");
  std::string output = session.run_command("setenv updatefile nothing; dfu tftp mmc 0; echo result $?");
  EXPECT_TRUE(output.ends_with("Can't load update file, aborting auto-update\nresult 1\n")) << output;

  output = session.run_ok("setenv updatefile package; dfu tftp mmc 0");
  for (auto [name, block] : {std::pair{"loader", 0x1000}, {"logo", 0x800}}) {
    const Bytes piece = simboard::read_file(folder.path() / name);
    Bytes stored(piece.size());
    card->image().read(uint64_t(block) * 512, stored);
    EXPECT_TRUE(stored == piece) << name << "\n" << output;
  }

  folder.put("empty", "");
  output = session.run_command("setenv updatefile empty; dfu tftp mmc 0; echo result $?");
  EXPECT_TRUE(output.ends_with("result 1\n")) << "the update before it was installed again\n" << output;
}

// Packages grow over the years. The old kernel must stay if the new system doesn't fit, or has no place on this board.
TEST(UpdateInMemory, IsInstalledWholeOrNotAtAll) {
  ServedFolder folder;
  folder.put("kernel", "new kernel");
  folder.put("system", random_bytes(3 << 20));
  folder.put("script", "setenv dfu_alt_info 'kernel raw 0x900 0x10'");
  output_of("cd " + folder.path().string() +
            " && " SOURCE_DIRECTORY
            "/scripts/make-update package package kernel=kernel system=system"
            " && " SOURCE_DIRECTORY "/scripts/make-update package scripted prepare=script kernel=kernel");
  Session session = Session::booted();
  auto card = std::make_shared<simboard::SdCard>(simboard::Image(16 << 20));
  session.board().sd_slot().insert(card);
  session.write_memory(0x90000000, simboard::read_file(folder.path() / "package"));
  // The system's 3 MiB are 0x1800 blocks. The refused cases have one block too few, no place of
  // that name, and an end at 0x7000 + 0x4000 = 0xb000 on a card of 0x8000 blocks. The case that
  // installs must be last, because the others expect a card that is still blank.
  const struct {
    const char *places;
    bool installed;
  } boards[] = {{"kernel raw 0x800 0x10;system raw 0x1000 0x17ff", false},
                {"kernel raw 0x800 0x10;other raw 0x1000 0x1800", false},
                {"kernel raw 0x800 0x10;system raw 0x7000 0x4000", false},  // ends behind the card
                {"kernel raw 0x800 0x10;system raw 0x1000 0x1800", true}};
  // The buffer of 1 MiB is smaller than the system, which therefore doesn't fit into it at once.
  session.run_ok("setenv dfu_bufsiz 0x100000");
  for (const auto &board : boards) {
    session.run_ok("setenv dfu_alt_info '" + std::string{board.places} + "'");
    const std::string output = session.run_command("dfu tftp mmc 0 90000000; echo result $?");
    EXPECT_EQ(output.ends_with("result 0\n"), board.installed) << output;
    EXPECT_EQ(output.find("No place for update 'system', aborting auto-update\n") == output.npos, board.installed)
        << output;
    // The kernel has a valid place in all cases, so its blocks show whether it was written before
    // the system was refused. Its text is ten bytes long.
    for (uint64_t block : {0x800, 0x1000}) {
      Bytes stored(10);
      card->image().read(block * 512, stored);
      EXPECT_EQ(stored != Bytes(10), board.installed) << board.places << "\n" << output;
    }
  }

  // A script in the package may make the places of what follows.
  session.write_memory(0x90000000, simboard::read_file(folder.path() / "scripted"));
  // At first, only the script has a place. The kernel's is known once the script has run, so the
  // places must be looked up again then.
  session.run_ok("setenv dfu_alt_info 'prepare script 0 0'");
  session.run_ok("dfu tftp mmc 0 90000000");
}

// The system has outgrown its partition, so the package brings a partition table, too.
TEST(UpdateInMemory, MayEnlargeAPartitionAndFillIt) {
  Session session = Session::booted();
  auto card = std::make_shared<simboard::SdCard>(simboard::Image(16 << 20));
  session.board().sd_slot().insert(card);
  ServedFolder folder;
  // 34 blocks hold the protective MBR, the GPT header and 32 blocks of entries. The 0x22 below is
  // the same number.
  Bytes table(34 * 512);
  // The table with 4 MiB is made on the card, saved, and later replaced by one with 2 MiB, which
  // is too small for the system's 3 MiB.
  session.run_ok("gpt write mmc 0 'name=system,start=1M,size=4M'");
  card->image().read(0, table);
  folder.put("table", {reinterpret_cast<const char *>(table.data()), table.size()});
  folder.put("system", random_bytes(3 << 20));
  output_of("cd " + folder.path().string() +
            " && " SOURCE_DIRECTORY "/scripts/make-update package package table=table system=system");
  session.run_ok("gpt write mmc 0 'name=system,start=1M,size=2M'");
  session.write_memory(0x90000000, simboard::read_file(folder.path() / "package"));
  // The system fits only if partition 1 is measured by the new table.
  session.run_ok("setenv dfu_alt_info 'table raw 0 0x22;system part 0 1'; dfu tftp mmc 0 90000000");
  Bytes stored(3 << 20);
  card->image().read(1 << 20, stored);
  EXPECT_TRUE(stored == simboard::read_file(folder.path() / "system"));
}

}  // namespace
}  // namespace tarn
