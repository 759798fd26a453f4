// Xorshift with 32 bits of state.
#include "lib/random.h"

namespace tarn {

static uint state = 1;

uint rand_r(uint *seed) {
  *seed ^= *seed << 13;
  *seed ^= *seed >> 17;
  *seed ^= *seed << 5;
  return *seed;
}

uint rand() { return rand_r(&state); }
void srand(uint seed) { state = seed; }

}  // namespace tarn
