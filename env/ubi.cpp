// The environment on an UBI volume.
#include "drivers/mtd/ubi/ubi.h"

#include "env/env.h"
#include "lib/error_codes.h"
#include "lib/text/format.h"

namespace tarn {
namespace {

int env_ubi_load() {
  constexpr const char *kPartition = "UBI";
  // There is no raw flash yet: this always fails.
  if (ubi_part(kPartition, nullptr)) printf("\n** Cannot find mtd partition \"%s\"\n", kPartition);
  env_set_default(nullptr, 0);
  return -EIO;
}

}  // namespace

ENV_DRIVER(ubi) = {.name = "UBI", .location = ENVL_UBI, .load = env_ubi_load};

}  // namespace tarn
