/*
 * Keeps the environment in an open-addressing hash table and converts it to and from text.
 * Searches, insertions and deletions by name go through find_place, which gives both the slot of a
 * name and the slot where it could be put. A change that the table's check or the entry's callback
 * refuses is not kept. Import cuts up a private copy of the text and passes each entry to
 * hsearch_r or hdelete_r, while export sorts the entries by name and writes them with escapes. A
 * failing operation leaves its reason in env_errno.
 */
#include "env/env_table.h"

#include <algorithm>
#include <cstring>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "env/env_attributes.h"
#include "lib/error_codes.h"
#include "lib/slre.h"
#include "lib/text/byte_order_mark.h"

namespace tarn {

// Success doesn't clear it, so it means something only after a function has reported a failure.
int env_errno;

namespace {

// A removed slot can't go back to 0: a search stops at 0 and would miss names stored further along
// the same path.
constexpr int kDeleted = -1;

int fail(int error) {
  env_errno = error;
  return 0;
}

// Tries odd numbers from n up. 64 becomes 65, which 5 divides, then 67, which is returned. The
// result is at least 5, because 3 is rejected as a multiple of itself; find_place relies on size -
// 2 not being 0.
uint next_prime(uint n) {
  for (n = std::max(n, 3u) | 1;; n += 2) {
    uint divisor = 3;
    while (divisor * divisor < n && n % divisor) divisor += 2;
    if (n % divisor) return n;
  }
}

bool has_slots(const hsearch_data *htab) { return htab && htab->table; }

// Leaves out slot 0, so element i is slot i + 1; hmatch_r depends on this shift.
std::span<env_entry_node> slots(hsearch_data *htab) {
  if (!has_slots(htab)) return {};
  return {htab->table + 1, htab->size};
}

// Also clears the callback and flags. `filled` is left to the caller.
void release(env_entry_node &node) {
  free(node.entry.key);
  free(node.entry.data);
  node = {.used = kDeleted};
}

struct Place {
  uint home;
  uint found;  // 0 when the name is absent
  uint free;   // where it would be inserted; 0 when the table is full
};

// Double hashing: the size is prime, so that any step from the home slot visits every slot.
Place find_place(const char *key, const hsearch_data *htab) {
  uint length = strlen(key);
  // For "ab" the hash goes 2, 2 * 16 + 98 = 130, 130 * 16 + 97 = 2177. With 67 slots the home is
  // 33 and the step 34, so the search visits 33, 66, 32 and so on.
  uint hash = length;
  while (length--) hash = (hash << 4) + u8(key[length]);
  // A remainder of 0 is moved to 1, as slot 0 is reserved and `used` must be positive for a live
  // entry.
  Place place{.home = std::max(hash % htab->size, 1u)};

  uint step = 1 + place.home % (htab->size - 2);
  uint index = place.home;
  do {
    const env_entry_node &node = htab->table[index];
    if (node.used == 0) {
      if (!place.free) place.free = index;
      break;
    }
    // The first deleted slot is remembered for reuse, but the search goes on: the name may be
    // stored further along, and stopping here would create it twice.
    if (node.used == kDeleted) {
      if (!place.free) place.free = index;
    } else if (node.used == int(place.home) && !strcmp(key, node.entry.key)) {
      place.found = index;
      break;
    }
    // Wraps around within 1 to size, so that slot 0 is never reached.
    index = index > step ? index - step : index + htab->size - step;
  } while (index != place.home);
  return place;
}

// Runs the checks that can reject a change.
int ask(const env_entry &entry, const char *value, env_op op, const hsearch_data *htab, int flag) {
  if (htab->change_ok && htab->change_ok(&entry, value, op, flag)) return EPERM;
  // Comes last because a callback may act on the new value at once, as on_loadaddr does.
  if (entry.callback && entry.callback(entry.key, value, op, flag)) return EINVAL;
  return 0;
}

int overwrite(env_entry &entry, const char *value, hsearch_data *htab, int flag) {
  // Copied before asking, so that running out of memory can't follow a callback that has already
  // acted. The old value is freed last, so `value` may point into it.
  HeapPtr<char> copy{strdup(value)};
  if (!copy) return ENOMEM;
  if (int error = ask(entry, copy.get(), env_op_overwrite, htab, flag)) return error;
  free(std::exchange(entry.data, copy.release()));
  return 0;
}

int create(const env_entry &item, const Place &place, hsearch_data *htab, int flag) {
  if (!place.free || !item.data) return item.data ? ENOMEM : EINVAL;
  HeapPtr<char> key{strdup(item.key)}, data{strdup(item.data)};
  if (!key || !data) return ENOMEM;

  env_entry_node &node = htab->table[place.free];
  // The entry is in the table before anyone is asked, since the checks need its callback and
  // flags. If it is refused, release takes it out again and the slot stays marked as deleted.
  node = {.used = int(place.home), .entry = {.key = key.release(), .data = data.release()}};
  ++htab->filled;
  env_callback_init(&node.entry);
  env_flags_init(&node.entry);
  if (int error = ask(node.entry, node.entry.data, env_op_create, htab, flag)) {
    release(node);
    --htab->filled;
    return error;
  }
  return 0;
}

// Exactly one method bit must be set; with none or several, nothing matches.
bool text_matches(const char *text, const char *pattern, const slre *expression, int flag) {
  switch (flag & HF_MATCH_METHOD) {
    case HF_MATCH_IDENT: return !strcmp(text, pattern);
    case HF_MATCH_SUBSTR: return strstr(text, pattern);
    case HF_MATCH_REGEX: return slre_match(expression, text, strlen(text), nullptr);
    default: printf("## ERROR: unsupported match method: 0x%02x\n", flag & HF_MATCH_METHOD); return false;
  }
}

// One matching pattern is enough. An expression that doesn't compile ends the test, so patterns
// after it aren't tried.
bool entry_matches(const env_entry &entry, int flag, std::span<char *const> patterns) {
  for (const char *pattern : patterns) {
    slre expression;
    if ((flag & HF_MATCH_METHOD) == HF_MATCH_REGEX && !slre_compile(&expression, pattern)) {
      printf("Error compiling regex: %s\n", expression.err_str);
      return false;
    }
    if (flag & HF_MATCH_KEY && text_matches(entry.key, pattern, &expression, flag)) return true;
    if (flag & HF_MATCH_DATA && text_matches(entry.data, pattern, &expression, flag)) return true;
  }
  return false;
}

// Separators and backslashes are escaped with a backslash.
bool needs_escape(char c, char sep) { return c == sep || c == '\\'; }

// Must count exactly what write_entry writes, because hexport_r sizes the buffer by it. The 2 is
// for '=' and the separator: a value of x\y under the name a takes 7 bytes.
size_t exported_length(const env_entry &entry, char sep) {
  size_t length = strlen(entry.key) + 2;
  for (const char *c = entry.data; *c; ++c) length += needs_escape(*c, sep) ? 2 : 1;
  return length;
}

char *write_entry(char *out, const env_entry &entry, char sep) {
  size_t name_length = strlen(entry.key);
  memcpy(out, entry.key, name_length);
  out += name_length;
  *out++ = '=';
  for (const char *c = entry.data; *c; ++c) {
    if (needs_escape(*c, sep)) *out++ = '\\';
    *out++ = *c;
  }
  *out++ = sep;
  return out;
}

// The names to import, empty for all, and which of them were in the data. Duplicates are all marked as found.
class Selection {
 public:
  explicit Selection(std::span<char *const> names) : names_{names} {}
  // Must succeed before holds is called. Without names there is nothing to mark, and a null met_
  // is no failure.
  bool prepare() {
    if (!names_.empty()) met_ = HeapPtr<bool>::zeroed(names_.size());
    return names_.empty() || met_;
  }
  bool holds(const char *name) {
    bool found = names_.empty();
    for (size_t i = 0; i < names_.size(); ++i) {
      if (!strcmp(names_[i], name)) found = met_[i] = true;
    }
    return found;
  }
  template <class Action>
  void for_each_missing(Action action) {
    for (size_t i = 0; i < names_.size(); ++i) {
      if (!met_[i]) action(names_[i]);
    }
  }

