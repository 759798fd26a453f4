// The table of digests by name.
#include "common/hash/hash.h"

#include <cstring>

#include "common/hash/checksum.h"
#include "common/heap/owner.h"
#include "common/time/cyclic.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kChunk = 0x10000;  // data between two calls of schedule()

// The functions of a digest that is computed step by step. `Start` sets its initial state.
template <class Context, void (*Start)(Context *), void (*Update)(Context *, const u8 *, uint),
          void (*Finish)(Context *, u8 *)>
struct Progressive {
  static int init(const hash_algo *, void **ctxp) {
    Context *context = HeapPtr<Context>::zeroed().release();
    *ctxp = context;
    if (!context) return -ENOMEM;
    Start(context);
    return 0;
  }
  static int update(const hash_algo *, void *ctx, const void *buf, uint size, int) {
    in_chunks(static_cast<const u8 *>(buf), size, kChunk,
              [&](const u8 *data, uint length) { Update(static_cast<Context *>(ctx), data, length); });
    return 0;
  }
  static int finish(const hash_algo *algo, void *ctx, void *dest_buf, int size) {
    if (size < algo->digest_size) return -1;
    HeapPtr<Context> context{static_cast<Context *>(ctx)};
    Finish(context.get(), static_cast<u8 *>(dest_buf));
    return 0;
  }
};

using Sha1 = Progressive<sha1_context, sha1_starts, sha1_update, sha1_finish>;
using Sha256 = Progressive<sha256_context, sha256_starts, sha256_update, sha256_finish>;

// Computed step by step, a checksum is returned as a number in the processor's byte order. Computed in one go, it is
// stored big-endian, as in the FIT images with which it is compared.
template <class Number>
void start_at_zero(Number *) {}
template <class Number>
void store_number(Number *value, u8 *output) {
  memcpy(output, value, sizeof *value);
}
void update_crc16(u16 *crc, const u8 *data, uint size) { *crc = crc16_ccitt(*crc, data, int(size)); }
void update_crc32(u32 *crc, const u8 *data, uint size) { *crc = crc32(*crc, data, size); }
using Crc16 = Progressive<u16, start_at_zero, update_crc16, store_number>;
using Crc32 = Progressive<u32, start_at_zero, update_crc32, store_number>;

constinit const hash_algo hash_algos[] = {
    {"md5", 16, md5_wd, kChunk, nullptr, nullptr, nullptr},
    {"sha1", 20, sha1_csum_wd, kChunk, Sha1::init, Sha1::update, Sha1::finish},
    {"sha256", 32, sha256_csum_wd, kChunk, Sha256::init, Sha256::update, Sha256::finish},
    {"crc16-ccitt", 2, crc16_ccitt_wd_buf, kChunk, Crc16::init, Crc16::update, Crc16::finish},
    {"crc32", 4, crc32_wd_buf, kChunk, Crc32::init, Crc32::update, Crc32::finish},
};

}  // namespace

int hash_lookup_algo(const char *algo_name, const hash_algo **algop) {
  for (const hash_algo &algo : hash_algos) {
    if (strcmp(algo_name, algo.name)) continue;
    *algop = &algo;
    return 0;
  }
  return -EPROTONOSUPPORT;
}

int hash_progressive_lookup_algo(const char *algo_name, const hash_algo **algop) {
  const hash_algo *algo;
  if (hash_lookup_algo(algo_name, &algo) || !algo->hash_init) return -EPROTONOSUPPORT;
  *algop = algo;
  return 0;
}

int hash_calculate(const char *name, const image_region region[], int region_count, u8 *checksum) {
  if (region_count <= 0) return -EINVAL;
  const hash_algo *algo;
  if (int ret = hash_progressive_lookup_algo(name, &algo)) return ret;
  void *context;
  if (int ret = algo->hash_init(algo, &context)) return ret;
  for (int i = 0; i < region_count; i++)
    algo->hash_update(algo, context, region[i].data, region[i].size, i == region_count - 1);
  return algo->hash_finish(algo, context, checksum, algo->digest_size);
}

}  // namespace tarn
