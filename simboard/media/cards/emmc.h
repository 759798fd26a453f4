// An eMMC: a user area in an image, two boot areas, a replay-protected area, general-purpose areas once it is
// partitioned, and the settings (extended CSD) that define these areas.
#pragma once

#include <filesystem>

#include "simboard/media/cards/memory_card.h"

namespace tarn::simboard {

class Emmc : public MemoryCard {
 public:
  enum Area : size_t { kUser, kBoot1, kBoot2, kReplayProtected, kGeneral1, kAreas = 8 };

  // A new device, in memory except for its user area. Those above 2 GiB are addressed in blocks, others if the caller
  // wants it.
  explicit Emmc(Image user, uint32_t serial_number = 0x20260002, bool in_blocks = false);
  // Keeps everything in files: FILE, FILE.settings, FILE.boot1 and so on. All but FILE itself are created if missing.
  explicit Emmc(const std::filesystem::path &file);

  static constexpr size_t kSettings = 512;
  uint8_t setting(size_t index) const { return settings_[index]; }
  // Changes a setting that the manufacturer defines, to simulate another device. The value survives power cycles.
  void set_factory_setting(size_t index, uint8_t value);

  std::any save() const override;
  void restore(const std::any &saved) override;

 private:
  using Settings = std::array<uint8_t, kSettings>;
  struct Saved;

  Emmc(Image user, std::filesystem::path file, uint32_t serial_number, bool in_blocks = false);
  Response answer(const CardBus &bus, unsigned index, uint32_t argument) override;
  Response send_operating_conditions(uint32_t argument);
  Response resize_boot_areas(const CardBus &bus, uint32_t argument);
  void switch_setting(uint32_t argument, const CardFaults &faults);
  bool accept(size_t index, uint8_t value);
  bool select_bus(uint8_t value);
  void arrange_areas();
  Image create_area(const char *suffix, uint64_t size) const;
  uint64_t group_size() const;

  std::array<uint32_t, 4> cid() const override;
  std::array<uint32_t, 4> csd() const override;
  uint32_t highest_frequency() const override { return state.high_speed ? 52'000'000 : 26'000'000; }
  uint64_t area_size(size_t area) const override;
  bool is_protected(uint64_t position) const override;
  bool is_boot_area_protected(size_t area) const;
  void go_idle() override;
  void lose_power() override;

  const std::filesystem::path file_;  // empty: in memory
  const uint32_t serial_number_;
  Settings settings_{};
  Image stored_;  // settings that survive power cycles
  unsigned resize_step_ = 0;
  uint32_t new_boot_size_ = 0;
};

}  // namespace tarn::simboard
