/*
 * Lets host tools and loader commands work on one disk in memory, by copying it to a file and back
 * around each shell command.
 */
#include "disk_fixture.h"

#include <fstream>

#include "drivers/block/partitions/part.h"
#include "host_tools.h"
#include "shell/cli.h"

namespace tarn {

std::string DiskTest::host(const std::string &command, FakeDisk &disk) {
  auto bytes = reinterpret_cast<char *>(disk.data.data());
  // The temporary stream is closed at the end of the statement, so the tools find the complete
  // file.
  std::ofstream(file, std::ios::binary).write(bytes, std::streamsize(disk.data.size()));
  std::vector<u8> said = through_tool("disk=" + file + "; PATH=$PATH:/usr/sbin; { " + command + "; } 2>&1 || true");
  std::ifstream(file, std::ios::binary).read(bytes, std::streamsize(disk.data.size()));
  // The tools may have changed the table, so the loader must look for it again.
  part_init(&disk.device);
  return {said.begin(), said.end()};
}

std::string DiskTest::problems() {
  std::string said = host("sgdisk --verify $disk; sfdisk --verify $disk");
  bool good = said.find("No problems found") != said.npos && said.find("No errors detected") != said.npos;
  return good ? "" : said;
}

int DiskTest::run(const std::string &line) {
  console_output.clear();
  int result = run_command(line.c_str(), 0);
  output = std::exchange(console_output, {});
  return result;
}

}  // namespace tarn
