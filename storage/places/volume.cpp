// Images in UBI volumes.
#include <algorithm>

#include "common/time/cyclic.h"
#include "drivers/mtd/ubi/ubi.h"
#include "drivers/mtd/ubi/ubi_device.h"
#include "lib/error_codes.h"
#include "storage/place.h"

namespace tarn::storage {

u64 Volume::size() const {
  const ubi_volume *volume = ubi_find_volume(name_);
  return volume ? u64(volume->usable_leb_size) * u64(volume->reserved_pebs) : 0;
}

int Volume::begin(u64 size) {
  if (!ubi_find_volume(name_)) return -ENODEV;
  if (size > this->size()) return -ENOSPC;
  announced_ = size;
  return -ubi_volume_begin_write(name_, nullptr, 0, size);
}

int Volume::write(u64 offset, ByteView piece) {
  if (offset > announced_ || piece.size() > announced_ - offset) return -ENOSPC;
  return piece.empty() ? 0 : -ubi_volume_continue_write(name_, piece.data(), piece.size());
}

int Volume::finish(u64 size) { return size == announced_ ? 0 : -EIO; }

int Volume::erase() { return begin(0); }

s64 Volume::read(u64 offset, ByteSpan buffer) {
  const ubi_volume *volume = ubi_find_volume(name_);
  if (!volume) return -ENODEV;
  if (volume->updating || volume->upd_marker || volume->corrupted) return -EBADMSG;
  u64 content = u64(volume->used_bytes), block = u64(volume->usable_leb_size);
  if (offset >= content) return 0;
  buffer = buffer.first(std::min<u64>(buffer.size(), content - offset));
  for (size_t done = 0; done < buffer.size();) {
    u64 within = (offset + done) % block;
    size_t part = std::min<u64>(buffer.size() - done, block - within);
    int err = ubi_eba_read_leb(volume->ubi, const_cast<ubi_volume *>(volume), int((offset + done) / block),
                               buffer.data() + done, int(within), int(part), false);
    if (err) return err;
    done += part;
    schedule();
  }
  return s64(buffer.size());
}

}  // namespace tarn::storage
