// The environment: named text variables that commands, scripts and subsystems share, and the places where they are
// stored between boots.
#pragma once

#include "env/env_table.h"
#include "lib/bytes.h"
#include "lib/containers/linker_list.h"

namespace tarn {

// --- Reading and changing variables ---

// The text belongs to the environment and is valid until the variable changes. Before relocation at most 31 characters
// are returned and the next call overwrites them.
char *env_get(const char *name);
env_entry *env_find(const char *name);  // null when unset, or before relocation
int env_get_f(const char *name, char *buf, unsigned len);
int env_get_from_linear(const char *env, const char *name, char *buf, unsigned len);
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

int env_get_id();  // grows with every change
int env_complete(char *var, int maxv, char *cmdv[], int bufsz, char *buf, bool dollar_comp);

// The same with HF_ flags. 0, or 1 after a message; a null value deletes.
int env_change(const char *name, const char *value, int env_flag);
int env_delete(const char *name, int env_flag);  // -ENOENT: there was none
// The body of "setenv" and of what else takes its operands.
int _do_env_set(int flag, int argc, char *const argv[], int env_flag);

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

void env_set_default(const char *s, int flags);
int env_set_default_vars(int nvars, char *const vars[], int flags);
int env_import(const char *buf, int check, int flags);
int env_check_redund(const char *buf1, int buf1_read_fail, const char *buf2, int buf2_read_fail);
int env_import_redund(const char *buf1, int buf1_read_fail, const char *buf2, int buf2_read_fail, int flags);
int env_export(environment_s *env_out);

// --- Where the environment is stored ---

enum env_location : int {
  ENVL_UNKNOWN,
  ENVL_EEPROM,
  ENVL_EXT4,
  ENVL_FAT,
  ENVL_FLASH,
  ENVL_MMC,
  ENVL_NAND,
  ENVL_NVRAM,
  ENVL_ONENAND,
  ENVL_REMOTE,
  ENVL_SPI_FLASH,
  ENVL_UBI,
  ENVL_NOWHERE,
};

enum env_operation : int { ENVOP_GET_CHAR, ENVOP_INIT, ENVOP_LOAD, ENVOP_SAVE, ENVOP_ERASE };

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

env_location env_get_location(env_operation op, int prio);  // the board's choice
const env_driver *env_driver_lookup(env_operation op, int prio);

int env_init();
void env_relocate();
int env_load();
int env_save();
int env_erase();

}  // namespace tarn
