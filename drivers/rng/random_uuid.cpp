// New UUIDs, seeded by the random number generator when there is one.
#include "drivers/rng/random_uuid.h"

#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "drivers/core/uclass.h"
#include "drivers/rng/rng.h"
#include "lib/random.h"

namespace tarn {

static uint random_seed() {
  uint seed = 0;
  udevice *dev;
  if (!uclass_get_device(UCLASS_RNG, 0, &dev) && dm_rng_read(dev, &seed, sizeof seed)) seed = 0;
  return seed ? seed : uint(get_ticks()) + rand();
}

void gen_rand_uuid(u8 *binary) {
  srand(random_seed());
  for (int i = 0; i < UUID_BIN_LEN; i += 4) {
    uint word = rand();
    memcpy(binary + i, &word, sizeof word);
  }
  binary[6] = 0x40 | (binary[6] & 0x0f);  // version 4
  binary[8] = 0x80 | (binary[8] & 0x3f);  // the standard's variant
}

void gen_rand_uuid_str(char *text, int format) {
  u8 binary[UUID_BIN_LEN];
  gen_rand_uuid(binary);
  uuid_bin_to_str(binary, text, format);
}

}  // namespace tarn
