// The regulator class. There are no regulators yet.
#include "drivers/power/regulator/regulator.h"
#include "lib/error_codes.h"

namespace tarn {

int regulator_get_value(udevice *) { return -ENOSYS; }
int regulator_set_value(udevice *, int) { return -ENOSYS; }
int regulator_set_value_force(udevice *, int) { return -ENOSYS; }
int regulator_get_current(udevice *) { return -ENOSYS; }
int regulator_set_current(udevice *, int) { return -ENOSYS; }
int regulator_get_enable(udevice *) { return -ENOSYS; }
int regulator_set_enable(udevice *, bool) { return -ENOSYS; }
int regulator_set_enable_if_allowed(udevice *, bool) { return 0; }
int regulator_get_by_platname(const char *, udevice **) { return -ENODEV; }
int device_get_supply_regulator(udevice *, const char *, udevice **) { return -ENOENT; }

}  // namespace tarn
