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

  // Into the card that lies in the folder, before it is inserted. `host` is relative to the folder.
  void put(const std::string &host, const std::string &path);
  // Into a board that is then switched on.
  void insert_into(Session &session);
  // Runs a tool in the folder; "now" is the card as it is now, and {} the option that names the volume for mtools.
  std::string tool(const std::string &command);
  // The same, for a command that must succeed and whose output doesn't matter.
  void run(const std::string &command);

  std::string folder;
  std::shared_ptr<simboard::SdCard> card;
};

}  // namespace tarn
