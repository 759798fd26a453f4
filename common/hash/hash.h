// Digests by name. They can be computed in one go, with regular calls of schedule(), or step by step.
#pragma once

#include "lib/types.h"

namespace tarn {

// A digest that is only computed in one go, such as md5, has null step functions, and
// hash_progressive_lookup_algo refuses it.
struct hash_algo {
  const char *name;
  int digest_size;
  void (*hash_func_ws)(const u8 *input, uint ilen, u8 *output, uint chunk_sz);
  int chunk_size;
  // Allocates the context that hash_finish frees, so a successful init must be followed by a
  // finish whose `size` is at least digest_size.
  int (*hash_init)(const hash_algo *algo, void **ctxp);
  int (*hash_update)(const hash_algo *algo, void *ctx, const void *buf, uint size, int is_last);
  int (*hash_finish)(const hash_algo *algo, void *ctx, void *dest_buf, int size);
};

// Must not be less than the largest digest_size in the table, now that of sha256.
constexpr int HASH_MAX_DIGEST_SIZE = 32;

// `size` is treated as unsigned.
struct image_region {
  const void *data;
  int size;
};

// Both lookups leave *algop untouched when they fail.
[[nodiscard]] int hash_lookup_algo(const char *algo_name, const hash_algo **algop);
[[nodiscard]] int hash_progressive_lookup_algo(const char *algo_name, const hash_algo **algop);
// Hashes the regions in their order as one message. `checksum` needs room for digest_size bytes.
[[nodiscard]] int hash_calculate(const char *name, const image_region region[], int region_count, u8 *checksum);

void md5_wd(const u8 *input, uint len, u8 *output, uint chunk_sz);
void sha1_csum_wd(const u8 *input, uint ilen, u8 *output, uint chunk_sz);
void sha256_csum_wd(const u8 *input, uint ilen, u8 *output, uint chunk_sz);

struct sha1_context {
  // Bytes taken so far. It also tells how full `buffer` is: after 100 bytes, 100 % 64 = 36 are
  // waiting there.
  u64 total;
  u32 state[5];
  u8 buffer[64];
};
void sha1_starts(sha1_context *ctx);
void sha1_update(sha1_context *ctx, const u8 *input, uint length);
void sha1_finish(sha1_context *ctx, u8 output[20]);

struct sha256_context {
  u64 total;
  u32 state[8];
  u8 buffer[64];
};
void sha256_starts(sha256_context *ctx);
void sha256_update(sha256_context *ctx, const u8 *input, uint length);
void sha256_finish(sha256_context *ctx, u8 digest[32]);

}  // namespace tarn
