// See image.h.
#include "simboard/media/image.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <stdexcept>
#include <system_error>
#include <unistd.h>
#include <utility>

#include <sys/mman.h>
#include <sys/stat.h>

namespace tarn::simboard {

namespace {

// Keeps the bytes of a storage medium as a read-only mapped file or a constant blank byte, with
// changed chunks of 4 KiB laid over it. Reads copy this base first and then the changed chunks;
// writes go either straight to the file or into a chunk that no other copy of the image owns.
// Programming and filling end in the same write, but ask the power supply before each unit.
[[noreturn]] void fail(const std::filesystem::path &path) {
  throw std::system_error(errno, std::generic_category(), path.string());
}

class Descriptor {
 public:
  Descriptor(const std::filesystem::path &path, int flags) : number_(open(path.c_str(), flags | O_CLOEXEC, 0666)) {
    if (number_ < 0) fail(path);
  }
  ~Descriptor() {
    if (number_ >= 0) close(number_);
  }
  // Leaves -1 behind, so that the destructor of the moved-from object closes nothing; the Image
  // constructor moves a temporary into File.
  Descriptor(Descriptor &&other) : number_(std::exchange(other.number_, -1)) {}
  operator int() const { return number_; }

 private:
  int number_;
};

void write_blank(const Descriptor &file, const std::filesystem::path &path, uint64_t size, std::byte blank) {
  const std::vector<std::byte> content(1 << 20, blank);
  for (uint64_t offset = 0; offset < size; offset += content.size()) {
    size_t length = std::min<uint64_t>(content.size(), size - offset);
    if (pwrite(file, content.data(), length, off_t(offset)) != ssize_t(length)) fail(path);
  }
}

}  // namespace

// Shared by an image and its copies; the last owner unmaps it. `data` stays null until mmap has
// succeeded, so a constructor that throws earlier unmaps nothing.
struct Image::File {
  Descriptor descriptor;
  std::filesystem::path path;
  std::byte *data = nullptr;
  uint64_t size = 0;
  ~File() {
    if (data) munmap(data, size);
  }
};

Image::Image(const std::filesystem::path &path, Changes changes, uint64_t size_if_new, std::byte blank)
    : write_through_(changes == Changes::kWrittenToFile) {
  // A size for new files demands O_RDWR even if changes stay in memory, because extending and
  // filling the file need write access.
  file_ = std::make_shared<File>(
      Descriptor(path, (write_through_ ? O_RDWR : O_RDONLY) | (size_if_new ? O_CREAT | O_RDWR : 0)), path);
  const Descriptor &file = file_->descriptor;
  struct stat status;
  if (fstat(file, &status)) fail(path);
  size_ = uint64_t(status.st_size);
  // An existing file of zero bytes is treated as new, too. ftruncate extends it with zeros, so
  // only a different blank value must be written out.
  if (!size_ && size_if_new) {
    if (ftruncate(file, off_t(size_if_new))) fail(path);
    if (blank != std::byte(0)) write_blank(file, path, size_if_new, blank);
    size_ = size_if_new;
  }
  if (!S_ISREG(status.st_mode) || !size_) throw std::runtime_error(path.string() + " is not an image file");
  // The mapping is shared so that read() sees what write() later puts into the file with pwrite.
  void *data = mmap(nullptr, size_, PROT_READ, MAP_SHARED, file, 0);
  if (data == MAP_FAILED) fail(path);
  file_->data = static_cast<std::byte *>(data);
  file_->size = size_;
}

// Calls `visit(chunk, offset in it, length, offset in the range)` for the part of the range in each chunk.
template <class Visit>
void Image::for_each_chunk(uint64_t offset, uint64_t length, Visit visit) {
  // With offset 4000 and length 200, the first visit gets 96 bytes at 4000 in chunk 0, the second
  // 104 bytes at 0 in chunk 1.
  for (uint64_t done = 0; done < length;) {
    uint64_t within = (offset + done) % kChunk, part = std::min(kChunk - within, length - done);
    visit((offset + done) / kChunk, within, part, done);
    done += part;
  }
}

void Image::read(uint64_t offset, std::span<std::byte> bytes) const {
  if (offset > size_ || bytes.size() > size_ - offset) throw std::out_of_range("read beyond the end of an image");
  // An empty range at offset 0 would make the - 1 below wrap around.
  if (bytes.empty()) return;
  if (file_) memcpy(bytes.data(), file_->data + offset, bytes.size());
  else std::ranges::fill(bytes, blank_);
  // Chunks that were changed are stored separately.
  auto last = changed_.upper_bound((offset + bytes.size() - 1) / kChunk);
  // Reading 4000 bytes at 5000 visits chunks 1 and 2 if they were changed: chunk 1 supplies 3192
  // bytes from its position 904, chunk 2 the remaining 808.
  for (auto chunk = changed_.lower_bound(offset / kChunk); chunk != last; ++chunk) {
    uint64_t start = std::max(offset, chunk->first * kChunk);
    uint64_t end = std::min(offset + bytes.size(), (chunk->first + 1) * kChunk);
    memcpy(bytes.data() + (start - offset), chunk->second->bytes + start % kChunk, end - start);
  }
}

// Copying an image copies only the pointers in changed_, so a use count above 1 means that another
// image still sees this chunk. It is then cloned before the caller may modify it.
Image::Chunk &Image::writable_chunk(uint64_t index) {
  std::shared_ptr<Chunk> &chunk = changed_[index];
  if (chunk && chunk.use_count() == 1) return *chunk;
  auto own = std::make_shared<Chunk>();
  if (chunk) {
    *own = *chunk;
  } else {
    std::ranges::fill(own->bytes, blank_);
    // The last chunk may reach past the end of the image; only the part inside is copied from the
    // mapping.
    if (file_) memcpy(own->bytes, file_->data + index * kChunk, std::min(kChunk, size_ - index * kChunk));
  }
  chunk = std::move(own);
  return *chunk;
}

void Image::write(uint64_t offset, std::span<const std::byte> bytes) {
  if (offset > size_ || bytes.size() > size_ - offset) throw std::out_of_range("write beyond the end of an image");
  if (write_through_) {
    if (pwrite(file_->descriptor, bytes.data(), bytes.size(), off_t(offset)) == ssize_t(bytes.size())) return;
    // Don't throw: this may be called from within the processor's emulation, through which exceptions can't pass.
    fprintf(stderr, "\r\nsimboard: cannot write to %s; is the disk full?\r\n", file_->path.c_str());
    exit(1);
  }
  for_each_chunk(offset, bytes.size(), [&](uint64_t chunk, uint64_t within, uint64_t length, uint64_t done) {
    memcpy(writable_chunk(chunk).bytes + within, bytes.data() + done, length);
  });
}

bool Image::program(uint64_t offset, std::span<const std::byte> bytes, size_t unit) {
  // 600 bytes in units of 256 are written as 256, 256 and 88. When the power fails, the units
  // already written remain. `unit` must not be 0, or the loop would never advance.
  for (; !bytes.empty(); offset += unit, bytes = bytes.subspan(unit)) {
    unit = std::min(unit, bytes.size());
    if (power_ && !power_->allows_write()) return false;
    write(offset, bytes.first(unit));
  }
  return true;
}

bool Image::fill(uint64_t offset, uint64_t length, std::byte value, size_t unit) {
  const std::vector<std::byte> content(unit, value);
  for (; length; offset += unit, length -= unit) {
    unit = std::min<uint64_t>(unit, length);
    if (!program(offset, std::span(content).first(unit), unit)) return false;
  }
  return true;
}

bool Image::is_damaged(uint64_t offset, uint64_t length) const {
  // Both ranges exclude their ends, so ranges that merely touch don't count as overlapping.
  return std::ranges::any_of(
      damaged_, [&](const Range &bad) { return offset < bad.offset + bad.length && bad.offset < offset + length; });
}

// Returns false only if the range is certainly all zero.
bool Image::may_hold_data(uint64_t offset, uint64_t length) const {
  if (blank_ != std::byte(0)) return true;
  auto changed = changed_.lower_bound(offset / kChunk);
  if (changed != changed_.end() && changed->first * kChunk < offset + length) return true;
  if (!file_) return false;
  // ENXIO means that the file has no data from this offset to its end. Any other error is answered
  // with true, which costs only an unnecessary read.
  off_t data = lseek(file_->descriptor, off_t(offset), SEEK_DATA);
  return data < 0 ? errno != ENXIO : uint64_t(data) < offset + length;
}

void Image::save_as(const std::filesystem::path &path) const {
  Descriptor file(path, O_RDWR | O_CREAT | O_TRUNC);
  // The truncated file is extended with zeros, so blocks skipped below already have the right
  // contents and need no disk space.
  if (ftruncate(file, off_t(size_))) fail(path);
  std::vector<std::byte> buffer(1 << 20);
  auto is_zero = [](std::byte byte) { return byte == std::byte(0); };
  for (uint64_t offset = 0; offset < size_; offset += buffer.size()) {
    std::span part(buffer.data(), std::min<uint64_t>(buffer.size(), size_ - offset));
    if (!may_hold_data(offset, part.size())) continue;
    read(offset, part);
    if (std::ranges::all_of(part, is_zero)) continue;
    if (pwrite(file, part.data(), part.size(), off_t(offset)) != ssize_t(part.size())) fail(path);
  }
}

}  // namespace tarn::simboard
