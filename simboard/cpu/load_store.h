// Which address does a load or store instruction touch? The processor engine reports a failed access without the
// address or without the exact instruction; both are recovered from the instruction's encoding.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

namespace tarn::simboard {

struct MemoryAccess {
  uint64_t address;
  unsigned length;
  bool write;
  unsigned alignment = length;  // required in device memory
};

// `x` returns a general register's value (31 is the stack pointer). Returns nothing for instructions that don't access
// memory.
std::optional<MemoryAccess> decode_access(uint32_t instruction, uint64_t pc,
                                          const std::function<uint64_t(unsigned)> &x);

}  // namespace tarn::simboard
