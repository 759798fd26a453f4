// See page_watch.h.
#include "simboard/cpu/page_watch.h"

#include <algorithm>
#include <csignal>
#include <cstdint>

#include <sys/mman.h>
#include <ucontext.h>

namespace tarn::simboard {

namespace {

constexpr size_t kPage = 4096;

PageWatch *active = nullptr;  // only the board that runs has watched pages
struct sigaction others;

}  // namespace

struct FaultHandler {
  static void on_fault(int, siginfo_t *info, void *context) {
    constexpr greg_t kWrite = 2;
    // Bit 1 of the x86 page fault error code is set if the access was a write.
    bool write = static_cast<ucontext_t *>(context)->uc_mcontext.gregs[REG_ERR] & kWrite;
    if (active && active->take(static_cast<std::byte *>(info->si_addr), write)) return;
    // Not a watched page: the access is repeated, and fails again with the previous handler.
    sigaction(SIGSEGV, &others, nullptr);
  }

  static void install() {
    struct sigaction current, own{};
    own.sa_sigaction = on_fault;
    own.sa_flags = SA_SIGINFO;
    sigaction(SIGSEGV, nullptr, &current);
    // Saving our own handler as the previous one would make a fault outside the watched pages
    // repeat forever.
    if (current.sa_sigaction == on_fault) return;
    others = current;
    sigaction(SIGSEGV, &own, nullptr);
  }
};

// Collects adjacent pages into one range. A page that doesn't continue the range first has the old
// range protected, so pages passed in ascending order need the fewest system calls.
void PageWatch::watch(std::byte *page) {
  if (page >= wanted_ && page < wanted_end_) return;
  if (page != wanted_end_) {
    begin();
    wanted_ = page;
  }
  wanted_end_ = page + kPage;
}

// Protects all pages of a transfer with one call.
void PageWatch::protect_wanted() {
  // The handler, `active` and the range are set before the protection, because an access may fault
  // as soon as `mprotect` returns. A null `first_` means that nothing has been protected since the
  // last `end`.
  if (!first_) {
    FaultHandler::install();
    active = this;
    first_ = wanted_;
    last_ = wanted_end_;
  }
  // The range may include gaps between transfers, whose pages were not protected by this call.
  first_ = std::min(first_, wanted_);
  last_ = std::max(last_, wanted_end_);
  mprotect(wanted_, size_t(wanted_end_ - wanted_), PROT_NONE);
  wanted_ = wanted_end_ = nullptr;
}

// Opens just the page that was accessed, so that the others stay watched. Pages are counted from
// the start of the RAM, which therefore has to be aligned to a host page for `mprotect`.
bool PageWatch::take(std::byte *address, bool write) {
  if (!first_ || address < first_ || address >= last_) return false;
  std::byte *page = memory_.data() + (address - memory_.data()) / kPage * kPage;
  // The page has to be accessible before the handler returns, since the interrupted access is then
  // repeated.
  if (mprotect(page, kPage, PROT_READ | PROT_WRITE) != 0) return false;
  touched_(address, write);
  return true;
}

void PageWatch::end() {
  wanted_ = wanted_end_ = nullptr;
  if (!first_) return;
  mprotect(first_, size_t(last_ - first_), PROT_READ | PROT_WRITE);
  first_ = last_ = nullptr;
  active = nullptr;
}

}  // namespace tarn::simboard
