// A folder whose files a server offers to the board.
#pragma once

#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <unistd.h>

#include <gtest/gtest.h>

#include "simboard/media/network/user_network.h"

namespace tarn {

// Gives tests a temporary folder that a user network offers to the board, and contents to put into
// it. The contents depend on the size alone, so two files of the same size are equal. A
// ServedFolder creates its directory and removes it with everything in it at the end.
inline std::string random_bytes(size_t size) {
  std::string bytes(size, 0);
  std::minstd_rand random{unsigned(size)};
  for (char &byte : bytes) byte = char(random() >> 8);
  return bytes;
}

class ServedFolder {
 public:
  ServedFolder() { std::filesystem::create_directories(path_); }
  ServedFolder(const ServedFolder &) = delete;
  ~ServedFolder() { std::filesystem::remove_all(path_); }

  const std::filesystem::path &path() const { return path_; }
  void put(const std::string &name, const std::string &content) const { std::ofstream(path_ / name) << content; }
  std::shared_ptr<simboard::Network> network(const std::string &boot_file = {}) const {
    return std::make_shared<simboard::UserNetwork>(simboard::UserNetwork::Settings{path_, boot_file});
  }

 private:
  // The process number keeps test processes that run at the same time apart. Two folders alive in
  // one process would share a directory.
  const std::filesystem::path path_ = std::filesystem::path{testing::TempDir()} / ("tftp-" + std::to_string(getpid()));
};

}  // namespace tarn
