#include "env/env_attributes.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <string_view>
#include <utility>

#include "arch/global_data.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "lib/slre.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// Every variable is compared with all of these at start-up, and the first character tells most of them apart.
struct BuiltInAttributes {
  const char *name;  // a regular expression that begins with a literal character
  const char *attributes;
  constexpr char first() const { return name[0] == '\\' ? name[1] : name[0]; }
};
using BuiltInList = std::span<const BuiltInAttributes>;

constexpr char kFlagsVariable[] = ".flags";
constexpr BuiltInAttributes kBuiltInFlags[] = {{"eth\\d*addr", "mo"}, {"ipaddr", "i"},   {"gatewayip", "i"},
                                               {"netmask", "i"},      {"serverip", "i"}, {"nvlan", "d"},
                                               {"vlan", "d"},         {"dnsip", "i"},    {"serial#", "so"}};

constexpr char kCallbacksVariable[] = ".callbacks";
constexpr BuiltInAttributes kBuiltInCallbacks[] = {{"\\.callbacks", "callbacks"},
                                                   {"\\.flags", "flags"},
                                                   {"baudrate", "baudrate"},
                                                   {"bootfile", "bootfile"},
                                                   {"ipaddr", "ipaddr"},
                                                   {"gatewayip", "gatewayip"},
                                                   {"netmask", "netmask"},
                                                   {"serverip", "serverip"},
                                                   {"nvlan", "nvlan"},
                                                   {"vlan", "vlan"},
                                                   {"eth\\d*addr", "ethaddr"},
                                                   {"loadaddr", "loadaddr"},
                                                   {"silent", "silent"},
                                                   {"stdin", "console"},
                                                   {"stdout", "console"},
                                                   {"stderr", "console"},
                                                   {"serial#", "serialno"}};

int name_matches(const char *name, const char *pattern);

constexpr char kTypeLetters[] = "sdxbim";
constexpr char kAccessLetters[] = "aroc";
constexpr int kAccessFlags[] = {
    0,
    EF_NO_DELETE | EF_NO_CREATE | EF_NO_OVERWRITE,
    EF_NO_DELETE | EF_NO_OVERWRITE,
    EF_NO_DELETE | EF_DEFAULT_ONLY_OVERWRITE,
};

// The list from the variable ".flags" or ".callbacks" that is applied to new variables. It is read when the first
// variable is created; that early, only an environment in memory-mapped flash can be read. If there is no list by then,
// one that appears later, such as from another medium, applies only to variables that exist already: on boards in use,
// such lists have never affected new variables, and must not start to reject settings.
class StoredList {
 public:
  // Also null while its variable doesn't exist, as after a reset to the defaults.
  const char *text(const char *variable) {
    if (!read_) {
      read_ = true;
      text_ = read(variable);
    }
    return text_ && gd->flags & GD_FLG_ENV_READY && !env_find(variable) ? nullptr : text_;
  }
  void change(const char *value) {
    if (!text_ || !value) return;
    HeapPtr<char> copy{strdup(value)};
    if (copy) free(std::exchange(text_, copy.release()));
  }

 private:
  static char *read(const char *variable) {
    if (gd->flags & GD_FLG_ENV_READY) {
      const char *value = env_get(variable);
      return value ? strdup(value) : nullptr;
    }
    auto value = HeapPtr<char>::zeroed(ENV_SIZE);
    if (!value || env_get_f(variable, value.get(), ENV_SIZE) < 0) return nullptr;
    return strdup(value.get());
  }
  bool read_;
  char *text_;
};
constinit StoredList stored_flags, stored_callbacks;

// The attributes of a variable, from the stored list or else from the built-in one.
class Attributes {
 public:
  Attributes(const char *name, const char *stored_list, BuiltInList built_in) {
    if (stored_list) {
      copy_ = HeapPtr<char>::zeroed(strlen(stored_list) + 1);
      if (copy_ && !env_attr_lookup(stored_list, name, copy_.get())) text_ = copy_.get();
    }
    if (text_) return;
    for (const BuiltInAttributes &entry : built_in)
      if (entry.first() == *name && name_matches(name, entry.name) > 0) text_ = entry.attributes;
  }
  explicit operator bool() const { return text_ && *text_; }
  const char *text() const { return text_; }

 private:
  HeapPtr<char> copy_;
  const char *text_ = nullptr;
};

