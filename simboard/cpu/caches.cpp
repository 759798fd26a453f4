// See caches.h.
#include "simboard/cpu/caches.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace tarn::simboard {

// A view of one line from both sides: `seen` points into the board's memory, `dram` into the
// page's copy of the chips, and `bit` selects the line in the page's masks. Get a new one from
// line() for each operation instead of keeping it, because page() may replace a page that a
// snapshot shares.
struct Caches::Line {
  Page &page;
  uint64_t address, bit;
  std::byte *seen;  // by the processor
  std::byte *dram;

  bool known() const { return page.known & bit; }
  bool stale() const { return page.stale & bit; }
  // In a stale line `dram` already holds the device's data, so the processor's own changes show
  // only against `before`. A store that leaves the bytes as they were doesn't count as dirty.
  bool dirty() const { return memcmp(seen, stale() ? before() : dram, kLine) != 0; }
  std::byte *before() const { return page.before->data() + address % kPage; }
  void to_dram() {
    memcpy(dram, seen, kLine);
    page.known |= bit;
    page.undefined &= ~bit;
    page.stale &= ~bit;
  }
  // Overwrites what the processor sees, so callers must first deal with changes that are still
  // needed.
  void from_dram() {
    memcpy(seen, dram, kLine);
    page.stale &= ~bit;
  }
};

// While an object of this class exists, accesses to the board's RAM come from this model, and `touched` ignores them.
class OwnAccess {
 public:
  explicit OwnAccess(bool &flag) : flag_(flag), before_(std::exchange(flag, true)) {}
  // Restores the earlier value instead of clearing the flag, because these objects nest:
  // clean_and_invalidate() calls clean(), and must still be covered after that returns.
  ~OwnAccess() { flag_ = before_; }

 private:
  bool &flag_;
  const bool before_;
};

// Keeps the outside bus master's copy of a line in step: it is told before and after the line's maintenance.
class Caches::Exchange {
 public:
  Exchange(Caches &caches, uint64_t address) : caches_(caches), line_(address & ~(kLine - 1)) {
    if (caches_.outside_) caches_.outside_->before_maintenance(line_);
  }
  ~Exchange() {
    // The line is looked up again here, so that the master gets the contents as the maintenance
    // left them, from the page that is current by then.
    if (caches_.outside_) caches_.outside_->after_maintenance(line_, caches_.line(line_).dram);
  }

 private:
  Caches &caches_;
  const uint64_t line_;
};

// Finds or creates the record of a page, and copies it first if a snapshot still shares it. The
// shortcut through `latest_` skips that check, so save() and restore() must reset `latest_`;
// otherwise a later change would alter the snapshot too.
Caches::Page &Caches::page(uint64_t address) {
  uint64_t number = address / kPage;
  if (latest_ && number == latest_number_) return *latest_;
  auto &page = pages_[number];
  if (!page) page = std::make_shared<Page>();
  if (page.use_count() > 1) {
    page = std::make_shared<Page>(*page);
    // Copying the page copies only the pointer, so the contents behind it need a copy of their
    // own.
    if (page->before) page->before = std::make_shared<Page::Contents>(*page->before);
  }
  latest_number_ = number;
  latest_ = page.get();
  return *latest_;
}

Caches::Line Caches::line(uint64_t address) {
  address &= ~(kLine - 1);
  Page &in = page(address);
  return {in, address, uint64_t(1) << (address % kPage / kLine), memory_.data() + (address - kRamBase),
          in.dram.data() + address % kPage};
}

void Caches::report(const char *what, uint64_t address) { rules_.violation("caches", what, address); }

// ---------------------------------------------------------------------------------------------------- devices

void Caches::read(uint64_t address, std::span<std::byte> bytes) {
  OwnAccess own(maintained_);
  // Without caching there is no second copy to compare: the device sees the same memory as the
  // processor.
  if (!cpu_.is_cached(address)) {
    std::ranges::copy(memory_.at(address, bytes.size()), bytes.begin());
    return;
  }
  while (!bytes.empty()) {
    Line at = line(address);
    size_t offset = address - at.address, size = std::min<size_t>(kLine - offset, bytes.size());
    if (!at.known() || (at.page.undefined & at.bit)) {
      report("a device reads memory that was never cleaned out of the cache", address);
      // The line is treated as cleaned from here on, so the device gets the processor's data and
      // the next read of this line doesn't repeat the report.
      at.to_dram();
    } else if (!at.stale() && memcmp(at.seen + offset, at.dram + offset, size) != 0) {
      // Only the bytes being read are compared, so a change elsewhere in the line isn't reported.
      // Stale lines are exempt: they differ because a device wrote to them.
      report("a device reads old data, since what the processor wrote is still in the cache", address);
    }
    memcpy(bytes.data(), at.dram + offset, size);
    bytes = bytes.subspan(size);
    address += size;
  }
}

