// The rounds that SHA-256 and SHA-512 share. They differ in the size of their words, in the number of rounds and in how
// far the words are rotated.
#pragma once

#include "lib/bytes.h"

namespace tarn {

template <class Rules>
void sha2_blocks(typename Rules::Word *state, const u8 *blocks, size_t count) {
  using Word = typename Rules::Word;
  for (; count; count--, blocks += 16 * sizeof(Word)) {
    auto *input = reinterpret_cast<const typename Rules::Stored *>(blocks);
    Word w[16];
    Word a = state[0], b = state[1], c = state[2], d = state[3];
    Word e = state[4], f = state[5], g = state[6], h = state[7];
#pragma GCC unroll 8
    for (uint i = 0; i < Rules::kRounds; i++) {
      // Each word of the schedule depends only on the sixteen before it.
      if (i < 16) w[i] = input[i];
      else w[i % 16] += Rules::early(w[(i + 1) % 16]) + w[(i + 9) % 16] + Rules::late(w[(i + 14) % 16]);
      Word first = h + Rules::first(e) + (g ^ (e & (f ^ g))) + Rules::kConstants[i] + w[i % 16];
      Word second = Rules::second(a) + ((a & b) | (c & (a | b)));
      h = g;
      g = f;
      f = e;
      e = d + first;
      d = c;
      c = b;
      b = a;
      a = first + second;
    }
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
    state[4] += e;
    state[5] += f;
    state[6] += g;
    state[7] += h;
  }
}

}  // namespace tarn
