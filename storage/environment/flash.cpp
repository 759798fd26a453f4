// The environment on memory-mapped NOR flash: two copies, each in a sector of its own. Their flags tell which is
// current.
#include "drivers/mtd/flash.h"

#include <cstring>
#include <utility>

#include "arch/global_data.h"
#include "board/board.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "env_private.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct Sector : FlashRange {
  const environment_s *copy() const { return reinterpret_cast<const environment_s *>(first); }
  ulong size() const { return last - first + 1; }
};

// The sector of the current copy, and the one that the next save goes to. Correct after env_flash_load(): before that,
// only gd->env_addr tells which copy is current.
Sector current{kEnvironmentSectors[0]}, other{kEnvironmentSectors[1]};

// Busy or faulty flash may return different data each time it is read. So it is copied once, and the copy is both
// checked and used.
HeapPtr<environment_s> read_copy(const Sector &sector) {
  HeapPtr<environment_s> block = EnvironmentCopies::allocate();
  if (block) memcpy(static_cast<void *>(block.get()), sector.copy(), kEnvironmentSize);
  return block;
}

bool is_good(const environment_s *block) { return env_current_copy(block, nullptr) == ENV_VALID; }

struct Choice {
  const environment_s *copy;
  env_valid valid;
};

Choice choose(const environment_s *first, u8 first_mark, const environment_s *second, u8 second_mark) {
  if (first_mark == ENV_REDUND_ACTIVE && second_mark == ENV_REDUND_OBSOLETE) return {first, ENV_VALID};
  if (first_mark == ENV_REDUND_OBSOLETE && second_mark == ENV_REDUND_ACTIVE) return {second, ENV_VALID};
  if (first_mark == second_mark || first_mark == 0xff) return {first, ENV_REDUND};
  if (second_mark == 0xff) return {second, ENV_REDUND};
  return {nullptr, ENV_INVALID};
}

int env_flash_init() {
  gd->env_valid = ENV_INVALID;
  if (!is_flash_available()) return 0;
  HeapPtr<environment_s> first = read_copy(current), second = read_copy(other);
  if (!first || !second) {
    env_set_default("malloc() failed", 0);
    return -EIO;
  }
  bool first_good = is_good(first.get()), second_good = is_good(second.get());
  Choice choice{nullptr, ENV_INVALID};
  if (first_good && second_good) choice = choose(current.copy(), first->flags, other.copy(), second->flags);
  else if (first_good) choice = {current.copy(), ENV_VALID};
  else if (second_good) choice = {other.copy(), ENV_VALID};
  if (choice.copy) gd->env_addr = reinterpret_cast<ulong>(choice.copy->data);
  gd->env_valid = choice.valid;
  return 0;
}

// --- Writing ---

class Unprotected {
 public:
  explicit Unprotected(const Sector &sector) : sector_{sector} {
    lifted_ = !flash_sect_protect(0, sector.first, sector.last);
  }
  Unprotected(const Unprotected &) = delete;
  ~Unprotected() {
    if (lifted_) (void)flash_sect_protect(1, sector_.first, sector_.last);  // can't fail: unprotecting them didn't
  }
  explicit operator bool() const { return lifted_; }

 private:
  Sector sector_;
  bool lifted_;
};

// The rest of a sector after the environment, which must be preserved.
struct SectorRest {
  Sector sector;
  ulong size;
  HeapPtr<char> bytes;

  explicit SectorRest(const Sector &sector) : sector{sector}, size{sector.size() - kEnvironmentSize} {
    bytes.reset(static_cast<char *>(malloc(size)));
    if (bytes) memcpy(bytes.get(), reinterpret_cast<const void *>(sector.first + kEnvironmentSize), size);
  }
  int write_back() const { return flash_write(bytes.get(), sector.first + kEnvironmentSize, size); }
};

bool erase(const Sector &sector) {
  printf("Erasing Flash...");
  return !flash_sect_erase(sector.first, sector.last);
}

int write_copy(const Sector &sector, const environment_s *block) {
  printf("Writing to Flash... ");
  return flash_write(reinterpret_cast<const char *>(block), sector.first, kEnvironmentSize);
}

// Sets the flag of a copy. Its sector is erased and rewritten, so the other copy must be valid.
int env_update_flag(u8 flag, const Sector &sector) {
  HeapPtr<environment_s> block = read_copy(sector);
  SectorRest rest{sector};
  if (!block || !rest.bytes || !erase(sector)) return 1;
  block->flags = flag;
  int ret = write_copy(sector, block.get());
  if (!ret) ret = rest.write_back();
  flash_perror(ret);
  return ret;
}

int repair_mark(u8 flag, const Sector &sector) {
  gd->env_valid = ENV_REDUND;
  Unprotected open{sector};
  return env_update_flag(flag, sector);
}

int env_flash_load() {
  if (!is_flash_available()) {
    env_set_default("no flash found", 0);
    return -ENODEV;
  }
  if (gd->env_addr == reinterpret_cast<ulong>(other.copy()->data)) std::swap(current, other);
  HeapPtr<environment_s> block = read_copy(current), old = read_copy(other);
  if (!block || !old) {
    env_set_default("malloc() failed", 0);
    return -EIO;
  }
  int repaired = 0;
  if (is_good(block.get()) && is_good(old.get())) {
    if (old->flags != ENV_REDUND_OBSOLETE) repaired = repair_mark(ENV_REDUND_OBSOLETE, other);
    if ((block->flags & ENV_REDUND_ACTIVE) && block->flags != ENV_REDUND_ACTIVE)
      repaired = repair_mark(ENV_REDUND_ACTIVE, current);
  }
  if (gd->env_valid == ENV_REDUND) {
    puts(repaired ? "*** Error - some problems detected environment can't be recovered\n\n"
                  : "*** Warning - some problems detected reading environment; recovered successfully");
  }
  return env_import(reinterpret_cast<const char *>(block.get()), 1, HF_EXTERNAL);
}

int write_environment(const environment_s *block) {
  SectorRest rest{other};
  if (!rest.bytes || !erase(other)) return 1;
  if (int ret = write_copy(other, block)) {
    flash_perror(ret);
    return ret;
  }
  // The new copy is complete, so the old one can be marked as obsolete.
  if (int ret = env_update_flag(ENV_REDUND_OBSOLETE, current)) return ret;
  int ret = rest.write_back();
  flash_perror(ret);
  return ret;
}

int env_flash_save() {
  if (!is_flash_available()) return -ENODEV;
  Unprotected open_current{current}, open_other{other};
  if (!open_current || !open_other) return 1;
  HeapPtr<environment_s> block = EnvironmentCopies::allocate();
  if (!block) return 1;
  if (int ret = env_export(block.get())) return ret;
  block->flags = ENV_REDUND_ACTIVE;
  if (int ret = write_environment(block.get())) return ret;
  printf("done\n");
  std::swap(current, other);
  return 0;
}

}  // namespace

ENV_DRIVER(flash) = {
    .name = "Flash",
    .location = ENVL_FLASH,
    .load = env_flash_load,
    .save = env_flash_save,
    .init = env_flash_init,
};

}  // namespace tarn
