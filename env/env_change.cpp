// Changing a variable, for the program itself and for the commands.
#include <cstring>

#include "arch/global_data.h"
#include "common/text/format.h"
#include "env/env.h"
#include "env/env_table.h"
#include "lib/error_codes.h"

namespace tarn {

static int env_id = 1;

int env_get_id() { return env_id; }

int env_delete(const char *name, int env_flag) {
  ++env_id;
  return hdelete_r(name, &env_htab, env_flag);
}

int env_change(const char *name, const char *value, int env_flag) {
  if (strchr(name, '=')) {
    printf("## Error: illegal character '='in variable name \"%s\"\n", name);
    return 1;
  }
  if (!value) {
    int err = env_delete(name, env_flag);
    return err && err != -ENOENT ? 1 : 0;
  }
  ++env_id;
  env_entry *entry;
  env_entry item{.key = const_cast<char *>(name), .data = const_cast<char *>(value)};
  if (hsearch_r(item, ENV_ENTER, &entry, &env_htab, env_flag)) return 0;
  printf("## Error inserting \"%s\" variable, errno=%d\n", name, env_errno);
  return 1;
}

int env_set(const char *varname, const char *varvalue) {
  if (!(gd->flags & GD_FLG_ENV_READY)) return 1;
  return env_change(varname, varvalue && *varvalue ? varvalue : nullptr, HF_PROGRAMMATIC);
}

int env_set_ulong(const char *varname, ulong value) { return env_set(varname, simple_itoa(value)); }

int env_set_hex(const char *varname, ulong value) {
  char text[17];
  snprintf(text, sizeof text, "%lx", value);
  return env_set(varname, text);
}

}  // namespace tarn