int built_in_type(const char *name) {
  Attributes attributes{name, nullptr, kBuiltInFlags};
  return env_parse_flags_to_bin(attributes.text()) & EF_TYPE_MASK;
}

bool is_decimal(const char *text) {
  while (is_digit(*text)) ++text;
  return !*text;
}

bool is_hex(const char *text) {
  if (text[0] == '0' && (text[1] == 'x' || text[1] == 'X')) {
    text += 2;
    if (!*text) return false;
  }
  while (is_hex_digit(*text)) ++text;
  return !*text;
}

bool is_bool(const char *text) { return text[0] && !text[1] && strchr("01yYnNtTfF", text[0]); }

// `count` groups of one to `longest` digits.
bool is_grouped(const char *text, int count, char separator, int longest, bool (*accepts)(char)) {
  while (true) {
    int digits = 0;
    while (accepts(*text)) ++text, ++digits;
    if (digits < 1 || digits > longest) return false;
    if (--count == 0) return !*text;
    if (*text++ != separator) return false;
  }
}

bool has_type(const char *value, int type) {
  switch (type) {
    case env_flags_vartype_decimal: return is_decimal(value);
    case env_flags_vartype_hex: return is_hex(value);
    case env_flags_vartype_bool: return is_bool(value);
    case env_flags_vartype_ipaddr: return is_grouped(value, 4, '.', 3, is_digit);
    case env_flags_vartype_macaddr: return !eth_validate_ethaddr_str(value);
    default: return true;
  }
}

int letter_number(const char *letters, char letter, const char *what) {
  if (const char *found = strchr(letters, letter)) return found - letters;
  printf("## Warning: Unknown environment variable %s '%c'\n", what, letter);
  return 0;
}

int on_flags(const char *, const char *value, env_op, int) {
  stored_flags.change(value);
  hwalk_r(&env_htab, [](env_entry *entry) { return entry->flags = 0; });
  auto set = [](const char *name, const char *attributes, void *) {
    if (env_entry *entry = env_find(name)) entry->flags = env_parse_flags_to_bin(attributes);
    return 0;
  };
  for (auto &[name, attributes] : kBuiltInFlags) set(name, attributes, nullptr);
  (void)env_attr_walk(value, set, nullptr);  // without a list the built-in ones remain
  return 0;
}
ENV_CALLBACK(flags, on_flags);

env_callback_t callback_named(const char *name) {
  const env_clbk_tbl *found = name ? find_env_callback(name) : nullptr;
  return found ? found->callback : nullptr;
}

int on_callbacks(const char *, const char *value, env_op, int) {
  stored_callbacks.change(value);
  hwalk_r(&env_htab, [](env_entry *entry) {
    entry->callback = nullptr;
    return 0;
  });
  auto set = [](const char *name, const char *attributes, void *) {
    env_entry *entry = env_find(name);
    if (!entry) return 0;
    env_callback_t callback = callback_named(attributes);
    if (callback || !attributes || !*attributes) entry->callback = callback;
    return 0;
  };
  for (auto &[name, attributes] : kBuiltInCallbacks) set(name, attributes, nullptr);
  (void)env_attr_walk(value, set, nullptr);  // without a list the built-in ones remain
  return 0;
}
ENV_CALLBACK(callbacks, on_callbacks);

constexpr std::array<bool, 128> kExpressionCharacters = [] {
  std::array<bool, 128> set{};
  for (char c : std::string_view{"^$.*+?[]()|\\"}) set[c] = true;
  return set;
}();

bool is_plain(std::string_view pattern) {
  for (u8 c : pattern)
    if (c < 128 && kExpressionCharacters[c]) return false;
  return true;
}

// 1 when the whole name matches the expression, 0 when not, or an error. Most entries are plain names and need no
// compiling.
int name_matches(const char *name, const char *pattern) {
  size_t length = strlen(pattern);
  if (is_plain({pattern, length})) return !strcmp(name, pattern);
  auto anchored = HeapPtr<char>::zeroed(length + 3);
  if (!anchored) return -ENOMEM;
  snprintf(anchored.get(), length + 3, "^%s$", pattern);
  slre expression;
  if (!slre_compile(&expression, anchored.get())) {
    printf("Error compiling regex: %s\n", expression.err_str);
    return -EINVAL;
  }
  return slre_match(&expression, name, strlen(name), nullptr) != 0;
}

}  // namespace

