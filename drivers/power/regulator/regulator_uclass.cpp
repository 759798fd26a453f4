// The regulator class: refuses requests outside the device tree's limits, and waits until a new voltage has settled.
#include <cstdlib>
#include <cstring>

#include "common/console/log.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/power/regulator/regulator.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Calls an operation. Returns -ENOSYS if the driver lacks it or if `dev` is null.
template <class... Parameters>
int call(udevice *dev, int (*dm_regulator_ops::*operation)(udevice *, Parameters...),
         std::type_identity_t<Parameters>... arguments) {
  // The argument types are deduced from the operation alone, so callers may pass values that
  // merely convert to them.
  const dm_regulator_ops *ops = dev ? driver_ops<dm_regulator_ops>(dev) : nullptr;
  return ops && ops->*operation ? (ops->*operation)(dev, arguments...) : -ENOSYS;
}

dm_regulator_uclass_plat *constraints(const udevice *dev) { return uclass_plat<dm_regulator_uclass_plat>(dev); }

// An unspecified limit leaves its side open: with a minimum of 900000 and no maximum, 800000 is
// outside and 5000000 is not.
bool outside(int value, int min, int max) {
  return (min != -ENODATA && value < min) || (max != -ENODATA && value > max);
}

// Rounds up so that the wait isn't too short: 1000 uV at 300 uV per us take 4 us. The rate must
// not be 0, which both callers check beforehand.
void wait_for_ramp(uint microvolts, uint ramp_delay) { udelay((microvolts + ramp_delay - 1) / ramp_delay); }

// `except` keeps a device that is being bound from clashing with itself. Devices that have no name
// yet are passed over.
const udevice *find_by_platname(const char *name, const udevice *except) {
  for (const udevice &dev : devices(UCLASS_REGULATOR))
    if (&dev != except && constraints(&dev)->name && !strcmp(constraints(&dev)->name, name)) return &dev;
  return nullptr;
}

int regulator_post_bind(udevice *dev) {
  // Falls back to the node's name. Names must be unique because regulator_get_by_platname takes
  // the first match.
  const char *name = dev_read_string(dev, "regulator-name") ?: dev_read_name(dev);
  if (!name) return -EINVAL;
  if (const udevice *other = find_by_platname(name, dev)) {
    dev_err(dev, "%s already has the name '%s'\n", other->name, name);
    return -EINVAL;
  }
  constraints(dev)->name = name;
  return 0;
}

void read_suspend_state(udevice *dev, dm_regulator_uclass_plat *plat) {
  // The defaults, on and at the maximum voltage, hold if there is no suspend node. max_uV must
  // therefore have been read before.
  plat->suspend_on = true;
  plat->suspend_uV = plat->max_uV;
  ofnode state = dev_read_subnode(dev, "regulator-state-mem");
  if (!ofnode_valid(state)) return;
  plat->suspend_on = !ofnode_read_bool(state, "regulator-off-in-suspend");
  (void)ofnode_read_u32(state, "regulator-suspend-microvolt", &plat->suspend_uV);  // optional
}

int regulator_pre_probe(udevice *dev) {
  dm_regulator_uclass_plat *plat = constraints(dev);
  if (!plat) return -ENXIO;
  // -ENODATA passes through the unsigned default and comes back as the same negative number, which
  // marks a limit as unspecified.
  auto limit = [dev](const char *name) { return int(dev_read_u32_default(dev, name, -ENODATA)); };
  plat->min_uV = limit("regulator-min-microvolt");
  plat->max_uV = limit("regulator-max-microvolt");
  plat->init_uV = limit("regulator-init-microvolt");
  plat->min_uA = limit("regulator-min-microamp");
  plat->max_uA = limit("regulator-max-microamp");
  plat->always_on = dev_read_bool(dev, "regulator-always-on");
  plat->boot_on = dev_read_bool(dev, "regulator-boot-on");
  plat->force_off = dev_read_bool(dev, "regulator-force-boot-off");
  plat->ramp_delay = dev_read_u32_default(dev, "regulator-ramp-delay", 0);
  read_suspend_state(dev, plat);
  // Two unspecified limits are equal as well; the first test keeps them from counting as a single
  // allowed voltage.
  if (plat->min_uV != -ENODATA && plat->min_uV == plat->max_uV) plat->flags |= REGULATOR_FLAG_AUTOSET_UV;
  if (plat->min_uA != -ENODATA && plat->min_uA == plat->max_uA) plat->flags |= REGULATOR_FLAG_AUTOSET_UA;
  return 0;
}

}  // namespace

