// The back-end of a board whose boot medium holds no environment: always the default one, never saved.
#include "arch/global_data.h"
#include "env/env.h"
#include "storage/environment/environment.h"

namespace tarn {
namespace {

int env_nowhere_init() {
  gd->env_valid = ENV_INVALID;
  return 0;
}

int env_nowhere_load() {
  env_set_default(nullptr, 0);
  return 0;
}

}  // namespace

ENV_DRIVER(nowhere) = {
    .name = "nowhere",
    .location = ENVL_NOWHERE,
    .load = env_nowhere_load,
    .init = env_nowhere_init,
};

}  // namespace tarn
