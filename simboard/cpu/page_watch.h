// Notices who touches a page of the board's RAM next, without cost for all others: the host's own memory protection
// stops the access, and it goes on after a look at it.
#pragma once

#include <cstddef>
#include <functional>
#include <span>

namespace tarn::simboard {

class PageWatch {
 public:
  // Called from within the access, as a signal handler: it may note things down and ask the processor to stop.
  using Touched = std::function<void(const std::byte *address, bool write)>;

  explicit PageWatch(std::span<std::byte> memory, Touched touched) : memory_(memory), touched_(std::move(touched)) {}
  ~PageWatch() { end(); }
  PageWatch(const PageWatch &) = delete;
  PageWatch &operator=(const PageWatch &) = delete;

  // Pages are watched from the next `begin` on until they are touched.
  void watch(std::byte *page);
  void begin() {
    if (wanted_) protect_wanted();
  }
  // No page is watched any more. Needed before memory is handed to the operating system, which would see an error.
  void end();

 private:
  friend struct FaultHandler;
  void protect_wanted();
  bool take(std::byte *address, bool write);

  std::span<std::byte> memory_;
  Touched touched_;
  std::byte *first_ = nullptr, *last_ = nullptr;         // the range of pages that were watched
  std::byte *wanted_ = nullptr, *wanted_end_ = nullptr;  // a row of pages
};

}  // namespace tarn::simboard
