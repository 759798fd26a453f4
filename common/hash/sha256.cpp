// SHA-256 (FIPS 180-4).
#include <bit>

#include "block_buffer.h"
#include "common/hash/hash.h"
#include "common/time/cyclic.h"
#include "sha2_rounds.h"
#include "sha_blocks.h"

namespace tarn {

// The order matters: round i adds entry i, and sha256_blocks_armv8() loads the entries four at a
// time, so they must also stay contiguous.
const u32 sha256_constants[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2,
};

namespace {

// The parameters that turn sha2_blocks() into SHA-256. Reading the message through `Stored`
// converts its big-endian words to the processor's order.
struct Rules {
  using Word = u32;
  using Stored = be32;
  static constexpr uint kRounds = 64;
  static constexpr const u32 *kConstants = sha256_constants;
  // The last term of early() and of late() is a shift, not a rotation; `>>` binds tighter than
  // `^`.
  static u32 early(u32 w) { return std::rotr(w, 7) ^ std::rotr(w, 18) ^ w >> 3; }
  static u32 late(u32 w) { return std::rotr(w, 17) ^ std::rotr(w, 19) ^ w >> 10; }
  static u32 first(u32 e) { return std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25); }
  static u32 second(u32 a) { return std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22); }
};

}  // namespace

void sha256_blocks_plain(u32 *state, const u8 *blocks, size_t count) { sha2_blocks<Rules>(state, blocks, count); }

// Fields not named here become zero, so `total` restarts at 0 along with the state.
void sha256_starts(sha256_context *ctx) {
  *ctx = {.state = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19}};
}

void sha256_update(sha256_context *ctx, const u8 *input, uint length) {
  // The block function is chosen once per call, when the lambda is created, and not again for each
  // run of blocks.
  feed_blocks(ctx->total, ctx->buffer, input, length,
              [&, take = sha256_blocks()](const u8 *blocks, size_t count) { take(ctx->state, blocks, count); });
}

void sha256_finish(sha256_context *ctx, u8 digest[32]) {
  // This must come before store_state(), because the padding and the message length still change
  // the state. The state is not set back afterwards, so a new message needs sha256_starts() first.
  finish_blocks<be64>(ctx->total, ctx->buffer,
                      [&, take = sha256_blocks()](const u8 *blocks, size_t count) { take(ctx->state, blocks, count); });
  store_state<be32>(ctx->state, digest);
}

void sha256_csum_wd(const u8 *input, uint ilen, u8 *output, uint chunk_sz) {
  sha256_context context;
  sha256_starts(&context);
  // Cutting the input does not change the digest, since the context carries the state and any
  // partial block from one update to the next.
  in_chunks(input, ilen, chunk_sz, [&](const u8 *chunk, uint size) { sha256_update(&context, chunk, size); });
  sha256_finish(&context, output);
}

}  // namespace tarn
