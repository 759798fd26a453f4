// The environment on an UBI volume.
#include "ubi.h"

#include "env.h"
#include "error_codes.h"
#include "format.h"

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
