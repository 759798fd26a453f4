// A file system in a table, on every partition, and a network on which nobody answers.
#pragma once

#include <map>
#include <string>

namespace tarn {

// Variables that tests can set, while it lives.
struct EmptyEnvironment {
  EmptyEnvironment();
  ~EmptyEnvironment();
  EmptyEnvironment(const EmptyEnvironment &) = delete;
};

extern std::map<std::string, std::string> fake_files;

}  // namespace tarn
