// What every memory-mapped peripheral of the simulated board is to the rest of it.
#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "simboard/rules.h"
#include "simboard/soc/wiring.h"

namespace tarn::simboard {

enum class Reset {
  kPowerOn,  // everything is lost
  kSystem,   // the backup domain and fuses keep their contents
};

struct MemoryRange {
  uint64_t start, size;
};

class Peripheral {
 public:
  Peripheral(std::string name, uint64_t base, uint64_t size) : name(std::move(name)), base(base), size(size) {}
  virtual ~Peripheral() = default;

  const std::string name;
  const uint64_t base, size;

  // An access by the processor. `offset` counts from the base; 8-byte accesses arrive as two of 4 bytes.
  virtual uint32_t read(uint32_t offset, unsigned width) = 0;
  virtual void write(uint32_t offset, unsigned width, uint32_t value) = 0;

  // Sets a register as the earlier boot stage or the hardware itself would, past the rules for the processor.
  virtual void preset(uint32_t offset, uint32_t value) { write(offset, 4, value); }

  virtual void reset(Reset kind) = 0;
  // The firmware pulled its own reset line in the clock controller.
  virtual void reset_line() {}

  // What must not be so any more when an operating system is entered: "its DMA still writes into memory".
  virtual const char *left_undone() const { return nullptr; }
  // Memory that it goes on reading or writing by itself, also when an operating system is entered.
  virtual std::vector<MemoryRange> memory_in_use() const { return {}; }
  // What it does that needs its clock at this moment; somebody switches that off.
  virtual const char *at_work() const { return nullptr; }

  // The complete state, for snapshots of the board.
  virtual std::any save() const = 0;
  virtual void restore(const std::any &saved) = 0;

  // Set when it joins the board.
  const Wiring *wiring = nullptr;
  Rules *rules = nullptr;
  const class Supply *supply = nullptr;  // null when it is always on, and free
  std::function<void(uint64_t address, bool write)> abort_access;

 protected:
  // The firmware did what the hardware's rules forbid. The run ends here with a report; the access has no effect.
  void violation(const std::string &what, std::optional<uint32_t> offset = {}) {
    if (rules) rules->violation(name, what, offset ? std::optional(base + *offset) : std::nullopt);
  }
  // Whether an access can be served; reports what `fault` tells otherwise.
  bool reachable(const std::string &fault, uint32_t offset) {
    if (!fault.empty()) violation("used although " + fault, offset);
    return fault.empty();
  }
  // There is no answer to the access: the processor takes an exception.
  void bus_error(uint32_t offset, bool write) {
    if (abort_access) abort_access(base + offset, write);
  }
};

// A peripheral that keeps everything that changes in one copyable `State`, which makes snapshots free.
template <typename State>
class StatefulPeripheral : public Peripheral {
 public:
  using Peripheral::Peripheral;
  std::any save() const override { return state; }
  void restore(const std::any &saved) override { state = std::any_cast<const State &>(saved); }

 protected:
  State state{};
};

}  // namespace tarn::simboard
