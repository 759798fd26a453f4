// The variables that a host can ask for. The environment variable "fastboot.NAME" overrides the variable NAME, or adds
// it.
#include <cstring>

#include "common/text/format.h"
#include "download/fastboot/fastboot.h"
#include "download/fastboot/fb_mmc.h"
#include "env/env.h"
#include "fs/fs.h"
#include "lib/text/text.h"
#include "lib/version.h"

namespace tarn {
namespace {

void answer_environment(const char *name, const char *failure, char *response) {
  if (const char *value = env_get(name)) fastboot_okay(value, response);
  else fastboot_fail(failure, response);
}

void getvar_version(const char *, char *response) { fastboot_okay("0.4", response); }
void getvar_version_bootloader(const char *, char *response) { fastboot_okay("Q-Tarn " Q_TARN_RELEASE, response); }
void getvar_downloadsize(const char *, char *response) {
  fastboot_response("OKAY", response, "0x%08x", fastboot_buffer_size());
}
void getvar_serialno(const char *, char *response) { answer_environment("serial#", "Value not set", response); }
void getvar_version_baseband(const char *, char *response) { fastboot_okay("N/A", response); }
void getvar_product(const char *, char *response) { answer_environment("board", "Board not set", response); }
void getvar_platform(const char *, char *response) { answer_environment("platform", "platform not set", response); }
void getvar_current_slot(const char *, char *response) { fastboot_okay("a", response); }
void getvar_is_userspace(const char *, char *response) { fastboot_okay("no", response); }

void getvar_has_slot(const char *part_name, char *response) {
  constexpr size_t kLongestName = 28;
  if (!part_name || !*part_name) {
    fastboot_fail("invalid partition name", response);
    return;
  }
  char name[PART_NAME_LEN];
  strlcpy(name, part_name, kLongestName + 1);
  size_t length = strlen(name);
  strlcat(name, "_a", sizeof(name));
  if (fastboot_mmc_find_area(name, response)) {
    fastboot_okay("yes", response);
    return;
  }
  name[length] = '\0';
  if (fastboot_mmc_find_area(name, response)) fastboot_okay("no", response);
}

void getvar_partition_type(const char *part_name, char *response) {
  int part = 0;
  auto area = fastboot_mmc_find_area(part_name, response, &part);
  if (!area) return;
  auto volume = fs::open(area->device(), part);
  if (volume) fastboot_okay(volume->type_name(), response);
  else fastboot_fail("failed to set partition", response);
}

void getvar_partition_size(const char *part_name, char *response) {
  if (auto area = fastboot_mmc_find_area(part_name, response))
    fastboot_response("OKAY", response, "0x%016zx", size_t(area->size()));
}

struct Variable {
  const char *name;
  void (*dispatch)(const char *argument, char *response);
};
constexpr Variable getvar_dispatch[] = {
    {"version", getvar_version},
    {"version-bootloader", getvar_version_bootloader},
    {"downloadsize", getvar_downloadsize},
    {"max-download-size", getvar_downloadsize},
    {"serialno", getvar_serialno},
    {"version-baseband", getvar_version_baseband},
    {"product", getvar_product},
    {"platform", getvar_platform},
    {"current-slot", getvar_current_slot},
    {"has-slot", getvar_has_slot},
    {"partition-type", getvar_partition_type},
    {"partition-size", getvar_partition_size},
    {"is-userspace", getvar_is_userspace},
};

}  // namespace

void fastboot_getvar(char *parameter, char *response) {
  if (!parameter) {
    fastboot_fail("missing var", response);
    return;
  }
  char name[FASTBOOT_RESPONSE_LEN];
  snprintf(name, sizeof(name), "fastboot.%s", parameter);
  if (const char *value = env_get(name)) {
    fastboot_okay(value, response);
    return;
  }
  const char *variable = strsep(&parameter, ":");
  for (const Variable &known : getvar_dispatch) {
    if (strcmp(variable, known.name)) continue;
    known.dispatch(parameter, response);
    return;
  }
  fastboot_fail("Variable not implemented", response);
}

}  // namespace tarn
