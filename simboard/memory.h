// The board's DRAM. The first save after a power-on only changes the mapping: from then on the saved pages are shared,
// and the operating system copies only pages written later. Further saves copy all pages in use.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

namespace tarn::simboard {

constexpr uint64_t kRamBase = 0x80000000;

class Memory {
 public:
  explicit Memory(uint64_t size);
  ~Memory();
  Memory(const Memory &) = delete;
  Memory &operator=(const Memory &) = delete;

  uint64_t size() const { return size_; }
  std::byte *data() { return data_; }
  bool contains(uint64_t address, uint64_t length) const {
    return address >= kRamBase && address - kRamBase <= size_ && length <= size_ - (address - kRamBase);
  }
  // The bytes at a physical address; throws std::out_of_range where there is no RAM.
  std::span<std::byte> at(uint64_t address, uint64_t length);

  // Calls `changed` for each run of pages whose contents may be different afterwards.
  using Changed = std::function<void(uint64_t address, uint64_t length)>;

  // DRAM without power: everything reads as zero again.
  void clear(const Changed &changed);

  class Saved;
  std::shared_ptr<Saved> save();
  void restore(std::shared_ptr<Saved> saved, const Changed &changed);

  // Runs of pages that may hold data; everything else reads as zero.
  void for_each_used(const std::function<void(uint64_t address, std::span<const std::byte>)> &visit);

 private:
  void map(int descriptor, bool shared);
  void for_each_own_page_run(const std::function<void(uint64_t offset, uint64_t length)> &visit);

  uint64_t size_;
  std::byte *data_ = nullptr;
  int live_ = -1;  // the file mapped as RAM, or -1 if `origin_` is mapped instead
  std::shared_ptr<Saved> origin_;
};

}  // namespace tarn::simboard
