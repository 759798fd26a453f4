// LZMA streams: 5 bytes of properties, the uncompressed size, the data.
#include "common/decompress/decompress.h"

extern "C" {
#include <lzma/LzmaDec.h>
}

#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "common/time/cyclic.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

struct LzmaHeader {
  u8 properties[LZMA_PROPS_SIZE];
  le64 size;
};
static_assert(sizeof(LzmaHeader) == 13);
constexpr u64 kUnknownSize = ~0ull;

void *SzAlloc(void *, size_t size) { return malloc(size); }
void SzFree(void *, void *address) { free(address); }

// Straight into the output, in steps between which the watchdog is served.
int decode(const u8 *properties, u8 *out, SizeT *out_length, const u8 *in, SizeT in_length) {
  constexpr SizeT kStep = 1 * MiB;
  SizeT room = std::exchange(*out_length, 0);
  ISzAlloc allocator{SzAlloc, SzFree};
  CLzmaDec decoder;
  LzmaDec_Construct(&decoder);
  if (int ret = LzmaDec_AllocateProbs(&decoder, properties, LZMA_PROPS_SIZE, &allocator)) return ret;
  ScopeExit free_state{[&] { LzmaDec_FreeProbs(&decoder, &allocator); }};
  decoder.dic = out;
  decoder.dicBufSize = room;
  LzmaDec_Init(&decoder);

  for (;;) {
    bool is_last = room - decoder.dicPos <= kStep;
    SizeT used = in_length;
    ELzmaStatus status;
    int ret = LzmaDec_DecodeToDic(&decoder, is_last ? room : decoder.dicPos + kStep, in, &used,
                                  is_last ? LZMA_FINISH_END : LZMA_FINISH_ANY, &status);
    in += used;
    in_length -= used;
    *out_length = decoder.dicPos;
    schedule();
    if (ret) return ret;
    if (status == LZMA_STATUS_NEEDS_MORE_INPUT) return SZ_ERROR_INPUT_EOF;
    if (is_last || status != LZMA_STATUS_NOT_FINISHED) return SZ_OK;
  }
}

}  // namespace

int lzmaBuffToBuffDecompress(u8 *out_stream, size_t *uncompressed_size, const u8 *in_stream, size_t length) {
  if (length < sizeof(LzmaHeader)) return SZ_ERROR_INPUT_EOF;
  LzmaHeader header;
  memcpy(&header, in_stream, sizeof header);
  const u8 *data = in_stream + sizeof header;

  SizeT in_length = within_memory(data, length - sizeof header);
  SizeT out_length = within_memory(out_stream, *uncompressed_size);
  if (header.size != kUnknownSize) {
    if (header.size > out_length) return SZ_ERROR_OUTPUT_EOF;
    out_length = header.size;
  }

  int ret = decode(header.properties, out_stream, &out_length, data, in_length);
  *uncompressed_size = out_length;
  return ret;
}

}  // namespace tarn
