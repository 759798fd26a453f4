// An SD card with the contents of an image. Cards up to 2 GiB have standard capacity and larger ones high capacity,
// unless the caller chooses one.
#pragma once

#include "simboard/media/cards/memory_card.h"

namespace tarn::simboard {

class SdCard : public MemoryCard {
 public:
  enum class Capacity { kBySize, kStandard, kHigh };
  // Cards that differ in their serial number can be told apart.
  explicit SdCard(Image image, uint32_t serial_number = 0x20260001, Capacity capacity = Capacity::kBySize);

 private:
  Response answer(const CardBus &bus, unsigned index, uint32_t argument) override;
  Response application_command(const CardBus &bus, unsigned index, uint32_t argument);
  Response send_operating_conditions(uint32_t argument);
  Response switch_function(const CardBus &bus, uint32_t argument);
  CardResponse send_sd_status(const CardBus &bus);
  std::array<uint32_t, 4> cid() const override;
  std::array<uint32_t, 4> csd() const override;
  uint32_t highest_frequency() const override { return state.high_speed ? 50'000'000 : 25'000'000; }
  void go_idle() override;

  const uint32_t serial_number_;
  uint16_t next_rca_ = 0xaaaa;
};

}  // namespace tarn::simboard
