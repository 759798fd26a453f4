// The command line of the simulated board.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "simboard/board.h"

namespace tarn::simboard {

struct DumpRequest {
  uint64_t address, length;
  std::filesystem::path file;
};

struct Options {
  BoardOptions board;
  std::vector<DumpRequest> dumps;
  std::optional<std::filesystem::path> handover, stats, trace, profile;
  std::optional<std::filesystem::path> sd, emmc, nor, hyperflash, spi_nand, nand;
  std::optional<std::filesystem::path> screenshot;
  std::optional<uint64_t> power_cut;
  std::optional<std::filesystem::path> tftp, pcap;
  std::vector<std::filesystem::path> usb_sticks, usb3_sticks;
  std::filesystem::path usb_host, usb_host_monitor;
  std::string boot_file, tap;
  std::optional<double> limit;
  bool real_time = false, reboot = true, help = false;
};

extern const char kUsage[];

// Throws std::runtime_error with a message for the user. If the options don't name a loader image or a device tree,
// those in the program's folder are used.
Options parse_options(int argc, char **argv, const std::filesystem::path &program_folder);

}  // namespace tarn::simboard
