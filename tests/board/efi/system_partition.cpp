/*
 * Makes a 64 MiB card image in a temporary folder with host tools and lends it to a simulated
 * board. The board's changes stay in memory and never reach the file "card", so tool() first saves
 * the current contents as "now". It therefore needs an earlier insert_into(), while put() must
 * come before that call to have an effect.
 */
#include "tests/board/efi/system_partition.h"

#include <cstdlib>

namespace tarn {

SystemPartition::SystemPartition(const std::string &partitions) {
  char name[] = "/tmp/cardXXXXXX";
  folder = mkdtemp(name);
  // mkfs.vfat takes the offset in sectors of 512 bytes, so 2048 is the 1 MiB in "card@@1M", and
  // the size in KiB, so 40960 is the partition's 40 MiB.
  run("truncate -s 64M card && PATH=$PATH:/usr/sbin sgdisk --new=1:2048:+40M --typecode=1:ef00 " + partitions +
      " card && PATH=$PATH:/usr/sbin mkfs.vfat -F 16 --offset 2048 card 40960");
}

void SystemPartition::put(const std::string &host, const std::string &path) {
  for (size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1))
    run("mmd -D s -i card@@1M ::" + path.substr(0, slash) + " || true");
  run("mcopy -o -i card@@1M " + host + " ::" + path);
}

void SystemPartition::insert_into(Session &session) {
  card = std::make_shared<simboard::SdCard>(simboard::Image(folder + "/card", simboard::Image::Changes::kKeptInMemory));
  session.board().sd_slot().insert(card);
  session.cycle_power();
  session.boot_to_prompt();
}

std::string SystemPartition::tool(const std::string &command) {
  card->image().save_as(folder + "/now");
  std::string text = command;
  if (size_t place = text.find("{}"); place != text.npos) text.replace(place, 2, "-i now@@1M");
  return output_of("cd " + folder + " && " + text);
}

void SystemPartition::run(const std::string &command) {
  std::string quiet = "cd " + folder + " && { " + command + "; } >log 2>&1";
  EXPECT_EQ(std::system(quiet.c_str()), 0) << command << "\n" << output_of("cat " + folder + "/log");
}

}  // namespace tarn
