/*
 * Writes the source into a new temporary folder, runs dtc on it and returns the blob's bytes; a
 * failing dtc is reported as a test failure.
 */
#include "device_tree.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>

#include <gtest/gtest.h>

namespace tarn {

std::vector<u64> compile_tree(const std::string &body, int padding, int version) {
  char folder[] = "/tmp/tree-XXXXXX";
  if (!mkdtemp(folder)) return {};
  std::string source = std::string(folder) + "/tree.dts", blob = std::string(folder) + "/tree.dtb";
  std::ofstream(source) << "/dts-v1/; / {" << body << "};";
  std::string command =
      "dtc -q -V " + std::to_string(version) + " -p " + std::to_string(padding) + " -o " + blob + " " + source;
  EXPECT_EQ(std::system(command.c_str()), 0) << body;
  std::ifstream in(blob, std::ios::binary);
  std::string bytes{std::istreambuf_iterator<char>(in), {}};
  std::remove(source.c_str());
  std::remove(blob.c_str());
  std::remove(folder);
  // Rounds up to whole words, which keep the blob aligned: 41 bytes take 6 words, with zeros at
  // the end.
  std::vector<u64> words((bytes.size() + 7) / 8);
  memcpy(words.data(), bytes.data(), bytes.size());
  return words;
}

}  // namespace tarn
