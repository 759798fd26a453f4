// SHA-1 (FIPS 180-4).
#include <bit>

#include "block_buffer.h"
#include "common/hash/hash.h"
#include "common/time/cyclic.h"
#include "sha_blocks.h"

namespace tarn {

void sha1_blocks_plain(u32 *state, const u8 *blocks, size_t count) {
  for (; count; count--, blocks += kDigestBlock) {
    const be32 *input = reinterpret_cast<const be32 *>(blocks);
    // Sixteen words are enough for 80 rounds, as each new word replaces the oldest. Round 16 makes
    // w[0] from w[13], w[8], w[2] and the old w[0].
    u32 w[16];
    u32 a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
    // The four calls below share `w` and the variables a to e, so they must run in this order.
    auto rounds = [&](uint from, uint to, u32 constant, auto mix) {
      for (uint i = from; i < to; i++) {
        // Each word of the schedule depends only on the sixteen before it.
        w[i % 16] =
            i < 16 ? u32{input[i]} : std::rotl(w[(i - 3) % 16] ^ w[(i - 8) % 16] ^ w[(i - 14) % 16] ^ w[i % 16], 1);
        // Uses the old values of all five variables, so it must precede the shifts.
        u32 next = std::rotl(a, 5) + mix(b, c, d) + e + constant + w[i % 16];
        e = d;
        d = c;
        c = std::rotl(b, 30);
        b = a;
        a = next;
      }
    };
    auto parity = [](u32 x, u32 y, u32 z) { return x ^ y ^ z; };
    // Takes the bit of y where x has a 1, and that of z where x has a 0.
    rounds(0, 20, 0x5a827999, [](u32 x, u32 y, u32 z) { return z ^ (x & (y ^ z)); });
    rounds(20, 40, 0x6ed9eba1, parity);
    // Sets each bit that at least two of the three words have.
    rounds(40, 60, 0x8f1bbcdc, [](u32 x, u32 y, u32 z) { return (x & y) | (z & (x | y)); });
    rounds(60, 80, 0xca62c1d6, parity);
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
    state[4] += e;
  }
}

// The assignment also zeroes `total` and `buffer`, so a used context can be started again.
void sha1_starts(sha1_context *ctx) { *ctx = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0}}; }

void sha1_update(sha1_context *ctx, const u8 *input, uint length) {
  feed_blocks(ctx->total, ctx->buffer, input, length,
              [&, take = sha1_blocks()](const u8 *blocks, size_t count) { take(ctx->state, blocks, count); });
}

void sha1_finish(sha1_context *ctx, u8 output[20]) {
  // The length is stored big-endian, unlike in MD5. A message of 55 bytes still ends in one block;
  // with 56 the length no longer fits, and a second block follows.
  finish_blocks<be64>(ctx->total, ctx->buffer,
                      [&, take = sha1_blocks()](const u8 *blocks, size_t count) { take(ctx->state, blocks, count); });
  store_state<be32>(ctx->state, output);
}

void sha1_csum_wd(const u8 *input, uint ilen, u8 *output, uint chunk_sz) {
  sha1_context context;
  sha1_starts(&context);
  in_chunks(input, ilen, chunk_sz, [&](const u8 *chunk, uint size) { sha1_update(&context, chunk, size); });
  sha1_finish(&context, output);
}

}  // namespace tarn
