// The power fails while a card's partition table is being changed: the next start of the board finds either the old
// table or the new one.
#include <filesystem>
#include <unistd.h>

#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::Image;
using simboard::SdCard;

TEST(PartitionTable, SurvivesPowerCuts) {
  const std::string file = testing::TempDir() + "/partitions." + std::to_string(getpid());
  output_of("truncate -s 64M " + file + " && PATH=$PATH:/usr/sbin sgdisk --new=1:2048:4095 --change-name=1:old " +
            file);
  const Image card(file, Image::Changes::kKeptInMemory);
  std::string found;
  for (uint64_t cut : {1, 33, 34, 50, 66, 67}) {
    Session session = Session::booted();
    session.board().sd_slot().insert(std::make_shared<SdCard>(card));
    session.run_ok("mmc dev 0");
    session.board().power.cut_after(cut);
    session.type("gpt write mmc 0 'name=new,size=16M;name=more,size=-'\r");
    EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff);
    session.cycle_power();
    session.boot_to_prompt();
    session.run_ok("gpt enumerate mmc 0");
    found += session.run_ok("echo $gpt_partition_list");
  }
  EXPECT_EQ(found, "old\nold\nnew more\nnew more\nnew more\nnew more\n");
  std::filesystem::remove(file);
}

}  // namespace
}  // namespace tarn
