// Requesting GPIO lines that the device tree names, and the "hogs": lines that the tree itself sets at start-up.
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/gpio/gpio.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Translates the flag cell of a reference to a line.
ulong translate_flags(u32 cell) {
  constexpr u32 kActiveLow = 1 << 0, kSingleEnded = 1 << 1, kOpenDrain = 1 << 2, kPullUp = 1 << 4, kPullDown = 1 << 5;
  ulong flags = 0;
  if (cell & kActiveLow) flags |= GDF_ACTIVE_LOW;
  // The open-drain bit counts only together with the single-ended bit: a cell of 6 gives open
  // drain, 2 gives open source, and 4 alone gives neither.
  if (cell & kSingleEnded) flags |= cell & kOpenDrain ? GDF_OPEN_DRAIN : GDF_OPEN_SOURCE;
  if (cell & kPullUp) flags |= GDF_PULL_UP;
  if (cell & kPullDown) flags |= GDF_PULL_DOWN;
  return flags;
}

// Needs `desc->dev` to be set. A bank's own xlate replaces the default completely, including its
// range check. By default, the first cell is the line and the second, if present, holds the flags.
int translate(gpio_desc *desc, ofnode_phandle_args *args) {
  if (auto xlate = driver_ops<dm_gpio_ops>(desc->dev)->xlate) return xlate(desc->dev, desc, args);
  if (args->args_count < 1 || args->args[0] >= uclass_priv<gpio_dev_priv>(desc->dev)->gpio_count) return -EINVAL;
  desc->offset = args->args[0];
  if (args->args_count > 1) desc->flags = translate_flags(args->args[1]);
  return 0;
}

struct LabelParts {
  const char *node_name, *list_name;
  int index;
  bool numbered;
};

// The order is fixed: the request needs the translated offset, and dm_gpio_set_dir_flags refuses a
// line that has no label yet.
int request_translated(gpio_desc *desc, ofnode_phandle_args *args, ulong flags, const LabelParts &label) {
  int err = translate(desc, args);
  if (!err && label.numbered) err = dm_gpio_requestf(desc, "%s.%s%d", label.node_name, label.list_name, label.index);
  else if (!err) err = dm_gpio_requestf(desc, "%s.%s", label.node_name, label.list_name);
  if (err) {
    desc->dev = nullptr;  // not ours: another driver may be using the line
    return err;
  }
  // dm_gpio_set_dir_flags clears the direction bits before it sets new ones, so those that the
  // translation stored must be passed again. Other translated flags, such as GDF_ACTIVE_LOW, stay
  // in the descriptor by themselves.
  return dm_gpio_set_dir_flags(desc, flags | (desc->flags & GDF_DIR_MASK));
}

int request_entry(ofnode node, const char *list_name, int index, gpio_desc *desc, ulong flags, bool numbered) {
  *desc = {};
  ofnode_phandle_args args;
  if (int err = ofnode_parse_phandle_with_args(node, list_name, "#gpio-cells", 0, index, &args)) return err;
  udevice *bank;
  if (int err = uclass_get_device_by_ofnode(UCLASS_GPIO, args.node, &bank)) return err;
  // Set only once the bank is known. Until then `dev` is null, so that freeing a partly requested
  // list passes over this entry.
  desc->dev = bank;
  return request_translated(desc, &args, flags, {ofnode_get_name(node), list_name, index, numbered});
}

struct gpio_hog_data {
  ulong gpiod_flags;
  u32 val[2];  // line and flag cell
};

struct gpio_hog_priv {
  gpio_desc gpiod;
};

// The first of the three state properties that is present wins. A hog with none of them is an
// error, since there is no default direction.
int gpio_hog_of_to_plat(udevice *dev) {
  auto *hog = plat<gpio_hog_data>(dev);
  if (dev_read_bool(dev, "input")) {
    hog->gpiod_flags = GDF_IN;
  } else if (dev_read_bool(dev, "output-high")) {
    hog->gpiod_flags = GDF_OUT | GDF_OUT_ACTIVE;
  } else if (dev_read_bool(dev, "output-low")) {
    hog->gpiod_flags = GDF_OUT;
  } else {
    printf("%s: missing gpio-hog state.\n", __func__);
    return -EINVAL;
  }
  if (int err = dev_read_u32_array(dev, "gpios", hog->val, 2)) {
    printf("%s: wrong gpios property, 2 values needed %d\n", __func__, err);
    return err;
  }
  // The new name also becomes the first part of the line's label, as gpio_hog_probe passes the
  // device's name on.
  const char *name = dev_read_string(dev, "line-name");
  return name ? device_set_name(dev, name) : 0;
}

