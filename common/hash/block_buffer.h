// What all digests have in common: a message is cut into blocks, of 64 bytes for most, and its last block ends with the
// length of the message in bits.
#pragma once

#include <algorithm>
#include <cstring>

#include "lib/bytes.h"

namespace tarn {

constexpr size_t kDigestBlock = 64;

// `take_blocks(data, count)` receives whole blocks; `buffer` keeps what does not fill one yet.
template <size_t kBlock, class TakeBlocks>
void feed_blocks(u64 &total, u8 (&buffer)[kBlock], const u8 *input, size_t length, TakeBlocks take_blocks) {
  if (!length) return;
  size_t filled = total % kBlock;
  total += length;
  if (filled) {
    size_t part = std::min(length, kBlock - filled);
    memcpy(buffer + filled, input, part);
    if (filled + part < kBlock) return;
    take_blocks(buffer, 1);
    input += part;
    length -= part;
  }
  if (size_t count = length / kBlock) take_blocks(input, count);
  if (size_t rest = length % kBlock) memcpy(buffer, input + length - rest, rest);
}

// Adds the padding and the length of the message in bits. `Length` is the type in which the digest stores this length.
template <class Length, size_t kBlock, class TakeBlocks>
void finish_blocks(u64 &total, u8 (&buffer)[kBlock], TakeBlocks take_blocks) {
  static constexpr u8 padding[kBlock] = {0x80};
  Length bits = total * 8;
  size_t filled = total % kBlock, end = kBlock - sizeof bits;
  feed_blocks(total, buffer, padding, (filled < end ? end : end + kBlock) - filled, take_blocks);
  feed_blocks(total, buffer, reinterpret_cast<const u8 *>(&bits), sizeof bits, take_blocks);
}

// A digest is the words of the state in the byte order of `Word`.
template <class Word, class Int, size_t count>
void store_state(const Int (&state)[count], u8 *output) {
  for (size_t i = 0; i < count; i++) {
    Word word = state[i];
    memcpy(output + i * sizeof word, &word, sizeof word);
  }
}

}  // namespace tarn
