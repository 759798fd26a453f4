// The memory controller for chips on the parallel bus: settings of four banks for SRAM, PSRAM and NOR, and the
// controller of NAND chips with its ECC engine. Each of up to four NAND chip selects has windows for data, commands and
// addresses; the latter two are timed by their own register.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <vector>

#include "simboard/clock.h"
#include "simboard/media/chips/power_supply.h"
#include "simboard/media/flash/raw_nand.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

struct Fmc2State {
  std::map<uint32_t, uint32_t> registers;  // by offset; absent means 0

  // The part of a sector that has passed the ECC engine so far.
  std::vector<uint8_t> sector;
};

class Fmc2 : public StatefulPeripheral<Fmc2State> {
 public:
  static constexpr uint64_t kBase = 0x48200000;
  static constexpr uint32_t kClock = 266'000'000;
  static constexpr unsigned kChipSelects = 4;

  Fmc2(Clock &clock, PowerSupply &power) : StatefulPeripheral("fmc", kBase, 0x400), clock_(clock), power_(power) {
    reset(Reset::kPowerOn);
  }

  void connect(unsigned chip_select, std::shared_ptr<RawNand> chip);
  RawNand *chip(unsigned chip_select) const { return chips_.at(chip_select).get(); }

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  // Called for the secure firmware, which decides who may use each part of the controller.
  void preset(uint32_t offset, uint32_t value) override { state.registers[offset & ~3u] = value; }
  void reset(Reset kind) override;
  void reset_line() override;
  std::any save() const override;
  void restore(const std::any &saved) override;

  // The ECC engine never gets ready, as if its sector were not complete.
  void stall_engine(bool stalled) { engine_stalled_ = stalled; }

  // Accesses to the chips' windows.
  uint32_t read_data(unsigned chip_select, unsigned width);
  void write_data(unsigned chip_select, unsigned width, uint32_t value);
  void write_command(unsigned chip_select, uint8_t opcode);
  void write_address(unsigned chip_select, uint8_t byte);

 private:
  uint32_t reg(uint32_t offset) const;
  bool grants(unsigned resource) const;
  void write_control(uint32_t value);
  void write_semaphore(uint32_t offset, bool take);
  NandCycle cycle(uint32_t timings);
  RawNand *begin_access(unsigned chip_select, const char *what);
  void wait_for_chip(const RawNand &chip);
  unsigned data_cycles(unsigned width) const;
  void pass_engine(uint8_t byte, bool written);
  void encode();
  void decode();

  Clock &clock_;
  PowerSupply &power_;
  std::array<std::shared_ptr<RawNand>, kChipSelects> chips_;
  bool engine_stalled_ = false;
};

// The addresses through which the processor accesses the chips.
class NandWindow : public StatefulPeripheral<std::tuple<>> {
 public:
  static constexpr uint64_t kBase = 0x78000000;
  static constexpr uint32_t kChipSelect = 0x1000000, kCommand = 0x10000, kAddress = 0x20000, kLength = 0x1000;

  explicit NandWindow(Fmc2 &controller)
      : StatefulPeripheral("nand-window", kBase, Fmc2::kChipSelects * kChipSelect), controller_(controller) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override {}

 private:
  Fmc2 &controller_;
};

}  // namespace tarn::simboard
