// A card with an EFI system partition, made and read by ordinary tools.
#pragma once

#include <filesystem>
#include <string>

#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

namespace tarn {

class SystemPartition {
 public:
  // `partitions` are further options for sgdisk; the system partition is the first, from 1 MiB on.
  explicit SystemPartition(const std::string &partitions = "");
  ~SystemPartition() { std::filesystem::remove_all(folder); }
  SystemPartition(const SystemPartition &) = delete;

  // Copies a file to the card that insert_into() inserts next. `host` is relative to the folder.
  void put(const std::string &host, const std::string &path);
  // Inserts the card and restarts the board.
  void insert_into(Session &session);
  // Runs a host command in the folder and returns its output. The file "now" has the card's current contents; {} is
  // replaced by the option that selects the volume for mtools.
  std::string tool(const std::string &command);
  // Runs a command in the folder that must succeed. Its output is only shown if it fails.
  void run(const std::string &command);

  std::string folder;
  std::shared_ptr<simboard::SdCard> card;
};

}  // namespace tarn
