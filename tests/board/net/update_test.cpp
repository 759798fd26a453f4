// Firmware updates that the board fetches from a server.
#include "served_folder.h"
#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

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

}  // namespace
}  // namespace tarn
