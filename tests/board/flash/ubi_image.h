// Images for UBI, made by ordinary host tools.
#pragma once

#include <filesystem>
#include <fstream>
#include <map>

#include "tests/board/session.h"

namespace tarn {

// Returns an image with a kernel, and with volumes for the loader's settings.
inline std::string ubi_image(const std::string &kernel, unsigned block = 128 << 10, unsigned page = 2048) {
  char name[] = "/tmp/ubiXXXXXX";
  const std::string folder = mkdtemp(name);
  std::ofstream{folder + "/kernel", std::ios::binary} << kernel;
  std::ofstream{folder + "/volumes"}
      << "[a]\nmode=ubi\nvol_id=0\nvol_type=static\nvol_name=kernel\nimage=kernel\nvol_size=1MiB\n"
         "[b]\nmode=ubi\nvol_id=1\nvol_type=dynamic\nvol_name=qtarn_config\nvol_size=8KiB\n"
         "[c]\nmode=ubi\nvol_id=2\nvol_type=dynamic\nvol_name=qtarn_config_r\nvol_size=8KiB\n";
  output_of("cd " + folder + " && PATH=$PATH:/usr/sbin ubinize -o image -p " + std::to_string(block) + " -m " +
            std::to_string(page) + " volumes");
  const Bytes image = simboard::read_file(folder + "/image");
  std::filesystem::remove_all(folder);
  return {reinterpret_cast<const char *>(image.data()), image.size()};
}

// Returns a file system for a volume on flash with blocks of 128 KiB.
inline std::string ubifs_image(const std::map<std::string, std::string> &files) {
  char name[] = "/tmp/ubifsXXXXXX";
  const std::string folder = mkdtemp(name);
  std::filesystem::create_directory(folder + "/files");
  for (const auto &[file, content] : files) std::ofstream{folder + "/files/" + file, std::ios::binary} << content;
  output_of("cd " + folder + " && PATH=$PATH:/usr/sbin mkfs.ubifs -r files -m 2048 -e 126976 -c 60 -o volume");
  const Bytes image = simboard::read_file(folder + "/volume");
  std::filesystem::remove_all(folder);
  return {reinterpret_cast<const char *>(image.data()), image.size()};
}

}  // namespace tarn
