// Memory for the UEFI allocator, and what the rest of the loader would do for its tests.
#pragma once

#include <span>

#include <gtest/gtest.h>

#include "efi/memory/memory.h"

namespace tarn {

// The same pages for every test; each begins with all of them free and filled with a pattern, and must leave them free.
class UefiMemory : public testing::Test {
 public:
  // As a restart does, for what is made once and stays. Also for tests of another kind.
  static void forget_everything();

 protected:
  static constexpr u64 kPages = 1024;
  static constexpr u8 kPattern = 0xa5;

  UefiMemory();
  ~UefiMemory() override;

  static std::span<u8> memory();
  static u64 start() { return reinterpret_cast<u64>(memory().data()); }
  static std::vector<efi_mem_desc> map();
};

}  // namespace tarn
