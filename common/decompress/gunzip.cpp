// gzip: the container's header is read here, the data by the inflate stream.
#include "common/console/console.h"
#include "common/decompress/decompress.h"
#include "common/decompress/inflate_stream.h"
#include "common/text/format.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

constexpr u8 kHeaderCrc = 0x02, kExtraField = 0x04, kFileName = 0x08, kComment = 0x10, kReserved = 0xe0;
constexpr u8 kDeflate = 8;

struct GzipHeader {
  u8 magic[2];
  u8 method, flags;
  u8 time[4], extra_flags, os;
};

}  // namespace

// The optional fields have no index, so they must be skipped in exactly this order to find the
// data. With only kHeaderCrc set, the offset is 10 + 2 = 12; with only an extra field of 5 bytes,
// it is 10 + 2 + 5 = 17.
GzipHeaderError skip_gzip_header(const u8 *data, ulong length, size_t *offset) {
  Reader in{bytes_at(data, within_memory(data, length))};
  auto header = in.take<GzipHeader>();
  // Comes before the check for a complete header, so that four bytes are enough to report a wrong
  // method as bad instead of too short.
  if (length >= 4 && (data[2] != kDeflate || data[3] & kReserved)) return GzipHeaderError::bad;
  if (!header) return GzipHeaderError::too_short;
  bool complete = true;
  if (header->flags & kExtraField) {
    auto size = in.take<le16>();
    complete = size && in.skip(*size);
  }
  if (header->flags & kFileName) complete = complete && in.take_string();
  if (header->flags & kComment) complete = complete && in.take_string();
  if (header->flags & kHeaderCrc) complete = complete && in.skip(2);
  // A header with nothing after it counts as too short, too.
  if (!complete || !in.left()) return GzipHeaderError::too_short;
  *offset = in.position();
  return GzipHeaderError::none;
}

int inflate_failed(int ret) {
  printf("Error: inflate() returned %d\n", ret);
  return -1;
}

int gzip_parse_header(const u8 *src, ulong len) {
  size_t offset;
  switch (skip_gzip_header(src, len, &offset)) {
    case GzipHeaderError::bad: puts("Error: Bad gzipped data\n"); return -1;
    case GzipHeaderError::too_short: puts("Error: gunzip out of data in header\n"); return -1;
    case GzipHeaderError::none: break;
  }
  return int(offset);
}

int zunzip(void *dst, ulong dstlen, const u8 *src, ulong *lenp, int stoponerr, ulong offset) {
  InflateStream stream;
  // `lenp` still holds the input size here, counted from `src` and thus including the header; from
  // the next line on, it counts output.
  int ret = stream.begin(src + offset, *lenp - offset);
  *lenp = 0;
  if (ret != Z_OK) {
    printf("Error: inflateInit2() returned %d\n", ret);
    return -1;
  }
  ret = stream.decode(static_cast<u8 *>(dst), dstlen, lenp);
  // Without `stoponerr`, a damaged or cut stream also gives 0, and `lenp` tells how much was
  // decoded. A failure of begin() is still reported.
  if (ret == Z_STREAM_END || !stoponerr) return 0;
  return inflate_failed(ret == Z_OK ? Z_BUF_ERROR : ret);  // a full buffer before the end is an error, too
}

int gunzip(void *dst, ulong dstlen, const u8 *src, ulong *lenp) {
  int offset = gzip_parse_header(src, *lenp);
  // No message is needed for a bad header, because gzip_parse_header() has already printed one.
  return offset < 0 ? -1 : zunzip(dst, dstlen, src, lenp, 1, offset);
}

}  // namespace tarn
