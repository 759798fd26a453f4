// The usual Hamming code for NAND flash. It corrects one wrong bit in 256 bytes. For each bit of a position, it
// contains two parities: one of the data bits whose position has this bit set, and one of those whose position has it
// clear. So a single wrong data bit changes exactly one parity of each pair.
#include <array>
#include <bit>

#include "drivers/mtd/nand/raw/ecc/nand_ecc.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kStep = 256;

// For each byte its six column parities, and in bit 6 whether its number of ones is odd.
constexpr std::array<u8, kStep> nand_ecc_precalc_table = [] {
  constexpr u8 kColumns[6] = {0x55, 0xaa, 0x33, 0xcc, 0x0f, 0xf0};
  std::array<u8, kStep> table{};
  for (uint byte = 0; byte < kStep; byte++) {
    for (int column = 0; column < 6; column++)
      table[byte] |= u8((std::popcount(byte & kColumns[column]) & 1) << column);
    table[byte] |= u8((std::popcount(byte) & 1) << 6);
  }
  return table;
}();

// Puts the bits of `odd` into the odd positions, and those of `even` into the even ones.
constexpr u8 interleave(uint odd, uint even) {
  u8 result = 0;
  for (int bit = 0; bit < 4; bit++) result |= u8((odd >> bit & 1) << (2 * bit + 1) | (even >> bit & 1) << (2 * bit));
  return result;
}

// Extracts the bits in the odd positions.
constexpr uint odd_bits(u8 pairs) { return (pairs >> 1 & 1) | (pairs >> 2 & 2) | (pairs >> 3 & 4) | (pairs >> 4 & 8); }

constexpr bool one_of_each_pair(u8 pairs, u8 mask) { return ((pairs ^ pairs >> 1) & mask) == mask; }

}  // namespace

int nand_calculate_ecc(mtd_info *, const u8 *dat, u8 *ecc_code) {
  u8 columns = 0, lines = 0, inverted_lines = 0;
  for (int i = 0; i < kStep; i++) {
    u8 parities = nand_ecc_precalc_table[dat[i]];
    columns ^= parities & 0x3f;
    if (parities & 0x40) {
      lines ^= u8(i);
      inverted_lines ^= u8(~i);
    }
  }
  ecc_code[0] = u8(~interleave(lines >> 4, inverted_lines >> 4));
  ecc_code[1] = u8(~interleave(lines & 15, inverted_lines & 15));
  ecc_code[2] = u8(~columns << 2 | 3);
  return 0;
}

int nand_correct_data(mtd_info *, u8 *dat, u8 *read_ecc, u8 *calc_ecc) {
  u8 high = read_ecc[0] ^ calc_ecc[0], low = read_ecc[1] ^ calc_ecc[1], columns = read_ecc[2] ^ calc_ecc[2];
  if (!(high | low | columns)) return 0;
  if (one_of_each_pair(high, 0x55) && one_of_each_pair(low, 0x55) && one_of_each_pair(columns, 0x54)) {
    dat[odd_bits(high) << 4 | odd_bits(low)] ^= u8(1 << (odd_bits(columns) >> 1));
    return 1;
  }
  // If only one bit differs, the stored code is wrong, not the data.
  return std::popcount(uint(high << 16 | low << 8 | columns)) == 1 ? 1 : -EBADMSG;
}

}  // namespace tarn
