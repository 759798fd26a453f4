// The contents of a storage medium, usually an ordinary image file. A copy of an image shares everything with the
// original until one of them is written, so that a snapshot of the board with all its media costs next to nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "simboard/media/chips/power_supply.h"

namespace tarn::simboard {

class Image {
 public:
  enum class Changes {
    kKeptInMemory,   // the file stays as it is
    kWrittenToFile,  // at once; copies of such an image share all changes
  };

  Image() = default;
  // Blank, in memory only.
  explicit Image(uint64_t size, std::byte blank = {}) : size_(size), blank_(blank) {}
  // Throws if the file can't be opened. If a size is given, a missing file is created, and filled with `blank`.
  Image(const std::filesystem::path &path, Changes changes, uint64_t size_if_new = 0, std::byte blank = {});

  uint64_t size() const { return size_; }

  void read(uint64_t offset, std::span<std::byte> bytes) const;
  // Bypasses simulated faults, like a tool on the host.
  void write(uint64_t offset, std::span<const std::byte> bytes);

  // Write like the medium itself, in steps of `unit` bytes. Return false if the power was cut before the end.
  bool program(uint64_t offset, std::span<const std::byte> bytes, size_t unit);
  bool fill(uint64_t offset, uint64_t length, std::byte value, size_t unit);
  void set_power(PowerSupply *power) { power_ = power; }

  // Damages a range: a card reports an error when the board reads it. read() ignores the damage.
  void damage(uint64_t offset, uint64_t length) { damaged_.push_back({offset, length}); }
  bool is_damaged(uint64_t offset, uint64_t length) const;

  // Writes the current contents to a file, for the host's tools.
  void save_as(const std::filesystem::path &path) const;

 private:
  static constexpr uint64_t kChunk = 4096;
  struct Chunk {
    std::byte bytes[kChunk];
  };
  struct File;  // mapped
  struct Range {
    uint64_t offset, length;
  };

  template <class Visit>
  static void for_each_chunk(uint64_t offset, uint64_t length, Visit visit);
  Chunk &writable_chunk(uint64_t index);
  bool may_hold_data(uint64_t offset, uint64_t length) const;

  uint64_t size_ = 0;
  std::byte blank_{};
  std::shared_ptr<File> file_;
  bool write_through_ = false;
  std::map<uint64_t, std::shared_ptr<Chunk>>
      changed_;  // shared with copies; written only while there is no other owner
  std::vector<Range> damaged_;
  PowerSupply *power_ = nullptr;
};

}  // namespace tarn::simboard
