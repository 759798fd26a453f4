// A machine simulated by QEMU, on whose bus a test can read and write. It gives access to models of flash chips that
// others have written.
#pragma once

#include <string>

#include "lib/types.h"

namespace tarn {

class EmulatedMachine {
 public:
  // `options` choose the machine, as on the emulator's command line.
  explicit EmulatedMachine(const std::string &options);
  ~EmulatedMachine();
  EmulatedMachine(const EmulatedMachine &) = delete;

  // `width` is 1, 2 or 4 bytes.
  u32 read(ulong address, unsigned width);
  void write(ulong address, unsigned width, u32 value);

 private:
  std::string ask(const std::string &command);

  int pid_ = -1;
  int to_ = -1;
  FILE *from_ = nullptr;
};

}  // namespace tarn
