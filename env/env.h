// The environment: named text variables that commands, scripts and subsystems share.
#pragma once

#include "env/env_table.h"
#include "lib/bytes.h"

namespace tarn {

// --- Reading and changing variables ---

// The text belongs to the environment and is valid until the variable changes. Before relocation at most 31 characters
// are returned and the next call overwrites them.
char *env_get(const char *name);
env_entry *env_find(const char *name);  // null when unset, or before relocation
int env_get_f(const char *name, char *buf, unsigned len);
[[nodiscard]] int env_get_from_linear(const char *env, const char *name, char *buf, unsigned len);
ulong env_get_ulong(const char *name, int base, ulong default_val);
ulong env_get_hex(const char *varname, ulong default_val);
int env_get_yesno(const char *var);  // -1 when unset
bool env_get_autostart();
const char *env_get_default(const char *name);  // what resetting the variable would give it
char *from_env(const char *envvar);             // as env_get, but complains about a missing variable

int env_set(const char *varname, const char *varvalue);  // null or empty deletes
int env_set_ulong(const char *varname, ulong value);
int env_set_hex(const char *varname, ulong value);

int eth_env_get_enetaddr(const char *name, u8 *enetaddr);  // 1 when a valid address is stored
int eth_env_set_enetaddr(const char *name, const u8 *enetaddr);

void print_variable(const char *name, const char *value);  // as a line "name=value", however long

int env_get_id();  // grows when a variable is set or deleted, but not with imports
int env_complete(char *var, int maxv, char *cmdv[], int bufsz, char *buf, bool dollar_comp);

// Changes a variable with HF_ flags; a null value deletes it. Returns 0, or 1 on failure.
int env_change(const char *name, const char *value, int env_flag);
[[nodiscard]] int env_delete(const char *name, int env_flag);  // -ENOENT: there was none

extern hsearch_data env_htab;

// --- The stored block, the same on every medium ---

constexpr size_t kEnvironmentSize = 8192;

struct environment_s {
  le32 crc;  // over `data`
  u8 flags;  // tells which of two copies is newer
  char data[kEnvironmentSize - 5];
};
static_assert(sizeof(environment_s) == kEnvironmentSize);
constexpr size_t ENV_SIZE = sizeof(environment_s::data);

enum env_valid : int {
  ENV_INVALID,
  ENV_VALID,   // the first copy is current
  ENV_REDUND,  // the second copy is current
};

enum env_redund_flags : u8 { ENV_REDUND_OBSOLETE, ENV_REDUND_ACTIVE };

extern const char default_environment[];
extern const size_t default_environment_size;

}  // namespace tarn
