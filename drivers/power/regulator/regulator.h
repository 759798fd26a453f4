// Voltage regulators: supplies that drivers switch and set, within the limits that the device tree gives them.
#pragma once

#include "drivers/core/device.h"

namespace tarn {

enum regulator_type : int {
  REGULATOR_TYPE_LDO,
  REGULATOR_TYPE_BUCK,
  REGULATOR_TYPE_DVS,
  REGULATOR_TYPE_FIXED,
  REGULATOR_TYPE_GPIO,
  REGULATOR_TYPE_OTHER,
};

struct dm_regulator_mode {
  int id;
  int register_value;
  const char *name;
};

enum regulator_flag : int {
  REGULATOR_FLAG_AUTOSET_UV = 1,  // there is only one allowed voltage
  REGULATOR_FLAG_AUTOSET_UA = 2,
};

// What the device tree says about a supply. Limits that it doesn't specify are -ENODATA. Filled in before the probe.
struct dm_regulator_uclass_plat {
  regulator_type type;
  const dm_regulator_mode *mode;
  int mode_count;
  int min_uV, max_uV, init_uV;
  int min_uA, max_uA;
  uint ramp_delay;  // uV per us
  bool always_on, boot_on, force_off;
  const char *name;
  int flags;
  u8 ctrl_reg, volt_reg;
  bool suspend_on;
  u32 suspend_uV;
};

struct dm_regulator_ops {
  int (*get_value)(udevice *dev);
  int (*set_value)(udevice *dev, int uV);
  int (*set_suspend_value)(udevice *dev, int uV);
  int (*get_suspend_value)(udevice *dev);
  int (*get_current)(udevice *dev);
  int (*set_current)(udevice *dev, int uA);
  int (*get_enable)(udevice *dev);
  int (*set_enable)(udevice *dev, bool enable);
  int (*set_suspend_enable)(udevice *dev, bool enable);
  int (*get_suspend_enable)(udevice *dev);
  int (*get_mode)(udevice *dev);
  int (*set_mode)(udevice *dev, int mode_id);
};

// Operations return -ENOSYS if the regulator lacks them, or if `dev` is null.
int regulator_get_value(udevice *dev);
[[nodiscard]] int regulator_set_value(udevice *dev, int uV);
[[nodiscard]] int regulator_set_value_force(udevice *dev, int uV);
int regulator_get_current(udevice *dev);
[[nodiscard]] int regulator_set_current(udevice *dev, int uA);
int regulator_get_enable(udevice *dev);
[[nodiscard]] int regulator_set_enable(udevice *dev, bool enable);
// The same, but it isn't an error if the regulator can't be switched, must stay on or is still used by others.
int regulator_set_enable_if_allowed(udevice *dev, bool enable);
int regulator_get_mode(udevice *dev);
[[nodiscard]] int regulator_set_mode(udevice *dev, int mode_id);
[[nodiscard]] int regulator_mode(udevice *dev, const dm_regulator_mode **modep);

[[nodiscard]] int regulator_get_by_platname(const char *plat_name, udevice **devp);
[[nodiscard]] int device_get_supply_regulator(udevice *dev, const char *supply_name, udevice **devp);

}  // namespace tarn
