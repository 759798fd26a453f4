// The list of alternates, and the string that describes it.
#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"
#include "storage/dfu/dfu_media.h"

namespace tarn {
namespace {

constexpr const char *kDevTypes[] = {"", "eMMC", "OneNAND", "NAND", "RAM", "SF", "MTD", "VIRT"};
constexpr const char *kLayouts[] = {"", "RAW_ADDR", "FAT", "EXT2", "EXT3", "EXT4", "RAM_ADDR", "SKIP", "SCRIPT"};
constexpr size_t kMostArguments = 5;

bool is_blank(char c) { return c == ' ' || c == '\t'; }

char *skip_blanks(char *text) {
  while (is_blank(*text)) text++;
  return text;
}

// Splits the next word off `*text` and returns it; an empty string at the end.
char *next_word(char **text) {
  char *word = skip_blanks(*text), *end = word;
  while (*end && !is_blank(*end)) end++;
  *text = *end ? end + 1 : end;
  *end = '\0';
  return word;
}

constexpr struct {
  const char *interface;
  int (*fill)(dfu_entity *dfu, const char *devstr, DfuArguments arguments);  // null: not supported
} kMedia[] = {
    {"mmc", dfu_fill_entity_mmc},
    {"mtd", dfu_fill_entity_mtd},
    {"ram", dfu_fill_entity_ram},
    {"virt", dfu_fill_entity_virt},
    {"nand", nullptr},
    {"sf", nullptr},
};

int fill_entity(dfu_entity *dfu, const char *interface, const char *devstr, DfuArguments arguments) {
  for (const auto &medium : kMedia) {
    if (strcmp(medium.interface, interface)) continue;
    if (medium.fill) return medium.fill(dfu, devstr, arguments);
    printf("%s support not available!\n", strcmp(interface, "sf") ? "NAND" : "SF");
    return -ENODEV;
  }
  printf("%s: Device %s not (yet) supported!\n", "dfu_fill_entity", interface);
  return -ENODEV;
}

int add_all(const char *interface, const char *devstr, char *descriptions) {
  while (char *description = strsep(&descriptions, ";"))
    if (int error = dfu_alt_add(interface, devstr, description)) return error;
  return 0;
}

// "interface device=alternates&interface device=..."
int dfu_config_interfaces(char *text) {
  auto separators = std::count_if(text, text + strlen(text), [](char c) { return c == ';' || c == '&'; });
  if (dfu_alt_init(int(separators) + 1)) return -1;
  while (char *group = strsep(&text, "&")) {
    char *interface = next_word(&group);
    char *devstr = strsep(&group, "=");
    if (!group) return -EINVAL;  // no alternates
    if (int error = add_all(interface, skip_blanks(devstr), group)) return error;
  }
  return 0;
}

int dfu_config_entities(char *text, const char *interface, const char *devstr) {
  if (dfu_alt_init(int(std::count(text, text + strlen(text), ';')) + 1)) return -1;
  return add_all(interface, devstr, text);
}

// Whether an alternate matches `name`: if the alternate is named by a path, the path must end with `name`; otherwise,
// `name` must begin with the alternate's name.
bool suits(const dfu_entity &dfu, const char *name) {
  size_t own = strlen(dfu.name), wanted = strlen(name);
  if (dfu.name[0] == '/') return own >= wanted && !strcmp(dfu.name + own - wanted, name);
  return !strncmp(name, dfu.name, own);
}

}  // namespace

bool dfu_reinit_needed;
dfu_session dfu_current;

const char *dfu_get_dev_type(dfu_device_type type) { return kDevTypes[type]; }
const char *dfu_get_layout(dfu_layout layout) { return kLayouts[layout]; }

int dfu_init_env_entities(const char *interface, const char *devstr) {
  dfu_reinit_needed = false;
  set_dfu_alt_info(interface, devstr);
  const char *value = env_get("dfu_alt_info");
  if (!value) {
    log_err(LOGC_NONE, "\"dfu_alt_info\" env variable not defined!\n");
    return -EINVAL;
  }
  HeapPtr<char> text{strdup(value)};
  if (!text) return -ENOMEM;
  int error = interface || devstr ? dfu_config_entities(text.get(), interface ? interface : "", devstr ? devstr : "")
                                  : dfu_config_interfaces(text.get());
  if (error) {
    log_err(LOGC_NONE, "DFU entities configuration failed!\n");
    log_err(LOGC_NONE, "(partition table does not match dfu_alt_info?)\n");
  }
  return error;
}

int dfu_alt_init(int num) {
  dfu_free_entities();
  dfu_current.entities = HeapPtr<dfu_entity>::zeroed(size_t(num)).release();
  if (!dfu_current.entities) return -1;
  dfu_current.room = num;
  return 0;
}

int dfu_alt_add(const char *interface, const char *devstr, char *description) {
  if (dfu_current.count >= dfu_current.room) return -1;
  dfu_entity *dfu = &dfu_current.entities[dfu_current.count];
  *dfu = {.alt = dfu_current.count};
  strlcpy(dfu->name, next_word(&description), sizeof dfu->name);
  char *arguments[kMostArguments];
  size_t count = 0;
  while (*(description = skip_blanks(description))) {
    if (count == kMostArguments) {
      log_err(LOGC_NONE, "Too many arguments for %s\n", dfu->name);
      return -1;
    }
    arguments[count++] = next_word(&description);
  }
  if (fill_entity(dfu, interface, devstr, {arguments, count})) return -1;
  dfu_current.count++;
  return 0;
}

std::span<dfu_entity> dfu_entities() { return {dfu_current.entities, size_t(dfu_current.count)}; }
int dfu_get_alt_number() { return dfu_current.room; }
dfu_entity *dfu_get_entity(int alt) {
  return alt >= 0 && alt < dfu_current.count ? &dfu_current.entities[alt] : nullptr;
}

int dfu_get_alt(const char *name) {
  for (const dfu_entity &dfu : dfu_entities())
    if (!strcmp(dfu.name, name)) return dfu.alt;
  for (const dfu_entity &dfu : dfu_entities())
    if (suits(dfu, name)) return dfu.alt;
  return -ENODEV;
}

void dfu_show_entities() {
  printf("DFU alt settings list:\n");
  for (const dfu_entity &dfu : dfu_entities())
    printf("dev: %s alt: %d name: %s layout: %s\n", dfu_get_dev_type(dfu.dev_type), dfu.alt, dfu.name,
           dfu_get_layout(dfu.layout));
}

void dfu_free_entities() {
  dfu_free_buf();
  while (dfu_current.count) {
    dfu_entity *dfu = &dfu_current.entities[--dfu_current.count];
    if (dfu->ops && dfu->ops->free_entity) dfu->ops->free_entity(dfu);
  }
  free(dfu_current.entities);
  dfu_current.entities = nullptr;
  dfu_current.room = 0;
}

}  // namespace tarn
