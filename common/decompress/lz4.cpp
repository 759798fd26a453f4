// LZ4 frames of independent blocks.
#include <algorithm>

#include <lz4.h>

#include "arch/foreign_call.h"
#include "common/decompress/decompress.h"
#include "common/heap/owner.h"
#include "common/time/cyclic.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kMagic = 0x184d2204;
constexpr u8 kVersionMask = 0xc0, kVersion = 0x40, kIndependentBlocks = 0x20, kBlockChecksums = 0x10,
             kContentSize = 0x08, kReservedFlags = 0x03;
constexpr u8 kReservedDescriptor = 0x8f;
constexpr u32 kStoredBlock = 1u << 31;
constexpr size_t kLargestInt = 0x7fffffff;

struct FrameHeader {
  le32 magic;
  u8 flags, descriptor;
};

int check_header(const FrameHeader &header) {
  if (header.magic != kMagic || (header.flags & kVersionMask) != kVersion) return -EPROTONOSUPPORT;
  if (header.flags & kReservedFlags || header.descriptor & kReservedDescriptor) return -EINVAL;
  return header.flags & kIndependentBlocks ? 0 : -EPROTONOSUPPORT;
}

size_t largest_block(const FrameHeader &header) { return size_t{256} << 2 * (header.descriptor >> 4); }

// Whether at most one more block follows.
bool is_near_end(Reader in, size_t checksum) {
  for (int blocks = 0; blocks < 2; blocks++) {
    auto block = in.skip(checksum) ? in.take<le32>() : std::nullopt;
    if (!block || !*block || !in.skip(*block & ~kStoredBlock)) return true;
  }
  return false;
}

int unpack(ByteView packed, char *to, size_t room) {
  return call_foreign(LZ4_decompress_safe, reinterpret_cast<const char *>(packed.data()), to, int(packed.size()),
                      int(std::min(room, kLargestInt)));
}

// Decompresses one of the last blocks through another buffer: the decoder may also overwrite some bytes after its
// output, where other data may be. Earlier blocks don't need this: the next ones replace these bytes. Returns a
// negative number on errors, including output that doesn't fit.
int unpack_through_buffer(ByteView packed, char *to, size_t room) {
  HeapPtr<char> aside{static_cast<char *>(malloc(room))};
  const int size = aside ? unpack(packed, aside.get(), room) : -1;
  if (size > 0) memcpy(to, aside.get(), size_t(size));
  return size;
}

}  // namespace

int ulz4fn(const void *src, size_t srcn, void *dst, size_t *dstn) {
  size_t room = *dstn, &produced = *dstn;
  produced = 0;
  Reader in{bytes_at(src, within_memory(src, srcn))};
  auto header = in.take<FrameHeader>();
  if (!header || !in.left()) return -EINVAL;
  if (header->flags & kContentSize && srcn < 15) return -EINVAL;
  if (int ret = check_header(*header)) return ret;
  if (!in.skip((header->flags & kContentSize ? 8 : 0) + 1)) return -EINVAL;

  const size_t checksum = header->flags & kBlockChecksums ? 4 : 0;
  for (;;) {
    auto block = in.take<le32>();
    if (!block) return -EINVAL;
    size_t size = *block & ~kStoredBlock;
    if (!size) return 0;
    auto data = in.take(size);
    if (!data) return -EINVAL;

    schedule();
    char *to = static_cast<char *>(dst) + produced;
    size_t left = room - produced;
    if (*block & kStoredBlock) {
      size_t copied = size < left ? size : left;
      memcpy(to, data->data(), copied);
      produced += copied;
      if (copied < size) return -ENOBUFS;
    } else {
      int ret =
          is_near_end(in, checksum) ? unpack_through_buffer(*data, to, std::min(left, largest_block(*header))) : -1;
      // Also after an error of unpack_through_buffer(), so that `to` gets what can be decompressed.
      if (ret < 0) ret = unpack(*data, to, left);
      if (ret < 0) return -EPROTO;
      produced += ret;
    }
    if (!in.skip(checksum)) return -EINVAL;
  }
}

}  // namespace tarn
