// A bank of general-purpose I/O lines, with what the board connects to them. A line may be reserved for the secure
// world, for one processor, or for the processor that holds its semaphore. Others then read its settings as 0 and can't
// change them.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "simboard/clock.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

struct GpioState {
  static constexpr unsigned kLines = 16;
  uint32_t mode = 0xffffffff, open_drain = 0, speed = 0, pull = 0, output = 0;
  std::array<uint32_t, 2> function{}, delay{}, timing{};
  uint32_t secure = 0;
  std::array<uint32_t, kLines> compartment{}, semaphore{};
  // From outside: lines that are driven, and lines with a pull resistor on the board; each with their levels.
  uint32_t driven = 0, driven_level = 0, resistor = 0, resistor_level = 0;
  std::array<Nanoseconds, kLines> raised_at{};  // if nothing but the bank's own pull-up raises the line
};

class Gpio : public StatefulPeripheral<GpioState> {
 public:
  Gpio(std::string name, uint64_t base, const Clock &clock, unsigned lines = GpioState::kLines)
      : StatefulPeripheral(std::move(name), base, 0x400), clock_(clock), lines_((1u << lines) - 1) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void preset(uint32_t offset, uint32_t value) override;
  void reset(Reset kind) override;

  // Drives a line from outside: it has that level whatever the bank does. nullopt stops driving it.
  void drive(unsigned line, std::optional<bool> level);
  void add_resistor(unsigned line, bool level);
  bool level(unsigned line) const { return levels() >> line & 1; }
  // Called when the firmware or drive() changes a line's level, but not when a reset does.
  std::function<void(unsigned line, bool level)> changed;

  enum class Mode { kInput, kOutput, kAlternate, kAnalog };
  Mode mode(unsigned line) const { return Mode(state.mode >> 2 * line & 3); }
  // The peripheral function that the line is switched to; nullopt while it serves none.
  std::optional<unsigned> alternate_function(unsigned line) const {
    if (mode(line) != Mode::kAlternate) return std::nullopt;
    return state.function[line / 8] >> line % 8 * 4 & 0xf;
  }

  // Assign a line to the secure world, or to a processor by its compartment number (the loader's is 1), as the secure
  // firmware would.
  void reserve_for_secure_world(unsigned line) { state.secure |= 1u << line; }
  void give_to(unsigned line, unsigned compartment) { state.compartment.at(line) = 1 | compartment << 4; }
  // `share` lets several compartments use a line in turn (one bit for each). `hold` gives its semaphore to one of them,
  // or releases it (0).
  void share(unsigned line, uint32_t compartments) { state.compartment.at(line) = 3 | compartments << 16; }
  void hold(unsigned line, unsigned compartment) { state.semaphore.at(line) = compartment ? 1 | compartment << 4 : 0; }

 private:
  struct Setting {
    uint32_t *word;
    unsigned bits, first_line;  // size of a line's field in the word; line of the lowest field
  };
  std::optional<Setting> setting(uint32_t offset);
  bool may_use(unsigned line) const;
  uint32_t usable(const Setting &setting) const;  // mask of the bits for lines that the loader may use
  uint32_t levels() const;
  void write_semaphore(unsigned line, bool take);
  template <class Change>
  void change(Change change);

  const Clock &clock_;
  const uint32_t lines_;
};

}  // namespace tarn::simboard
