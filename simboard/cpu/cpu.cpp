// See cpu.h.
#include "simboard/cpu/cpu.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "simboard/cpu/load_store.h"
#include "simboard/cpu/system_registers.h"
#include "simboard/soc/system/supply.h"

namespace tarn::simboard {

namespace {

constexpr uint64_t kBootRom = 0x0e000000, kNowhere = 0xfffffffffffffff1;
constexpr uint32_t kExceptionReturn = 0xd69f03e0;

// From version 2.1 on, the engine doesn't notice every change of code that it has translated.
constexpr bool kOverlooksChanges = UC_API_MAJOR > 2 || UC_API_MINOR >= 1;
// How much code is translated before the engine's buffer is flushed. The engine crashes when the buffer is full, and
// discarded translations count too. This much of the board's code takes a fifth of the buffer.
constexpr uint64_t kRoomForTranslations = 16 << 20;

void check(uc_err error, const char *what) {
  if (error != UC_ERR_OK) throw std::runtime_error(std::string(what) + ": " + uc_strerror(error));
}

}  // namespace

struct Cpu::Saved {
  explicit Saved(uc_engine *uc) { check(uc_context_alloc(uc, &context), "saving the processor"); }
  ~Saved() { uc_context_free(context); }
  uc_context *context = nullptr;
  uint64_t pc = 0;
  bool mmu_was_on = false;
  uint64_t region = 0;
};

Cpu::Cpu(Clock &clock, Memory &memory, SecureFirmware &firmware) : clock_(clock), memory_(memory), firmware_(firmware) {
  check(uc_open(UC_ARCH_ARM64, UC_MODE_ARM, &uc_), "processor engine");
  check(uc_ctl_set_cpu_model(uc_, UC_CPU_ARM64_A57), "processor model");
  check(uc_mem_map(uc_, kBootRom, 0x1000, UC_PROT_READ | UC_PROT_EXEC), "boot ROM");
  check(uc_mem_write(uc_, kBootRom, &kExceptionReturn, sizeof kExceptionReturn), "boot ROM");
  check(uc_mem_map_ptr(uc_, kRamBase, memory.size(), UC_PROT_ALL, memory.data()), "RAM");
  auto hook = [&](int type, auto function, auto... extra) {
    uc_hook handle;
    check(uc_hook_add(uc_, &handle, type, reinterpret_cast<void *>(function), this, 1, 0, extra...), "hook");
  };
  hook(UC_HOOK_BLOCK, &Cpu::on_block);
  hook(UC_HOOK_INTR, &Cpu::on_interrupt);
  hook(UC_HOOK_MEM_UNMAPPED, &Cpu::on_unmapped);
  hook(UC_HOOK_EDGE_GENERATED, &Cpu::on_translation);
  hook(UC_HOOK_INSN, &Cpu::on_mrs, UC_ARM64_INS_MRS);
  hook(UC_HOOK_INSN, &Cpu::on_sys, UC_ARM64_INS_SYS);
  hook(UC_HOOK_INSN, &Cpu::on_msr, UC_ARM64_INS_MSR);
  check(uc_context_alloc(uc_, &pristine_), "processor state");
  check(uc_context_save(uc_, pristine_), "processor state");
}

Cpu::~Cpu() {
  uc_context_free(pristine_);
  uc_close(uc_);
}

// One access of the processor to a peripheral's register.
struct RegisterAccess {
  RegisterAccess(void *door, uint64_t offset, unsigned width)
      : peripheral(static_cast<Cpu::Door *>(door)->peripheral), refused(false) {
    uint64_t address = peripheral.base + offset;
    refused = static_cast<Cpu::Door *>(door)->cpu.refuses_access(address, width);
    peripheral.rules->set_access(address);
  }
  ~RegisterAccess() { peripheral.rules->set_access({}); }
  bool reaches() const { return !refused && (!peripheral.supply || peripheral.supply->reaches(peripheral)); }

