// A folder whose files a server offers to the board.
#pragma once

#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <unistd.h>

#include <gtest/gtest.h>

#include "simboard/media/user_network.h"

namespace tarn {

inline std::string random_text(size_t size) {
  std::string text(size, 0);
  std::minstd_rand random{unsigned(size)};
  for (char &byte : text) byte = char(random() >> 8);
  return text;
}

class ServedFolder {
 public:
  ServedFolder() { std::filesystem::create_directories(path_); }
  ServedFolder(const ServedFolder &) = delete;
  ~ServedFolder() { std::filesystem::remove_all(path_); }

  const std::filesystem::path &path() const { return path_; }
  std::shared_ptr<simboard::Network> network() const {
    return std::make_shared<simboard::UserNetwork>(simboard::UserNetwork::Settings{.tftp_folder = path_});
  }
  std::string add_random(const std::string &name, size_t size) const {
    std::string content = random_text(size);
    std::ofstream(path_ / name) << content;
    return content;
  }

 private:
  const std::filesystem::path path_ = std::filesystem::path{testing::TempDir()} / ("tftp-" + std::to_string(getpid()));
};

}  // namespace tarn
