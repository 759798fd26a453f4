// See bch.h.
#include "simboard/soc/memory/bch.h"

#include <algorithm>
#include <set>

namespace tarn::simboard {

namespace {

// The finite field GF(2^13): powers of its generator, and logarithms.
constexpr unsigned kOrder = 8191;

// The table of powers is stored twice in a row so that a sum of two logarithms, at most 8190 +
// 8190, can be an index without a reduction. Zero has no logarithm; its entry in the table is
// meaningless.
struct Field {
  std::array<uint16_t, 2 * kOrder> power{};
  std::array<uint16_t, kOrder + 1> log{};
  constexpr Field() {
    unsigned value = 1;
    for (unsigned i = 0; i < kOrder; i++) {
      power[i] = power[i + kOrder] = uint16_t(value);
      log[value] = uint16_t(i);
      value <<= 1;
      // Reduces by x^13 + x^4 + x^3 + x + 1: after 4096 comes 8192 ^ 0x201b = 27.
      if (value > kOrder) value ^= 0x201b;
    }
  }
  constexpr unsigned multiply(unsigned a, unsigned b) const { return a && b ? power[log[a] + log[b]] : 0; }
  // The divisor must not be 0. Adding kOrder keeps the index from becoming negative.
  constexpr unsigned divide(unsigned a, unsigned b) const { return a ? power[log[a] + kOrder - log[b]] : 0; }
};
const Field field;

using Polynomial = std::vector<unsigned>;  // lowest coefficient first

// Multiplies by (x + root); in this field, adding and subtracting are both XOR.
Polynomial times_root(const Polynomial &polynomial, unsigned root) {
  Polynomial result(polynomial.size() + 1);
  for (size_t i = 0; i < polynomial.size(); i++) {
    result[i + 1] ^= polynomial[i];
    result[i] ^= field.multiply(polynomial[i], root);
  }
  return result;
}

// Finds the shortest recurrence that produces the syndromes (Berlekamp-Massey algorithm). Its roots give the positions
// of the errors.
Polynomial error_locator(std::span<const unsigned> syndromes) {
  Polynomial locator{1}, previous{1};
  unsigned length = 0, gap = 1, previous_discrepancy = 1;
  for (unsigned n = 0; n < syndromes.size(); n++, gap++) {
    unsigned discrepancy = 0;
    // The discrepancy is the difference between the next syndrome and what the recurrence found so
    // far predicts for it.
    for (unsigned i = 0; i < locator.size() && i <= n; i++) discrepancy ^= field.multiply(locator[i], syndromes[n - i]);
    if (!discrepancy) continue;
    Polynomial before = locator;
    unsigned factor = field.divide(discrepancy, previous_discrepancy);
    locator.resize(std::max(locator.size(), previous.size() + gap));
    for (size_t i = 0; i < previous.size(); i++) locator[i + gap] ^= field.multiply(previous[i], factor);
    // The locator is corrected in any case, but its length grows only if it was too short for the
    // syndromes seen. Only then does the copy from before the correction become the new base for
    // later ones.
    if (2 * length > n) continue;
    length = n + 1 - length;
    previous = before;
    previous_discrepancy = discrepancy;
    // The loop's own step makes this 1 before the next syndrome.
    gap = 0;
  }
  while (locator.size() > 1 && !locator.back()) locator.pop_back();
  return locator;
}

}  // namespace

BchCode::BchCode(unsigned strength) : strength_(strength) {
  std::set<unsigned> roots;
  // The roots are the odd exponents below twice the strength, with all their doublings, which
  // makes the coefficients of the product 0 or 1. Each odd exponent adds 13 roots here: strength 4
  // has 52 parity bits and strength 8 has 104, which fit a Remainder.
  for (unsigned first = 1; first < 2 * strength; first += 2)
    for (unsigned root = first; roots.insert(root).second;) root = root * 2 % kOrder;
  Polynomial generator{1};
  for (unsigned root : roots) generator = times_root(generator, field.power[root]);
  parity_bits_ = unsigned(generator.size() - 1);
  generator_ = 0;
  for (unsigned i = 0; i < parity_bits_; i++) generator_ |= Remainder(generator[i]) << i;

  const Remainder top = Remainder(1) << (parity_bits_ - 1), mask = top | (top - 1);
  // steps_ holds the remainder that a byte leaves when it is shifted in, lowest bit first, so that
  // divide() can go on by whole bytes.
  for (unsigned byte = 0; byte < 256; byte++) {
    Remainder rest = 0;
    for (int bit = 0; bit < 8; bit++) {
      bool carry = bool(rest & top) != bool(byte >> bit & 1);
      rest = rest << 1 & mask;
      if (carry) rest ^= generator_;
    }
    steps_[byte] = rest;
  }
}

// Divides the sector's bits, the lowest of each byte first, by the generator polynomial, and returns the remainder.
BchCode::Remainder BchCode::divide(std::span<const uint8_t> sector) const {
  const Remainder mask = (Remainder(1) << parity_bits_) - 1;
  auto mirrored = [](unsigned byte) {
    unsigned result = 0;
    for (int bit = 0; bit < 8; bit++) result |= (byte >> bit & 1) << (7 - bit);
    return result;
  };
  static const auto kMirrored = [&] {
    std::array<uint8_t, 256> table{};
    for (unsigned byte = 0; byte < 256; byte++) table[byte] = uint8_t(mirrored(byte));
    return table;
  }();
  Remainder rest = 0;
  // The remainder's highest bit leaves first, but the table expects the first bit of a byte
  // lowest, so the upper eight bits are mirrored before they meet the new byte: 0x80 becomes 0x01.
  // This needs at least eight parity bits.
  for (uint8_t byte : sector) rest = (rest << 8 & mask) ^ steps_[kMirrored[uint8_t(rest >> (parity_bits_ - 8))] ^ byte];
  return rest;
}

// The highest coefficient goes to the lowest bit of the first byte, which continues the bit order
// of the sector. With 52 bits, the upper four of the seventh byte stay 0.
std::vector<uint8_t> BchCode::parity(std::span<const uint8_t> sector) const {
  Remainder rest = divide(sector);
  std::vector<uint8_t> bytes(parity_bytes());
  for (unsigned i = 0; i < parity_bits_; i++)
    bytes[i / 8] |= uint8_t((unsigned(rest >> (parity_bits_ - 1 - i)) & 1) << i % 8);
  return bytes;
}

unsigned BchCode::evaluate(Remainder remainder, unsigned power) const {
  unsigned sum = 0;
  for (unsigned i = 0; i < parity_bits_; i++)
    if (remainder >> i & 1) sum ^= field.power[i * power % kOrder];
  return sum;
}

std::optional<std::vector<unsigned>> BchCode::errors(std::span<const uint8_t> sector,
                                                     std::span<const uint8_t> parity) const {
  // XOR with the stored parity leaves the remainder of the error pattern alone, wherever the
  // errors are. At the generator's roots it has the same values as that pattern, which is why the
  // syndromes can be computed from these few bits.
  Remainder difference = divide(sector);
  for (unsigned i = 0; i < parity_bits_; i++)
    difference ^= Remainder(parity[i / 8] >> i % 8 & 1) << (parity_bits_ - 1 - i);
  std::vector<unsigned> places;
  if (!difference) return places;

  std::vector<unsigned> syndromes;
  for (unsigned power = 1; power <= 2 * strength_; power++) syndromes.push_back(evaluate(difference, power));
  Polynomial locator = error_locator(syndromes);
  const unsigned count = unsigned(locator.size() - 1), bits = kSector * 8 + parity_bits_;
  if (!count || count > strength_) return std::nullopt;
  // Tries all positions. Place 0 is the highest coefficient, and an error at x^exponent makes the
  // inverse of that power a root of the locator.
  for (unsigned place = 0; place < bits; place++) {
    unsigned exponent = bits - 1 - place, sum = 0;
    for (unsigned i = 0; i < locator.size(); i++)
      sum ^= field.multiply(locator[i], field.power[(kOrder - exponent) * i % kOrder]);
    if (!sum) places.push_back(place);
  }
  // A locator with fewer roots among the valid places than its degree doesn't describe a
  // correctable pattern.
  if (places.size() != count) return std::nullopt;
  return places;
}

}  // namespace tarn::simboard