int gpio_hog_probe(udevice *dev) {
  auto *hog = plat<gpio_hog_data>(dev);
  gpio_desc *line = &priv<gpio_hog_priv>(dev)->gpiod;
  // The parent is the bank itself, because gpio_post_bind binds hogs as its children. The flag
  // cell goes in raw and is decoded by the translation.
  return gpio_dev_request_index(dev->parent, dev->name, "gpio-hog", hog->val[0], hog->gpiod_flags, hog->val[1], line);
}

}  // namespace

int gpio_request_by_name_nodev(ofnode node, const char *list_name, int index, gpio_desc *desc, ulong flags) {
  // Entry 0 gets a label without a number, such as "node.list", while entry 2 gets "node.list2".
  // Lists number their entries from 0 on.
  return request_entry(node, list_name, index, desc, flags, index > 0);
}

int gpio_request_by_name(udevice *dev, const char *list_name, int index, gpio_desc *desc, ulong flags) {
  return gpio_request_by_name_nodev(dev_ofnode(dev), list_name, index, desc, flags);
}

// Returns the number of lines requested, at most `max_count`. An entry that yields -ENOENT ends
// the list without an error, so the result is 0 if the first one does. After any other error, the
// lines requested so far are freed again.
int gpio_request_list_by_name_nodev(ofnode node, const char *list_name, gpio_desc *desc, uint max_count, ulong flags) {
  uint count = 0;
  for (; count < max_count; ++count) {
    int err = request_entry(node, list_name, count, &desc[count], flags, true);
    if (err == -ENOENT) break;
    if (!err) continue;
    gpio_free_list_nodev(desc, count + 1);  // the last one, too, may have been requested before it failed
    return err;
  }
  return count;
}

int gpio_request_list_by_name(udevice *dev, const char *list_name, gpio_desc *desc, uint max_count, ulong flags) {
  return gpio_request_list_by_name_nodev(dev_ofnode(dev), list_name, desc, max_count, flags);
}

int gpio_dev_request_index(udevice *dev, const char *nodename, const char *list_name, int index, ulong flags,
                           uint dtflags, gpio_desc *desc) {
  *desc = {.dev = dev};
  // Builds the two cells as if they had been read from a reference, so that the bank's translation
  // applies here too.
  ofnode_phandle_args args{.node = ofnode_null(), .args_count = 2, .args = {u32(index), dtflags}};
  return request_translated(desc, &args, flags, {nodename, list_name, index, false});
}

void gpio_free_pin_claims(udevice *dev, const char *list_name) {
  ofnode_phandle_args args;
  for (int i = 0; !dev_read_phandle_with_args(dev, list_name, "#gpio-cells", 0, i, &args); ++i) {
    gpio_desc line{};
    if (uclass_get_device_by_ofnode(UCLASS_GPIO, args.node, &line.dev)) continue;
    // A line that nobody has claimed gives -ENXIO here, which is of no concern.
    if (!translate(&line, &args)) dm_gpio_free(line.dev, &line);
  }
}

// For the id "reset", this looks for "reset-gpios". Errors come back encoded in the pointer, so
// callers must test it with is_error rather than for null. On success, the caller owns the
// descriptor.
gpio_desc *devm_gpiod_get_index(udevice *dev, const char *id, uint index, ulong flags) {
  char property[64];
  snprintf(property, sizeof property, "%s-gpios", id);
  auto desc = HeapPtr<gpio_desc>::zeroed();
  if (!desc) return error_pointer<gpio_desc>(-ENOMEM);
  if (int err = gpio_request_by_name(dev, property, index, desc.get(), flags)) return error_pointer<gpio_desc>(err);
  return desc.release();
}

// Every error becomes null, not just a missing property.
gpio_desc *devm_gpiod_get_index_optional(udevice *dev, const char *id, uint index, ulong flags) {
  gpio_desc *desc = devm_gpiod_get_index(dev, id, index, flags);
  return is_error(desc) ? nullptr : desc;
}

// gpio_post_bind finds this driver by its name, so the two strings must agree.
DRIVER(gpio_hog) = {
    .name = "gpio_hog",
    .id = UCLASS_NOP,
    .probe = gpio_hog_probe,
    .of_to_plat = gpio_hog_of_to_plat,
    .priv_auto = sizeof(gpio_hog_priv),
    .plat_auto = sizeof(gpio_hog_data),
};

}  // namespace tarn
