// Disks that a stock Linux has to judge. They are laid aside here, and one Linux looks at those of all tests when the
// unit tests are through (tests/linux/judge_cases).
#pragma once

#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "lib/types.h"

namespace tarn {

class LinuxCase {
 public:
  // For each disk Linux runs the script, whose $1 is the disk's file, and has to print one of the accepted texts.
  LinuxCase(const std::string &name, const std::string &script, const std::vector<std::string> &accepted);
  // Disks that are the same are judged once.
  void add(const std::string &label, std::span<const u8> disk);

 private:
  std::string folder_;
  std::set<size_t> known_;
};

// What "md5sum" prints for files, given by path and content.
std::string md5_listing(const std::map<std::string, std::string> &files);

}  // namespace tarn
