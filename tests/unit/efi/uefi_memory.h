// Provides memory for the UEFI allocator in unit tests.
#pragma once

#include <span>

#include <gtest/gtest.h>

#include "efi/memory/memory.h"

namespace tarn {

// When a test begins, all pages are free and filled with a pattern. Before it ends, it must free all that it has
// allocated.
class UefiMemory : public testing::Test {
 public:
  // Resets the events and the memory map, which would otherwise outlast a test. Tests with other fixtures call it, too.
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
