// An SD/MMC host controller of the SoC, and the card in its slot. Commands and data take as long as they would at the
// card's clock frequency. The controller transfers data by its own DMA.
#pragma once

#include <functional>
#include <memory>

#include "simboard/bus.h"
#include "simboard/clock.h"
#include "simboard/media/cards/card.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

struct SdmmcState {
  uint32_t power = 0, clock = 0, argument = 0, command = 0;
  uint32_t data_timer = 0, data_length = 0, data_control = 0, data_count = 0;
  uint32_t flags = 0;  // stay until the firmware clears them
  uint32_t dma_control = 0, dma_base = 0;
  std::array<uint32_t, 4> response{};

  // The running command: its result, and when that becomes visible.
  bool command_running = false;
  Nanoseconds command_ends = 0;
  uint32_t command_result = 0;
  std::array<uint32_t, 4> coming_response{};

  bool waits_for_card = false;  // after a response, until the card is no longer busy
  bool data_running = false, data_stalled = false;
  Nanoseconds data_ends = 0, timeout_starts = 0;
};

class Sdmmc : public StatefulPeripheral<SdmmcState> {
 public:
  Sdmmc(std::string name, uint64_t base, uint32_t kernel_clock, Clock &clock, Bus &bus, PowerSupply &power)
      : StatefulPeripheral(std::move(name), base, 0x1000),
        kernel_clock_(kernel_clock),
        clock_(clock),
        bus_(bus),
        power_(power) {}

  // The slot is empty until something is put into it; null empties it again.
  void insert(std::shared_ptr<Card> card);
  Card *card() const { return card_.get(); }
  // The slot's switch, if it has one: called when a card comes or goes.
  std::function<void(bool present)> card_switch;

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override;
  const char *left_undone() const override { return at_work(); }
  const char *at_work() const override { return state.data_running ? "it still moves data" : nullptr; }
  std::any save() const override;
  void restore(const std::any &saved) override;

 private:
  CardBus wires() const;
  bool is_on() const;
  Nanoseconds card_clocks(uint64_t count) const;

  void look_after_card();
  void set_power(uint32_t value);
  void start_command(uint32_t value);
  void start_data();
  void finish_data();
  void move_data();
  void bring_up_to_date();
  uint32_t status() const;

  const uint32_t kernel_clock_;
  Clock &clock_;
  Bus &bus_;
  PowerSupply &power_;
  std::shared_ptr<Card> card_;
};

}  // namespace tarn::simboard