int regulator_get_value(udevice *dev) { return call(dev, &dm_regulator_ops::get_value); }
int regulator_get_current(udevice *dev) { return call(dev, &dm_regulator_ops::get_current); }
int regulator_get_enable(udevice *dev) { return call(dev, &dm_regulator_ops::get_enable); }
int regulator_get_mode(udevice *dev) { return call(dev, &dm_regulator_ops::get_mode); }
int regulator_set_mode(udevice *dev, int mode_id) { return call(dev, &dm_regulator_ops::set_mode, mode_id); }
// Goes straight to the driver, without the check of the limits and without the wait for the ramp.
int regulator_set_value_force(udevice *dev, int uV) { return call(dev, &dm_regulator_ops::set_value, uV); }

int regulator_set_value(udevice *dev, int uV) {
  if (!dev) return -ENOSYS;
  dm_regulator_uclass_plat *plat = constraints(dev);
  if (outside(uV, plat->min_uV, plat->max_uV)) return -EINVAL;
  // The old voltage has to be read before the change. It stays 0, which means no wait, if there is
  // no ramp rate or the supply isn't on.
  int old_uV = plat->ramp_delay && regulator_get_enable(dev) > 0 ? regulator_get_value(dev) : 0;
  if (int err = call(dev, &dm_regulator_ops::set_value, uV)) return err;
  // The distance counts in both directions: between 900000 and 1000000 uV at 12500 uV per us, the
  // wait is 8 us.
  if (old_uV > 0) wait_for_ramp(abs(uV - old_uV), plat->ramp_delay);
  return 0;
}

int regulator_set_current(udevice *dev, int uA) {
  if (!dev) return -ENOSYS;
  if (outside(uA, constraints(dev)->min_uA, constraints(dev)->max_uA)) return -EINVAL;
  return call(dev, &dm_regulator_ops::set_current, uA);
}

int regulator_set_enable(udevice *dev, bool enable) {
  if (!dev || !driver_ops<dm_regulator_ops>(dev)->set_enable) return -ENOSYS;
  dm_regulator_uclass_plat *plat = constraints(dev);
  // Refused before the driver is called, so a driver's count of users doesn't change.
  if (!enable && plat->always_on) return -EACCES;
  // Sampled before the switch, because afterwards the supply would read as on. A regulator that
  // can't tell its state gives a negative value and counts as off, so the wait still takes place.
  bool will_ramp = enable && plat->ramp_delay && regulator_get_enable(dev) <= 0;
  int err = call(dev, &dm_regulator_ops::set_enable, enable);
  // A further user of a counted regulator gets -EALREADY here and doesn't wait.
  if (err || !will_ramp) return err;
  int uV = regulator_get_value(dev);
  // The ramp starts from zero: 1800000 uV at 12500 uV per us take 144 us.
  if (uV > 0) wait_for_ramp(uV, plat->ramp_delay);
  return 0;
}

int regulator_set_enable_if_allowed(udevice *dev, bool enable) {
  int err = regulator_set_enable(dev, enable);
  // -EBUSY is accepted only when switching off, where it means that other users remain. For an
  // enable it stays an error.
  bool harmless = err == -ENOSYS || err == -EACCES || err == -EALREADY || (err == -EBUSY && !enable);
  return harmless ? 0 : err;
}

int regulator_mode(udevice *dev, const dm_regulator_mode **modep) {
  dm_regulator_uclass_plat *plat = constraints(dev);
  *modep = plat ? plat->mode : nullptr;
  // The result is the number of entries in the table behind `modep`, or a negative error.
  return plat ? plat->mode_count : -ENXIO;
}

int regulator_get_by_platname(const char *plat_name, udevice **devp) {
  *devp = nullptr;
  auto *dev = const_cast<udevice *>(find_by_platname(plat_name, nullptr));
  if (!dev) return -ENODEV;
  // The search only finds the device; the probe makes it ready and fills in its limits. If that
  // fails, `devp` keeps its null.
  if (int err = device_probe(dev)) return err;
  *devp = dev;
  return 0;
}

int device_get_supply_regulator(udevice *dev, const char *supply_name, udevice **devp) {
  return uclass_get_device_by_phandle(UCLASS_REGULATOR, dev, supply_name, devp);
}

// The per-device size makes room for the data that constraints() returns: the name is stored there
// at binding, the limits just before the probe.
UCLASS_DRIVER(regulator) = {
    .name = "regulator",
    .id = UCLASS_REGULATOR,
    .post_bind = regulator_post_bind,
    .pre_probe = regulator_pre_probe,
    .per_device_plat_auto = sizeof(dm_regulator_uclass_plat),
};

}  // namespace tarn