  static uint64_t read(uc_engine *, uint64_t offset, unsigned width, void *door) {
    uint64_t mask = width >= 8 ? ~uint64_t(0) : (uint64_t(1) << (width * 8)) - 1;
    RegisterAccess access(door, offset, width);
    return access.reaches() ? access.peripheral.read(uint32_t(offset), width) & mask : 0;
  }
  static void write(uc_engine *, uint64_t offset, unsigned width, uint64_t value, void *door) {
    RegisterAccess access(door, offset, width);
    if (access.reaches()) access.peripheral.write(uint32_t(offset), width, uint32_t(value));
  }

  Peripheral &peripheral;
  bool refused;
};

void Cpu::attach(Peripheral &peripheral) {
  constexpr uint64_t kPage = 4096;
  uint64_t size = (peripheral.size + kPage - 1) / kPage * kPage;
  Door *door = &doors_.emplace_back(*this, peripheral);
  check(uc_mmio_map(uc_, peripheral.base, size, RegisterAccess::read, door, RegisterAccess::write, door),
        peripheral.name.c_str());
}

// ---------------------------------------------------------------------------------------------------- registers

uint64_t Cpu::x(unsigned index) const {
  int id = index < 29 ? UC_ARM64_REG_X0 + int(index) : index == 29 ? UC_ARM64_REG_X29 : UC_ARM64_REG_X30;
  uint64_t value = 0;
  uc_reg_read(uc_, id, &value);
  return value;
}

void Cpu::set_x(unsigned index, uint64_t value) {
  int id = index < 29 ? UC_ARM64_REG_X0 + int(index) : index == 29 ? UC_ARM64_REG_X29 : UC_ARM64_REG_X30;
  uc_reg_write(uc_, id, &value);
}

uint64_t Cpu::sp() const {
  uint64_t value = 0;
  uc_reg_read(uc_, UC_ARM64_REG_SP, &value);
  return value;
}

int Cpu::exception_level() const {
  uint32_t pstate = 0;
  uc_reg_read(uc_, UC_ARM64_REG_PSTATE, &pstate);
  return pstate >> 2 & 3;
}

uint64_t Cpu::read_system_register(SystemRegister r) const {
  uc_arm64_cp_reg reg{.crn = r.crn, .crm = r.crm, .op0 = 3, .op1 = r.op1, .op2 = r.op2, .val = 0};
  uc_reg_read(uc_, UC_ARM64_REG_CP_REG, &reg);
  return reg.val;
}

void Cpu::write_system_register(SystemRegister r, uint64_t value) {
  uc_arm64_cp_reg reg{.crn = r.crn, .crm = r.crm, .op0 = 3, .op1 = r.op1, .op2 = r.op2, .val = value};
  uc_reg_write(uc_, UC_ARM64_REG_CP_REG, &reg);
}

uint64_t Cpu::read_banked(SystemRegister reg) const {
  reg.op1 = kLevelOp1[exception_level()];
  return read_system_register(reg);
}

void Cpu::write_pstate(uint32_t value) { uc_reg_write(uc_, UC_ARM64_REG_PSTATE, &value); }

// ---------------------------------------------------------------------------------------------------- start

void Cpu::start(int level, uint64_t pc, uint64_t x0, uint64_t x2) {
  check(uc_context_restore(uc_, pristine_), "processor state");
  forget_translations();
  fetched_.clear();
  ended_.reset();
  refused_.reset();
  hanging_since_.reset();
  watch_alignment(true);
  mmu_was_on_ = false;
  region_ = pc;
  constexpr uint64_t kSctlrAfterReset[] = {0, 0x30d00800, 0x30c50830, 0x30c50830};  // MMU and caches off
  for (int each = 1; each <= 3; each++) write_system_register({kLevelOp1[each], 1, 0, 0}, kSctlrAfterReset[each]);
  enter_level(1, level, pc);
  for (unsigned i = 0; i < 31; i++) set_x(i, 0);
  set_x(0, x0);
  set_x(2, x2);
  pc_ = pc;
}

// The engine's exception level can't be set directly. So the loader is entered as on the board, where the earlier boot
// stage returns from an exception at EL3. The engine takes the return address from the ELR of the level that it assumes
// to be current, and the rest from EL3's registers.
void Cpu::enter_level(int believed_level, int level, uint64_t pc) {
  constexpr uint64_t kScr = 1 << 0 | 1 << 8 | 1 << 10 | 0x30;  // non-secure, HVC allowed, AArch64 below
  constexpr uint64_t kHcrAarch64 = uint64_t(1) << 31;
  write_system_register({6, 1, 1, 0}, kScr);
  write_system_register({4, 1, 1, 0}, kHcrAarch64);
  write_system_register({6, 4, 0, 0}, kAllMasked | uint32_t(level) << 2 | kOwnStack);
  write_system_register({6, 4, 0, 1}, pc);
  write_system_register({kLevelOp1[believed_level], 4, 0, 1}, pc);
  write_pstate(kAllMasked | 3 << 2 | kOwnStack);
  uint64_t instructions = clock_.state.instructions;
  // `block_attention` stops the engine before the loader's first block. (A limit of one instruction would do the same,
  // but makes the engine clear its whole code buffer of a gigabyte.)
  entering_ = true;
  check_at_ = 0;
  check(uc_emu_start(uc_, kBootRom, kNowhere, 0, 0), "entering the loader");
  entering_ = false;
  clock_.state.instructions = instructions;
  if (exception_level() != level) throw std::runtime_error("the processor did not reach the exception level");
}

// Flushes the engine's cached address translations. The engine does so whenever its memory map grows, so this maps an
// unused page for a moment. The engine's own flush request would also discard all translated code.
void Cpu::forget_translations() {
  constexpr uint64_t kSpare = kBootRom + 0x1000;
  check(uc_mem_map(uc_, kSpare, 0x1000, UC_PROT_NONE), "flushing address translations");
  check(uc_mem_unmap(uc_, kSpare, 0x1000), "flushing address translations");
}

void Cpu::forget_instructions(uint64_t address, uint64_t length) {
  constexpr uint64_t kLine = sizeof(Line);
  std::erase_if(fetched_, [=](auto &line) { return line.first + kLine > address && line.first < address + length; });
}

void Cpu::memory_changed(uint64_t address, uint64_t length) { uc_ctl_remove_cache(uc_, address, address + length); }

// ---------------------------------------------------------------------------------------------------- hooks

void Cpu::on_block(uc_engine *, uint64_t address, uint32_t size, void *self) {
  Cpu &cpu = *static_cast<Cpu *>(self);
  cpu.block_ = address;
  cpu.block_size_ = size;
  cpu.clock_.state.instructions += size >> 2;
  constexpr uint64_t kNeighbourhood = 4 << 20;
  if (cpu.clock_.state.instructions >= cpu.check_at_ || address - cpu.region_ + kNeighbourhood >= 2 * kNeighbourhood ||
      !cpu.trace_.empty() || cpu.profiling_)
    cpu.block_attention(address);
}

void Cpu::block_attention(uint64_t address) {
  if (entering_) {
    if (address != kBootRom) uc_emu_stop(uc_);
    return;
  }
  if (caches_) caches_->go_on();
  if (profiling_) profile_[address] += block_size_ >> 2;
  if (!trace_.empty()) trace_[traced_++ % trace_.size()] = address;
  if (left_loader(address)) {
    if (leaving_) leaving_(false);
    if (watch_handover_ && !ended_) handover_ = stop_requested_ = true;
  }
  if (clock_.state.instructions >= next_periodic_) {
    next_periodic_ = clock_.state.instructions + 1'000'000;
    if (periodic_check_) periodic_check_();
    clock_.look_at_alarm();
  }
  check_at_ = next_periodic_;
  // When the firmware gives up, it branches to itself forever. Only a reset ends that, so just let time pass.
  constexpr uint32_t kBranchToItself = 0x14000000;
  if (block_size_ == 4 && instruction_at(address) == kBranchToItself) {
    if (!hanging_since_) hanging_since_ = clock_.now();
    clock_.firmware_waits();
    check_at_ = 0;
  }
  if (stop_requested_) uc_emu_stop(uc_);
}

// Detects the entry into an operating system, without knowing the loader's layout or the system's image format. The
// loader runs with MMU and caches on, wherever it is: at its link address, relocated, and in programs and UEFI
// applications that it starts. It turns them off only briefly while it changes its translation tables, staying in its
// own code, and permanently before it enters an operating system. So the entry is the first block that is far from the
// code before it and runs with the MMU and both caches off, after the MMU was on.
bool Cpu::left_loader(uint64_t address) {
  constexpr uint64_t kNeighbourhood = 4 << 20;
  if (address - region_ + kNeighbourhood < 2 * kNeighbourhood) return false;
  region_ = address;
  uint64_t control = sctlr();
  bool was_on = mmu_was_on_;
  if (control & kMmuOn) mmu_was_on_ = true;
  return was_on && !(control & (kMmuOn | kDataCacheOn | kInstructionCacheOn));
}

// The engine always executes what is in memory: it translates a block again if its code was changed. A real processor
// would go on executing the old instructions until the instruction cache is invalidated, so `fetch` compares the block
// with what that cache would hold.
void Cpu::on_translation(uc_engine *, uc_tb *block, uc_tb *, void *self) {
  Cpu &cpu = *static_cast<Cpu *>(self);
  cpu.translated_ += block->size;
  cpu.fetch(block->pc, block->size);
}

void Cpu::fetch(uint64_t address, uint64_t size) {
  constexpr uint64_t kLine = sizeof(Line);
  if (entering_ || !rules_ || !memory_.contains(address, size) || !(sctlr() & kInstructionCacheOn)) return;
  for (uint64_t line = address & ~(kLine - 1); line < address + size; line += kLine) {
    const std::byte *memory = memory_.data() + (line - kRamBase);
    auto [held, fresh] = fetched_.try_emplace(line);
    if (fresh) std::copy_n(memory, kLine, held->second.begin());
    uint64_t first = std::max(address, line) - line, last = std::min(address + size, line + kLine) - line;
    if (std::equal(memory + first, memory + last, held->second.begin() + long(first))) continue;
    rules_->violation("caches", "changed instructions are executed without an invalidation of the instruction cache",
                      line + first);
    return;
  }
}

// A system that starts as a UEFI application is entered with the MMU on, and turns it off itself. The exception vectors
// are still the loader's then: code far away from them is not the loader.
bool Cpu::system_takes_over(uint64_t control) const {
  constexpr uint64_t kLargestLoader = 4 << 20;
  if (!(sctlr() & kMmuOn) || control & kMmuOn) return false;
  uint64_t vectors = read_system_register({kLevelOp1[exception_level()], 12, 0, 0});
  return block_ - vectors + kLargestLoader >= 2 * kLargestLoader;
}

uint32_t Cpu::on_mrs(uc_engine *uc, uc_arm64_reg destination, const uc_arm64_cp_reg *reg, void *self) {
  Cpu &cpu = *static_cast<Cpu *>(self);
  if (cpu.manages_dirty_state_ && reg->op1 == 0 && reg->crn == 0 && reg->crm == 7 && reg->op2 == 1) {
    uint64_t features = cpu.read_system_register({0, 0, 7, 1}) | 2;  // ID_AA64MMFR1_EL1: access flag and dirty state
    uc_reg_write(uc, destination, &features);
    return 1;
  }
  if (reg->crn != 14 || reg->op0 != 3 || reg->op1 != 3 || reg->crm != 0) return 0;
  uint64_t value = Clock::kCounterFrequency;
  if (reg->op2 != 0) {  // CNTPCT_EL0, CNTVCT_EL0
    cpu.clock_.firmware_waits();
    value = cpu.clock_.counter();
  }
  uc_reg_write(uc, destination, &value);
  return 1;
}

uint32_t Cpu::on_sys(uc_engine *uc, uc_arm64_reg, const uc_arm64_cp_reg *operation, void *self) {
  Cpu &cpu = *static_cast<Cpu *>(self);
  CacheMaintenance *caches = cpu.caches_;
  if (!caches || operation->crn != 7) return 0;
  switch (operation->op1 << 8 | operation->crm << 4 | operation->op2) {
    case 0x061: caches->invalidate(operation->val); break;  // DC IVAC
    case 0x3a1:                                             // DC CVAC, CVAU, CVAP
    case 0x3b1:
    case 0x3c1: caches->clean(operation->val); break;
    case 0x3e1: caches->clean_and_invalidate(operation->val); break;  // DC CIVAC
    case 0x062: caches->maintain_everything(); break;                 // DC ISW
    case 0x0a2:                                                       // DC CSW, CISW
    case 0x0e2:
      caches->maintain_everything();
      caches->written_back();
      break;
    case 0x010:  // IC IALLUIS, IALLU
    case 0x050:
      cpu.fetched_.clear();
      if (!kOverlooksChanges) break;
      cpu.resume_ = true;
      uc_emu_stop(uc);
      break;
    case 0x351: cpu.fetched_.erase(operation->val & ~(sizeof(Line) - 1)); break;  // IC IVAU
  }
  return 0;
}

// ---------------------------------------------------------------------------------------------------- alignment

// Without the MMU, all memory is device memory, which allows only aligned accesses. Checking each access is slow, and
// code that the engine translates meanwhile stays slow afterwards. So accesses are checked only from a reset until the
// MMU is switched on for the first time.
void Cpu::watch_alignment(bool wanted) {
  if (wanted == watches_alignment_) return;
  watches_alignment_ = wanted;
  if (wanted)
    check(uc_hook_add(uc_, &alignment_watch_, UC_HOOK_MEM_READ | UC_HOOK_MEM_WRITE,
                      reinterpret_cast<void *>(&Cpu::on_access), this, kRamBase, kRamBase + memory_.size() - 1),
          "hook");
  else check(uc_hook_del(uc_, alignment_watch_), "hook");
}

uint32_t Cpu::on_msr(uc_engine *uc, uc_arm64_reg, const uc_arm64_cp_reg *reg, void *self) {
  Cpu &cpu = *static_cast<Cpu *>(self);
  bool is_control = reg->crn == 1 && reg->crm == 0 && reg->op2 == 0;
  const bool is_handover = is_control && cpu.system_takes_over(reg->val);
  if (is_handover) {
    cpu.mmu_was_on_ = false;  // so that `left_loader` doesn't report the same entry again
    if (cpu.leaving_) cpu.leaving_(true);
    if (cpu.watch_handover_ && !cpu.ended_) {
      cpu.handover_ = cpu.stop_requested_ = true;
      uc_emu_stop(uc);
    }
  }
  if (is_control && cpu.caches_ && reg->op1 == kLevelOp1[cpu.exception_level()]) {
    bool on = reg->val & kDataCacheOn;
    if (!is_handover && (reg->val ^ cpu.sctlr()) & (kMmuOn | kDataCacheOn) && !cpu.is_followed_by_isb())
      cpu.rules_->violation("caches", "the MMU or the cache is switched, but the next instruction isn't an ISB");
    if (on != cpu.has_cache_on()) cpu.caches_->switched(on);
  }
  if (!cpu.watches_alignment_ || !is_control || !(reg->val & kMmuOn)) return 0;
  cpu.watch_alignment(false);
  cpu.resume_ = true;  // the hook is only gone once the engine is restarted
  uc_emu_stop(uc);
  return 0;
}

// Whether an ISB comes next, directly or after a branch. The present instruction changes a system register, which ends
// its block.
bool Cpu::is_followed_by_isb() const {
  constexpr uint32_t kIsb = 0xd5033fdf;
  uint64_t next = block_ + block_size_;
  uint32_t word = instruction_at(next);
  if (word >> 26 == 5) word = instruction_at(next + uint64_t(int32_t(word << 6) >> 4));
  return word == kIsb;
}

void Cpu::on_access(uc_engine *, uc_mem_type type, uint64_t address, int size, int64_t, void *self) {
  Cpu &cpu = *static_cast<Cpu *>(self);
  if (address % uint64_t(size) == 0 || !cpu.watches_alignment_) return;
  cpu.refuse(cpu.accessing_instruction(address), address, type == UC_MEM_WRITE, kAlignment);
}

void Cpu::refuse(uint64_t pc, uint64_t address, bool write, uint32_t status) {
  if (refused_) return;
  refused_.emplace(pc, address, write, status);
  for (unsigned i = 0; i < refused_->x.size(); i++) refused_->x[i] = x(i);
  refused_->sp = sp();
  uc_reg_read(uc_, UC_ARM64_REG_PSTATE, &refused_->pstate);
  uc_emu_stop(uc_);
}

// Finds the instruction of the current block that makes the access. All addresses are computed from the present
// registers, which are right only for that instruction, so others may match by mistake. If an aligned access is among
// the matches, it is assumed to be the one, and is allowed.
bool Cpu::refuses_access(uint64_t address, unsigned width) {
  if (refused_) return true;
  auto general = [this](unsigned index) { return index == 31 ? sp() : x(index); };
  std::optional<std::pair<uint64_t, MemoryAccess>> found;
  for (uint64_t pc = block_; pc < block_ + block_size_; pc += 4) {
    auto access = decode_access(instruction_at(pc), pc, general);
    if (!access || address + width <= access->address || address >= access->address + access->length) continue;
    if (access->address % access->alignment == 0) return false;
    if (!found) found.emplace(pc, *access);
  }
  if (!found || is_normal(memory_type(address))) return false;
  refuse(found->first, found->second.address, found->second.write, kAlignment);
  return true;
}

void Cpu::abort_access(uint64_t address, bool write) {
  refuse(accessing_instruction(address), address, write, kExternalAbort);
}

bool Cpu::on_unmapped(uc_engine *, uc_mem_type type, uint64_t address, int size, int64_t, void *self) {
  static_cast<Cpu *>(self)->unmapped_ = {address, unsigned(size), type};
  return false;
}

void Cpu::on_interrupt(uc_engine *uc, uint32_t kind, void *self) {
  Cpu &cpu = *static_cast<Cpu *>(self);
  if (kind == kSecureMonitorCall || kind == kHypervisorCall) return cpu.secure_call();
  uc_reg_read(uc, UC_ARM64_REG_PC, &cpu.pc_);
  cpu.exception_kind_ = kind;
  uc_emu_stop(uc);
}

void Cpu::secure_call() {
  CallRegisters registers;
  for (unsigned i = 0; i < registers.size(); i++) registers[i] = x(i);
  // The calling convention allows the firmware to change x4-x17. Always do so, to expose callers that rely on them.
  CallRegisters results = registers;
  for (unsigned i = 4; i < results.size(); i++) results[i] = 0xdead'0000'0000'0000 | i;
  serves_call_ = true;
  Outcome outcome = firmware_.call(registers);
  serves_call_ = false;
  for (unsigned i = 0; i < 4; i++) results[i] = registers[i];
  if (outcome == Outcome::kReset || outcome == Outcome::kPowerOff)
    return end_run(outcome == Outcome::kReset ? Stop::kReset : Stop::kPowerOff);
  for (unsigned i = 0; i < results.size(); i++) set_x(i, results[i]);
}

// ---------------------------------------------------------------------------------------------------- running

Cpu::Stop Cpu::run() {
  struct Running {
    explicit Running(Cpu &cpu) : cpu(cpu) { cpu.running_ = true; }
    ~Running() {
      cpu.running_ = false;
      if (cpu.caches_) cpu.caches_->pause();
    }
    Cpu &cpu;
  } running(*this);
  return run_until_stop();
}

Cpu::Stop Cpu::run_until_stop() {
  for (;;) {
    if (ended_) {
      stop_requested_ = false;
      return *std::exchange(ended_, std::nullopt);
    }
    if (stop_requested_) {
      stop_requested_ = false;
      if (!handover_) return Stop::kRequested;
      handover_ = false;
      return Stop::kHandover;
    }
    exception_kind_ = 0;
    if (translated_ > kRoomForTranslations) {
      uc_ctl(uc_, UC_CTL_WRITE(UC_CTL_TB_FLUSH, 0));
      translated_ = 0;
    }
    uc_err error = uc_emu_start(uc_, pc_, kNowhere, 0, 0);
    if (noted_) {
      caches_->look();
      noted_.reset();
    }
    if (ended_) continue;
    if (refused_) {
      Refused access = *std::exchange(refused_, std::nullopt);
      write_pstate(access.pstate);
      for (unsigned i = 0; i < access.x.size(); i++) set_x(i, access.x[i]);
      uc_reg_write(uc_, UC_ARM64_REG_SP, &access.sp);
      pc_ = access.pc;
      take_exception(
          {syndrome(kDataAbortClass, access.status | (access.write ? kWriteAccess : 0)), access.address, true});
      continue;
    }
    if (exception_kind_) {
      if (exception_kind_ == kDataAbort && manages_dirty_state_) {
        Fault fault = describe(kDataAbort);
        if ((fault.syndrome & kWriteAccess) && mark_dirty(fault.address)) continue;
      }
      take_exception(describe(exception_kind_));
    } else if (error == UC_ERR_READ_UNMAPPED || error == UC_ERR_WRITE_UNMAPPED || error == UC_ERR_FETCH_UNMAPPED) {
      take_exception(external_abort());
    } else if (error == UC_ERR_OK) {
      uc_reg_read(uc_, UC_ARM64_REG_PC, &pc_);
      if (std::exchange(resume_, false)) {
        if (kOverlooksChanges) memory_changed(kRamBase, memory_.size());
        continue;
      }
      if (!stop_requested_) clock_.firmware_waits();  // WFI: there are no interrupts, so just let time pass
    } else {
      throw std::runtime_error(std::string("processor engine: ") + uc_strerror(error));
    }
  }
}

std::vector<uint64_t> Cpu::traced_blocks() const {
  std::vector<uint64_t> blocks;
  uint64_t count = std::min<uint64_t>(traced_, trace_.size());
  for (uint64_t i = traced_ - count; i < traced_; i++) blocks.push_back(trace_[i % trace_.size()]);
  return blocks;
}

std::shared_ptr<Cpu::Saved> Cpu::save() const {
  auto saved = std::make_shared<Saved>(uc_);
  check(uc_context_save(uc_, saved->context), "saving the processor");
  saved->pc = pc_;
  saved->mmu_was_on = mmu_was_on_;
  saved->region = region_;
  return saved;
}

void Cpu::restore(const Saved &saved) {
  check(uc_context_restore(uc_, saved.context), "restoring the processor");
  forget_translations();
  fetched_.clear();
  pc_ = saved.pc;
  mmu_was_on_ = saved.mmu_was_on;
  region_ = saved.region;
  exceptions_ = 0;
  next_periodic_ = check_at_ = 0;
  stop_requested_ = handover_ = resume_ = false;
  watch_alignment(!(sctlr() & kMmuOn));
  ended_.reset();
  refused_.reset();
  hanging_since_.reset();
}

}  // namespace tarn::simboard
