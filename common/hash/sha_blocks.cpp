// SHA-1 and SHA-256 with the instructions of the Armv8 cryptography extension, which not every core has.
#include "sha_blocks.h"

#ifdef __aarch64__
#include <arm_neon.h>

namespace tarn {
namespace {

// The fields of ID_AA64ISAR0_EL1 that tell which digests have instructions.
enum : uint { kSha1Field = 8, kSha256Field = 12 };

bool has_instructions(uint field) {
  u64 features;
  asm("mrs %0, id_aa64isar0_el1" : "=r"(features));
  return features >> field & 0xf;
}

// The loader is built for strict alignment, so the compiler would load a vector as single words. This instruction works
// at any address.
[[gnu::always_inline]] inline uint8x16_t load_vector(const void *address) {
  uint8x16_t vector;
  asm("ld1 {%0.16b}, [%1]" : "=w"(vector) : "r"(address), "m"(*static_cast<const u8(*)[16]>(address)));
  return vector;
}

[[gnu::always_inline]] inline void load_block(uint32x4_t words[4], const u8 *block) {
#pragma GCC unroll 4
  for (int i = 0; i < 4; i++) words[i] = vreinterpretq_u32_u8(vrev32q_u8(load_vector(block + 16 * i)));
}

}  // namespace

// Both loops run in groups of four rounds; `w` holds the next sixteen words of the message schedule.

[[gnu::target("+crypto")]] void sha1_blocks_armv8(u32 *state, const u8 *blocks, size_t count) {
  uint32x4_t abcd = vld1q_u32(state);
  u32 e = state[4];
  for (; count; count--, blocks += 64) {
    uint32x4_t w[4], old_abcd = abcd;
    u32 old_e = e;
    load_block(w, blocks);
#pragma GCC unroll 20
    for (int i = 0; i < 20; i++) {
      constexpr u32 constants[4] = {0x5a827999, 0x6ed9eba1, 0x8f1bbcdc, 0xca62c1d6};
      uint32x4_t sum = vaddq_u32(w[i % 4], vdupq_n_u32(constants[i / 5]));
      u32 next_e = vsha1h_u32(vgetq_lane_u32(abcd, 0));
      switch (i / 5) {
        case 0: abcd = vsha1cq_u32(abcd, e, sum); break;
        case 2: abcd = vsha1mq_u32(abcd, e, sum); break;
        default: abcd = vsha1pq_u32(abcd, e, sum); break;
      }
      e = next_e;
      if (i < 16) w[i % 4] = vsha1su1q_u32(vsha1su0q_u32(w[i % 4], w[(i + 1) % 4], w[(i + 2) % 4]), w[(i + 3) % 4]);
    }
    abcd = vaddq_u32(abcd, old_abcd);
    e += old_e;
  }
  vst1q_u32(state, abcd);
  state[4] = e;
}

[[gnu::target("+crypto")]] void sha256_blocks_armv8(u32 *state, const u8 *blocks, size_t count) {
  uint32x4_t abcd = vld1q_u32(state), efgh = vld1q_u32(state + 4);
  uint32x4_t constants[16];  // all of them fit into registers
#pragma GCC unroll 16
  for (int i = 0; i < 16; i++) constants[i] = vreinterpretq_u32_u8(load_vector(sha256_constants + 4 * i));
  for (; count; count--, blocks += 64) {
    uint32x4_t w[4], old_abcd = abcd, old_efgh = efgh;
    load_block(w, blocks);
#pragma GCC unroll 16
    for (int i = 0; i < 16; i++) {
      uint32x4_t sum = vaddq_u32(w[i % 4], constants[i]), before = abcd;
      abcd = vsha256hq_u32(abcd, efgh, sum);
      efgh = vsha256h2q_u32(efgh, before, sum);
      if (i < 12) w[i % 4] = vsha256su1q_u32(vsha256su0q_u32(w[i % 4], w[(i + 1) % 4]), w[(i + 2) % 4], w[(i + 3) % 4]);
    }
    abcd = vaddq_u32(abcd, old_abcd);
    efgh = vaddq_u32(efgh, old_efgh);
  }
  vst1q_u32(state, abcd);
  vst1q_u32(state + 4, efgh);
}

sha_block_function *sha1_blocks() { return has_instructions(kSha1Field) ? sha1_blocks_armv8 : sha1_blocks_plain; }
sha_block_function *sha256_blocks() {
  return has_instructions(kSha256Field) ? sha256_blocks_armv8 : sha256_blocks_plain;
}

}  // namespace tarn

#else

namespace tarn {

sha_block_function *sha1_blocks() { return sha1_blocks_plain; }
sha_block_function *sha256_blocks() { return sha256_blocks_plain; }

}  // namespace tarn

#endif
