// The SoC's two interfaces for octal memories. Each drives two SPI chips or a HyperFlash, by single commands or mapped
// into the address space. The manager connects them to their pins; the system controller divides the common window
// between them.
//
// Above 50 MHz, data is received correctly only with the right settings of the interface's delay block.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "simboard/clock.h"
#include "simboard/media/chips/spi_chip.h"
#include "simboard/media/flash/hyperflash.h"
#include "simboard/peripheral.h"
#include "simboard/soc/system/syscfg.h"

namespace tarn::simboard {

struct OctalInterfaceState {
  uint32_t control = 0, device1 = 0, device2 = 0, length = 0, address = 0;
  uint32_t communication = 0, timing = 0, instruction = 0, latency = 0;
  uint32_t flags = 0;  // stay until the firmware clears them

  bool running = false;
  uint32_t bytes_left = 0;               // of the running command's data
  std::vector<std::byte> out;            // collected until the command is complete
  bool unanswered = false;               // no data will come
  std::optional<std::byte> second_byte;  // of two received in one clock cycle; not read yet
  std::optional<uint64_t> mapped_next;   // where the chip goes on reading without a new command
};

class OctalInterface : public StatefulPeripheral<OctalInterfaceState> {
 public:
  // The range of delay block settings that work, both ends included.
  struct Eye {
    int first, last;
  };
  struct Eyes {
    Eye receive{5, 16}, receive_late{3, 19}, send{8, 24};  // `late`: half a clock later, by the timing register
  };

  OctalInterface(std::string name, uint64_t base, uint32_t kernel_clock, const Clock &clock, const Syscfg &syscfg,
                 uint32_t delay_block)
      : StatefulPeripheral(std::move(name), base, 0x400),
        kernel_clock_(kernel_clock),
        clock_(clock),
        syscfg_(syscfg),
        delay_block_(delay_block) {}

  void connect(unsigned chip_select, std::shared_ptr<SpiChip> chip) { chips_.at(chip_select) = std::move(chip); }
  void connect(std::shared_ptr<HyperFlash> flash) { hyperflash_ = std::move(flash); }
  SpiChip *chip(unsigned chip_select) const { return chips_.at(chip_select).get(); }
  HyperFlash *hyperflash() const { return hyperflash_.get(); }

  Eyes eyes;
  // The controller never gets ready for the data of the next `count` commands.
  void stall_commands(unsigned count) { stalled_ = count; }

  bool is_enabled() const { return state.control & 1; }

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override;
  void reset_line() override { state = {}; }
  std::any save() const override;
  void restore(const std::any &saved) override;

  // A load from the window; returns nothing if this interface doesn't map the offset.
  std::optional<uint32_t> read_mapped(uint32_t offset, unsigned width);

 private:
  bool is_hyperbus() const { return (state.device1 >> 24 & 7) == 4; }
  uint32_t mode() const { return state.control >> 28 & 3; }
  uint32_t frequency() const { return kernel_clock_ / ((state.device2 & 0xff) + 1); }
  SpiWires wires(uint32_t width_code, bool dtr) const;
  SpiChip *selected() const { return chips_[state.control >> 24 & 1].get(); }
  bool catches_data(bool dtr) const;
  bool sends_right(bool dtr) const;
  uint32_t status() const;

  void written(uint32_t offset);
  void start();
  bool send_command(uint64_t address);
  void finish(uint32_t flags);
  void abort();
  void push(uint32_t value, unsigned width);
  uint32_t pop(unsigned width);
  bool swaps_bytes() const;
  void receive(std::span<std::byte> bytes);
  void fetch(std::span<std::byte> bytes);
  void leave_mapping();

  bool hyperbus_settings_fit() const;

  const uint32_t kernel_clock_;
  const Clock &clock_;
  const Syscfg &syscfg_;
  const uint32_t delay_block_;
  std::array<std::shared_ptr<SpiChip>, 2> chips_;
  std::shared_ptr<HyperFlash> hyperflash_;
  unsigned stalled_ = 0;
};

// The common window. The system controller says how much of its end belongs to the second interface.
class OctalWindow : public Peripheral {
 public:
  static constexpr uint64_t kBase = 0x60000000, kSize = 256 << 20;

  OctalWindow(const Syscfg &syscfg, OctalInterface &first, OctalInterface &second)
      : Peripheral("octal memory window", kBase, kSize), syscfg_(syscfg), interfaces_{&first, &second} {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t, unsigned, uint32_t) override {}  // stores don't reach the chips
  void reset(Reset) override {}
  std::any save() const override { return {}; }
  void restore(const std::any &) override {}

 private:
  const Syscfg &syscfg_;
  std::array<OctalInterface *, 2> interfaces_;
};

class OctalManager : public StatefulPeripheral<uint32_t> {
 public:
  OctalManager(const OctalInterface &first, const OctalInterface &second)
      : StatefulPeripheral("ospiiom", 0x40500000, 0x400), interfaces_{&first, &second} {}

  uint32_t read(uint32_t offset, unsigned) override { return offset < 4 ? state >> (offset * 8) : 0; }
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override { state = 0; }
  void reset_line() override { state = 0; }

 private:
  std::array<const OctalInterface *, 2> interfaces_;
};

}  // namespace tarn::simboard
