/*
 * Empties the global variable table and marks it ready while the object lives; earlier variables
 * are not brought back afterwards.
 */
#include "empty_environment.h"

#include "arch/global_data.h"
#include "env/env.h"
#include "env/env_table.h"

namespace tarn {

EmptyEnvironment::EmptyEnvironment() {
  hdestroy_r(&env_htab);
  (void)himport_r(&env_htab, "", 0, '\0', 0, 0, 0, nullptr);
  gd->flags |= GD_FLG_ENV_READY;
}

EmptyEnvironment::~EmptyEnvironment() {
  hdestroy_r(&env_htab);
  gd->flags &= ~GD_FLG_ENV_READY;
}

}  // namespace tarn
