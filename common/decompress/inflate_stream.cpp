/*
 * Decompresses in bounded steps: begin() reserves one block of memory and sets up zlib, then
 * decode() calls inflate() until the stream ends, the output is full or an error occurs. zlib's
 * allocations are cut one after another from that block and last as long as it does. Both input
 * and output are handed over in pieces, because zlib's counters have 32 bits while the lengths
 * here have 64.
 */
#include "inflate_stream.h"

#include "arch/foreign_call.h"
#include "common/time/cyclic.h"

namespace tarn {
namespace {

constexpr size_t kDecoderMemory = 64 * KiB;  // state and a 32 KiB window
constexpr size_t kStep = 1 * MiB;            // output between two calls of schedule()
constexpr u64 kLargestCount = 0xffffffff;

}  // namespace

voidpf InflateStream::allocate(voidpf self, uInt items, uInt size) {
  InflateStream *stream = static_cast<InflateStream *>(self);
  // Rounding up keeps the next block aligned: 3 items of 7 bytes take 32 bytes, not 21.
  size_t bytes = align_up(size_t{items} * size, 16);
  if (bytes > kDecoderMemory - stream->memory_used_) return nullptr;
  void *block = stream->memory_.get() + stream->memory_used_;
  stream->memory_used_ += bytes;
  return block;
}

int InflateStream::begin(const u8 *input, u64 length) {
  memory_ = HeapPtr<u8>{static_cast<u8 *>(malloc(kDecoderMemory))};
  if (!memory_) return Z_MEM_ERROR;
  stream_.zalloc = allocate;
  stream_.zfree = release;
  stream_.opaque = this;
  stream_.next_in = const_cast<u8 *>(input);
  stream_.avail_in = uInt(length < kLargestCount ? length : kLargestCount);
  input_left_ = length - stream_.avail_in;
  // A negative window size tells zlib to expect raw deflate data without a header or checksum of
  // its own.
  int ret = call_foreign(inflateInit2_, &stream_, -MAX_WBITS, ZLIB_VERSION, int(sizeof stream_));
  ready_ = ret == Z_OK;
  return ret;
}

InflateStream::~InflateStream() {
  if (ready_) call_foreign(inflateEnd, &stream_);
}

int InflateStream::decode(u8 *output, size_t room, size_t *produced) {
  *produced = 0;
  for (;;) {
    if (!stream_.avail_in && input_left_) {
      // Only the counter is refilled: zlib has already advanced `next_in` to the following byte.
      stream_.avail_in = uInt(input_left_ < kLargestCount ? input_left_ : kLargestCount);
      input_left_ -= stream_.avail_in;
    }
    size_t step = room - *produced < kStep ? room - *produced : kStep;
    stream_.next_out = output + *produced;
    stream_.avail_out = uInt(step);
    uInt input_before = stream_.avail_in;
    int ret = call_foreign(inflate, &stream_, Z_SYNC_FLUSH);
    size_t done = step - stream_.avail_out;
    *produced += done;
    schedule();
    if (ret != Z_OK) return ret;
    if (*produced == room) return Z_OK;
    // Neither input nor output has moved, so another round would get no further.
    if (!done && stream_.avail_in == input_before) return Z_BUF_ERROR;
  }
}

}  // namespace tarn
