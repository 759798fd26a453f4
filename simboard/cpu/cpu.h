// The board's processor core: the Unicorn engine, completed by what it lacks. It delivers exceptions to the firmware's
// vectors, answers accesses to unused addresses with external aborts, starts at any exception level, and keeps time.
#pragma once

#include <array>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include <unicorn/unicorn.h>

#include "simboard/clock.h"
#include "simboard/firmware/secure_firmware.h"
#include "simboard/memory.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

struct SystemRegister {
  uint8_t op1, crn, crm, op2;
};

// The processor tells the model of its data caches what the firmware does with them. Operations with an address are for
// the line that contains it. The last three serve the search for stale data.
class CacheMaintenance {
 public:
  virtual ~CacheMaintenance() = default;
  virtual void clean(uint64_t address) = 0;
  virtual void clean_and_invalidate(uint64_t address) = 0;
  virtual void invalidate(uint64_t address) = 0;
  virtual void maintain_everything() = 0;  // one step of a sweep through all sets and ways
  virtual void written_back() = 0;         // that step also wrote dirty lines back
  virtual void switched(bool on) = 0;      // the data cache was switched on or off
  virtual void look() = 0;                 // `note_access` has stopped the processor
  virtual void go_on() = 0;                // the processor goes on, perhaps after a device's write
  virtual void pause() = 0;                // the processor has stopped
};

class Cpu {
 public:
  Cpu(Clock &clock, Memory &memory, SecureFirmware &firmware);
  ~Cpu();
  Cpu(const Cpu &) = delete;
  Cpu &operator=(const Cpu &) = delete;

  void attach(Peripheral &peripheral);
  void set_rules(Rules &rules) { rules_ = &rules; }
  // Device memory allows only aligned accesses. The engine splits unaligned ones, and this is called for each piece.
  // Returns true if the processor must take an exception instead.
  bool refuses_access(uint64_t address, unsigned width);
  // Called by a peripheral that can't answer the current access: the processor takes an external abort.
  void abort_access(uint64_t address, bool write);

  // Puts the core into its reset state and lets the earlier stage enter the loader.
  void start(int exception_level, uint64_t pc, uint64_t x0, uint64_t x2);

  enum class Stop { kRequested, kReset, kPowerOff, kHandover, kViolation };
  Stop run();
  void look_at_next_block() { check_at_ = 0; }
  bool is_running() const { return running_; }
  // Ends `run` at the next basic block. Peripherals, peers and hooks may call it at any time.
  void request_stop() {
    stop_requested_ = true;
    check_at_ = 0;
  }
  // Ends `run` at once, for this reason.
  void end_run(Stop reason);
  // The instruction that is being executed: the one in the current block that accesses `address`, if given.
  uint64_t accessing_instruction(std::optional<uint64_t> address) const;

  // How long the firmware has been in an endless loop that does nothing.
  Nanoseconds hangs_for() const { return hanging_since_ ? clock_.now() - *hanging_since_ : 0; }

  // Called during an access to RAM: notes the instruction that makes it, for a report, and stops the processor after
  // it. Returns false, and does nothing, if the secure firmware makes the access.
  bool note_access(uint64_t address);

  uint64_t x(unsigned index) const;
  void set_x(unsigned index, uint64_t value);
  uint64_t sp() const;
  uint64_t pc() const { return pc_; }
  int exception_level() const;
  uint64_t read_system_register(SystemRegister reg) const;
  void write_system_register(SystemRegister reg, uint64_t value);
  // Reads the current exception level's copy of a banked register.
  uint64_t read_banked(SystemRegister reg) const;
  uint64_t sctlr() const { return read_banked({0, 1, 0, 0}); }

  void connect(CacheMaintenance &caches) { caches_ = &caches; }
  bool has_cache_on() const;
  // The memory type that translation tables and MAIR give to an address; 0 (device memory) while the MMU is off.
  uint8_t memory_type(uint64_t address) const;
  bool is_cached(uint64_t address) const;
  uint64_t instructions() const { return clock_.state.instructions; }

  // To be called when memory was changed by anything but the processor: the engine may have translated code there.
  void memory_changed(uint64_t address, uint64_t length);
  // To be called when memory was filled by neither the processor nor a device: removes it from the instruction cache.
  void forget_instructions(uint64_t address, uint64_t length);

  // `leaving` is called when the loader enters an operating system: with the caches off (see `left_loader`), or on, if
  // the system maintains them itself (see `system_takes_over`).
  void set_leaving(std::function<void(bool with_caches_on)> leaving) { leaving_ = std::move(leaving); }
  // Makes `run` return kHandover when the loader enters an operating system.
  void stop_at_handover(bool wanted) { watch_handover_ = wanted; }
  // Simulates a core that marks written pages in the translation tables itself.
  void manage_dirty_state(bool wanted) { manages_dirty_state_ = wanted; }
  // Called about every million instructions, and at each exception.
  void set_periodic_check(std::function<void()> check) { periodic_check_ = std::move(check); }

