// Serial NOR flash chips with one, two, four or eight data lines. Their data is in an image file; the status registers
// are not saved there.
#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "simboard/media/chips/spi_chip.h"
#include "simboard/media/image.h"
#include "simboard/media/planned_faults.h"

namespace tarn::simboard {

struct SpiNorKind;
struct SpiNorCommand;
const SpiNorKind &spi_nor_kind(std::string_view name);  // throws when there is none

struct SpiNorFaults {
  bool silent = false;      // does not drive its data line
  bool stays_busy = false;  // once it is busy, only a power cycle ends that
  bool keeps_data = false;  // ignores programming and erasing, without reporting an error
  // The pin is active: status registers locked by their highest bit are read-only. The third data line uses this pin,
  // too, so it has no effect while four lines are enabled.
  bool write_protect_pin = false;
};

struct SpiNorState {
  static constexpr size_t kPage = 256;
  enum class Phase : uint8_t { kDeselected, kCommand, kAddress, kDummy, kData, kIgnoring };

  Image image;
  std::array<uint8_t, 3> status{};  // without the bits that have their own variables below
  unsigned status_writes = 0;
  bool write_enabled = false, volatile_write_enabled = false;
  bool long_addresses = false, sleeping = false, reset_enabled = false;
  uint8_t extended_address = 0;   // the highest byte of addresses that are sent as three bytes
  bool octal = false;             // everything on eight lines and both clock edges
  uint8_t latency = 0;            // setting for the dummy clocks of octal reads
  std::optional<uint8_t> opcode;  // in octal mode: received, but not yet its complement
  Nanoseconds busy_until = 0;
  bool program_error = false;

  Phase phase = Phase::kDeselected;
  const SpiNorCommand *command = nullptr;
  unsigned address_bytes_left = 0, clocks_left = 0;
  uint32_t address = 0;
  uint64_t bytes = 0;  // of the data phase so far
  std::array<std::byte, kPage> page{};
  std::array<bool, kPage> page_filled{};
  SpiNorFaults faults;
  PlannedFaults<SpiNorFaults> planned_faults;
  bool gives_data = true;  // in the running read
};

class SpiNor : public SpiChip {
 public:
  // The size decides which chip it is; throws when there is none.
  explicit SpiNor(Image image);
  explicit SpiNor(const SpiNorKind &kind);  // as delivered
  // A missing file is created as an erased chip of 16 MiB.
  explicit SpiNor(const std::filesystem::path &file);

  SpiNorFaults &faults() { return state_.faults; }
  PlannedFaults<SpiNorFaults> &planned_faults() { return state_.planned_faults; }
  Image &image() { return state_.image; }
  uint8_t status(unsigned number = 1) const { return state_.status.at(number - 1); }
  unsigned status_writes() const { return state_.status_writes; }  // lasting ones
  bool uses_long_addresses() const { return state_.long_addresses; }
  // The address that is meant by a 3-byte address of 0.
  uint64_t first_short_address() const { return uint64_t(state_.extended_address) << 24; }
  bool is_octal() const { return state_.octal; }
  // The range that the status register protects from changes.
  struct Range {
    uint64_t start, length;
  };
  Range protected_range() const;

  void select(const SpiWires &wires) override;
  void deselect(const SpiWires &wires) override;
  void transfer(const SpiWires &wires, std::span<const std::byte> out, std::span<std::byte> in) override;
  void wait(const SpiWires &wires, unsigned clocks) override;
  void connect(PowerSupply &supply) override { state_.image.set_power(&supply); }
  void set_powered(bool on) override;
  std::any save() const override { return state_; }
  void restore(const std::any &saved) override { state_ = std::any_cast<const SpiNorState &>(saved); }

 private:
  using Phase = SpiNorState::Phase;

  bool is_busy(const SpiWires &wires) const { return wires.now < state_.busy_until; }
  bool has_four_lines() const;
  bool agrees(const SpiWires &wires, unsigned lines);
  void take_opcode(const SpiWires &wires, uint8_t byte);
  void begin(const SpiWires &wires, uint8_t opcode);
  void begin_octal(const SpiWires &wires, uint8_t opcode);
  void enter_phase(Phase phase);
  void exchange(const SpiWires &wires, std::byte sent, std::byte *received);
  std::byte answer(const SpiWires &wires);
  std::byte described(uint32_t address) const;
  void take(std::byte byte);
  void read_data(const SpiWires &wires, std::span<std::byte> bytes);

  void execute(const SpiWires &wires);
  void program(const SpiWires &wires);
  void erase(const SpiWires &wires, uint64_t length, Nanoseconds time);
  void write_status(const SpiWires &wires);
  void write_configuration();
  void be_busy(const SpiWires &wires, Nanoseconds time, const SpiNorFaults &faults = {}) {
    state_.busy_until = faults.stays_busy ? kForever : wires.now + time;
  }
  void reset();

  const SpiNorKind *kind_;
  SpiNorState state_;
};

}  // namespace tarn::simboard
