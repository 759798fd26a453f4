// The GPIO class: keeps track of the lines in use, and converts logical levels for a bank's driver.
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/gpio/gpio.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// Tracks which lines are in use and translates between logical and electrical levels. A line is in
// use exactly while it has a label in its bank's array: requesting sets the label, freeing clears
// it, and the value and flag functions refuse a line without one. The array is created after a
// bank's probe and freed before its removal, and both events renumber the banks. Descriptors keep
// logical flags; the inversion for active-low lines is applied just before the driver is called,
// or to the value it returns.
const dm_gpio_ops *operations(const udevice *dev) { return driver_ops<dm_gpio_ops>(dev); }
gpio_dev_priv *bank(const udevice *dev) { return uclass_priv<gpio_dev_priv>(dev); }
const char *bank_name(const udevice *dev) { return bank(dev)->bank_name ?: ""; }

// Banks need not have every operation.
template <class... Parameters, class... Arguments>
int call(udevice *dev, int (*dm_gpio_ops::*operation)(udevice *, uint, Parameters...), uint offset,
         Arguments... arguments) {
  // The pointer to member lets one template serve operations with and without a value. A missing
  // operation gives -ENOSYS.
  const dm_gpio_ops *ops = operations(dev);
  return ops && ops->*operation ? (ops->*operation)(dev, offset, arguments...) : -ENOSYS;
}

// A missing line fails silently, an unrequested one with a message, both with -EBUSY. The offset
// isn't checked against the bank's size, so it must come from a translation or a lookup.
int check_requested(const gpio_desc *desc, const char *function) {
  if (!dm_gpio_is_valid(desc)) return -EBUSY;
  if (bank(desc->dev)->name[desc->offset]) return 0;
  printf("%s: %s: error: gpio %s%d not reserved\n", desc->dev->name, function, bank_name(desc->dev), desc->offset);
  return -EBUSY;
}

bool contradictory(ulong flags) {
  for (ulong pair : {GDF_IN | GDF_OUT, GDF_PULL_UP | GDF_PULL_DOWN, GDF_OPEN_DRAIN | GDF_OPEN_SOURCE})
    if ((flags & pair) == pair) return true;
  return false;
}

int apply_flags(const gpio_desc *desc, ulong flags) {
  // Only the local copy changes; the descriptor stays logical. For an active-low output, 0x1a
  // (out, active low, active) becomes 0x0a, which drives the line low.
  if (flags & GDF_OUT && flags & GDF_ACTIVE_LOW) flags ^= GDF_OUT_ACTIVE;
  if (operations(desc->dev)->set_flags) return operations(desc->dev)->set_flags(desc->dev, desc->offset, flags);
  // Without set_flags, only the direction and level reach the driver. Pull flags have no effect on
  // such a bank.
  if (flags & GDF_OUT)
    return call(desc->dev, &dm_gpio_ops::direction_output, desc->offset, flags & GDF_OUT_ACTIVE ? 1 : 0);
  if (flags & GDF_IN) return call(desc->dev, &dm_gpio_ops::direction_input, desc->offset);
  return 0;
}

int function_of(udevice *dev, int offset, bool skip_unused, const char **namep) {
  // Must come first, since a bank has no label array unless it is probed.
  if (!device_active(dev)) return -ENODEV;
  if (offset < 0 || uint(offset) >= bank(dev)->gpio_count) return -EINVAL;
  const char *label = bank(dev)->name[offset];
  if (namep) *namep = label;
  // The label decides here without asking the hardware, so a line that is configured but not
  // requested still counts as unused.
  if (skip_unused && !label) return GPIOF_UNUSED;
  if (!operations(dev)->get_function) return GPIOF_UNKNOWN;
  int function = operations(dev)->get_function(dev, offset);
  // Keeps the result usable as an index into a table of GPIOF_COUNT names. Negative errors pass
  // through.
  return function >= GPIOF_COUNT ? -ENODATA : function;
}

// Numbers the lines of all probed banks except `leaving` consecutively, in the order of the banks.
void renumber(const udevice *leaving) {
  // Banks of 16, 8 and 16 lines start at 0, 16 and 24. When the second one leaves, the third moves
  // to 16, so numbers obtained earlier may then mean other lines.
  uint base = 0;
  for (udevice &dev : devices(UCLASS_GPIO)) {
    // The bank being removed may still count as active at this point, hence the separate test.
    if (!device_active(&dev) || &dev == leaving) continue;
    bank(&dev)->gpio_base = base;
    base += bank(&dev)->gpio_count;
  }
}

