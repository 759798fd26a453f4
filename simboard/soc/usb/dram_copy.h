// A copy of the board's DRAM for a bus master outside this process. Lines are synchronised whenever the firmware
// maintains its caches, so missing maintenance has the same effects as on the chip.
#pragma once

#include <unordered_map>
#include <vector>

#include "simboard/cpu/caches.h"
#include "simboard/memory.h"

namespace tarn::simboard {

class DramCopy : public OutsideMaster {
 public:
  // `copy` is all zero, and as large as the board's RAM.
  DramCopy(Caches &caches, std::span<std::byte> copy);
  ~DramCopy() override;

  void before_maintenance(uint64_t line) override;
  void after_maintenance(uint64_t line, const std::byte *dram) override;

  // To be called after the master has worked. Takes over what it wrote, but only in pages that the firmware has
  // maintained lately. What it wrote elsewhere follows when the firmware maintains those lines.
  void take_in_recent();

 private:
  static constexpr size_t kRecent = 512;  // pages
  using Page = std::array<std::byte, Caches::kPage>;

  struct Place {
    std::byte *theirs, *agreed;
  };
  Place place(uint64_t address);
  void note(uint64_t page);

  Caches &caches_;
  std::span<std::byte> copy_;
  std::unordered_map<uint64_t, std::unique_ptr<Page>> agreed_;  // the contents when both sides were last equal
  std::vector<uint64_t> recent_;
  size_t next_recent_ = 0;
  uint64_t latest_noted_ = ~uint64_t(0);
  uint64_t latest_number_ = ~uint64_t(0);
  Page *latest_ = nullptr;
};

}  // namespace tarn::simboard
