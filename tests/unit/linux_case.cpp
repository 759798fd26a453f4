/*
 * Lays out one folder per case: the script, the accepted outputs as numbered files, and each
 * distinct disk as an image named after its label. Nothing is run here; the folder is the whole
 * interface to the later check.
 */
#include "linux_case.h"

#include <filesystem>
#include <fstream>
#include <string_view>

#include "host_tools.h"

namespace tarn {

LinuxCase::LinuxCase(const std::string &name, const std::string &script, const std::vector<std::string> &accepted)
    : folder_{build_folder + "/linux/cases/" + name + "/"} {
  // Disks of an earlier run must not be checked again. Two cases with the same name would delete
  // each other's files.
  std::filesystem::remove_all(folder_);
  std::filesystem::create_directories(folder_);
  std::ofstream{folder_ + "script"} << script;
  for (size_t i = 0; i < accepted.size(); i++) std::ofstream{folder_ + "accepted" + std::to_string(i)} << accepted[i];
}

void LinuxCase::add(const std::string &label, std::span<const u8> disk) {
  std::string_view bytes{reinterpret_cast<const char *>(disk.data()), disk.size()};
  // Only a hash of each disk is kept, and the label under which a disk came first names its file.
  if (!known_.insert(std::hash<std::string_view>{}(bytes)).second) return;
  std::ofstream{folder_ + label + ".img", std::ios::binary}.write(bytes.data(), std::streamsize(bytes.size()));
}

std::string md5_listing(const std::map<std::string, std::string> &files) {
  std::string text;
  // The map is sorted, so the lines come in the order of the paths.
  for (const auto &[path, data] : files) {
    for (u8 byte : host_digest("md5", {data.begin(), data.end()})) {
      for (int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
    }
    text += "  " + path + "\n";
  }
  return text;
}

}  // namespace tarn
