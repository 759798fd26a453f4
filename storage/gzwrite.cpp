// Decompresses a gzip file in memory directly to a block device.
#include "storage/gzwrite.h"

#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/decompress/inflate_stream.h"
#include "common/dma/dma.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "drivers/block/blk.h"
#include "drivers/block/partitions/part.h"
#include "lib/bytes.h"
#include "storage/place.h"

namespace tarn {
namespace {

struct GzipTrailer {
  le32 crc, size;
};

// Writes the contents of one gzip file to a storage::Place.
class GzipWriter {
 public:
  GzipWriter(storage::Place &place, u64 expected) : place_{place}, expected_{expected} {}

  int run(const u8 *data, u64 length, size_t buffer_size, const GzipTrailer &trailer);

 private:
  bool write_all(InflateStream &stream, u8 *buffer, size_t buffer_size);
  bool write_buffer(const u8 *buffer, size_t length);

  storage::Place &place_;
  u64 expected_;
  u64 total_ = 0;
  u32 crc_ = 0;
  uint buffers_ = 0;
};

bool GzipWriter::write_buffer(const u8 *buffer, size_t length) {
  // Don't write beyond the expected size: other data may follow on the device.
  if (total_ + length > expected_) return false;
  crc_ = crc32(crc_, buffer, uint(length));
  u64 offset = total_;
  total_ += length;
  if (buffers_++ % 4 == 0) printf("%lu/%lu\r", ulong(total_), ulong(expected_));
  if (place_.write(offset, bytes_at(buffer, length))) return false;
  if (ctrlc()) {
    puts("abort\n");
    return false;
  }
  schedule();
  return true;
}

bool GzipWriter::write_all(InflateStream &stream, u8 *buffer, size_t buffer_size) {
  for (;;) {
    size_t produced;
    int ret = stream.decode(buffer, buffer_size, &produced);
    if (produced && !write_buffer(buffer, produced)) return false;
    if (ret == Z_STREAM_END) return true;
    if (ret == Z_BUF_ERROR && !stream.input_left()) {
      printf("%s: weird termination with result %d\n", "gzwrite", 0);
      return false;
    }
    if (ret != Z_OK) return inflate_failed(ret), false;
  }
}

int GzipWriter::run(const u8 *data, u64 length, size_t buffer_size, const GzipTrailer &trailer) {
  puts("\n");
  InflateStream stream;
  if (int ret = stream.begin(data, length); ret != Z_OK) {
    printf("Error: inflateInit2() returned %d\n", ret);
    return -1;
  }
  HeapPtr<u8> buffer = dma_buffer(buffer_size);
  if (!buffer) return puts("Out of memory\n"), -1;

  bool whole = write_all(stream, buffer.get(), buffer_size) && total_ == expected_ && crc_ == trailer.crc;
  if (!whole)
    printf("\n\tuncompressed %lu of %lu\n\tcrcs == 0x%08x/0x%08x\n", ulong(total_), ulong(expected_), u32{trailer.crc},
           crc_);
  else printf("\n\t%lu bytes, crc 0x%08x\n", ulong(expected_), crc_);
  return whole ? 0 : -1;
}

}  // namespace

int gzwrite(const u8 *src, ulong len, blk_desc *dev, ulong szwritebuf, u64 startoffs, u64 szexpected) {
  if (!szwritebuf || szwritebuf % dev->blksz) {
    printf("%s: size %lu not a multiple of %lu\n", "gzwrite", szwritebuf, dev->blksz);
    return -1;
  }
  if (startoffs % dev->blksz) {
    printf("%s: start offset %lu not a multiple of %lu\n", "gzwrite", ulong(startoffs), dev->blksz);
    return -1;
  }
  size_t offset = 0;
  GzipHeaderError error = skip_gzip_header(src, len, &offset);
  if (error == GzipHeaderError::bad) {
    puts("Error: Bad gzipped data\n");
    return -1;
  }
  if (error != GzipHeaderError::none || len < offset + sizeof(GzipTrailer) + 1) {
    puts("Error: gunzip out of data in header");
    return -1;
  }

  GzipTrailer trailer;
  memcpy(&trailer, src + len - sizeof trailer, sizeof trailer);
  if (!szexpected) {
    szexpected = trailer.size;
  } else if (u32(szexpected) != trailer.size) {
    printf("size of %lx doesn't match trailer low bits %x\n", ulong(szexpected), u32{trailer.size});
    return -1;
  }
  lbaint_t start = std::min(lbaint_t(startoffs / dev->blksz), dev->lba);
  storage::DiskArea area{dev, start, dev->lba - start};
  if (area.begin(szexpected)) {
    printf("%s: uncompressed size %lu exceeds device size\n", "gzwrite", ulong(szexpected));
    return -1;
  }
  int ret = GzipWriter{area, szexpected}.run(src + offset, len - offset, szwritebuf, trailer);
  part_changed(dev, start, (szexpected + dev->blksz - 1) / dev->blksz);
  return ret;
}

}  // namespace tarn
