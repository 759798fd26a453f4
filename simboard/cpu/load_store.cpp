// See load_store.h.
#include "simboard/cpu/load_store.h"

namespace tarn::simboard {

namespace {

// The field must be narrower than 32 bits, because the shift that builds the mask would otherwise
// be undefined.
constexpr uint32_t bits(uint32_t word, unsigned high, unsigned low) {
  return word >> low & ((1u << (high - low + 1)) - 1);
}

// Moves the field's sign bit up to bit 63, and the arithmetic shift back copies it down: with
// width 9, 0x1ff becomes -1 and 0x0ff stays 255.
constexpr int64_t sign_extend(uint32_t value, unsigned width) {
  return int64_t(uint64_t(value) << (64 - width)) >> (64 - width);
}

// Options 2 and 6 take the low half of the index register, zero-extended or sign-extended. The
// others use all 64 bits.
uint64_t extend(uint64_t value, uint32_t option) {
  switch (option) {
    case 2: return uint32_t(value);
    case 6: return uint64_t(int64_t(int32_t(value)));
    default: return value;
  }
}

}  // namespace

std::optional<MemoryAccess> decode_access(uint32_t word, uint64_t pc, const std::function<uint64_t(unsigned)> &x) {
  switch (word & 0xffffffe0) {
    case 0xd5087620:  // DC IVAC, ZVA, CVAC, CVAU, CVAP, CIVAC
    case 0xd50b7420:
    case 0xd50b7a20:
    case 0xd50b7b20:
    case 0xd50b7c20:
    case 0xd50b7e20: return MemoryAccess{x(word & 31) & ~63ull, 64, true};
  }
  // In the A64 encoding, bit 27 set and bit 25 clear mark the loads and stores. The cache
  // operations above lie outside this group, so they have to be matched first.
  if (bits(word, 27, 27) != 1 || bits(word, 25, 25) != 0) return {};
  bool vector = bits(word, 26, 26);
  uint32_t size = bits(word, 31, 30), group = bits(word, 29, 28);
  unsigned base = bits(word, 9, 5);
  bool load = bits(word, 22, 22);

  if (group == 0 && vector) return MemoryAccess{x(base), 64, !load, 1};                     // structures
  if (group == 0) return MemoryAccess{x(base), (1u << size) << bits(word, 21, 21), !load};  // exclusive and ordered
  if (group == 1 && bits(word, 24, 24) == 0) {                                              // literal
    uint64_t address = pc + uint64_t(sign_extend(bits(word, 23, 5), 19) * 4);
    return MemoryAccess{address, vector ? 4u << size : (size == 1 ? 8u : 4u), false};
  }
  if (group == 2) {  // pairs
    // The shift is the log2 of one register's size. For `stp x29, x30, [sp, #-16]!` size is 2, so
    // shift is 3; the 7-bit field 0x7e is -2, which gives offset -16, length 16 and alignment 8.
    // Mode 1 is post-index, which accesses the unchanged base.
    unsigned shift = vector ? 2 + size : 2 + (size >> 1);
    int64_t offset = bits(word, 24, 23) == 1 ? 0 : sign_extend(bits(word, 21, 15), 7) * (int64_t(1) << shift);
    return MemoryAccess{x(base) + uint64_t(offset), 2u << shift, !load, 1u << shift};
  }
  if (group != 3) return {};

  uint32_t opc = bits(word, 23, 22);
  // Vector registers of 16 bytes are encoded with size 0 and the upper bit of opc set, so size
  // alone would give one byte.
  unsigned shift = vector && opc >= 2 ? 4 : size;
  bool write = vector ? !(opc & 1) : opc == 0;
  auto at = [&](uint64_t address) { return MemoryAccess{address, 1u << shift, write}; };
  if (bits(word, 24, 24)) return at(x(base) + (uint64_t(bits(word, 21, 10)) << shift));  // unsigned offset
  if (!bits(word, 21, 21)) {                                                             // signed offset, pre, post
    bool post_index = bits(word, 11, 10) == 1;
    return at(x(base) + (post_index ? 0 : uint64_t(sign_extend(bits(word, 20, 12), 9))));
  }
  if (bits(word, 11, 10) != 2) return at(x(base));  // atomic
  // As an index, 31 means the zero register, but `x` would return the stack pointer for it.
  uint64_t index = bits(word, 20, 16) == 31 ? 0 : x(bits(word, 20, 16));
  return at(x(base) + (extend(index, bits(word, 15, 13)) << (bits(word, 12, 12) ? shift : 0)));
}

}  // namespace tarn::simboard
