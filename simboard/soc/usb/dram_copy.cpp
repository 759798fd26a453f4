// See dram_copy.h.
#include "simboard/soc/usb/dram_copy.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace tarn::simboard {

// New pages in agreed_ are zero like the copy, so only lines that differ from zero are copied
// here. The pages noted on the way are forgotten, because the firmware didn't maintain them.
DramCopy::DramCopy(Caches &caches, std::span<std::byte> copy) : caches_(caches), copy_(copy) {
  caches_.for_each_known_line([this](uint64_t line, const std::byte *dram) { after_maintenance(line, dram); });
  recent_.clear();
  latest_noted_ = ~uint64_t(0);
  caches_.set_outside_master(this);
}

DramCopy::~DramCopy() { caches_.set_outside_master(nullptr); }

DramCopy::Place DramCopy::place(uint64_t address) {
  uint64_t number = address / Caches::kPage;
  if (number != latest_number_) {
    auto &page = agreed_[number];
    if (!page) page = std::make_unique<Page>();
    latest_ = page.get();
    latest_number_ = number;
  }
  return {copy_.data() + (address - kRamBase), latest_->data() + address % Caches::kPage};
}

// Once kRecent pages are noted, the next new one replaces slot 0, then slot 1, and so on around.
void DramCopy::note(uint64_t page) {
  if (page == std::exchange(latest_noted_, page)) return;
  if (std::ranges::find(recent_, page) != recent_.end()) return;
  if (recent_.size() < kRecent) return recent_.push_back(page);
  recent_[next_recent_++ % kRecent] = page;
}

void DramCopy::before_maintenance(uint64_t line) {
  Place at = place(line);
  if (!memcmp(at.theirs, at.agreed, Caches::kLine)) return;
  std::byte written[Caches::kLine];  // the master may write again meanwhile
  memcpy(written, at.theirs, Caches::kLine);
  // Taken from the snapshot, so that a write by the master after it still shows up as a difference
  // next time.
  memcpy(at.agreed, written, Caches::kLine);
  caches_.write(line, written);
}

void DramCopy::after_maintenance(uint64_t line, const std::byte *dram) {
  Place at = place(line);
  note(line / Caches::kPage);
  // Compared with the agreed contents, not with the master's: if DRAM hasn't changed, what the
  // master has written since stays.
  if (!memcmp(at.agreed, dram, Caches::kLine)) return;
  memcpy(at.theirs, dram, Caches::kLine);
  memcpy(at.agreed, dram, Caches::kLine);
}

void DramCopy::take_in_recent() {
  for (uint64_t page : recent_) {
    Place at = place(page * Caches::kPage);
    // One comparison skips an untouched page. It works because place() returns pointers into a
    // whole contiguous page.
    if (!memcmp(at.theirs, at.agreed, Caches::kPage)) continue;
    for (uint64_t line = 0; line < Caches::kPage; line += Caches::kLine)
      before_maintenance(page * Caches::kPage + line);
  }
}

}  // namespace tarn::simboard
