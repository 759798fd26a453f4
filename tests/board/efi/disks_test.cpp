// UEFI's list of disks stays correct when the card is exchanged or written while the board is running.
#include "tests/board/efi/system_partition.h"

namespace tarn {
namespace {

TEST(EfiDisks, AreUpdatedWhenTheCardChanges) {
  SystemPartition card;
  card.run("truncate -s 32M plain && PATH=$PATH:/usr/sbin mkfs.vfat plain");
  Session session = Session::booted();
  auto insert = [&](simboard::Image image, uint32_t serial) {
    session.board().sd_slot().insert(std::make_shared<simboard::SdCard>(std::move(image), serial));
    session.run_ok("mmc dev 0; mmc rescan");
  };
  auto file = [&](const char *name) {
    return simboard::Image{card.folder + "/" + name, simboard::Image::Changes::kKeptInMemory};
  };
  auto file_systems = [&] {
    const std::string handles = session.run_ok("efidebug dh");
    int count = 0;
    for (size_t at = 0; (at = handles.find("Simple File System", at)) != handles.npos; at++) count++;
    return count;
  };
  insert(simboard::Image{64 << 20}, 1);
  EXPECT_EQ(file_systems(), 0);
  insert(file("plain"), 2);
  EXPECT_EQ(file_systems(), 1) << "on the whole disk";
  insert(file("card"), 3);
  EXPECT_EQ(file_systems(), 1) << "in its partition";

  // Write the partition table first, then the partitions' contents, as programming tools do.
  insert(simboard::Image{64 << 20}, 4);
  session.run_ok("gpt write mmc 0 'name=other,start=50MiB,size=1MiB;name=system,start=1MiB,size=40MiB,type=system'");
  EXPECT_EQ(file_systems(), 0);
  session.write_memory(0x90000000, output_of("dd bs=1M skip=1 count=1 status=none if=" + card.folder + "/card"));
  session.run_ok("mmc write 90000000 800 800");
  EXPECT_EQ(file_systems(), 1);
  // The system partition has another number than on the previous card.
  session.run_ok("setenv -e -nv -bs Kept 1");
  EXPECT_NE(session.run_ok("ls mmc 0:2").find("qtarnefi.var"), std::string::npos);
}

// Whichever read fails while the board starts, UEFI finds the system and the variables all the same.
TEST(EfiDisks, AreFoundDespiteASingleReadErrorAtStartUp) {
  SystemPartition card;
  Session session = Session::booted();
  card.insert_into(session);
  session.run_ok("setenv -e -nv -bs Kept 1");
  bool reached = true;
  for (unsigned at = 1; reached; at++) {
    SCOPED_TRACE(at);
    card.card->planned_faults() = {.at = at, .faults = {.silent = at % 2 == 1, .reports_errors = at % 2 == 0}};
    session.cycle_power();
    session.boot_to_prompt();
    reached = !card.card->planned_faults().at;
    EXPECT_NE(session.run_ok("efidebug dh").find("Simple File System"), std::string::npos) << session.transcript();
    session.run_ok("printenv -e Kept");
  }
}

}  // namespace
}  // namespace tarn
