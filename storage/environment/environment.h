// The stored environment: loading and saving it, the default one, and the media that keep it.
#pragma once

#include "board/environment_location.h"
#include "env/env.h"
#include "lib/containers/linker_list.h"

namespace tarn {

void env_set_default(const char *s, int flags);
[[nodiscard]] int env_set_default_vars(int nvars, char *const vars[], int flags);
[[nodiscard]] int env_import(const char *buf, int check, int flags);
[[nodiscard]] int env_check_redund(const char *buf1, int buf1_read_fail, const char *buf2, int buf2_read_fail);
[[nodiscard]] int env_import_redund(const char *buf1, int buf1_read_fail, const char *buf2, int buf2_read_fail,
                                    int flags);
[[nodiscard]] int env_export(environment_s *env_out);

// A storage back-end; every hook may be null.
struct env_driver {
  const char *name;
  env_location location;
  int (*load)();
  int (*save)();
  int (*erase)();
  int (*init)();
};
LINKER_LIST(env_driver, env_driver)
#define ENV_DRIVER(entry) LINKER_LIST_ENTRY(::tarn::env_driver, env_driver, entry)

const env_driver *env_driver_lookup(env_operation op, int prio);

// At start-up, env_init() prepares the back-ends before relocation, and env_relocate() loads the variables afterwards.
[[nodiscard]] int env_init();
void env_relocate();
[[nodiscard]] int env_load();
[[nodiscard]] int env_save();
[[nodiscard]] int env_erase();

}  // namespace tarn
