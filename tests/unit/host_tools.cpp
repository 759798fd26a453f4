/*
 * Passes data to a shell command through a temporary file and collects the bytes that the command
 * prints.
 */
#include "host_tools.h"

#include <cstdio>
#include <cstdlib>
#include <unistd.h>

#include <gtest/gtest.h>

namespace tarn {

const std::string source_folder = SOURCE_DIRECTORY, build_folder = BUILD_DIRECTORY;

std::vector<u8> through_tool(const std::string &command, const std::vector<u8> &input) {
  // mkstemp writes the final name over the X's, so this must be a writable array.
  char name[] = "/tmp/inputXXXXXX";
  int file = mkstemp(name);
  EXPECT_EQ(write(file, input.data(), input.size()), ssize_t(input.size()));
  close(file);
  FILE *pipe = popen((command + " < " + name).c_str(), "r");
  std::vector<u8> output;
  for (int c; (c = fgetc(pipe)) != EOF;) output.push_back(u8(c));
  EXPECT_EQ(pclose(pipe), 0) << command;
  // The command reads the file until it ends, so the file may go only after pclose.
  unlink(name);
  return output;
}

std::vector<u8> host_digest(const std::string &algorithm, const std::vector<u8> &data) {
  return through_tool("openssl dgst -binary -" + algorithm, data);
}

}  // namespace tarn
