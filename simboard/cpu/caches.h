// The processor's data caches, as far as other bus masters notice them. The board's `Memory` holds what the processor
// sees. This class holds what is in the DRAM chips, for the lines that were ever maintained or written by a device. The
// two are synchronised only where the firmware cleans or invalidates a line.
//
// The processor's stores need no work here: where it matters whether a line is dirty, the two copies are compared.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <unordered_map>

#include "simboard/cpu/cpu.h"
#include "simboard/cpu/page_watch.h"
#include "simboard/memory.h"
#include "simboard/rules.h"

namespace tarn::simboard {

// A bus master outside this process, with its own copy of the DRAM chips' contents. It is called before and after the
// maintenance of each line.
class OutsideMaster {
 public:
  virtual ~OutsideMaster() = default;
  virtual void before_maintenance(uint64_t line) = 0;
  virtual void after_maintenance(uint64_t line, const std::byte *dram) = 0;
};

class Caches : public CacheMaintenance {
 public:
  static constexpr uint64_t kLine = 64, kPage = 4096;

  Caches(Memory &memory, Cpu &cpu, Rules &rules)
      : memory_(memory),
        cpu_(cpu),
        rules_(rules),
        watch_({memory.data(), memory.size()}, [this](auto... access) { touched(access...); }) {}

  // A device's transfer, which must be within one page.
  void read(uint64_t address, std::span<std::byte> bytes);
  void write(uint64_t address, std::span<const std::byte> bytes);
  // Reads what the DRAM chips hold, whatever is in the caches; must be within one page. Lines that were never cleaned
  // read as 0.
  void scan(uint64_t address, std::span<std::byte> bytes) const;

  void clean(uint64_t address) override;
  void clean_and_invalidate(uint64_t address) override;
  void invalidate(uint64_t address) override;
  void maintain_everything() override;
  void written_back() override { unwritten_ = false; }
  void switched(bool on) override { unwritten_ = !on; }
  // Reports an error if the cache was switched off and its dirty lines were not written back: a system that is entered
  // without the cache would see old memory.
  void check_written_back();
  void look() override;
  void go_on() override { watch_.begin(); }
  void pause() override { watch_.end(); }

  void set_outside_master(OutsideMaster *master) { outside_ = master; }
  void for_each_known_line(const std::function<void(uint64_t line, const std::byte *dram)> &visit) const;

  // To be called when memory was filled by neither the processor nor a device: nothing is known about these lines any
  // more.
  void forget(uint64_t address, uint64_t length);
  void forget_all() { pages_.clear(), latest_ = nullptr; }
  void restart() { forget_all(), unwritten_ = false; }

  struct Page {
    using Contents = std::array<std::byte, kPage>;
    // A bit for each line.
    uint64_t known = 0;      // `dram` has the contents of the DRAM chips
    uint64_t undefined = 0;  // invalidated before it was ever cleaned: the chips may hold anything
    uint64_t stale = 0;      // a device wrote to the line; `before` is what the processor saw at that time
    Contents dram;
    std::shared_ptr<Contents> before;
  };
  using Pages = std::unordered_map<uint64_t, std::shared_ptr<Page>>;
  Pages save() {
    latest_ = nullptr;
    return pages_;
  }
  void restore(const Pages &pages) { pages_ = pages, latest_ = nullptr, unwritten_ = false; }

 private:
  struct Line;
  class Exchange;
  Page &page(uint64_t address);
  Line line(uint64_t address);
  void report(const char *what, uint64_t address);
  bool may_watch();
  void touched(const std::byte *at, bool write);

  Memory &memory_;
  Cpu &cpu_;
  Rules &rules_;
  Pages pages_;
  Page *latest_ = nullptr;  // the page used last; never one shared with a snapshot
  uint64_t latest_number_ = 0;
  uint64_t everything_maintained_at_ = 0;
  bool unwritten_ = false;  // the cache was switched off, and its dirty lines are not written back yet

  OutsideMaster *outside_ = nullptr;

  // Watches pages that a device has written while the firmware runs.
  PageWatch watch_;
  uint64_t watched_at_ = 0;
  unsigned watched_pages_ = 0;
  std::optional<uint64_t> stale_read_;
  bool maintained_ = false;  // accesses are made by this model, not by the processor
};

}  // namespace tarn::simboard
