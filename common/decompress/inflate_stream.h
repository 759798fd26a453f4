// Decodes a raw deflate stream with zlib. Functions that zlib calls can't use the heap, because zlib may have changed
// x18, which holds the address of the global data. So the memory for zlib is allocated beforehand.
#pragma once

#include <zlib.h>

#include "common/heap/owner.h"
#include "lib/types.h"

namespace tarn {

class InflateStream {
 public:
  // Returns zlib's codes: Z_OK if the stream is ready.
  [[nodiscard]] int begin(const u8 *input, u64 length);
  ~InflateStream();

  // Decodes into `output` until it is full, the stream ends or an error occurs.
  [[nodiscard]] int decode(u8 *output, size_t room, size_t *produced);
  u64 input_left() const { return input_left_ + stream_.avail_in; }

 private:
  static voidpf allocate(voidpf self, uInt items, uInt size);
  static void release(voidpf, voidpf) {}

  z_stream stream_{};
  HeapPtr<u8> memory_;
  size_t memory_used_ = 0;
  u64 input_left_ = 0;  // input beyond what the stream's 32-bit counter covers
  bool ready_ = false;
};

// Finds the start of the deflate data in a gzip file.
enum class GzipHeaderError { none, bad, too_short };
GzipHeaderError skip_gzip_header(const u8 *data, ulong length, size_t *offset);

// Reports a result of `decode` that is an error, and returns -1.
int inflate_failed(int ret);

}  // namespace tarn
