// Decompression into memory. The pointers to sizes are for input and output: `lenp` first points to the size of the
// compressed data, the others to that of the destination; afterwards, all of them point to the size of the output.
#pragma once

#include "lib/types.h"

namespace tarn {

[[nodiscard]] int gzip_parse_header(const u8 *src, ulong len);
[[nodiscard]] int zunzip(void *dst, ulong dstlen, const u8 *src, ulong *lenp, int stoponerr, ulong offset);
[[nodiscard]] int gunzip(void *dst, ulong dstlen, const u8 *src, ulong *lenp);
[[nodiscard]] int lzmaBuffToBuffDecompress(u8 *out_stream, size_t *uncompressed_size, const u8 *in_stream,
                                           size_t length);
bool lzop_is_valid_header(const u8 *src);
[[nodiscard]] int lzop_decompress(const u8 *src, size_t src_len, u8 *dst, size_t *dst_len);
[[nodiscard]] int ulz4fn(const void *src, size_t srcn, void *dst, size_t *dstn);

}  // namespace tarn
