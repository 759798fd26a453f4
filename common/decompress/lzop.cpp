// lzop files: a header, then blocks that are compressed or stored.
#include <lzo/lzo1x.h>

#include "arch/foreign_call.h"
#include "common/decompress/decompress.h"
#include "common/time/cyclic.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

constexpr u8 kMagic[] = {0x89, 'L', 'Z', 'O', 0x00, '\r', '\n', 0x1a, '\n'};
constexpr u16 kVersionWithLevel = 0x0940;
constexpr u32 kFilterFlag = 0x800;

// Moves `in` to the first block. Newer versions have 1 more byte before the flags and 4 more after
// them, and the filter flag adds 4. With an empty name and no filter, the header takes 33 bytes,
// or 38 in newer versions.
bool skip_header(Reader &in) {
  if (!in.skip(sizeof kMagic)) return false;
  auto version = in.take<be16>();
  if (!version || !in.skip(2 + 2 + 1)) return false;
  bool newer = *version >= kVersionWithLevel;
  if (newer && !in.skip(1)) return false;
  auto flags = in.take<be32>();
  if (!flags || (*flags & kFilterFlag && !in.skip(4))) return false;
  if (!in.skip(4 + 4 + (newer ? 4 : 0))) return false;
  auto name_length = in.take<u8>();
  return name_length && in.skip(*name_length + 4);
}

}  // namespace

// Reads nine bytes without knowing the length, so the caller must make sure that they exist, as
// lzop_decompress() does.
bool lzop_is_valid_header(const u8 *src) { return !memcmp(src, kMagic, sizeof kMagic); }

int lzop_decompress(const u8 *src, size_t src_len, u8 *dst, size_t *dst_len) {
  size_t room = *dst_len, produced = 0;
  // Reports the output so far along with the error, so that the caller can tell how much of `dst`
  // was filled.
  auto failed = [&](int error) {
    *dst_len = produced;
    return error;
  };
  if (src_len < sizeof kMagic || !lzop_is_valid_header(src)) return LZO_E_ERROR;
  Reader in{bytes_at(src, src_len)};
  if (!skip_header(in)) return failed(LZO_E_INPUT_OVERRUN);

  for (;;) {
    auto size = in.take<be32>();
    if (!size) return failed(LZO_E_INPUT_OVERRUN);
    // A block size of 0 ends the file; anything after it is ignored.
    if (!*size) {
      *dst_len = produced;
      return LZO_E_OK;
    }
    auto packed_size = in.take<be32>();
    if (!packed_size || !in.skip(4)) return failed(LZO_E_INPUT_OVERRUN);
    // Packed data is never larger than its block: if compression doesn't help, the block is stored
    // and both sizes are equal.
    if (!*packed_size || *packed_size > *size) return failed(LZO_E_ERROR);
    // `produced` never exceeds `room` here, because each earlier block has passed this check, so
    // the subtraction can't wrap.
    if (*size > room - produced) return failed(LZO_E_OUTPUT_OVERRUN);
    auto data = in.take(*packed_size);
    if (!data) return failed(LZO_E_INPUT_OVERRUN);

    schedule();
    if (*packed_size == *size) {
      memcpy(dst + produced, data->data(), *size);
    } else {
      // Goes in as the space for this block and comes back as the bytes written. If a block fails
      // after 30 bytes with 4096 already produced, 4126 are reported.
      lzo_uint length = *size;
      int ret = call_foreign(lzo1x_decompress_safe, reinterpret_cast<const u8 *>(data->data()), lzo_uint(data->size()),
                             dst + produced, &length, static_cast<void *>(nullptr));
      if (ret != LZO_E_OK) {
        produced += length;
        return failed(ret);
      }
      // A block that comes out shorter than announced would leave a gap before the next one.
      if (length != *size) return failed(LZO_E_ERROR);
    }
    produced += *size;
  }
}

}  // namespace tarn
