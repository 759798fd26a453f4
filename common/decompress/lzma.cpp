// LZMA streams. The output itself serves as the dictionary: liblzma would need one of its own, of up to 64 MiB. The
// LZMA SDK's decoder wouldn't, but Debian 13 has no package of it any more.
#include <algorithm>

#include "common/decompress/decompress.h"
#include "common/heap/owner.h"
#include "common/time/cyclic.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

// The codes of the LZMA SDK.
enum Result { kDone = 0, kDamaged = 1, kNoMemory = 2, kUnsupported = 4, kInputEnds = 6, kOutputFull = 7 };

struct LzmaHeader {
  u8 properties;  // (position bits * 5 + literal position bits) * 9 + previous byte's bits
  le32 dictionary_size;
  le64 size;
  u8 zero;  // the first byte of the data
};
static_assert(sizeof(LzmaHeader) == 14);
constexpr u64 kUnknownSize = ~0ull;
constexpr u32 kSmallestDictionary = 4 * KiB;
constexpr u32 kEndMark = ~0u;  // in place of a distance

// The probability that a bit is 0, in units of 1/2048. Each context in which a bit can occur has its own, which adapts
// to the bits decoded there.
using Probability = u16;
constexpr uint kEven = 1024, kCertain = 2048;

// A range decoder. The data is one long number, which lies in a known range. This range is divided in proportion to the
// probabilities of the next bit, and the part that contains the number gives the bit. Everything is inlined to keep the
// state in registers.
class BitDecoder {
 public:
  explicit BitDecoder(ByteView data) : data_{data} {
    for (int i = 0; i < 4; i++) take_byte();
  }
  bool is_starved() const { return taken_ > data_.size(); }
  bool is_at_end() const { return !number_; }  // complete streams end with 0

  [[gnu::always_inline]] bool bit(Probability &zero) {
    const u32 part = range_ / kCertain * zero;
    const bool one = number_ >= part;
    if (one) {
      number_ -= part;
      range_ -= part;
      zero -= zero / 32;
    } else {
      range_ = part;
      zero += (kCertain - zero) / 32;
    }
    refill();
    return one;
  }
  [[gnu::always_inline]] bool even_bit() {
    range_ /= 2;
    const bool one = number_ >= range_;
    if (one) number_ -= range_;
    refill();
    return one;
  }
  // Decodes a number, starting with its highest bit. The context of each bit depends on the bits before it.
  [[gnu::always_inline]] uint bits(uint count, Probability *probabilities) {
    uint context = 1;
#pragma GCC unroll 8
    for (uint i = 0; i < count; i++) context = context << 1 | bit(probabilities[context]);
    return context - (1 << count);
  }
  [[gnu::always_inline]] uint bits_from_lowest(uint count, Probability *probabilities) {
    uint value = 0;
    for (uint i = 0, context = 1; i < count; i++) {
      const bool one = bit(probabilities[context]);
      context = context << 1 | one;
      value |= one << i;
    }
    return value;
  }

 private:
  [[gnu::always_inline]] void refill() {
    if (range_ >> 24) return;
    range_ <<= 8;
    take_byte();
  }
  [[gnu::always_inline]] void take_byte() {
    number_ <<= 8;
    if (taken_ < data_.size()) number_ |= u8(data_[taken_]);
    taken_++;
  }

  ByteView data_;
  size_t taken_ = 0;
  u32 range_ = ~0u, number_ = 0;
};

// The state depends on the types of the last symbols: below 7, the last one was a literal, otherwise a match.
constexpr uint kStates = 12, kFirstAfterMatch = 7;
constexpr uint kPositions = 16;

struct LengthProbabilities {
  Probability not_short, not_medium;
  Probability short_ones[kPositions][8], medium_ones[kPositions][8], long_ones[256];
};

struct Probabilities {
  Probability match[kStates][kPositions], repeated[kStates], not_latest[kStates], not_second[kStates],
      not_third[kStates], not_single[kStates][kPositions];
  LengthProbabilities new_lengths, repeated_lengths;
  Probability slots[4][64], middle_bits[115], lowest_bits[16];
  Probability literals[][0x300];
};

// Decodes a literal that follows a match. It usually differs from the byte that would have continued the match, so the
// bits up to the first different one have contexts of their own.
[[gnu::always_inline]] inline uint decode_other_than(uint expected, BitDecoder &in, Probability *probabilities) {
  uint context = 1, table = 0x100;
  while (context < 0x100) {
    expected <<= 1;
    const uint expected_bit = expected & table;
    const bool one = in.bit(probabilities[table + expected_bit + context]);
    context = context << 1 | one;
    table &= one ? expected_bit : ~expected_bit;
  }
  return context;
}

[[gnu::always_inline]] inline uint decode_length(BitDecoder &in, LengthProbabilities &probabilities, uint position) {
  if (!in.bit(probabilities.not_short)) return 2 + in.bits(3, probabilities.short_ones[position]);
  if (!in.bit(probabilities.not_medium)) return 10 + in.bits(3, probabilities.medium_ones[position]);
  return 18 + in.bits(8, probabilities.long_ones);
}

