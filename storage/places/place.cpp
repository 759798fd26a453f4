// What all places have in common: writing an image in one go, and comparing it afterwards.
#include "storage/place.h"

#include <algorithm>

#include "common/dma/dma.h"
#include "lib/error_codes.h"

namespace tarn::storage {

int Place::write_all(ByteView image) {
  int err = begin(image.size());
  if (!err) err = write(0, image);
  return err ? err : finish(image.size());
}

int Place::verify(u64 offset, ByteView expected) {
  constexpr size_t kPiece = 256 * KiB;
  size_t most = std::min(kPiece, expected.size());
  HeapPtr<std::byte> buffer = dma_buffer<std::byte>(most + 1);
  if (!buffer) return -ENOMEM;
  while (!expected.empty()) {
    ByteSpan piece{buffer.get(), std::min(most, expected.size())};
    s64 done = read(offset, piece);
    if (done < 0) return int(done);
    if (size_t(done) != piece.size() || !std::ranges::equal(piece, expected.first(piece.size()))) return -EILSEQ;
    offset += piece.size();
    expected = expected.subspan(piece.size());
  }
  return 0;
}

}  // namespace tarn::storage
