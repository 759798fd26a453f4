// The hash table that holds the environment: named strings, each with attribute flags and a callback that is called
// before every change and may reject it. It can be exported to and imported from a buffer of "name=value" strings.
#pragma once

#include <sys/types.h>

#include "lib/types.h"

namespace tarn {

enum env_op : int { env_op_create, env_op_delete, env_op_overwrite };
enum env_action : int { ENV_FIND, ENV_ENTER };

// Flags of an operation on the table, which are also passed to the change check and the callbacks.
enum env_operation_flags : int {
  HF_NOCLEAR = 0x1,        // import: keep the existing entries
  HF_FORCE = 0x2,          // skip the access checks
  HF_INTERACTIVE = 0x4,    // from a user's command: callbacks may print or ask
  HF_HIDE_DOT = 0x8,       // export: leave out names beginning with "."
  HF_MATCH_KEY = 0x10,     // export: select by name
  HF_MATCH_DATA = 0x20,    // export: select by value
  HF_MATCH_IDENT = 0x40,   // ... equal
  HF_MATCH_SUBSTR = 0x80,  // ... containing
  HF_MATCH_REGEX = 0x100,  // ... matching an expression
  HF_MATCH_METHOD = HF_MATCH_IDENT | HF_MATCH_SUBSTR | HF_MATCH_REGEX,
  HF_PROGRAMMATIC = 0x200,  // from code (env_set)
  HF_DEFAULT = 0x400,       // from the default environment
  HF_EXTERNAL = 0x800,      // from a stored environment or "env import -d"
};

using env_callback_t = int (*)(const char *name, const char *value, env_op op, int flags);

struct env_entry {
  char *key;
  char *data;
  env_callback_t callback;
  int flags;  // attributes, see env_attributes.h
};

struct env_entry_node {
  int used;  // 0 never used, -1 deleted, otherwise the slot where the search for this name begins
  env_entry entry;
};

struct hsearch_data {
  env_entry_node *table;  // size + 1 slots; slot 0 stays unused, so that 0 can mean "not found"
  uint size;
  uint filled;
  int (*change_ok)(const env_entry *item, const char *newval, env_op op, int flag);  // non-zero forbids
};

// Why the last table operation failed, as a positive error number.
extern int env_errno;

[[nodiscard]] int hcreate_r(size_t nel, hsearch_data *htab);
void hdestroy_r(hsearch_data *htab);

// Finds an entry, or with ENV_ENTER creates or changes it. Returns 0 on failure; the name and value are copied.
[[nodiscard]] int hsearch_r(env_entry item, env_action action, env_entry **retval, hsearch_data *htab, int flag);
[[nodiscard]] int hmatch_r(const char *match, int last_idx, env_entry **retval, hsearch_data *htab);
[[nodiscard]] int hdelete_r(const char *key, hsearch_data *htab, int flag);
int hwalk_r(hsearch_data *htab, int (*callback)(env_entry *entry));

// Returns `size` or, if that is 0, the length of the exported data; -1 on failure. A null *resp is replaced by a buffer
// that the caller frees.
[[nodiscard]] ssize_t hexport_r(hsearch_data *htab, char sep, int flag, char **resp, size_t size, int argc,
                                char *const argv[]);
// Returns 1, or 0 on failure.
[[nodiscard]] int himport_r(hsearch_data *htab, const char *env, size_t size, char sep, int flag, int crlf_is_lf,
                            int nvars, char *const vars[]);

}  // namespace tarn
