#include "download/fastboot/image_sparse.h"

#include <algorithm>

#include "common/console/console.h"
#include "common/dma/dma.h"
#include "common/text/format.h"
#include "download/fastboot/fastboot.h"

namespace tarn {
namespace {

struct sparse_header {
  static constexpr u32 kMagic = 0xed26ff3a;
  static constexpr u16 kMajorVersion = 1;
  le32 magic;
  le16 major_version, minor_version;
  le16 file_hdr_sz, chunk_hdr_sz;
  le32 blk_sz, total_blks, total_chunks, image_checksum;
};
static_assert(sizeof(sparse_header) == 28);

struct chunk_header {
  le16 chunk_type, reserved1;
  le32 chunk_sz;  // in blocks of the image
  le32 total_sz;  // in bytes, including this header
};
static_assert(sizeof(chunk_header) == 12);

constexpr u16 kRaw = 0xcac1, kFill = 0xcac2, kDontCare = 0xcac3, kCrc32 = 0xcac4;
constexpr u32 kFillBufferSize = 0x80000;
constexpr lbaint_t kBounceBlocks = 16384;

class SparseWriter {
 public:
  SparseWriter(storage::DiskArea &area, ByteView image, char *response)
      : area_{area}, in_{image}, response_{response} {}

  int write(const char *part_name);

 private:
  bool write_chunk();
  bool write_raw(u64 size);
  bool write_fill(u64 size);
  bool skip_checksum();
  bool write_blocks(const void *data, lbaint_t count, const char *complaint, const char *failure);
  bool fits(lbaint_t count);

  // Writes an answer with the error and returns false.
  bool fail(const char *message) {
    fastboot_fail(message, response_);
    return false;
  }
  // The number of bytes in the chunk after its header.
  u64 payload() const { return u64(chunk_.total_sz) - header_.chunk_hdr_sz; }

  storage::DiskArea &area_;
  const u32 block_size_ = area_.unit();
  Reader in_;
  char *response_;
  sparse_header header_;
  chunk_header chunk_;
  lbaint_t block_ = 0;  // next to be written, relative to the start of the area
  u64 bytes_written_ = 0;
};

bool SparseWriter::fits(lbaint_t count) {
  if (block_ <= area_.count() && count <= area_.count() - block_) return true;
  printf("%s: Request would exceed partition size!\n", "write_sparse_image");
  return fail("Request would exceed partition size!");
}

bool SparseWriter::write_blocks(const void *data, lbaint_t count, const char *complaint, const char *failure) {
  const u64 size = count * block_size_;
  if (area_.write(block_ * block_size_, bytes_at(data, size))) {
    printf("%s%llu [0]\n", complaint, u64(area_.start() + block_));
    return fail(failure);
  }
  block_ += count;
  bytes_written_ += size;
  return true;
}

// The data may be unaligned, but disks need buffers that are aligned to cache lines.
bool SparseWriter::write_raw(u64 size) {
  if (payload() != size) return fail("Bogus chunk size for chunk type Raw");
  std::optional<ByteView> data = in_.take(size);
  if (!data) return fail("Bogus chunk size for chunk type Raw");
  lbaint_t count = size / block_size_;
  if (!fits(count)) return false;
  HeapPtr<u8> bounce = dma_buffer(std::min(count, kBounceBlocks) * block_size_);
  if (!bounce) return fail("Malloc failed for: CHUNK_TYPE_RAW");
  while (!data->empty()) {
    size_t piece = std::min(data->size(), size_t(kBounceBlocks * block_size_));
    memcpy(bounce.get(), data->data(), piece);
    if (!write_blocks(bounce.get(), piece / block_size_, "write_sparse_chunk_raw: Write failed, block #",
                      "flash write failure(incomplete)"))
      return false;
    data = data->subspan(piece);
  }
  return true;
}

bool SparseWriter::write_fill(u64 size) {
  std::optional<u32> value = in_.take<u32>();
  if (payload() != sizeof(u32) || !value) return fail("Bogus chunk size for chunk type FILL");
  lbaint_t count = size / block_size_, in_buffer = kFillBufferSize / block_size_;
  HeapPtr<u32> buffer = dma_buffer<u32>(kFillBufferSize / sizeof(u32));
  if (!buffer) return fail("Malloc failed for: CHUNK_TYPE_FILL");
  if (!fits(count)) return false;
  std::fill_n(buffer.get(), kFillBufferSize / sizeof(u32), *value);
  for (lbaint_t piece; count; count -= piece) {
    piece = std::min(count, in_buffer);
    if (!write_blocks(buffer.get(), piece, "write_sparse_image: Write failed, block # ", "flash write failure"))
      return false;
  }
  return true;
}

// The checksum is not verified, and some tools leave it out.
bool SparseWriter::skip_checksum() {
  u64 announced = payload();
  if (announced && announced != sizeof(u32)) return fail("Bogus chunk size for chunk type Dont Care");
  return in_.skip(announced) || fail("sparse image write failure");
}

bool SparseWriter::write_chunk() {
  std::optional<chunk_header> chunk = in_.take<chunk_header>();
  size_t rest_of_header = std::max<size_t>(header_.chunk_hdr_sz, sizeof(chunk_header)) - sizeof(chunk_header);
  if (!chunk || !in_.skip(rest_of_header)) return fail("sparse image write failure");
  chunk_ = *chunk;
  u64 size = u64(chunk_.chunk_sz) * header_.blk_sz;
  switch (chunk_.chunk_type) {
    case kRaw: return write_raw(size);
    case kFill: return write_fill(size);
    case kDontCare: block_ += size / block_size_; return true;
    case kCrc32: return skip_checksum();
    default:
      printf("%s: Unknown chunk type: %x\n", "write_sparse_image", uint(chunk_.chunk_type));
      return fail("Unknown chunk type");
  }
}

int SparseWriter::write(const char *part_name) {
  std::optional<sparse_header> header = in_.take<sparse_header>();
  if (!header || header->file_hdr_sz < sizeof(sparse_header) ||
      !in_.skip(header->file_hdr_sz - sizeof(sparse_header))) {
    fail("sparse image write failure");
    return -1;
  }
  header_ = *header;
  if (!header_.blk_sz || header_.blk_sz % block_size_) {
    printf("%s: Sparse image block size issue [%u]\n", "write_sparse_image", u32(header_.blk_sz));
    fail("sparse image block size issue");
    return -1;
  }
  puts("Flashing Sparse Image\n");
  u64 total_blocks = 0;
  for (u32 chunk = 0; chunk < header_.total_chunks; chunk++) {
    if (!write_chunk()) return -1;
    total_blocks += chunk_.chunk_sz;
  }
  printf("........ wrote %llu bytes to '%s'\n", bytes_written_, part_name);
  if (total_blocks == header_.total_blks) return 0;
  fail("sparse image write failure");
  return -1;
}

}  // namespace

bool is_sparse_image(ByteView image) {
  std::optional<sparse_header> header = Reader{image}.take<sparse_header>();
  return header && header->magic == sparse_header::kMagic && header->major_version == sparse_header::kMajorVersion;
}

int write_sparse_image(storage::DiskArea &area, const char *part_name, ByteView image, char *response) {
  return SparseWriter{area, image, response}.write(part_name);
}

}  // namespace tarn
