// The base class of all memory-mapped peripherals of the simulated board.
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
  kPowerOn,  // everything is lost but fuses and storage media
  kSystem,   // the backup domain keeps its contents, too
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

  // Sets a register as the earlier boot stage or the hardware itself would, without the checks for the processor's
  // accesses.
  virtual void preset(uint32_t offset, uint32_t value) { write(offset, 4, value); }

  virtual void reset(Reset kind) = 0;
  // Called when the firmware resets the peripheral, by its reset line in the clock controller.
  virtual void reset_line() {}

  // Called when an operating system is entered. Returns what the firmware should have stopped before, such as "its DMA
  // still writes into memory", or null.
  virtual const char *left_undone() const { return nullptr; }
  // Memory that the peripheral reads or writes by itself, even after an operating system was entered.
  virtual std::vector<MemoryRange> memory_in_use() const { return {}; }
  // Called when the peripheral's clock is switched off. Returns what it is doing that needs the clock, or null.
  virtual const char *at_work() const { return nullptr; }

  // The complete state, for snapshots of the board.
  virtual std::any save() const = 0;
  virtual void restore(const std::any &saved) = 0;

  // Set when the peripheral is attached to the board.
  const Wiring *wiring = nullptr;
  Rules *rules = nullptr;
  const class Supply *supply = nullptr;  // null if the clock is always on and there is no firewall
  std::function<void(uint64_t address, bool write)> abort_access;

 protected:
  // Reports that the firmware broke a rule of the hardware. This ends the run; the caller ignores the access.
  void violation(const std::string &what, std::optional<uint32_t> offset = {}) {
    if (rules) rules->violation(name, what, offset ? std::optional(base + *offset) : std::nullopt);
  }
  // Whether the peripheral can be accessed. `fault` is the reason if it can't, else empty; such an access is reported
  // as a violation.
  bool reachable(const std::string &fault, uint32_t offset) {
    if (!fault.empty()) violation("used although " + fault, offset);
    return fault.empty();
  }
  // Called for an access that gets no answer: the processor takes an exception.
  void bus_error(uint32_t offset, bool write) {
    if (abort_access) abort_access(base + offset, write);
  }
};

// A peripheral that keeps everything that changes in one copyable `State`, so that snapshots need no further code.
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
