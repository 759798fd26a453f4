// Access to the variables, before relocation in a stored block and afterwards in the table.
#include <algorithm>
#include <cstring>

#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "common/text/net_address.h"
#include "common/time/cyclic.h"
#include "env/env.h"
#include "env/env_attributes.h"
#include "lib/error_codes.h"

namespace tarn {

// Has no slots at first, so searches fail until an import or hcreate_r makes them.
constinit hsearch_data env_htab = {.change_ok = env_flags_validate};

namespace {

// The value in a text "name=value", null when it is another variable's.
const char *value_after_name(const char *text, const char *name) {
  size_t length = strlen(name);
  // Testing for '=' keeps "eth" from matching "ethaddr=...".
  return !strncmp(text, name, length) && text[length] == '=' ? text + length + 1 : nullptr;
}

}  // namespace

env_entry *env_find(const char *name) {
  env_entry *entry;
  return hsearch_r({.key = const_cast<char *>(name)}, ENV_FIND, &entry, &env_htab, 0) ? entry : nullptr;
}

// The result is borrowed. Once the table is ready it points into the entry and lasts until that
// variable changes; before that it is gd->env_buf, which the next call overwrites and which may
// hold a shortened value.
char *env_get(const char *name) {
  if (gd->flags & GD_FLG_ENV_READY) {
    schedule();
    const env_entry *entry = env_find(name);
    return entry ? entry->data : nullptr;
  }
  return env_get_f(name, gd->env_buf, sizeof gd->env_buf) >= 0 ? gd->env_buf : nullptr;
}

int env_get_f(const char *name, char *buf, unsigned len) {
  const char *env = gd->env_valid == ENV_INVALID ? default_environment : reinterpret_cast<const char *>(gd->env_addr);
  return env_get_from_linear(env, name, buf, len);
}

// Returns the full length of the value even when it didn't fit, or -1 when the name isn't found.
// With a len of 4, "abcdef" leaves "abc" in the buffer and returns 6.
int env_get_from_linear(const char *env, const char *name, char *buf, unsigned len) {
  if (!name || !*name) return -1;
  for (const char *text = env; *text;) {
    size_t length = strnlen(text, env + ENV_SIZE - text);
    // A string whose zero byte isn't within ENV_SIZE is cut off, and the search gives up.
    if (text + length >= env + ENV_SIZE) return -1;
    if (const char *value = value_after_name(text, name)) {
      size_t size = text + length - value;
      memcpy(buf, value, std::min<size_t>(len, size + 1));
      if (size >= len) {
        if (len) buf[len - 1] = '\0';
        printf("env_buf [%u bytes] too small for value of \"%s\"\n", len, name);
      }
      return size;
    }
    text += length + 1;
    if (text >= env + ENV_SIZE) return -1;
  }
  return -1;
}

ulong env_get_ulong(const char *name, int base, ulong default_val) {
  const char *value = env_get(name);
  return value ? simple_strtoul(value, nullptr, base) : default_val;
}

ulong env_get_hex(const char *varname, ulong default_val) {
  const char *value = env_get(varname);
  if (!value) return default_val;
  char *end;
  ulong number = hextoul(value, &end);
  // Nothing was parsed, so a value that doesn't begin with a number counts as missing.
  return end == value ? default_val : number;
}

int env_get_yesno(const char *var) {
  const char *value = env_get(var);
  if (!value) return -1;
  // Only the first character counts. The test of *value is needed because strchr also finds the
  // closing zero, which would turn an empty value into a yes.
  return *value && strchr("1yYtT", *value) ? 1 : 0;
}

bool env_get_autostart() { return env_get_yesno("autostart") == 1; }

const char *env_get_default(const char *name) {
  const char *found = nullptr;  // a later value replaces an earlier one
  for (const char *text = default_environment; *text; text += strlen(text) + 1) {
    if (const char *value = value_after_name(text, name)) found = value;
  }
  return found;
}

char *from_env(const char *envvar) {
  char *value = env_get(envvar);
  if (!value) printf("missing environment variable: %s\n", envvar);
  return value;
}

int eth_env_get_enetaddr(const char *name, u8 *enetaddr) {
  string_to_enetaddr(env_get(name), enetaddr);
  return is_valid_ethaddr(enetaddr);
}

int eth_env_set_enetaddr(const char *name, const u8 *enetaddr) {
  u8 present[ARP_HLEN];
  // A valid address that is already set is never replaced.
  if (eth_env_get_enetaddr(name, present)) return -EEXIST;
  // Six pairs of digits, five colons and the zero byte.
  char text[18];
  snprintf(text, sizeof text, "%pM", enetaddr);
  return env_set(name, text);
}

void print_variable(const char *name, const char *value) {
  for (const char *part : {name, "=", value, "\n"}) puts(part);
}

int env_complete(char *var, int maxv, char *cmdv[], int bufsz, char *buf, bool dollar_comp) {
  cmdv[0] = nullptr;
  if (dollar_comp) {
    // Accepts "$", "${" and "${pre", but not "$pre". What remains in var is the prefix to look
    // for.
    if (*var++ != '$') return 0;
    if (*var && *var++ != '{') return 0;
  }
  int found = 0, index = 0;
  bool complete = true;
  env_entry *entry;
  while ((index = hmatch_r(var, index, &entry, &env_htab))) {
    // The 3 is for "${" and "}": "ethaddr" needs 11 bytes with them and 8 without.
    int size = strlen(entry->key) + 1 + (dollar_comp ? 3 : 0);
    // Two places stay free for the dots and the closing null, so maxv must be at least 2.
    if (found >= maxv - 2 || size > bufsz) {
      complete = false;
      break;
    }
    snprintf(buf, size, runtime_format(dollar_comp ? "${%s}" : "%s"), entry->key);
    cmdv[found++] = buf;
    buf += size;
    bufsz -= size;
  }
  std::sort(cmdv, cmdv + found, [](const char *a, const char *b) { return strcmp(a, b) < 0; });
  // Added after sorting, as the dots would otherwise come before the names.
  if (!complete) cmdv[found++] = const_cast<char *>(dollar_comp ? "${...}" : "...");
  cmdv[found] = nullptr;
  return found;
}

}  // namespace tarn