int gpio_post_bind(udevice *dev) {
  if (!dev_has_ofnode(dev)) return 0;
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    if (!ofnode_read_bool(node, "gpio-hog")) continue;
    udevice *hog;
    if (int err = device_bind_driver_to_node(dev, "gpio_hog", ofnode_get_name(node), node, &hog)) return err;
    // No other driver asks for a hog, so it has to be probed on its own account for its line to be
    // set.
    hog->flags_ |= DEVF_PROBE_AFTER_BIND;
  }
  return 0;
}

int gpio_post_probe(udevice *dev) {
  // Relies on the driver's probe having set `gpio_count`. The zeroed array marks every line as
  // free.
  bank(dev)->name = HeapPtr<char *>::zeroed(bank(dev)->gpio_count).release();
  if (!bank(dev)->name) return -ENOMEM;
  renumber(nullptr);
  return 0;
}

int gpio_pre_remove(udevice *dev) {
  gpio_dev_priv *priv = bank(dev);
  // The driver's rfree isn't called for lines still in use; its remove function has to let go of
  // what it holds. Unused lines have null labels, which free accepts.
  for (uint i = 0; i < priv->gpio_count; ++i) free(priv->name[i]);
  free(priv->name);
  priv->name = nullptr;
  renumber(dev);
  return 0;
}

}  // namespace

int dm_gpio_request(gpio_desc *desc, const char *label) {
  udevice *dev = desc->dev;
  char *&owner = bank(dev)->name[desc->offset];
  if (owner) return -EBUSY;
  // Copied before the driver is asked, so that a lack of memory can't leave the line claimed in
  // the driver but unlabelled here.
  HeapPtr<char> copy{strdup(label)};
  if (!copy) return -ENOMEM;
  if (auto request = operations(dev)->request)
    if (int err = request(dev, desc->offset, label)) return err;
  owner = copy.release();
  return 0;
}

int dm_gpio_requestf_unchecked(gpio_desc *desc, const char *fmt, ...) {
  char label[40];
  va_list arguments;
  va_start(arguments, fmt);
  // Labels are cut to 39 characters. The local buffer suffices because dm_gpio_request makes its
  // own copy.
  vscnprintf(label, sizeof label, fmt, arguments);
  va_end(arguments);
  return dm_gpio_request(desc, label);
}

// Copies first, so that the old label survives a lack of memory. The driver's request function
// isn't involved.
int gpio_relabel(udevice *dev, uint offset, const char *label) {
  HeapPtr<char> copy{strdup(label)};
  if (!copy) return -ENOMEM;
  free(bank(dev)->name[offset]);
  bank(dev)->name[offset] = copy.release();
  return 0;
}

// Ignores its first argument and takes the bank from the descriptor. If the driver's rfree fails,
// the label stays and the line remains in use. Freeing a line twice gives -ENXIO.
int dm_gpio_free(udevice *, gpio_desc *desc) {
  if (!dm_gpio_is_valid(desc)) return -ENXIO;
  char *&owner = bank(desc->dev)->name[desc->offset];
  if (!owner) return -ENXIO;
  if (auto rfree = operations(desc->dev)->rfree)
    if (int err = rfree(desc->dev, desc->offset)) return err;
  free(owner);
  owner = nullptr;
  return 0;
}

// Errors are ignored, so entries without a line or already freed do no harm.
int gpio_free_list(udevice *dev, gpio_desc *desc, int count) {
  for (int i = 0; i < count; ++i) dm_gpio_free(dev, &desc[i]);
  return 0;
}

int gpio_free_list_nodev(gpio_desc *desc, int count) { return gpio_free_list(nullptr, desc, count); }

int dm_gpio_lookup_name(const char *name, gpio_desc *desc) {
  bool numeric = is_digit(*name);
  ulong number = numeric ? dectoul(name, nullptr) : 0;
  for (udevice &dev : probed_devices(UCLASS_GPIO)) {
    const gpio_dev_priv *priv = bank(&dev);
    ulong offset;
    // "19" matches a bank with base 16 and 16 lines, giving offset 3. Outside the range, the text
    // is still tried as a name, since a bank's name could start with a digit.
    if (numeric && number >= priv->gpio_base && number - priv->gpio_base < priv->gpio_count) {
      offset = number - priv->gpio_base;
    } else {
      size_t length = strlen(bank_name(&dev));
      if (strncasecmp(name, bank_name(&dev), length)) continue;
      // A matching prefix isn't enough: for "PA3", a bank "P" leaves "A3", which is no number, so
      // the search goes on to a bank "PA".
      if (strict_strtoul(name + length, 10, &offset) || offset >= priv->gpio_count) continue;
    }
    *desc = {.dev = &dev, .offset = uint(offset)};
    return 0;
  }
  return -EINVAL;
}

