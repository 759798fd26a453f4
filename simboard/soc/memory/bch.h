// The code with which the memory controller protects the sectors of NAND pages: binary BCH over GF(2^13).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace tarn::simboard {

class BchCode {
 public:
  static constexpr unsigned kSector = 512;  // bytes

  explicit BchCode(unsigned strength);  // bits that can be corrected in a sector with its parity

  size_t parity_bytes() const { return (parity_bits_ + 7) / 8; }
  std::vector<uint8_t> parity(std::span<const uint8_t> sector) const;
  // The positions of the wrong bits, counted from the start of the sector on into the parity; nullopt if there are too
  // many to correct.
  std::optional<std::vector<unsigned>> errors(std::span<const uint8_t> sector, std::span<const uint8_t> parity) const;

 private:
  using Remainder = unsigned __int128;  // a polynomial; bit i is the coefficient of x^i

  Remainder divide(std::span<const uint8_t> sector) const;
  unsigned evaluate(Remainder remainder, unsigned power) const;

  const unsigned strength_;
  unsigned parity_bits_ = 0;
  Remainder generator_ = 1;  // without its highest coefficient
  std::array<Remainder, 256> steps_{};
};

}  // namespace tarn::simboard
