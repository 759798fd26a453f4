// Exceptions of the simulated processor: finds the instruction that caused one, and what the translation tables say
// about its address, and enters the handler.
#include <cstring>
#include <stdexcept>

#include "simboard/cpu/load_store.h"
#include "simboard/cpu/system_registers.h"

namespace tarn::simboard {

uint32_t Cpu::instruction_at(uint64_t address) const {
  uint32_t word = 0;
  if (memory_.contains(address, 4)) memcpy(&word, memory_.at(address, 4).data(), 4);
  return word;
}

// Why an access failed, as a fault status code for ESR. Walks the stage-1 tables of the current level as the hardware
// would; `leaf` returns the address of the last descriptor.
uint32_t Cpu::fault_status(uint64_t address, unsigned length, uint64_t *leaf) const {
  constexpr uint32_t kTranslation = 0x04, kPermission = 0x0c, kAccessFlag = 0x08;
  uint64_t control = read_banked(kTcr), table = read_banked(kTtbr0) & 0x0000'ffff'ffff'f000;
  unsigned input_bits = 64 - (control & 63);
  if (input_bits < 64 && address >> input_bits) return kTranslation;
  for (unsigned level = input_bits > 39 ? 0 : input_bits > 30 ? 1 : 2; level <= 3; level++) {
    unsigned shift = 12 + 9 * (3 - level);
    uint64_t entry = table + (address >> shift & 511) * 8, descriptor = 0;
    if (!memory_.contains(entry, 8)) return 0x14 + level;  // external abort on the walk
    memcpy(&descriptor, memory_.at(entry, 8).data(), 8);
    if (!(descriptor & 1) || (level == 3 && !(descriptor & 2))) return kTranslation + level;
    if (level < 3 && (descriptor & 2)) {
      table = descriptor & 0x0000'ffff'ffff'f000;
      continue;
    }
    if (leaf) *leaf = entry;
    if (!(descriptor & 0x400)) return kAccessFlag + level;
    bool aligned = length && address % length == 0;
    return aligned ? kPermission + level : kAlignment;
  }
  return kTranslation + 3;
}

bool Cpu::has_cache_on() const {
  constexpr uint64_t kOn = kMmuOn | kDataCacheOn;
  return (sctlr() & kOn) == kOn;
}

uint8_t Cpu::memory_type(uint64_t address) const {
  uint64_t entry = 0, descriptor;
  if (!(sctlr() & kMmuOn)) return 0;
  fault_status(address, 1, &entry);
  if (!entry) return 0;
  memcpy(&descriptor, memory_.at(entry, 8).data(), 8);
  return uint8_t(read_banked(kMair) >> (descriptor >> 2 & 7) * 8);
}

bool Cpu::is_cached(uint64_t address) const {
  constexpr uint8_t kNotCacheable = 0x44;
  uint8_t type = has_cache_on() ? memory_type(address) : 0;
  return is_normal(type) && type != kNotCacheable;
}

// Makes a clean page writable at the first write to it, if its descriptor allows that and the core can do it. Returns
// false if the write is an error.
bool Cpu::mark_dirty(uint64_t address) {
  constexpr uint64_t kReadOnly = 1 << 7, kDirtyBitModifier = uint64_t(1) << 51;
  constexpr uint32_t kPermission = 0x0c;
  uint64_t entry = 0, descriptor;
  if (!manages_dirty_state_ || (fault_status(address, 1, &entry) & 0x3c) != kPermission) return false;
  std::byte *in_memory = memory_.at(entry, 8).data();
  memcpy(&descriptor, in_memory, 8);
  if (!(descriptor & kReadOnly) || !(descriptor & kDirtyBitModifier)) return false;
  descriptor &= ~kReadOnly;
  memcpy(in_memory, &descriptor, 8);
  forget_translations();
  return true;
}

Cpu::Fault Cpu::describe(uint32_t kind) {
  auto general = [this](unsigned index) { return index == 31 ? sp() : x(index); };
  uint32_t word = instruction_at(pc_);
  switch (kind) {
    case kSupervisorCall: return {syndrome(kSupervisorCallClass, word >> 5 & 0xffff), 0, false};
    case kBreakpoint: return {syndrome(kBreakpointClass, word >> 5 & 0xffff), 0, false};
    case kInstructionAbort:
      if (pc_ % 4) return {syndrome(kPcAlignmentClass, 0), pc_, true};
      return {syndrome(kInstructionAbortClass, fault_status(pc_, 4)), pc_, true};
    case kDataAbort: {
      auto access = decode_access(word, pc_, general);
      if (!access) return {syndrome(kDataAbortClass, 0x04), 0, true};
      uint32_t status = fault_status(access->address, access->length);
      return {syndrome(kDataAbortClass, status | (access->write ? kWriteAccess : 0)), access->address, true};
    }
    default: return {kUnknownReason, 0, false};
  }
}

// When the engine calls a hook or a peripheral, or stops, the registers are those of the instruction that makes the
// access, but only its block is known. It is taken to be the first instruction of the block that would access the
// address.
uint64_t Cpu::accessing_instruction(std::optional<uint64_t> address) const {
  auto general = [this](unsigned index) { return index == 31 ? sp() : x(index); };
  if (noted_) return *noted_;
  if (!address) return block_;
  for (uint64_t pc = block_; pc < block_ + block_size_; pc += 4) {
    auto access = decode_access(instruction_at(pc), pc, general);
    if (access && *address - access->address < access->length) return pc;
  }
  return block_;
}

bool Cpu::note_access(uint64_t address) {
  if (serves_call_) return false;
  noted_ = accessing_instruction(address);
  uc_emu_stop(uc_);
  return true;
}

void Cpu::end_run(Stop reason) {
  if (!ended_) ended_ = reason;
  uc_emu_stop(uc_);
}

Cpu::Fault Cpu::external_abort() {
  if (unmapped_.type == UC_MEM_FETCH_UNMAPPED) {
    uc_reg_read(uc_, UC_ARM64_REG_PC, &pc_);
    return {syndrome(kInstructionAbortClass, kExternalAbort), pc_, true};
  }
  bool write = unmapped_.type == UC_MEM_WRITE_UNMAPPED;
  pc_ = accessing_instruction(unmapped_.address);
  return {syndrome(kDataAbortClass, kExternalAbort | (write ? kWriteAccess : 0)), unmapped_.address, true};
}

void Cpu::take_exception(const Fault &fault) {
  uint32_t pstate = 0;
  uc_reg_read(uc_, UC_ARM64_REG_PSTATE, &pstate);
  int level = pstate >> 2 & 3;
  auto banked = [&](SystemRegister reg) {
    reg.op1 = kLevelOp1[level];
    return reg;
  };
  write_system_register(banked(kSpsr), pstate);
  write_system_register(banked(kElr), pc_);
  write_system_register(banked(kEsr), fault.syndrome);
  if (fault.has_address) write_system_register(banked(kFar), fault.address);
  bool own_stack = pstate & kOwnStack;
  write_pstate(kAllMasked | uint32_t(level) << 2 | kOwnStack);
  uint64_t handler = read_system_register(banked(kVbar)) + (own_stack ? 0x200 : 0);
  if (pc_ == handler) throw std::runtime_error("the processor is stuck: its exception handler cannot run");
  pc_ = handler;
  exceptions_++;
  // Exceptions take time, so that even an endless loop of them reaches a run's time limit.
  clock_.state.instructions += 20;
  if (periodic_check_) periodic_check_();
}

}  // namespace tarn::simboard