 private:
  std::span<char *const> names_;
  HeapPtr<bool> met_;
};

// Removes what other systems' editors add. `text` has a zero byte at its end, and may have others between its entries.
size_t clean_text(char *text, size_t size) {
  char *out = text;
  // Reading starts after the byte order mark but writing at `text`, which moves everything down
  // over the mark. Looking at in[1] is possible even for the last character, thanks to the zero
  // byte. "a=1\r\n" shrinks from 5 to 4; a lone '\r' stays.
  for (const char *in = without_byte_order_mark({text, size}).data(); in < text + size; ++in) {
    if (in[0] != '\r' || in[1] != '\n') *out++ = *in;
  }
  *out = '\0';
  return out - text;
}

// Ends the value at `text` and removes its escapes in place. Returns where the next entry starts.
char *cut_value(char *text, char sep) {
  char *out = text;
  for (; *text && *text != sep; ++text) {
    // The character after a backslash is taken literally, even a separator. A backslash at the
    // very end is kept.
    if (*text == '\\' && text[1]) ++text;
    *out++ = *text;
  }
  *out = '\0';
  // For the last entry this can be one past the final zero byte, so import_entries compares with
  // `end` before it reads.
  return text + 1;
}

// `text` has a zero byte at `end`. Returns false for an entry without a name.
bool import_entries(char *text, const char *end, char sep, hsearch_data *htab, int flag, Selection &selection) {
  while (text < end && *text) {
    while (*text == ' ' || *text == '\t') ++text;
    if (*text == '#') {
      while (*text && *text != sep) ++text;
      ++text;
      continue;
    }
    char *name = text;
    while (*text && *text != '=' && *text != sep) ++text;
    char ending = *text;
    *text++ = '\0';
    // An empty line also comes here, as an empty name that no entry can have, and is passed over.
    if (ending != '=' || !*text || *text == sep) {  // a name alone, or with an empty value, deletes
      // After "name=" the text still stands on the separator or final zero; after a name alone it
      // is already past it.
      if (ending == '=') ++text;
      if (selection.holds(name)) (void)hdelete_r(name, htab, flag);  // it may not exist
      continue;
    }
    char *value = text;
    // Done before the name is checked against the selection, so that a skipped entry is stepped
    // over as well.
    text = cut_value(value, sep);
    if (!*name) return false;
    if (!selection.holds(name)) continue;
    env_entry *entry;
    if (!hsearch_r({.key = name, .data = value}, ENV_ENTER, &entry, htab, flag))
      printf("himport_r: can't insert \"%s=%s\" into hash table\n", name, value);
  }
  return true;
}

}  // namespace

int hcreate_r(size_t nel, hsearch_data *htab) {
  if (!htab || htab->table) return fail(EINVAL);
  uint size = next_prime(nel);
  // The extra slot is the reserved slot 0. Zeroed memory marks all slots as never used.
  htab->table = static_cast<env_entry_node *>(calloc(size + 1, sizeof(env_entry_node)));
  if (!htab->table) return fail(ENOMEM);
  htab->size = size;
  htab->filled = 0;
  return 1;
}

// Asks neither the check nor the callbacks, and keeps change_ok for the next hcreate_r.
void hdestroy_r(hsearch_data *htab) {
  if (!htab) {
    env_errno = EINVAL;
    return;
  }
  for (env_entry_node &node : slots(htab)) {
    if (node.used > 0) release(node);
  }
  free(std::exchange(htab->table, nullptr));
  htab->size = htab->filled = 0;
}

int hsearch_r(env_entry item, env_action action, env_entry **retval, hsearch_data *htab, int flag) {
  *retval = nullptr;
  // A stored environment with an empty name couldn't be imported again.
  if (action == ENV_ENTER && !*item.key) return fail(EINVAL);
  if (!has_slots(htab)) return fail(action == ENV_ENTER ? ENOMEM : ESRCH);

  Place place = find_place(item.key, htab);
  if (place.found) {
    env_entry &entry = htab->table[place.found].entry;
    // Without a value, ENV_ENTER only finds an existing entry; for an absent one create fails with
    // EINVAL.
    if (action == ENV_ENTER && item.data) {
      if (int error = overwrite(entry, item.data, htab, flag)) return fail(error);
    }
    *retval = &entry;
    return place.found;
  }
  if (action == ENV_FIND) return fail(ESRCH);
  if (int error = create(item, place, htab, flag)) return fail(error);
  *retval = &htab->table[place.free].entry;
  return 1;
}

// Start with 0 and pass each result back in to continue. A match in slot 5 is nodes[4] and returns
// 5, so the next call begins at nodes[5]; 0 means no more.
int hmatch_r(const char *match, int last_idx, env_entry **retval, hsearch_data *htab) {
  size_t length = strlen(match);
  std::span<env_entry_node> nodes = slots(htab);
  for (size_t i = last_idx; i < nodes.size(); ++i) {
    if (nodes[i].used > 0 && !strncmp(match, nodes[i].entry.key, length)) {
      *retval = &nodes[i].entry;
      return i + 1;
    }
  }
  *retval = nullptr;
  return fail(ESRCH);
}

int hdelete_r(const char *key, hsearch_data *htab, int flag) {
  uint index = has_slots(htab) ? find_place(key, htab).found : 0;
  if (!index) {
    env_errno = ESRCH;
    return -ENOENT;
  }
  env_entry_node &node = htab->table[index];
  if (int error = ask(node.entry, nullptr, env_op_delete, htab, flag)) {
    env_errno = error;
    return -error;
  }
  release(node);
  --htab->filled;
  return 0;
}

// Goes in slot order, not by name, and stops at the first non-zero result. The callback may delete
// its entry but must not destroy the table.
int hwalk_r(hsearch_data *htab, int (*callback)(env_entry *entry)) {
  for (env_entry_node &node : slots(htab)) {
    if (node.used <= 0) continue;
    if (int result = callback(&node.entry)) return result;
  }
  return 0;
}

ssize_t hexport_r(hsearch_data *htab, char sep, int flag, char **resp, size_t size, int argc, char *const argv[]) {
  auto refuse = [](int error) {
    env_errno = error;
    return ssize_t{-1};
  };
  if (!htab || !resp) return refuse(EINVAL);

  // One more than needed, so that an empty table doesn't ask for zero bytes.
  auto list = HeapPtr<const env_entry *>::zeroed(htab->filled + 1);
  if (!list) return refuse(ENOMEM);
  size_t count = 0, length = 1;
  for (const env_entry_node &node : slots(htab)) {
    if (node.used <= 0) continue;
    if (argc && !entry_matches(node.entry, flag, {argv, size_t(argc)})) continue;
    if (flag & HF_HIDE_DOT && node.entry.key[0] == '.') continue;
    list[count++] = &node.entry;
    length += exported_length(node.entry, sep);
  }
  std::sort(&list[0], &list[count], [](const env_entry *a, const env_entry *b) { return strcmp(a->key, b->key) < 0; });

  // With a size of 0 a buffer passed in isn't checked, so the caller must know that it is large
  // enough.
  if (size && size < length) {
    printf("Env export buffer too small: %lu, but need %lu\n", ulong(size), ulong(length));
    return refuse(ENOMEM);
  }
  if (size) length = size;
  if (*resp) {
    // The zeros also end the text, as write_entry adds none. The byte for that is the 1 that
    // `length` started with.
    memset(*resp, 0, length);
  } else {
    *resp = static_cast<char *>(calloc(length, 1));
    if (!*resp) return refuse(ENOMEM);
  }
  char *out = *resp;
  for (size_t i = 0; i < count; ++i) out = write_entry(out, *list[i], sep);
  return length;
}

int himport_r(hsearch_data *htab, const char *env, size_t size, char sep, int flag, int crlf_is_lf, int nvars,
              char *const vars[]) {
  if (!htab) return fail(EINVAL);
  HeapPtr<char> data{static_cast<char *>(malloc(size + 1))};
  Selection selection{{vars, size_t(nvars)}};
  if (!data || !selection.prepare()) return fail(ENOMEM);
  if (size) memcpy(data.get(), env, size);
  data[size] = '\0';

  // The allocations above come first, so that their failure leaves the old entries alone. An
  // import of selected names never clears the table.
  if (!(flag & HF_NOCLEAR) && !nvars) hdestroy_r(htab);
  // The table doesn't grow later, so this leaves room for new names: 800 bytes give 164 and thus
  // 167 slots, and large imports stop at 512, thus 521.
  if (!htab->table && !hcreate_r(std::min(size / 8 + 64, size_t{512}), htab)) return 0;
  if (!size) return 1;
  if (crlf_is_lf) size = clean_text(data.get(), size);
  if (!import_entries(data.get(), &data[size], sep, htab, flag, selection)) return fail(EINVAL);

  // Selected names that the data lacks are deleted, so that they end up as in the imported
  // environment.
  if (!(flag & HF_NOCLEAR)) {
    selection.for_each_missing([&](const char *name) {
      if (hdelete_r(name, htab, flag)) printf("WARNING: '%s' neither in running nor in imported env!\n", name);
      else printf("WARNING: '%s' not in imported env, deleting it!\n", name);
    });
  }
  return 1;
}

}  // namespace tarn
