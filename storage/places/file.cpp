#include <algorithm>
#include <cstring>

#include "common/dma/dma.h"
#include "fs/fs.h"
#include "lib/error_codes.h"
#include "storage/place.h"

namespace tarn::storage {
namespace {

constexpr size_t kGathered = 8 * MiB;

}  // namespace

int File::select() const { return fs_set_blk_dev(interface_, device_, type_) ? -ENODEV : 0; }

bool File::exists() const { return !select() && fs_exists(path_); }

u64 File::size() const {
  loff_t size = 0;
  return select() || fs_size(path_, &size) ? 0 : u64(size);
}

int File::write_through(u64 offset, ByteView data) {
  if (int err = select()) return err;
  loff_t written;
  int err = fs_write(path_, reinterpret_cast<ulong>(data.data()), loff_t(offset), loff_t(data.size()), &written);
  if (err < 0) return err;
  return u64(written) == data.size() ? 0 : -EIO;
}

int File::flush() {
  size_t size = std::exchange(gathered_size_, 0);
  return write_through(gathered_offset_, bytes_at(gathered_.get(), size));
}

int File::write(u64 offset, ByteView piece) {
  if (!offset) gathered_size_ = 0;
  if (!gathered_size_) gathered_offset_ = offset;
  if (offset != gathered_offset_ + gathered_size_) return -EINVAL;
  if (!gathered_ && !(gathered_ = dma_buffer(kGathered))) return -ENOMEM;
  while (!piece.empty()) {
    size_t part = std::min(piece.size(), kGathered - gathered_size_);
    memcpy(&gathered_[gathered_size_], piece.data(), part);
    gathered_size_ += part;
    piece = piece.subspan(part);
    if (gathered_size_ < kGathered) break;
    if (int err = flush()) return err;
    gathered_offset_ += kGathered;
  }
  return 0;
}

int File::finish(u64 size) {
  if (!gathered_size_ && size) return 0;  // the last piece went out when the buffer was full
  return size ? flush() : write_through(0, {});
}

int File::erase() {
  if (int err = select()) return err;
  return fs_unlink(path_);
}

s64 File::read(u64 offset, ByteSpan buffer) {
  u64 present = size();
  if (offset >= present || buffer.empty()) return 0;
  if (int err = select()) return err;
  size_t wanted = std::min<u64>(buffer.size(), present - offset);  // 0 would mean all of the file
  loff_t done;
  int err = fs_read(path_, reinterpret_cast<ulong>(buffer.data()), loff_t(offset), loff_t(wanted), &done);
  return err ? err : done;
}

}  // namespace tarn::storage
