// Block protection: three or four bits of the status register choose a fraction of the chip, at its top or its bottom.
#include <algorithm>
#include <bit>

#include "lib/error_codes.h"
#include "spi_nor_private.h"

namespace tarn {
namespace {

int floor_log2(u64 value) { return int(std::bit_width(value)) - 1; }
int ceil_log2(u64 value) { return value > 1 ? int(std::bit_width(value - 1)) : 0; }

struct Range {
  u64 start, end;  // `end` is exclusive
  bool operator==(const Range &) const = default;
  bool empty() const { return start >= end; }
  bool contains(const Range &other) const { return other.empty() || (other.start >= start && other.end <= end); }
  bool overlaps(const Range &other) const {
    return !empty() && !other.empty() && start < other.end && other.start < end;
  }
};

// Interprets values of the chip's status register.
class Protection {
 public:
  explicit Protection(const spi_nor *nor)
      : size_{nor->mtd.size}, bottom_bit_{nor->flags & SNOR_F_HAS_SR_TB ? SR_TB : u8(0)} {
    // The smallest fraction is a sector if there are enough values for that. Larger chips have a fourth bit. In
    // Winbond's, it takes the place of the bit for the bottom, which moves up.
    constexpr u8 kN25q = 0xba;  // the type of Micron's newer chips
    const bool is_winbond = jedec_maker_of(nor->info) == MAKER_WINBOND;
    const u64 sectors = size_ / nor->info->sector_size;
    const u64 most_with_three_bits = is_winbond ? 256 : nor->info->id[1] < kN25q ? 128 : 64;
    const bool has_fourth_bit = sectors > most_with_three_bits;
    whole_chip_ = std::min(floor_log2(sectors) + 1, has_fourth_bit ? 15 : 7);
    if (!has_fourth_bit) return;
    fourth_bit_ = is_winbond ? 1 << 5 : 1 << 6;
    if (is_winbond) bottom_bit_ = 1 << 6;
  }

  Range region(u8 status) const {
    int fraction = (status & SR_BP) >> 2 | (status & fourth_bit_ ? 8 : 0);
    if (!fraction) return {};
    u64 length = size_ >> std::max(whole_chip_ - fraction, 0);
    return status & bottom_bit_ ? Range{0, length} : Range{size_ - length, size_};
  }
  bool is_locked(u8 status, const Range &range) const { return region(status).contains(range); }
  bool is_unlocked(u8 status, const Range &range) const { return !region(status).overlaps(range); }

  Range above(const Range &range) const { return {range.end, size_}; }
  static Range below(const Range &range) { return {0, range.start}; }
  u8 bottom_bit() const { return bottom_bit_; }  // 0: there is none
  u64 size() const { return size_; }
  int whole_chip() const { return whole_chip_; }

  u8 with(u8 status, int fraction, bool bottom) const {
    return u8((status & ~(SR_BP | SR_TB | fourth_bit_ | bottom_bit_)) | (fraction << 2 & SR_BP) |
              (fraction & 8 ? fourth_bit_ : 0) | (bottom ? bottom_bit_ : 0));
  }

 private:
  u64 size_;
  int whole_chip_;  // the fraction that means all of it
  u8 fourth_bit_ = 0, bottom_bit_;
};

int write_status(spi_nor *nor, u8 status) {
  if (jedec_maker_of(nor->info) == MAKER_WINBOND) {
    // Older chips clear the configuration register if it isn't written at the same time. They would then ignore
    // commands for four data lines, and one of these lines would be the write-protect pin again. The register's other
    // bits are written as 0: one of them inverts the protection, and those that are set for good ignore it.
    int configuration = read_cr(nor);
    if (configuration < 0) return configuration;
    return write_sr_cr(nor, status, u8(configuration) & CR_QUAD_ENABLE);
  }
  if (int error = write_enable(nor)) return error;
  if (int error = write_sr(nor, status)) return error;
  return spi_nor_wait_till_ready(nor);
}

int write_and_check(spi_nor *nor, u8 status) {
  if (int error = write_status(nor, status)) return error;
  int now = read_sr(nor);
  if (now < 0) return now;
  const Protection protection{nor};
  return protection.region(u8(now)) == protection.region(status) ? 0 : -EIO;
}

bool inside(const spi_nor *nor, loff_t ofs, u64 len) {
  return ofs >= 0 && u64(ofs) <= nor->mtd.size && len <= nor->mtd.size - u64(ofs);
}

}  // namespace

int vxa_lock(spi_nor *nor, loff_t ofs, u64 len) {
  if (!inside(nor, ofs, len)) return -EINVAL;
  const Protection protection{nor};
  const Range range{u64(ofs), u64(ofs) + len};
  int status = read_sr(nor);
  if (status < 0) return status;
  if (protection.is_locked(u8(status), range)) return 0;
  bool top = protection.is_locked(u8(status), protection.above(range));
  bool bottom = protection.bottom_bit() && protection.is_locked(u8(status), protection.below(range));
  if (!top && !bottom) return -EINVAL;

  u64 length = top ? protection.size() - range.start : range.end;
  int fraction = protection.whole_chip() - (floor_log2(protection.size()) - floor_log2(length));
  if (fraction < 1 || fraction > protection.whole_chip()) return -EINVAL;
  u8 wanted = protection.with(u8(status), fraction, !top) | SR_SRWD;
  if (wanted == status) return 0;
  if (!protection.region(wanted).contains(protection.region(u8(status)))) return -EINVAL;  // would unlock another area
  return write_and_check(nor, wanted);
}

int vxa_unlock(spi_nor *nor, loff_t ofs, u64 len) {
  if (!inside(nor, ofs, len)) return -EINVAL;
  const Protection protection{nor};
  const Range range{u64(ofs), u64(ofs) + len};
  int status = read_sr(nor);
  if (status < 0) return status;
  if (protection.is_unlocked(u8(status), range)) return 0;
  bool top = protection.is_unlocked(u8(status), protection.below(range));
  bool bottom = protection.bottom_bit() && protection.is_unlocked(u8(status), protection.above(range));
  if (!top && !bottom) return -EINVAL;
  // If both would do, the same side stays protected.
  const bool at_bottom = bottom && (!top || status & protection.bottom_bit());

  u64 still_locked = at_bottom ? range.start : protection.size() - range.end;
  int fraction = still_locked ? protection.whole_chip() - (floor_log2(protection.size()) - ceil_log2(still_locked)) : 0;
  if (fraction < 0 || fraction > protection.whole_chip()) return -EINVAL;
  u8 wanted = protection.with(u8(status), fraction, at_bottom && still_locked);
  if (!still_locked) wanted &= u8(~SR_SRWD);
  if (wanted == status) return 0;
  if (!protection.region(u8(status)).contains(protection.region(wanted))) return -EINVAL;  // would lock another area
  return write_and_check(nor, wanted);
}

int vxa_is_unlocked(spi_nor *nor, loff_t ofs, u64 len) {
  int status = read_sr(nor);
  if (status < 0) return status;
  return Protection{nor}.is_unlocked(u8(status), {u64(ofs), u64(ofs) + len});
}

int spi_flash_cmd_get_sw_write_prot(spi_nor *nor) {
  int status = read_sr(nor);
  return status < 0 ? status : (status & SR_BP) >> 2;
}

}  // namespace tarn
