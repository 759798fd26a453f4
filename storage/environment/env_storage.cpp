// Loads, saves and erases the environment through the back-end of the medium that the board chooses.
#include "arch/global_data.h"
#include "board/environment_location.h"
#include "common/text/format.h"
#include "env_private.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

bool is_initialised(const env_driver &driver) { return gd->env_has_init & 1ul << driver.location; }

int report(int result) {
  if (result) {
    printf("Failed (%d)\n", result);
    return -ENODEV;
  }
  printf("OK\n");
  return 0;
}

}  // namespace

const env_driver *env_driver_lookup(env_operation op, int prio) {
  env_location location = env_get_location(op, prio);
  if (location == ENVL_UNKNOWN) return nullptr;
  for (const env_driver &driver : env_driver_entries()) {
    if (driver.location == location) return &driver;
  }
  return nullptr;
}

int env_init() {
  int result = -ENOENT;
  int prio = 0;
  for (; const env_driver *driver = env_driver_lookup(ENVOP_INIT, prio); ++prio) {
    int own_result = 0;
    if (driver->init) own_result = result = driver->init();
    if (own_result == 0 || own_result == -ENOENT) gd->env_has_init |= 1ul << driver->location;
    if (gd->env_valid == ENV_INVALID) result = -ENOENT;
  }
  if (prio == 0) return -ENODEV;
  if (result == -ENOENT) {
    gd->env_addr = reinterpret_cast<ulong>(default_environment);
    gd->env_valid = ENV_VALID;
    return 0;
  }
  return result;
}

void env_relocate() {
  if (gd->env_valid == ENV_INVALID) env_set_default(nullptr, 0);
  else (void)env_load();  // reports errors itself; then the default variables are used
}

int env_load() {
  int damaged_prio = -1;
  for (int prio = 0; const env_driver *driver = env_driver_lookup(ENVOP_LOAD, prio); ++prio) {
    if (!is_initialised(*driver) || !driver->load) continue;
    printf("Loading Environment from %s... ", driver->name);
    int result = driver->load();
    if (!result) {
      printf("OK\n");
      gd->env_load_prio = prio;
      return 0;
    }
    if (result == -ENOMSG && damaged_prio < 0) damaged_prio = prio;
    if (result != -ENOMSG) env_unread = Unread::kEverything;
  }
  // If the contents of a medium were damaged, the next save goes there and repairs them.
  gd->env_load_prio = damaged_prio < 0 ? 0 : damaged_prio;
  return -ENODEV;
}

int env_save() {
  const env_driver *driver = env_driver_lookup(ENVOP_SAVE, gd->env_load_prio);
  if (!driver) return -ENODEV;
  printf("Saving Environment to %s... ", driver->name);
  if (!driver->save) {
    printf("not possible\n");
    return -ENODEV;
  }
  if (!is_initialised(*driver)) {
    printf("not initialized\n");
    return -ENODEV;
  }
  // A copy that was never written must not advance the counter: the older copy could later pass for the newer one.
  u8 counter = env_counter;
  int result = driver->save();
  if (result) env_counter = counter;
  return report(result);
}

int env_erase() {
  const env_driver *driver = env_driver_lookup(ENVOP_ERASE, gd->env_load_prio);
  if (!driver) return -ENODEV;
  if (!driver->erase) {
    printf("not possible\n");
    return -ENODEV;
  }
  if (!is_initialised(*driver)) {
    printf("not initialized\n");
    return -ENODEV;
  }
  printf("Erasing Environment on %s... ", driver->name);
  int result = driver->erase();
  if (!result) env_unread = Unread::kNothing;
  return report(result);
}

}  // namespace tarn
