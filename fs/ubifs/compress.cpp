// Decompresses file data, which is compressed block by block.
#include <algorithm>

#include <lzo/lzo1x.h>

#include "arch/foreign_call.h"
#include "common/decompress/decompress.h"
#include "files.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// For each function, `out_len` holds the room in `out` on entry and the decompressed length
// afterwards.
struct ubifs_compressor {
  const char *name;
  int (*decompress)(const u8 *in, int in_len, u8 *out, int *out_len);
};

int copy(const u8 *in, int in_len, u8 *out, int *out_len) {
  if (in_len > *out_len) return -EINVAL;
  memcpy(out, in, size_t(in_len));
  *out_len = in_len;
  return 0;
}

int lzo_decompress(const u8 *in, int in_len, u8 *out, int *out_len) {
  // The library takes a pointer to its own length type, which can be wider than int, so a local
  // variable stands between the two. It carries the room in and the result out.
  lzo_uint length = lzo_uint(*out_len);
  int err = call_foreign(lzo1x_decompress_safe, in, lzo_uint(in_len), out, &length, static_cast<void *>(nullptr));
  *out_len = int(length);
  return err;
}

int gzip_decompress(const u8 *in, int in_len, u8 *out, int *out_len) {
  // Here `length` goes in as the size of the input, unlike in lzo_decompress(), and is taken as
  // the size of the output afterwards.
  ulong length = ulong(in_len);
  int err = zunzip(out, ulong(*out_len), in, &length, 0, 0);
  *out_len = int(length);
  return err;
}

// Indexed by the compression type in the data node, so the order is fixed: 0 is uncompressed, 1 is
// LZO, 2 is zlib.
constexpr ubifs_compressor ubifs_compressors[] = {
    {"none", copy},
    {"lzo", lzo_decompress},
    {"zlib", gzip_decompress},
};

}  // namespace

int ubifs_decompress(const ubifs_info *c, const u8 *in_buf, int in_len, u8 *out_buf, int *out_len, int compr_type) {
  if (compr_type >= int(std::size(ubifs_compressors))) {
    ubifs_err(c, "ubifs_decompress", "invalid compression type %d", compr_type);
    return -EINVAL;
  }
  const ubifs_compressor &compr = ubifs_compressors[compr_type];
  int err = compr.decompress(in_buf, in_len, out_buf, out_len);
  if (err)
    ubifs_err(c, "ubifs_decompress", "cannot decompress %d bytes, compressor %s, error %d", in_len, compr.name, err);
  return err;
}

}  // namespace tarn
