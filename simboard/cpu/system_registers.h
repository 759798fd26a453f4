// The system registers that the simulated processor reads and writes itself, and their fields.
#pragma once

#include "simboard/cpu/cpu.h"

namespace tarn::simboard {

constexpr uint8_t kLevelOp1[] = {0, 0, 4, 6};  // op1 in the encoding of a banked register, by exception level
constexpr SystemRegister kSpsr{0, 4, 0, 0}, kElr{0, 4, 0, 1}, kEsr{0, 5, 2, 0}, kFar{0, 6, 0, 0}, kVbar{0, 12, 0, 0},
    kTtbr0{0, 2, 0, 0}, kTcr{0, 2, 0, 2}, kSctlr{0, 1, 0, 0}, kMair{0, 10, 2, 0};

constexpr uint32_t kAllMasked = 0x3c0, kOwnStack = 1;

enum EngineException : uint32_t {
  kUndefined = 1,
  kSupervisorCall = 2,
  kInstructionAbort = 3,
  kDataAbort = 4,
  kBreakpoint = 7,
  kHypervisorCall = 11,
  kTrapped = 12,
  kSecureMonitorCall = 13,
};

constexpr uint32_t syndrome(uint32_t exception_class, uint32_t details) {
  return exception_class << 26 | 1u << 25 | details;
}
constexpr uint32_t kUnknownReason = syndrome(0, 0);
// Whether a memory type in MAIR is normal memory. The others are device memory, which allows only aligned accesses.
constexpr bool is_normal(uint8_t memory_type) { return memory_type & 0xf0; }

constexpr uint32_t kInstructionAbortClass = 0x21, kPcAlignmentClass = 0x22, kDataAbortClass = 0x25;
constexpr uint32_t kSupervisorCallClass = 0x15, kBreakpointClass = 0x3c;
constexpr uint32_t kWriteAccess = 1 << 6, kExternalAbort = 0x10, kAlignment = 0x21;

constexpr uint64_t kMmuOn = 1 << 0, kDataCacheOn = 1 << 2, kInstructionCacheOn = 1 << 12;

}  // namespace tarn::simboard
