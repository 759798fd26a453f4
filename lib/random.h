// A small pseudo-random generator. Not for secrets.
#pragma once

#include "lib/types.h"

namespace tarn {

uint rand();
void srand(uint seed);
uint rand_r(uint *seed);

}  // namespace tarn