int env_attr_walk(const char *attr_list, int (*callback)(const char *name, const char *attributes, void *priv),
                  void *priv) {
  if (!attr_list) return 1;
  HeapPtr<char> copy{strdup(attr_list)};
  if (!copy) return -ENOMEM;
  for (char *entry = copy.get(), *next; entry; entry = next) {
    next = strchr(entry, ',');
    if (next) *next++ = '\0';
    char *attributes = strchr(entry, ':');
    if (attributes) {
      *attributes++ = '\0';
      attributes = strim(attributes);
    }
    char *name = strim(entry);
    if (!*name) continue;
    if (int result = callback(name, attributes, priv)) return result;
  }
  return 0;
}

int env_attr_lookup(const char *attr_list, const char *name, char *attributes) {
  if (!attr_list || !name || !attributes) return -EINVAL;
  struct Search {
    const char *name;
    char *attributes;
    bool found;
  } search{name, attributes, false};

  int result = env_attr_walk(
      attr_list,
      [](const char *pattern, const char *found, void *priv) {
        Search &search = *static_cast<Search *>(priv);
        int matches = name_matches(search.name, pattern);
        if (matches <= 0) return matches;
        if (!found) return -EINVAL;
        strcpy(search.attributes, found);  // the last match counts
        search.found = true;
        return 0;
      },
      &search);
  if (result) return result;
  return search.found ? 0 : -ENOENT;
}

env_flags_vartype env_flags_parse_vartype(const char *flags) {
  if (!*flags) return env_flags_vartype_string;
  return env_flags_vartype(letter_number(kTypeLetters, flags[0], "type"));
}

env_flags_varaccess env_flags_parse_varaccess(const char *flags) {
  if (!flags[0] || !flags[1]) return env_flags_varaccess_any;
  return env_flags_varaccess(letter_number(kAccessLetters, flags[1], "access method"));
}

int env_parse_flags_to_bin(const char *flags) {
  if (!flags) return 0;
  return env_flags_parse_vartype(flags) | kAccessFlags[env_flags_parse_varaccess(flags)];
}

void env_flags_init(env_entry *var_entry) {
  Attributes attributes{var_entry->key, stored_flags.text(kFlagsVariable), kBuiltInFlags};
  if (attributes) var_entry->flags = env_parse_flags_to_bin(attributes.text());
}

void env_callback_init(env_entry *var_entry) {
  Attributes attributes{var_entry->key, stored_callbacks.text(kCallbacksVariable), kBuiltInCallbacks};
  var_entry->callback = attributes ? callback_named(attributes.text()) : nullptr;
}

int env_flags_validate(const env_entry *item, const char *newval, env_op op, int flag) {
  if (!newval) newval = "";
  int type = item->flags & EF_TYPE_MASK;
  if (op != env_op_delete && !has_type(newval, type)) {
    printf("## Error: flags type check failure for \"%s\" <= \"%s\" (type: %c)\n", item->key, newval,
           kTypeLetters[type]);
    // Stored variables are rejected only by their built-in type, not by one from a list.
    if (!(flag & HF_EXTERNAL) || type == built_in_type(item->key)) return -1;
  }
  if (flag & HF_FORCE) return 0;

  const char *refused = nullptr;
  if (op == env_op_delete && item->flags & EF_NO_DELETE) refused = "delete";
  // Variables that come from storage or the defaults may be created even if they are read-only.
  if (op == env_op_create && item->flags & EF_NO_CREATE && !(flag & (HF_EXTERNAL | HF_DEFAULT))) refused = "create";
  if (op == env_op_overwrite && item->flags & EF_NO_OVERWRITE) refused = "overwrite";
  else if (op == env_op_overwrite && item->flags & EF_DEFAULT_ONLY_OVERWRITE) {
    const char *default_value = env_get_default(item->key);
    if (!default_value) default_value = "";
    printf("oldval: %s  defval: %s\n", item->data, default_value);
    if (strcmp(item->data, default_value)) refused = "overwrite";
  }
  if (!refused) return 0;
  printf("## Error: Can't %s \"%s\"\n", refused, item->key);
  return 1;
}

int eth_validate_ethaddr_str(const char *addr) { return is_grouped(addr, 6, ':', 2, is_hex_digit) ? 0 : -1; }

const env_clbk_tbl *find_env_callback(const char *name) {
  for (const env_clbk_tbl &entry : env_clbk_entries()) {
    if (!strcmp(entry.name, name)) return &entry;
  }
  return nullptr;
}

}  // namespace tarn
