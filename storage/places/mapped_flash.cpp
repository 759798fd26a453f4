// Images on flash that the processor reads like memory, sector by sector.
#include "common/text/format.h"
#include "drivers/mtd/flash.h"
#include "lib/error_codes.h"
#include "storage/place.h"

namespace tarn::storage {
namespace {

// Lifts the protection of sectors while it exists. Only the loader's own marks are changed, not the chip.
class OpenSectors {
 public:
  OpenSectors(flash_info_t &bank, ulong first, ulong last)
      : bank_{bank}, first_{first}, last_{last}, was_protected_{HeapPtr<u8>::zeroed(bank.sector_count + 1u)} {
    if (was_protected_) change(false);
  }
  OpenSectors(const OpenSectors &) = delete;
  ~OpenSectors() {
    if (was_protected_) change(true);
  }
  explicit operator bool() const { return bool(was_protected_); }

 private:
  void change(bool protect) {
    int count = 0;
    for (uint i = 0; i < bank_.sector_count; i++) {
      if (bank_.start[i] < first_ || bank_.start[i] > last_) continue;
      if (!protect) was_protected_[i] = bank_.protect[i];
      if (!was_protected_[i]) continue;
      bank_.protect[i] = protect;
      count++;
    }
    if (count) printf("%sProtected %d sectors\n", protect ? "" : "Un-", count);
  }

  flash_info_t &bank_;
  ulong first_, last_;
  HeapPtr<u8> was_protected_;
};

int failed(int err, const char *message) {
  printf("Error: %s\n", message);
  return err;
}

}  // namespace

u64 MappedFlash::size() const {
  const flash_info_t *bank = addr2info(address_);
  return bank ? flash_end(bank) + 1 - address_ : 0;
}

int MappedFlash::begin(u64 size) {
  if (!addr2info(address_)) return -ENODEV;
  return Place::begin(size) ? failed(-ENOSPC, "end address exceeds addressing space") : 0;
}

int MappedFlash::erase_sectors(ulong first, ulong last) {
  printf("Erasing 0x%08lx - 0x%08lx", first, last);
  return flash_sect_erase(first, last) > 0 ? failed(-EIO, "could not erase flash") : 0;
}

// Erases the sectors that this piece reaches, except those that an earlier piece has already reached.
int MappedFlash::write(u64 offset, ByteView piece) {
  if (piece.empty()) return 0;
  flash_info_t *bank = addr2info(address_);
  if (!bank || offset > size() || piece.size() > size() - offset) return -ENOSPC;
  ulong first = address_ + offset, last = first + piece.size() - 1, reached = first - 1;
  if (flash_sect_roundb(&last) > 0 || (offset && flash_sect_roundb(&reached) > 0)) return -EINVAL;
  OpenSectors open{*bank, first, last};
  if (!open) return failed(-ENOMEM, "could not unprotect flash sectors");
  if (reached < last)
    if (int err = erase_sectors(reached + 1, last)) return err;
  printf("Copying to flash...");
  if (flash_write(reinterpret_cast<const char *>(piece.data()), first, piece.size()))
    return failed(-EIO, "could not copy to flash");
  printf("done\n");
  return 0;
}

}  // namespace tarn::storage
