// See bus.h.
#include "simboard/bus.h"

#include <algorithm>

namespace tarn::simboard {

namespace {

// Splits a transfer at page boundaries, because each page may be cached or not.
template <typename Byte>
void for_each_page(uint64_t address, std::span<Byte> bytes, auto transfer) {
  while (!bytes.empty()) {
    // The first piece ends at its page's boundary, and later ones start on one. For example, 5000
    // bytes that start 4000 bytes into a page are moved as 96, 4096 and 808 bytes.
    size_t size = std::min<size_t>(bytes.size(), Caches::kPage - address % Caches::kPage);
    transfer(address, bytes.first(size));
    bytes = bytes.subspan(size);
    address += size;
  }
}

}  // namespace

bool Bus::read(uint64_t address, std::span<std::byte> bytes) {
  // The whole range is checked before the first piece is moved, so a refused transfer changes
  // neither memory nor the cache model, and reports no cache errors.
  if (!memory_.contains(address, bytes.size())) return false;
  for_each_page(address, bytes, [this](uint64_t at, std::span<std::byte> part) { caches_.read(at, part); });
  return true;
}

bool Bus::write(uint64_t address, std::span<const std::byte> bytes) {
  if (!memory_.contains(address, bytes.size())) return false;
  for_each_page(address, bytes, [this](uint64_t at, std::span<const std::byte> part) { caches_.write(at, part); });
  return true;
}

bool Bus::scan(uint64_t address, std::span<std::byte> bytes) const {
  if (!memory_.contains(address, bytes.size())) return false;
  for_each_page(address, bytes, [this](uint64_t at, std::span<std::byte> part) { caches_.scan(at, part); });
  return true;
}

}  // namespace tarn::simboard