void Caches::scan(uint64_t address, std::span<std::byte> bytes) const {
  if (!cpu_.is_cached(address)) {
    std::ranges::copy(memory_.at(address, bytes.size()), bytes.begin());
    return;
  }
  // Uses find() instead of page(), so that scanning neither creates nor copies pages. It is looked
  // up once, which is why the range must stay within one page.
  auto found = pages_.find(address / kPage);
  for (std::byte &byte : bytes) {
    uint64_t offset = address++ % kPage;
    bool known = found != pages_.end() && found->second->known >> offset / kLine & 1;
    byte = known ? found->second->dram[offset] : std::byte(0);
  }
}

// Grants at most 64 watches in each interval of a million instructions. Instruction 2,999,999
// still belongs to interval 2, while 3,000,000 opens interval 3 and resets the count.
bool Caches::may_watch() {
  constexpr uint64_t kInstructions = 1'000'000;
  constexpr unsigned kPages = 64;
  uint64_t now = cpu_.instructions() / kInstructions;
  if (now != watched_at_) watched_pages_ = 0;
  watched_at_ = now;
  return watched_pages_++ < kPages;
}

void Caches::write(uint64_t address, std::span<const std::byte> bytes) {
  OwnAccess own(maintained_);
  if (!cpu_.is_cached(address)) {
    std::ranges::copy(bytes, memory_.at(address, bytes.size()).begin());
    cpu_.memory_changed(address, bytes.size());
    // Memory was changed directly, so an older DRAM copy of these lines would now be wrong.
    forget(address, bytes.size());
    return;
  }
  cpu_.memory_changed(address, bytes.size());
  // Watching all pages of a long transfer would cost more than the transfer itself. The first pages are enough to
  // notice a missing invalidation.
  bool begins_or_ends_page = !page(address).stale || (address + bytes.size()) % kPage == 0;
  if (cpu_.is_running() && begins_or_ends_page && may_watch()) {
    watch_.watch(memory_.data() + (address - kRamBase) / kPage * kPage);
    cpu_.look_at_next_block();
  }
  while (!bytes.empty()) {
    Line at = line(address);
    size_t offset = address - at.address, size = std::min<size_t>(kLine - offset, bytes.size());
    if (!at.known()) {
      report("a device writes to memory that may still be dirty in the cache: it was never cleaned or invalidated",
             address);
      at.to_dram();
    } else if (at.dirty()) {
      report("a device writes where the cache holds a dirty line, which will overwrite it", address);
    }
    if (!at.page.before) at.page.before = std::make_shared<Page::Contents>();
    // Only the first device write saves what the processor sees. Saving it again on a second write
    // would absorb changes made by the processor in between, and dirty() would miss them.
    if (!at.stale()) memcpy(at.before(), at.seen, kLine);
    at.page.stale |= at.bit;
    at.page.undefined &= ~at.bit;
    // Only the DRAM copy changes. The processor goes on seeing the old bytes until the line is
    // invalidated.
    memcpy(at.dram + offset, bytes.data(), size);
    bytes = bytes.subspan(size);
    address += size;
  }
}

// Called on the first access to a watched page, which also ends its watch. The only access that matters is the
// processor reading a line that is still stale after a device's write.
void Caches::touched(const std::byte *at, bool write) {
  uint64_t address = kRamBase + uint64_t(at - memory_.data());
  auto found = pages_.find(address / kPage);
  if (write || maintained_ || stale_read_ || found == pages_.end() ||
      !(found->second->stale >> (address % kPage / kLine) & 1))
    return;
  // The access is only noted here, and look() reports it later. Until then `stale_read_` stays
  // set, and further stale reads are ignored.
  if (cpu_.note_access(address)) stale_read_ = address;
}

void Caches::check_written_back() {
  if (!unwritten_) return;
  rules_.violation("caches",
                   "an operating system is entered although the data cache was not written back after it was "
                   "switched off, so that it finds old memory");
}

void Caches::look() {
  if (!stale_read_) return;
  report("the processor reads old data from its cache, since it was not invalidated after a device wrote there",
         *stale_read_);
  stale_read_.reset();
}

// ---------------------------------------------------------------------------------------------------- the processor

void Caches::clean(uint64_t address) {
  OwnAccess own(maintained_);
  if (!memory_.contains(address, 1)) return;
  Exchange exchange(*this, address);
  Line at = line(address);
  // With no device data at stake, copying is right whether the line is dirty or not, and it makes
  // an unknown line known.
  if (!at.stale()) return at.to_dram();
  // A line that the processor hasn't changed isn't written back, so the device's data survive. The
  // line stays stale, because cleaning doesn't show them to the processor.
  if (!at.dirty()) return;
  report("a dirty line is written back over data that a device has written to memory meanwhile", at.address);
  at.to_dram();
}

