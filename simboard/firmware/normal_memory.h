// The normal world's memory as the secure world sees it. A buffer that the normal world describes may be anywhere, in
// pages that needn't be adjacent.
#pragma once

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "simboard/memory.h"

namespace tarn::simboard {

class NormalMemory {
 public:
  static constexpr uint64_t kPage = 4096;

  explicit NormalMemory(Memory &memory) : memory_(memory) {}

  bool contains(uint64_t address, uint64_t length) const { return memory_.contains(address, length); }

  template <class Word>
  Word load(uint64_t address) const {
    Word value;
    std::memcpy(&value, memory_.at(address, sizeof value).data(), sizeof value);
    return value;
  }
  template <class Word>
  void store(uint64_t address, std::type_identity_t<Word> value) {
    std::memcpy(memory_.at(address, sizeof value).data(), &value, sizeof value);
  }

  struct Buffer {
    std::vector<uint64_t> pages;
    uint64_t offset = 0, size = 0;  // within the pages
  };

  // Reads the list of a buffer's pages. Each page of the list holds 511 addresses, followed by the address of the
  // list's next page. Returns nothing if any of the pages is outside the RAM.
  std::optional<Buffer> follow_page_list(uint64_t pointer, uint64_t size) const {
    constexpr uint64_t kEntries = kPage / 8 - 1;
    Buffer buffer{{}, pointer % kPage, size};
    uint64_t list = pointer - buffer.offset, count = (buffer.offset + size + kPage - 1) / kPage;
    if (size > memory_.size()) return {};
    for (uint64_t i = 0; i < count; i++) {
      if (i && i % kEntries == 0) list = load<uint64_t>(list + kEntries * 8);
      if (!contains(list, kPage)) return {};
      uint64_t page = load<uint64_t>(list + i % kEntries * 8);
      if (page % kPage || !contains(page, kPage)) return {};
      buffer.pages.push_back(page);
    }
    return buffer;
  }

  std::vector<std::byte> read(const Buffer &buffer, uint64_t offset, uint64_t length) const {
    std::vector<std::byte> bytes;
    for_each_run(buffer, offset, length,
                 [&](std::span<std::byte> run) { bytes.insert(bytes.end(), run.begin(), run.end()); });
    return bytes;
  }

  void write(const Buffer &buffer, uint64_t offset, std::span<const std::byte> bytes) {
    for_each_run(buffer, offset, bytes.size(), [&](std::span<std::byte> run) {
      std::ranges::copy(bytes.first(run.size()), run.begin());
      bytes = bytes.subspan(run.size());
    });
  }

 private:
  template <class Visit>
  void for_each_run(const Buffer &buffer, uint64_t offset, uint64_t length, Visit visit) const {
    for (uint64_t at = buffer.offset + offset; length;) {
      uint64_t run = std::min(length, kPage - at % kPage);
      visit(memory_.at(buffer.pages.at(at / kPage) + at % kPage, run));
      at += run;
      length -= run;
    }
  }

  Memory &memory_;
};

}  // namespace tarn::simboard
