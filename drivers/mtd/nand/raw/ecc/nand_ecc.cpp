// Checks whether an ECC engine suits a chip, and recognises erased flash in which some bits have flipped.
#include "drivers/mtd/nand/raw/ecc/nand_ecc.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/console/log.h"
#include "common/panic/bug.h"
#include "drivers/core/device.h"
#include "drivers/mtd/nand/raw/nand_chip.h"
#include "lib/error_codes.h"

namespace tarn {

// Matches a requested ECC step size and strength against what an engine lists, and separately
// decides whether a buffer is erased flash by counting its zero bits. The first check ends at the
// first matching entry, which either fits the spare bytes or fails. The second works on one
// buffer, and a wrapper applies it to data, ECC and extra spare bytes with a shared budget.
int nand_check_ecc_caps(nand_chip *chip, const nand_ecc_caps *caps, int oobavail) {
  nand_ecc_ctrl &ecc = chip->ecc;
  if (warn_on(oobavail < 0)) return -EINVAL;
  if (!ecc.size || !ecc.strength) return -ENODATA;
  for (const nand_ecc_step_info &info : caps->stepinfos) {
    if (info.stepsize != ecc.size || std::ranges::find(info.strengths, ecc.strength) == info.strengths.end()) continue;
    int bytes = caps->calc_ecc_bytes(ecc.size, ecc.strength);
    if (warn_on(bytes < 0)) return bytes;
    // The ECC bytes of the whole page must fit: 2048 / 512 * 7 = 28. On failure `ecc.bytes` keeps
    // its old value.
    if (int(chip->mtd.writesize) / ecc.size * bytes > oobavail) {
      log_err(UCLASS_MTD, "nand_base: ECC (step, strength) = (%d, %d) does not fit in OOB", ecc.size, ecc.strength);
      return -ENOSPC;
    }
    ecc.bytes = bytes;
    return 0;
  }
  log_err(UCLASS_MTD, "nand_base: ECC (step, strength) = (%d, %d) not supported on this controller", ecc.size,
          ecc.strength);
  return -ENOTSUPP;
}

int nand_check_erased_buf(const void *buf, int len, int bitflips_threshold) {
  using Word [[gnu::may_alias]] = u64;
  const u8 *bytes = static_cast<const u8 *>(buf), *end = bytes + len;
  int flipped = 0;
  while (bytes < end) {
    // From an aligned address, words of ones are skipped whole; unaligned bytes, the tail and
    // words with a zero bit are counted bytewise.
    if (ulong(bytes) % sizeof(Word) == 0)
      while (end - bytes >= ptrdiff_t(sizeof(Word)) && *reinterpret_cast<const Word *>(bytes) == ~0ull)
        bytes += sizeof(Word);
    if (bytes == end) break;
    flipped += 8 - std::popcount(*bytes++);
    if (flipped > bitflips_threshold) return -EBADMSG;
  }
  return flipped;
}

int nand_check_erased_ecc_chunk(void *data, int datalen, void *ecc, int ecclen, void *extraoob, int extraooblen,
                                int bitflips_threshold) {
  struct {
    void *bytes;
    int length, flipped;
  } parts[] = {{data, datalen}, {ecc, ecclen}, {extraoob, extraooblen}};
  int total = 0;
  for (auto &part : parts) {
    // The budget shrinks: with a threshold of 4 and 3 flips in the data, 2 more in the ECC bytes
    // give -EBADMSG.
    part.flipped = nand_check_erased_buf(part.bytes, part.length, bitflips_threshold - total);
    if (part.flipped < 0) return part.flipped;
    total += part.flipped;
  }
  // Resetting waits until every part has passed, so a rejected chunk keeps its contents.
  for (auto &part : parts)
    if (part.flipped) memset(part.bytes, 0xff, part.length);
  return total;
}

}  // namespace tarn
