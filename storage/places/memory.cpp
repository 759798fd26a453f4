#include <algorithm>
#include <cstring>

#include "lib/error_codes.h"
#include "memory_map/ram.h"
#include "storage/place.h"

namespace tarn::storage {

int Memory::write(u64 offset, ByteView piece) {
  if (offset > size_ || piece.size() > size_ - offset) return -ENOSPC;
  if (!piece.empty() && !may_receive_data(address_ + offset, piece.size())) return -EFAULT;
  memmove(reinterpret_cast<void *>(address_ + offset), piece.data(), piece.size());
  return 0;
}

int Memory::erase() {
  if (size_ && !may_receive_data(address_, size_)) return -EFAULT;
  memset(reinterpret_cast<void *>(address_), 0, size_);
  return 0;
}

s64 Memory::read(u64 offset, ByteSpan buffer) {
  size_t size = offset < size_ ? std::min<u64>(buffer.size(), size_ - offset) : 0;
  if (size && !memory_exists(address_ + offset, size)) return -EFAULT;
  memmove(buffer.data(), reinterpret_cast<const void *>(address_ + offset), size);
  return s64(size);
}

}  // namespace tarn::storage
