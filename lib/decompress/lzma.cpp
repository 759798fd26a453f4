// LZMA streams: 5 bytes of properties, the uncompressed size, the data.
#include "lib/decompress/decompress.h"

extern "C" {
#include <lzma/LzmaDec.h>
}

#include "common/events/cyclic.h"
#include "common/memory/heap.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

// Decodes a complete LZMA stream from one buffer into another in a single call, after copying the
// 13-byte header out of the input.
struct LzmaHeader {
  u8 properties[LZMA_PROPS_SIZE];
  le64 size;
};
static_assert(sizeof(LzmaHeader) == 13);
constexpr u64 kUnknownSize = ~0ull;

void *SzAlloc(void *, size_t size) { return malloc(size); }
void SzFree(void *, void *address) { free(address); }

}  // namespace

// `*uncompressed_size` holds the capacity on entry. The two early errors leave it alone; after
// LzmaDecode it is the number of bytes written, even if decoding failed.
int lzmaBuffToBuffDecompress(u8 *out_stream, size_t *uncompressed_size, const u8 *in_stream, size_t length) {
  if (length < sizeof(LzmaHeader)) return SZ_ERROR_INPUT_EOF;
  LzmaHeader header;
  memcpy(&header, in_stream, sizeof header);
  const u8 *data = in_stream + sizeof header;

  SizeT in_length = within_memory(data, length - sizeof header);
  SizeT out_length = within_memory(out_stream, *uncompressed_size);
  // Without a known size, the capacity stays the limit. With one, LZMA_FINISH_END makes the stream
  // end exactly there.
  if (header.size != kUnknownSize) {
    if (header.size > out_length) return SZ_ERROR_OUTPUT_EOF;
    out_length = header.size;
  }

  schedule();
  ISzAlloc allocator{SzAlloc, SzFree};
  ELzmaStatus status;
  int ret = LzmaDecode(out_stream, &out_length, data, &in_length, header.properties, LZMA_PROPS_SIZE, LZMA_FINISH_END,
                       &status, &allocator);
  *uncompressed_size = out_length;
  return ret;
}

}  // namespace tarn
