// Saves disks for a check by a stock Linux. After the unit tests, tests/linux/judge_cases checks those of all tests in
// one Linux.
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
  // Linux runs the script for each disk, with the disk's file as $1. The script has to print one of the accepted texts.
  LinuxCase(const std::string &name, const std::string &script, const std::vector<std::string> &accepted);
  // Identical disks are checked only once.
  void add(const std::string &label, std::span<const u8> disk);

 private:
  std::string folder_;
  std::set<size_t> known_;
};

// What "md5sum" prints for files, given by path and content.
std::string md5_listing(const std::map<std::string, std::string> &files);

}  // namespace tarn
