// What MD5, SHA-1 and SHA-256 have in common: a message is cut into 64-byte blocks, and its last block ends with the
// length of the message in bits.
#pragma once

#include <algorithm>
#include <cstring>

#include "lib/bytes.h"

namespace tarn {

constexpr size_t kDigestBlock = 64;

// `take_blocks(data, count)` receives whole blocks; `buffer` keeps what does not fill one yet.
template <class TakeBlocks>
void feed_blocks(u64 &total, u8 (&buffer)[kDigestBlock], const u8 *input, size_t length, TakeBlocks take_blocks) {
  if (!length) return;
  size_t filled = total % kDigestBlock;
  total += length;
  if (filled) {
    size_t part = std::min(length, kDigestBlock - filled);
    memcpy(buffer + filled, input, part);
    if (filled + part < kDigestBlock) return;
    take_blocks(buffer, 1);
    input += part;
    length -= part;
  }
  if (size_t count = length / kDigestBlock) take_blocks(input, count);
  if (size_t rest = length % kDigestBlock) memcpy(buffer, input + length - rest, rest);
}

// `Length` is the 64-bit integer type in the byte order of the digest.
template <class Length, class TakeBlocks>
void finish_blocks(u64 &total, u8 (&buffer)[kDigestBlock], TakeBlocks take_blocks) {
  static constexpr u8 padding[kDigestBlock] = {0x80};
  Length bits = total * 8;
  size_t filled = total % kDigestBlock, end = kDigestBlock - sizeof bits;
  feed_blocks(total, buffer, padding, (filled < end ? end : end + kDigestBlock) - filled, take_blocks);
  feed_blocks(total, buffer, reinterpret_cast<const u8 *>(&bits), sizeof bits, take_blocks);
}

// A digest is the words of the state in the byte order of `Word`.
template <class Word, size_t count>
void store_state(const u32 (&state)[count], u8 *output) {
  for (size_t i = 0; i < count; i++) {
    Word word = state[i];
    memcpy(output + i * sizeof word, &word, sizeof word);
  }
}

}  // namespace tarn