void Caches::clean_and_invalidate(uint64_t address) {
  OwnAccess own(maintained_);
  if (!memory_.contains(address, 1)) return;
  Exchange exchange(*this, address);
  clean(address);
  Line at = line(address);
  // After clean() a line is still stale only if the processor hadn't changed it, so loading the
  // device's data loses nothing.
  if (at.stale()) at.from_dram();
}

// The processor ignores the low bits of the address. The loader leaves them set if only a part of the line belongs to
// its buffer (see invalidate_dcache_range), so that damage to the rest can be reported.
void Caches::invalidate(uint64_t address) {
  OwnAccess own(maintained_);
  if (!memory_.contains(address, 1)) return;
  Exchange exchange(*this, address);
  Line at = line(address);
  if (!at.known()) {
    // Low bits that are set mark a partly owned line, for example 16 for an address ending in
    // 0x10. The line is reported and left as it is.
    if (address % kLine && cpu_.is_cached(address))
      return report("a line is invalidated although only a part belongs to the buffer: the rest may be lost", address);
    at.to_dram();
    // The processor's data are kept, but a device that reads the line before it is cleaned or
    // written gets a report. The bit must be set after to_dram(), which clears it.
    at.page.undefined |= at.bit;
    return;
  }
  if (!at.stale() && !memcmp(at.seen, at.dram, kLine)) return;
  // For an uncached address, memory is what counts, so the DRAM copy is brought into line with it
  // and not the other way round.
  if (!cpu_.is_cached(address)) return at.to_dram();
  if (at.dirty()) {
    if (at.stale())
      report("a line is invalidated that the processor changed while a device wrote to it: the change is lost",
             address);
    else if (address % kLine)
      report("a line is invalidated although only a part belongs to the buffer: changes in the rest are lost", address);
    // The processor's view is about to lose its changes. Dropping them from a whole line that no
    // device wrote to is legitimate, and isn't reported.
    cpu_.memory_changed(at.address, kLine);
  }
  at.from_dram();
}

// Maintenance by set and way takes thousands of instructions for one sweep; the first of them does all the work here.
// With the cache off, the DRAM chips are assumed to hold what the processor sees.
void Caches::maintain_everything() {
  OwnAccess own(maintained_);
  constexpr uint64_t kSweep = 100'000;
  uint64_t now = cpu_.instructions();
  // The time is measured from the call that did the work. After one at instruction 1,000,000,
  // calls up to 1,099,999 return here, and one at 1,100,000 works again.
  if (everything_maintained_at_ && now - everything_maintained_at_ < kSweep) return;
  everything_maintained_at_ = now;
  if (!cpu_.has_cache_on()) return forget_all();
  if (outside_) for_each_known_line([this](uint64_t line, const std::byte *) { outside_->before_maintenance(line); });
  // Pages with device data go line by line first, so that these data reach the processor's memory
  // and conflicts are reported. The bulk copy below would otherwise overwrite them.
  for (auto &[number, shared] : pages_)
    if (shared->stale)
      for (uint64_t address = number * kPage; address < (number + 1) * kPage; address += kLine)
        clean_and_invalidate(address);
  memory_.for_each_used([this](uint64_t address, std::span<const std::byte> bytes) {
    for (; !bytes.empty(); bytes = bytes.subspan(kPage), address += kPage) {
      Page &each = page(address);
      memcpy(each.dram.data(), bytes.data(), kPage);
      each.known = ~uint64_t(0);
      each.undefined = each.stale = 0;
    }
  });
  if (outside_)
    for_each_known_line([this](uint64_t line, const std::byte *dram) { outside_->after_maintenance(line, dram); });
}

void Caches::for_each_known_line(const std::function<void(uint64_t, const std::byte *)> &visit) const {
  std::vector<uint64_t> numbers;  // the visitor may add pages
  for (auto &[number, page] : pages_) numbers.push_back(number);
  for (uint64_t number : numbers)
    for (uint64_t offset = 0; offset < kPage; offset += kLine) {
      // Looked up again for each line, because the visitor may cause the page to be replaced by a
      // copy.
      const Page &page = *pages_.at(number);
      if (page.known >> (offset / kLine) & 1) visit(number * kPage + offset, page.dram.data() + offset);
    }
}

void Caches::forget(uint64_t address, uint64_t length) {
  if (pages_.empty()) return;
  for (uint64_t end = address + length; address < end; address = (address / kPage + 1) * kPage) {
    // Skips pages without a record, since page() would create one.
    if (!pages_.contains(address / kPage)) continue;
    Page &each = page(address);
    uint64_t stop = std::min(end, (address / kPage + 1) * kPage);
    // Lines that are only partly covered are forgotten too: 100 bytes from offset 100 affect the
    // lines at 64, 128 and 192.
    for (uint64_t line = address & ~(kLine - 1); line < stop; line += kLine) {
      uint64_t bit = uint64_t(1) << (line % kPage / kLine);
      each.known &= ~bit;
      each.undefined &= ~bit;
      each.stale &= ~bit;
    }
  }
}

}  // namespace tarn::simboard
