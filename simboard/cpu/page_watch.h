// Reports the next access to a page of the board's RAM, without slowing down any other: the host's memory protection
// interrupts the access, which continues after a callback.
#pragma once

#include <cstddef>
#include <functional>
#include <span>

namespace tarn::simboard {

class PageWatch {
 public:
  // Called during the access, in a signal handler: it may only take notes and ask the processor to stop.
  using Touched = std::function<void(const std::byte *address, bool write)>;

  explicit PageWatch(std::span<std::byte> memory, Touched touched) : memory_(memory), touched_(std::move(touched)) {}
  ~PageWatch() { end(); }
  PageWatch(const PageWatch &) = delete;
  PageWatch &operator=(const PageWatch &) = delete;

  // Watches a page from the next `begin` until it is accessed.
  void watch(std::byte *page);
  void begin() {
    if (wanted_) protect_wanted();
  }
  // Stops watching all pages. Needed before memory is passed to a system call of the host, which would fail.
  void end();

 private:
  friend struct FaultHandler;
  void protect_wanted();
  bool take(std::byte *address, bool write);

  std::span<std::byte> memory_;
  Touched touched_;
  std::byte *first_ = nullptr, *last_ = nullptr;         // the range of pages that were watched
  std::byte *wanted_ = nullptr, *wanted_end_ = nullptr;  // adjacent pages that the next `begin` protects
};

}  // namespace tarn::simboard
