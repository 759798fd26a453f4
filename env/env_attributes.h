// What is attached to a variable by its name: a value type, an access rule and a callback that is called on changes.
//
//   ENV_CALLBACK(baudrate, on_baudrate);
#pragma once

#include "env/env_table.h"
#include "lib/containers/linker_list.h"

namespace tarn {

enum env_flags_vartype : int {
  env_flags_vartype_string,
  env_flags_vartype_decimal,
  env_flags_vartype_hex,
  env_flags_vartype_bool,
  env_flags_vartype_ipaddr,
  env_flags_vartype_macaddr,
};

enum env_flags_varaccess : int {
  env_flags_varaccess_any,
  env_flags_varaccess_readonly,
  env_flags_varaccess_writeonce,
  env_flags_varaccess_changedefault,
};

// env_entry::flags: the type in the low bits, then what is forbidden.
enum env_entry_flags : int {
  EF_TYPE_MASK = 0x7,
  EF_NO_DELETE = 0x8,
  EF_NO_CREATE = 0x10,
  EF_NO_OVERWRITE = 0x20,
  EF_DEFAULT_ONLY_OVERWRITE = 0x40,
};

// The callback gets a null value on deletion; a non-zero result rejects the change.
struct env_clbk_tbl {
  const char *name;
  env_callback_t callback;
};
LINKER_LIST(env_clbk_tbl, env_clbk)
#define ENV_CALLBACK(entry, function) LINKER_LIST_ENTRY(::tarn::env_clbk_tbl, env_clbk, entry) = {#entry, function}

// Attribute lists read "name:attributes,name:attributes"; a name is a regular expression.
[[nodiscard]] int env_attr_walk(const char *attr_list,
                                int (*callback)(const char *name, const char *attributes, void *priv), void *priv);
// `attributes` must have room for the longest entry of the list.
[[nodiscard]] int env_attr_lookup(const char *attr_list, const char *name, char *attributes);

env_flags_vartype env_flags_parse_vartype(const char *flags);
env_flags_varaccess env_flags_parse_varaccess(const char *flags);
int env_parse_flags_to_bin(const char *flags);

void env_flags_init(env_entry *var_entry);
void env_callback_init(env_entry *var_entry);
int env_flags_validate(const env_entry *item, const char *newval, env_op op, int flag);
[[nodiscard]] int eth_validate_ethaddr_str(const char *addr);
const env_clbk_tbl *find_env_callback(const char *name);

}  // namespace tarn