// Each output pointer may be null. On failure, `*devp` is null and the other outputs are
// untouched.
int gpio_lookup_name(const char *name, udevice **devp, uint *offsetp, uint *gpiop) {
  gpio_desc desc;
  if (devp) *devp = nullptr;
  if (int err = dm_gpio_lookup_name(name, &desc)) return err;
  if (devp) *devp = desc.dev;
  if (offsetp) *offsetp = desc.offset;
  if (gpiop) *gpiop = bank(desc.dev)->gpio_base + desc.offset;
  return 0;
}

int dm_gpio_get_value(const gpio_desc *desc) {
  if (int err = check_requested(desc, "get_value")) return err;
  int value = call(desc->dev, &dm_gpio_ops::get_value, desc->offset);
  // Errors must not be inverted, or a negative code would turn into a valid level of 0.
  return value >= 0 && desc->flags & GDF_ACTIVE_LOW ? !value : value;
}

int dm_gpio_set_value(const gpio_desc *desc, int value) {
  if (int err = check_requested(desc, "set_value")) return err;
  // An active-low line swaps the level: value 1 drives it low, and value 0 drives it high.
  bool high = bool(value) != bool(desc->flags & GDF_ACTIVE_LOW);
  if (auto set_flags = operations(desc->dev)->set_flags)
    return set_flags(desc->dev, desc->offset, (desc->flags & ~GDF_OUT_ACTIVE) | (high ? ulong{GDF_OUT_ACTIVE} : 0));

  // Without set_flags, the driver only supports push-pull outputs. For the level that must not be driven, the line
  // becomes an input, so that the pull resistor sets the level.
  bool let_go = desc->flags & (high ? GDF_OPEN_DRAIN : GDF_OPEN_SOURCE);
  if (let_go) return call(desc->dev, &dm_gpio_ops::direction_input, desc->offset);
  // An earlier call may have turned such a line into an input, so setting the level alone wouldn't
  // drive it. Push-pull lines keep their direction.
  bool may_be_input = desc->flags & (GDF_OPEN_DRAIN | GDF_OPEN_SOURCE);
  return call(desc->dev, may_be_input ? &dm_gpio_ops::direction_output : &dm_gpio_ops::set_value, desc->offset,
              int{high});
}

int dm_gpio_clrset_flags(gpio_desc *desc, ulong clr, ulong set) {
  if (int err = check_requested(desc, "set_dir_flags")) return err;
  ulong flags = (desc->flags & ~clr) | set;
  if (contradictory(flags)) return -EINVAL;
  int err = apply_flags(desc, flags);
  // Updated only once the driver has accepted the flags, so after a failure the descriptor still
  // holds the previous ones.
  if (!err) desc->flags = flags;
  return err;
}

// Replaces the direction and output level, but keeps the active-low, drive and pull flags.
int dm_gpio_set_dir_flags(gpio_desc *desc, ulong flags) { return dm_gpio_clrset_flags(desc, GDF_DIR_MASK, flags); }

int gpio_get_function(udevice *dev, int offset, const char **namep) { return function_of(dev, offset, true, namep); }
int gpio_get_raw_function(udevice *dev, int offset, const char **namep) {
  return function_of(dev, offset, false, namep);
}

int gpio_get_status(udevice *dev, int offset, char *buf, int buffsize) {
  // The names must stay in the order of gpio_func_t.
  constexpr const char *gpio_function[GPIOF_COUNT] = {"input", "output", "unused", "unknown", "func", "protected"};
  if (buffsize > 0) *buf = 0;
  const char *label;
  // The raw function shows how an unlabelled line is really set up, instead of reporting it as
  // unused.
  int function = gpio_get_raw_function(dev, offset, &label);
  if (function < 0) return function;
  char details[40 + 16] = "";
  if (function == GPIOF_INPUT || function == GPIOF_OUTPUT || function == GPIOF_UNUSED) {
    int level = call(dev, &dm_gpio_ops::get_value, offset);
    if (level < 0) return level;
    snprintf(details, sizeof details, ": %d [%c]%s%s", level, label ? 'x' : ' ', label ? " " : "", label ?: "");
  } else if (function == GPIOF_FUNC) {
    snprintf(details, sizeof details, " %s", label ?: "");
  }
  // A requested input of bank "PA" could read "PA3: input: 1 [x] key".
  snprintf(buf, buffsize, "%s%d: %s%s", bank_name(dev), offset, gpio_function[function], details);
  return 0;
}

const char *gpio_get_bank_info(udevice *dev, int *bit_count) {
  *bit_count = bank(dev)->gpio_count;
  return bank(dev)->bank_name;
}

UCLASS_DRIVER(gpio) = {
    .name = "gpio",
    .id = UCLASS_GPIO,
    .post_bind = gpio_post_bind,
    .post_probe = gpio_post_probe,
    .pre_remove = gpio_pre_remove,
    .per_device_auto = sizeof(gpio_dev_priv),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
