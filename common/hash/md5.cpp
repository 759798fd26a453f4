// MD5 (RFC 1321).
#include <bit>

#include "block_buffer.h"
#include "common/hash/hash.h"
#include "common/time/cyclic.h"

namespace tarn {
namespace {

// `buffer` needs no initial value: feed_blocks fills it before a block is taken from it.
struct MD5Context {
  u32 state[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  u64 total = 0;
  u8 buffer[kDigestBlock];
};

constexpr u32 kAddends[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};
// The row is the round and the column the step within each group of four: step 21 rotates by
// kRotations[1][1] = 9.
constexpr u8 kRotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

// Mixes one block into the state. Each block starts from the state that the previous one left, so
// blocks must come in the order of the message.
void take_block(u32 state[4], const le32 words[16]) {
  u32 a = state[0], b = state[1], c = state[2], d = state[3];
  for (uint i = 0; i < 64; i++) {
    u32 mixed;
    uint word;
    // Each round uses all 16 words once, in an order of its own, as the factors 5, 3 and 7 are
    // odd. Step 17 takes word (5 * 17 + 1) % 16 = 6.
    switch (i / 16) {
      case 0: mixed = (b & c) | (~b & d), word = i; break;
      case 1: mixed = (d & b) | (~d & c), word = 5 * i + 1; break;
      case 2: mixed = b ^ c ^ d, word = 3 * i + 5; break;
      default: mixed = c ^ (b | ~d), word = 7 * i; break;
    }
    // Needs the old `a`, so it comes before the variables move on. Sums wrap at 32 bits, as MD5
    // requires.
    u32 sum = a + mixed + kAddends[i] + words[word % 16];
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, kRotations[i / 16][i % 4]);
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

}  // namespace

void md5_wd(const u8 *input, uint len, u8 *output, uint chunk_sz) {
  MD5Context context;
  auto take_blocks = [&](const u8 *blocks, size_t count) {
    for (; count; count--, blocks += kDigestBlock) take_block(context.state, reinterpret_cast<const le32 *>(blocks));
  };
  // Chunks need not be whole blocks: after a first chunk of 100 bytes, 36 wait in the buffer for
  // the next one.
  in_chunks(input, len, chunk_sz,
            [&](const u8 *chunk, uint size) { feed_blocks(context.total, context.buffer, chunk, size, take_blocks); });
  // MD5 stores both the length and the state little-endian. A message of 3 bytes gets 53 bytes of
  // padding and 8 of length, which makes one block.
  finish_blocks<le64>(context.total, context.buffer, take_blocks);
  store_state<le32>(context.state, output);
}

}  // namespace tarn
