// Images as files. The file system is opened for each access, because other code may change it in between.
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

std::expected<fs::Volume, int> File::open() const {
  auto volume = fs::open(interface_, device_, type_);
  if (!volume) return std::unexpected{-ENODEV};
  return volume;
}

bool File::exists() const {
  auto volume = open();
  return volume && volume->exists(path_);
}

u64 File::size() const {
  auto volume = open();
  return volume ? volume->size(path_).value_or(0) : 0;
}

int File::write_through(u64 offset, ByteView data) {
  auto volume = open();
  return volume ? volume->write(path_, data, offset) : volume.error();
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
  if (!gathered_size_ && size) return 0;  // the last piece was written when the buffer was full
  return size ? flush() : write_through(0, {});
}

s64 File::read(u64 offset, ByteSpan buffer) {
  auto volume = open();
  if (!volume) return volume.error();
  auto present = volume->size(path_);
  if (!present) return present.error();
  if (offset >= *present) return 0;
  auto done = volume->read(path_, buffer, offset);
  return done ? s64(*done) : done.error();
}

}  // namespace tarn::storage
