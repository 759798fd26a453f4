// Parses the strings of "mtdparts" and "mtdids".
#include <algorithm>
#include <cstring>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/mtd/mtd_partitions.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u64 kSmallestPartition = 4096;
constexpr int kUnnamedLength = 21;

// Parses "(name)", or makes a name from size and offset. Returns an allocated string, or null with the reason in
// `error`.
char *parse_name(const char **text, const mtd_partition &part, int *error) {
  *error = -ENOMEM;
  if (**text != '(') {
    char name[kUnnamedLength + 1];
    snprintf(name, sizeof name, "0x%08llx@0x%08llx", part.size, part.offset);
    return strdup(name);
  }
  const char *start = *text + 1, *end = strchr(start, ')');
  *error = -EINVAL;
  if (!end) {
    printf("No closing ')' found in partition name\n");
    return nullptr;
  }
  if (end == start) {
    printf("Empty partition name\n");
    return nullptr;
  }
  *text = end + 1;
  *error = -ENOMEM;
  return strndup(start, end - start);
}

int parse_end(const char **text, const mtd_partition &part) {
  switch (**text) {
    case ',':
      if (part.size == MTDPART_SIZE_REST) {
        printf("No partitions allowed after a fill-up\n");
        return -EINVAL;
      }
      ++*text;
      return 0;
    case ';':
    case '\0': return 0;
    default: printf("Unexpected character '%c' in mtdparts\n", **text); return -EINVAL;
  }
}

bool at_end(const char *text) { return !*text || *text == ';'; }

}  // namespace

int mtd_parse_partition(const char **text, mtd_partition *part) {
  const char *at = *text;
  char *end;
  *part = {.size = MTDPART_SIZE_REST, .offset = MTDPART_OFS_APPEND};
  if (*at == '-') {
    at++;
  } else {
    part->size = ustrtoull(at, &end, 0);
    at = end;
    if (part->size < kSmallestPartition) {
      printf("Minimum partition size 4kiB, %lldB requested\n", part->size);
      return -EINVAL;
    }
  }
  if (*at == '@') {
    part->offset = ustrtoull(at + 1, &end, 0);
    at = end;
  }
  int error;
  HeapPtr<char> name{parse_name(&at, *part, &error)};
  if (!name) return error;
  if (!strncmp(at, "ro", 2)) {
    part->mask_flags |= MTDF_WRITABLE;
    at += 2;
  }
  if (int wrong_end = parse_end(&at, *part)) return wrong_end;
  part->name = name.release();
  *text = at;
  return 0;
}

void mtd_free_parsed_partitions(mtd_partition *parts, int nparts) {
  for (int i = 0; i < nparts; i++) tarn::free(parts[i].name);
  tarn::free(parts);
}

int mtd_parse_partitions(mtd_info *master, const char **text, mtd_partition **parts, int *nparts) {
  int count = 0;
  for (const char *at = *text; !at_end(at); count++) {
    mtd_partition part;
    if (int error = mtd_parse_partition(&at, &part)) return error;
    tarn::free(part.name);
  }
  mtd_partition *list = HeapPtr<mtd_partition>::zeroed(std::max(count, 1)).release();
  if (!list) {
    printf("Not enough space to save partitions meta-data\n");
    return -ENOMEM;
  }
  u64 sum = 0;
  const char *at = *text;
  for (int i = 0; i < count; i++) {
    mtd_partition &part = list[i];
    int error = mtd_parse_partition(&at, &part);
    if (!error) {
      if (part.size == MTDPART_SIZE_REST) part.size = sum < master->size ? master->size - sum : 0;
      if (part.size < master->writesize || part.size % master->writesize) {
        printf("Partition size must be a multiple of %d\n", master->writesize);
        error = -EINVAL;
      }
    }
    if (error) {
      mtd_free_parsed_partitions(list, count);
      return error;
    }
    if (part.offset == MTDPART_OFS_APPEND) part.offset = sum;
    part.ecclayout = master->ecclayout;
    sum += part.size;
  }
  *text = *at == ';' ? at + 1 : at;
  *parts = list;
  *nparts = count;
  return 0;
}

int mtd_search_alternate_name(const char *mtdname, char *altname, uint max_len) {
  const char *entry = env_get("mtdids");
  while (entry) {
    const char *equals = strchr(entry, '=');
    if (!equals || equals == entry) return -EINVAL;
    const char *id = equals + 1, *comma = strchr(id, ',');
    size_t device_length = equals - entry;
    // The last id is compared including its terminator. The others also match longer names that start with them.
    size_t id_length = comma ? comma - id : strlen(id) + 1;
    if (comma == id || !*id) return -EINVAL;
    if (device_length < max_len && !strncmp(mtdname, id, id_length)) {
      memcpy(altname, entry, device_length);
      altname[device_length] = 0;
      return 0;
    }
    entry = comma ? comma + 1 : nullptr;
  }
  return -EINVAL;
}

}  // namespace tarn