// Returns the distance minus 1. The slot gives its two highest bits, and the number of bits after them.
[[gnu::always_inline]] inline u32 decode_distance(BitDecoder &in, Probabilities &probabilities, uint length) {
  const uint slot = in.bits(6, probabilities.slots[std::min(length, 5u) - 2]);
  if (slot < 4) return slot;
  const uint low_bits = slot / 2 - 1;
  u32 distance = 2 | slot % 2;
  if (slot < 14) {
    distance <<= low_bits;
    return distance + in.bits_from_lowest(low_bits, probabilities.middle_bits + distance - slot);
  }
  for (uint i = 4; i < low_bits; i++) distance = distance << 1 | in.even_bit();
  return distance << 4 | in.bits_from_lowest(4, probabilities.lowest_bits);
}

int decode(const LzmaHeader &header, Probabilities &probabilities, ByteView data, u8 *out, size_t room,
           size_t *produced) {
  constexpr size_t kStep = 1 * MiB;  // output between two calls of schedule()
  const uint previous_bits = header.properties % 9;
  const uint literal_mask = (1 << header.properties / 9 % 5) - 1, position_mask = (1 << header.properties / 45) - 1;
  const u32 dictionary_size = std::max<u32>(header.dictionary_size, kSmallestDictionary);
  BitDecoder in{data};
  u32 distances[4] = {};  // of the last matches, minus 1, the latest first
  uint state = 0;
  size_t at = 0, pause = 0;
  auto end = [&](Result result) {
    *produced = at;
    return in.is_starved() ? kInputEnds : result;
  };

  for (;;) {
    if (at >= pause) {
      schedule();
      if (at == room && in.is_at_end()) return end(kDone);
      pause = std::min(room, at + kStep);
    }
    const uint position = at & position_mask;
    if (!in.bit(probabilities.match[state][position])) {
      const uint previous = at ? out[at - 1] : 0;
      Probability *contexts =
          probabilities.literals[(at & literal_mask) << previous_bits | previous >> (8 - previous_bits)];
      const uint literal =
          state < kFirstAfterMatch ? in.bits(8, contexts) : decode_other_than(out[at - distances[0] - 1], in, contexts);
      if (at == room || in.is_starved()) return end(kDamaged);
      out[at++] = u8(literal);
      state = state < 4 ? 0 : state < 10 ? state - 3 : state - 6;
      continue;
    }

    const bool repeated = in.bit(probabilities.repeated[state]);
    uint chosen = 3;  // index of the distance; a new one replaces the oldest
    bool single = false;
    if (repeated) {
      if (!in.bit(probabilities.not_latest[state])) chosen = 0;
      else if (!in.bit(probabilities.not_second[state])) chosen = 1;
      else if (!in.bit(probabilities.not_third[state])) chosen = 2;
      single = !chosen && !in.bit(probabilities.not_single[state][position]);
    }
    LengthProbabilities &lengths = repeated ? probabilities.repeated_lengths : probabilities.new_lengths;
    const uint length = single ? 1 : decode_length(in, lengths, position);
    const u32 distance = repeated ? distances[chosen] : decode_distance(in, probabilities, length);
    for (uint i = 3; i; i--) {  // faster than a loop that starts at `chosen`
      if (i <= chosen) distances[i] = distances[i - 1];
    }
    distances[0] = distance;
    state = state < kFirstAfterMatch ? 7 + repeated + single : 10 + repeated;

    if (distance >= std::min<size_t>(at, dictionary_size) || in.is_starved())
      return end(distance == kEndMark && in.is_at_end() ? kDone : kDamaged);
    const size_t wanted = at + length;
    for (const size_t stop = std::min(wanted, room); at < stop; at++) out[at] = out[at - distance - 1];
    if (at < wanted) return end(kDamaged);
  }
}

}  // namespace

int lzmaBuffToBuffDecompress(u8 *out_stream, size_t *uncompressed_size, const u8 *in_stream, size_t length) {
  Reader in{bytes_at(in_stream, within_memory(in_stream, length))};
  auto header = in.take<LzmaHeader>();
  if (!header) return kInputEnds;
  size_t room = within_memory(out_stream, *uncompressed_size);
  if (header->size != kUnknownSize) {
    if (header->size > room) return kOutputFull;
    room = header->size;
  }
  *uncompressed_size = 0;
  if (header->properties >= 9 * 5 * 5) return kUnsupported;
  if (header->zero) return kDamaged;

  const uint literal_bits = header->properties % 9 + header->properties / 9 % 5;
  const size_t count =
      (sizeof(Probabilities) + (sizeof *Probabilities::literals << literal_bits)) / sizeof(Probability);
  HeapPtr<Probability> memory{static_cast<Probability *>(malloc(count * sizeof(Probability)))};
  if (!memory) return kNoMemory;
  std::fill_n(memory.get(), count, kEven);
  return decode(*header, *reinterpret_cast<Probabilities *>(memory.get()), in.rest(), out_stream, room,
                uncompressed_size);
}

}  // namespace tarn