  // The last basic blocks executed, oldest first; empty unless tracing.
  void trace(size_t blocks) { trace_.assign(blocks, 0); }
  std::vector<uint64_t> traced_blocks() const;
  // Instructions executed in each basic block, by its address; empty unless profiling.
  void profile() { profiling_ = true; }
  const std::unordered_map<uint64_t, uint64_t> &block_profile() const { return profile_; }
  uint64_t exceptions_taken() const { return exceptions_; }

  struct Saved;
  std::shared_ptr<Saved> save() const;
  void restore(const Saved &saved);

 private:
  struct Fault {
    uint32_t syndrome;
    uint64_t address;
    bool has_address;
  };

  static void on_block(uc_engine *, uint64_t address, uint32_t size, void *self);
  static void on_interrupt(uc_engine *, uint32_t kind, void *self);
  static uint32_t on_mrs(uc_engine *, uc_arm64_reg destination, const uc_arm64_cp_reg *reg, void *self);
  static uint32_t on_sys(uc_engine *, uc_arm64_reg, const uc_arm64_cp_reg *operation, void *self);
  static bool on_unmapped(uc_engine *, uc_mem_type type, uint64_t address, int size, int64_t value, void *self);

  static uint32_t on_msr(uc_engine *, uc_arm64_reg, const uc_arm64_cp_reg *reg, void *self);
  static void on_translation(uc_engine *, uc_tb *block, uc_tb *, void *self);
  static void on_access(uc_engine *, uc_mem_type type, uint64_t address, int size, int64_t value, void *self);

  void watch_alignment(bool wanted);
  Stop run_until_stop();
  void refuse(uint64_t pc, uint64_t address, bool write, uint32_t status);
  void block_attention(uint64_t address);
  void fetch(uint64_t address, uint64_t size);
  bool left_loader(uint64_t address);
  bool system_takes_over(uint64_t control) const;
  bool is_followed_by_isb() const;
  void secure_call();
  void forget_translations();
  void enter_level(int believed_level, int level, uint64_t pc);
  void take_exception(const Fault &fault);
  Fault describe(uint32_t kind);
  Fault external_abort();
  uint32_t fault_status(uint64_t address, unsigned length, uint64_t *leaf = nullptr) const;
  bool mark_dirty(uint64_t address);
  uint32_t instruction_at(uint64_t address) const;
  void write_pstate(uint32_t value);

  Clock &clock_;
  Memory &memory_;
  SecureFirmware &firmware_;
  CacheMaintenance *caches_ = nullptr;
  Rules *rules_ = nullptr;
  uc_engine *uc_ = nullptr;
  uc_context *pristine_ = nullptr;
  uint64_t pc_ = 0;

  uint64_t check_at_ = 0;
  uint64_t next_periodic_ = 0;
  bool stop_requested_ = false, handover_ = false, entering_ = false;
  bool running_ = false, serves_call_ = false;
  std::optional<uint64_t> noted_;
  std::optional<Stop> ended_;
  std::optional<Nanoseconds> hanging_since_;
  uint64_t block_ = 0;
  uint32_t block_size_ = 0;
  uint32_t exception_kind_ = 0;
  uint64_t exceptions_ = 0;

  struct {
    uint64_t address;
    unsigned length;
    uc_mem_type type;
  } unmapped_{};

  struct Door {
    Cpu &cpu;
    Peripheral &peripheral;
  };
  friend struct RegisterAccess;
  std::deque<Door> doors_;

  // An access that must end in an exception, and the registers before it: the engine still finishes the block.
  struct Refused {
    uint64_t pc, address;
    bool write;
    uint32_t status;
    std::array<uint64_t, 31> x;
    uint64_t sp;
    uint32_t pstate;
  };
  std::optional<Refused> refused_;
  uc_hook alignment_watch_ = 0;
  bool watches_alignment_ = false, resume_ = false;
  uint64_t translated_ = 0;  // bytes of code since the engine's buffer was flushed

  bool manages_dirty_state_ = false;
  bool watch_handover_ = false, mmu_was_on_ = false;
  uint64_t region_ = 0;  // an address near the code that the firmware has been executing

  std::vector<uint64_t> trace_;
  uint64_t traced_ = 0;
  bool profiling_ = false;
  std::unordered_map<uint64_t, uint64_t> profile_;
  std::function<void()> periodic_check_;
  std::function<void(bool)> leaving_;

  // What the instruction cache holds, by the address of the line.
  using Line = std::array<std::byte, 64>;
  std::unordered_map<uint64_t, Line> fetched_;
};

}  // namespace tarn::simboard
