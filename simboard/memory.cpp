// See memory.h. The RAM is an anonymous file, which is mapped shared from power-on until the first save or restore.
// Then the file last saved or restored is mapped privately, so that writes don't change it.
#include "simboard/memory.h"

#include <fcntl.h>
#include <stdexcept>
#include <string>
#include <system_error>
#include <unistd.h>
#include <vector>

#include <sys/mman.h>

namespace tarn::simboard {

namespace {

// Keeps the RAM in one of two states: either `live_` is mapped shared and the file itself receives
// the writes, or `origin_` is mapped privately and written pages exist only in this process.
// `save` and `restore` lead to the second state, `clear` back to the first. To avoid going through
// the whole RAM, used pages are found from the holes in the files and, in the second state, also
// from the kernel's page map. Both have to be asked before the mapping is replaced.
constexpr uint64_t kPage = 4096;

[[noreturn]] void fail(const char *what) { throw std::system_error(errno, std::generic_category(), what); }

int create_file(uint64_t size) {
  int descriptor = memfd_create("board-ram", MFD_CLOEXEC);
  if (descriptor < 0) fail("no memory for the board");
  if (ftruncate(descriptor, off_t(size)) != 0) fail("no memory for the board");
  return descriptor;
}

void for_each_data_run(int descriptor, uint64_t size, const std::function<void(uint64_t, uint64_t)> &visit) {
  off_t at = 0;
  while (uint64_t(at) < size) {
    // Fails when only a hole is left up to the end of the file, which is the normal way out of
    // this loop.
    off_t start = lseek(descriptor, at, SEEK_DATA);
    if (start < 0) return;
    off_t end = lseek(descriptor, start, SEEK_HOLE);
    if (end < 0) end = off_t(size);
    visit(uint64_t(start), uint64_t(end - start));
    at = end;
  }
}

}  // namespace

// Owns the file of a saved state. The memory and the holders of saves share it, and the file is
// closed when the last of them lets go.
class Memory::Saved {
 public:
  explicit Saved(int descriptor) : descriptor(descriptor) {}
  ~Saved() { close(descriptor); }
  const int descriptor;
};

Memory::Memory(uint64_t size) : size_(size), live_(create_file(size)) { map(live_, true); }

Memory::~Memory() {
  munmap(data_, size_);
  if (live_ >= 0) close(live_);
}

void Memory::map(int descriptor, bool shared) {
  // After the first call, MAP_FIXED puts the new mapping in the place of the old one, so `data_`
  // and pointers into the RAM keep their addresses while the contents change.
  int flags = (shared ? MAP_SHARED : MAP_PRIVATE) | MAP_NORESERVE | (data_ ? MAP_FIXED : 0);
  void *at = mmap(data_, size_, PROT_READ | PROT_WRITE, flags, descriptor, 0);
  if (at == MAP_FAILED) fail("cannot map the board's memory");
  data_ = static_cast<std::byte *>(at);
}

std::span<std::byte> Memory::at(uint64_t address, uint64_t length) {
  if (!contains(address, length)) throw std::out_of_range("no RAM at address " + std::to_string(address));
  return {data_ + (address - kRamBase), length};
}

std::shared_ptr<Memory::Saved> Memory::save() {
  if (live_ >= 0) {
    // Nothing is copied here: the live file becomes the saved state, and its descriptor now
    // belongs to `Saved`. Hence `live_` is cleared, or the destructor would close it a second
    // time.
    origin_ = std::make_shared<Saved>(live_);
    live_ = -1;
  } else {
    // The pages written since the last save aren't in any file, so the used pages go into a new
    // one; those not written stay holes and read as zero.
    int copy = create_file(size_);
    for_each_used([&](uint64_t address, std::span<const std::byte> bytes) {
      while (!bytes.empty()) {
        ssize_t written = pwrite(copy, bytes.data(), bytes.size(), off_t(address - kRamBase));
        if (written <= 0) fail("cannot save the board's memory");
        address += uint64_t(written);
        bytes = bytes.subspan(size_t(written));
      }
    });
    origin_ = std::make_shared<Saved>(copy);
  }
  map(origin_->descriptor, false);
  return origin_;
}

void Memory::clear(const Changed &changed) {
  for_each_used([&](uint64_t address, std::span<const std::byte> bytes) { changed(address, bytes.size()); });
  int fresh = create_file(size_);
  map(fresh, true);
  if (live_ >= 0) close(live_);
  live_ = fresh;
  origin_.reset();
}

void Memory::restore(std::shared_ptr<Saved> saved, const Changed &changed) {
  auto report = [&](uint64_t offset, uint64_t length) { changed(kRamBase + offset, length); };
  if (live_ >= 0) {
    for_each_data_run(live_, size_, report);
    close(live_);
    live_ = -1;
  } else {
    for_each_own_page_run(report);
    // Data of the old file counts as changed too, because it may be a hole, and thus zero, in the
    // new one. If the same state is restored again, only the pages written since then differ.
    if (origin_ != saved) for_each_data_run(origin_->descriptor, size_, report);
  }
  if (origin_ != saved) for_each_data_run(saved->descriptor, size_, report);
  origin_ = std::move(saved);
  map(origin_->descriptor, false);
}

void Memory::for_each_used(const std::function<void(uint64_t, std::span<const std::byte>)> &visit) {
  // Merges both sources, so that a page is visited once. Example: file data in pages 0 to 2 and
  // own pages 2 and 3 make one run of 0x4000 bytes.
  std::vector<bool> used(size_ / kPage);
  auto mark = [&](uint64_t offset, uint64_t length) {
    for (uint64_t page = offset / kPage; page < (offset + length + kPage - 1) / kPage; page++) used[page] = true;
  };
  for_each_data_run(live_ >= 0 ? live_ : origin_->descriptor, size_, mark);
  if (live_ < 0) for_each_own_page_run(mark);
  for (uint64_t page = 0; page < used.size(); page++) {
    if (!used[page]) continue;
    uint64_t end = page;
    while (end < used.size() && used[end]) end++;
    visit(kRamBase + page * kPage, {data_ + page * kPage, (end - page) * kPage});
    page = end;
  }
}

// Visits the pages written since the last save or restore: those in memory that are no longer pages of the file.
void Memory::for_each_own_page_run(const std::function<void(uint64_t, uint64_t)> &visit) {
  // A write to a private mapping replaces the file's page by an anonymous one, which the kernel
  // reports without the bit `kOfFile`. Pages neither present nor swapped were not written.
  constexpr uint64_t kPresent = uint64_t(1) << 63, kSwapped = uint64_t(1) << 62, kOfFile = uint64_t(1) << 61;
  int pagemap = open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC);
  // Without the page map all of the RAM counts as written, which costs time but misses nothing.
  if (pagemap < 0) return visit(0, size_);
  std::vector<uint64_t> entries(16384);
  uint64_t first = reinterpret_cast<uintptr_t>(data_) / kPage, run_start = 0, run_length = 0;
  for (uint64_t page = 0; page < size_ / kPage; page += entries.size()) {
    size_t wanted = std::min<uint64_t>(entries.size(), size_ / kPage - page);
    if (pread(pagemap, entries.data(), wanted * 8, off_t((first + page) * 8)) != ssize_t(wanted * 8)) {
      close(pagemap);
      return visit(0, size_);
    }
    for (size_t i = 0; i < wanted; i++) {
      if (!(entries[i] & (kPresent | kSwapped)) || (entries[i] & kOfFile)) continue;
      // Runs also continue across two batches of entries, because `page + i` counts from the start
      // of the RAM.
      if (run_length && run_start + run_length == page + i) {
        run_length++;
        continue;
      }
      if (run_length) visit(run_start * kPage, run_length * kPage);
      run_start = page + i;
      run_length = 1;
    }
  }
  if (run_length) visit(run_start * kPage, run_length * kPage);
  close(pagemap);
}

}  // namespace tarn::simboard
