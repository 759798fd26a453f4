// The class of boot devices: creating them beside their media, finding them by label or priority, and searching the
// partitions of block devices.
#include "boot/standard/bootdev.h"

#include <cstring>
#include <string_view>

#include "boot/standard/bootmeth.h"
#include "boot/standard/bootstd.h"
#include "common/console/log.h"
#include "common/events/event.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "fs/fs.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Gives media their boot devices and searches these for something to boot. bind_for_medium()
// creates the boot device when a medium is bound; hunters run beforehand to find media, and not
// again once they have succeeded. bootdev_setup_iter() begins a scan, which follows labels through
// bootdev_next_label() if an order is set, and priorities through bootdev_next_prio() otherwise.
// The iterator keeps the place in cur_label, or in cur_prio and cur_number. For block devices,
// bootdev_get_bootflow() tries one partition per call. Names link the pair: "x.bootdev" belongs to
// "x.blk" under the same parent.
constexpr int kMostPartitions = 30;
// The limit when partition 1 is missing and no partition is marked bootable.
constexpr int kPartitionsWithoutFirst = 3;
constexpr std::string_view kBlockEnding = ".blk", kBootdevEnding = ".bootdev";

bootdev_uc_plat *class_plat(udevice *dev) { return uclass_plat<bootdev_uc_plat>(dev); }

std::string_view without(std::string_view name, std::string_view ending) {
  if (name.ends_with(ending)) name.remove_suffix(ending.size());
  return name;
}

// Callers build the name in a local array, so the device needs a copy that outlives them. If
// binding fails, the copy is freed here; afterwards it belongs to the device, which
// device_set_name_alloced() records.
int bind_named(udevice *parent, const char *drv_name, const char *name, udevice **devp) {
  HeapPtr<char> copy{strdup(name)};
  if (!copy) return -ENOMEM;
  udevice *dev;
  if (int error = device_bind_driver(parent, drv_name, copy.get(), &dev)) return error;
  copy.release();
  device_set_name_alloced(dev);
  if (devp) *devp = dev;
  return 0;
}

// A label is the name of a media class, optionally followed by a device number.
struct Label {
  std::string_view medium;
  int number;  // -1: any
};

// "mmc1" becomes {"mmc", 1}, and "mmc" becomes {"mmc", -1}. Only digits at the end count as the
// number.
Label read_label(const char *text) {
  const char *end = text + strlen(text), *digits = end;
  while (digits > text && digits[-1] >= '0' && digits[-1] <= '9') digits--;
  return {{text, size_t(digits - text)}, digits == end ? -1 : int(simple_strtoul(digits, nullptr, 10))};
}

uclass_id class_of(std::string_view medium) { return uclass_get_by_namelen(medium.data(), int(medium.size())); }

int run_hunter(size_t index) {
  bootstd_priv *std;
  if (int error = bootstd_get_priv(&std)) return error;
  const bootdev_hunter &hunter = bootdev_hunter_entries()[index];
  // The bit is set only after success, so a hunter that failed runs again at the next request.
  if (std->hunters_used & 1u << index) return 0;
  if (hunter.hunt) {
    if (int error = hunter.hunt(&hunter)) return error;
  }
  std->hunters_used |= 1u << index;
  return 0;
}

// The boot device of a medium: its child, or a sibling of its block device.
udevice *bootdev_of(udevice *medium, uclass_id id) {
  udevice *dev, *blk;
  if (!device_find_first_child_by_uclass(medium, UCLASS_BOOTDEV, &dev)) return dev;
  // Without such a child, the name leads to it: the block device "mmc1.blk" has the boot device
  // "mmc1.bootdev".
  if (blk_find_device(id, dev_seq(medium), &blk)) return nullptr;
  char name[50];
  std::string_view stem = without(blk->name, kBlockEnding);
  snprintf(name, sizeof name, "%.*s.bootdev", int(stem.size()), stem.data());
  return device_find_child_by_name(dev_get_parent(blk), name, &dev) ? nullptr : dev;
}

// The first device of a priority whose number is at least this one. Devices are listed in the order of their numbers.
udevice *device_from(bootdev_prio_t prio, int number) {
  for (udevice &dev : devices(UCLASS_BOOTDEV))
    if (class_plat(&dev)->prio == prio && dev_seq(&dev) >= number) return &dev;
  return nullptr;
}

}  // namespace

// The parent's name goes in front: "bootdev" below "eth0" becomes "eth0.bootdev".
int bootdev_bind(udevice *parent, const char *drv_name, const char *name, udevice **devp) {
  char full_name[30];
  snprintf(full_name, sizeof full_name, "%s.%s", parent->name, name);
  return bind_named(parent, drv_name, full_name, devp);
}

int bootdev_setup_for_dev(udevice *parent, const char *drv_name) {
  udevice *dev;
  // Zero means found. A second call for the same parent therefore changes nothing.
  if (!device_find_first_child_by_uclass(parent, UCLASS_BOOTDEV, &dev)) return 0;
  return bootdev_bind(parent, drv_name, "bootdev", &dev);
}

int bootdev_setup_for_sibling_blk(udevice *blk, const char *drv_name) {
  udevice *parent = dev_get_parent(blk), *dev;
  std::string_view stem = without(blk->name, kBlockEnding);
  char name[50];
  snprintf(name, sizeof name, "%.*s.bootdev", int(stem.size()), stem.data());
  // The search is by name, not by class as in bootdev_setup_for_dev(), because a parent may have
  // several block devices, each with its own boot device.
  if (!device_find_child_by_name(parent, name, &dev)) return 0;
  return bind_named(parent, drv_name, name, nullptr);
}

// Binds the boot device of a new medium, as a sibling of the block device or a child of the network port.
static int bind_for_medium(void *, event *event) {
  constexpr struct {
    uclass_id medium;
    const char *driver;
  } kDrivers[] = {{UCLASS_MMC, "mmc_bootdev"}, {UCLASS_MASS_STORAGE, "usb_bootdev"}, {UCLASS_ETH, "eth_bootdev"}};
  udevice *dev = event->data.dm.dev;
  bool is_block = device_get_uclass_id(dev) == UCLASS_BLK;
  // The table is keyed by medium. For a block device that is the class of its parent, for other
  // devices their own.
  uclass_id medium = device_get_uclass_id(is_block ? dev_get_parent(dev) : dev);
  for (auto &[id, driver] : kDrivers)
    if (id == medium) return is_block ? bootdev_setup_for_sibling_blk(dev, driver) : bootdev_setup_for_dev(dev, driver);
  return 0;
}
EVENT_LISTENER(EVT_MEDIUM_BOUND, bind_for_medium);

int bootdev_get_sibling_blk(udevice *dev, udevice **blkp) {
  if (device_get_uclass_id(dev) != UCLASS_BOOTDEV) return -EINVAL;
  udevice *parent = dev_get_parent(dev), *blk;
  std::string_view stem = without(dev->name, kBootdevEnding);
  // The block device of "x.bootdev" may be called "x" or "x.blk". The class is checked because "x"
  // may be a device of another kind.
  int error = device_find_child_by_namelen(parent, stem.data(), int(stem.size()), &blk);
  if (error || device_get_uclass_id(blk) != UCLASS_BLK) {
    char name[50];
    snprintf(name, sizeof name, "%.*s.blk", int(stem.size()), stem.data());
    if ((error = device_find_child_by_name(parent, name, &blk))) return error;
  }
  if ((error = blk_probe(blk))) return error;
  *blkp = blk;
  return 0;
}

int bootdev_find_in_blk(udevice *dev, udevice *blk, bootflow_iter *iter, bootflow *bflow) {
  if (iter->part >= kMostPartitions) return -ESHUTDOWN;
  char part_name[16] = "whole", name[60];
  // The number is hexadecimal: partition 10 is called "part_a".
  if (iter->part) snprintf(part_name, sizeof part_name, "part_%x", iter->part);
  snprintf(name, sizeof name, "%s.%s", dev->name, part_name);
  bflow->name = strdup(name);
  if (!bflow->name) return -ENOMEM;
  auto *desc = uclass_plat<blk_desc>(blk);
  bflow->interface = desc->uclass_id;
  bflow->disk = desc->devnum;
  bflow->part = iter->part;
  if (int error = bootmeth_check(bflow->method, iter)) return error;

  disk_partition info{};
  int error = part_get_info(desc, iter->part, &info);
  // With these errors, higher partition numbers would fare no better, so the result is the same as
  // past the last partition.
  if (error == -EOPNOTSUPP || error == -EIO) return -ESHUTDOWN;
  // A disk without a partition table can still be used as a whole.
  if (!iter->part && (error == -ENOENT || error == -EPROTONOSUPPORT)) error = 0;
  bflow->state = BOOTFLOWST_MEDIA;
  if (error) {
    if (iter->part != 1) return error;
    // Deleted partitions leave gaps in the numbers, so the bootable one may have a high number.
    iter->max_part = iter->first_bootable ? kMostPartitions : kPartitionsWithoutFirst;
    return -ENOENT;
  }
  // Nothing here counts the partitions, so finding one restores the general limit; gaps in the
  // numbers fail above.
  iter->max_part = kMostPartitions;

  if (!iter->part) {
    // Number 0, the whole disk, has to come first: what is stored here decides which partitions
    // are wanted later.
    iter->first_bootable = part_get_bootable(desc);
  } else {
    // If partitions 2 and 5 are marked bootable, only those two are used. If none is marked, only
    // partition 1 is.
    bool wanted = iter->first_bootable ? info.bootable : iter->part == 1;
    if (!wanted) return -EINVAL;
    bflow->state = BOOTFLOWST_PART;
    // The volume is opened just to learn whether there is a file system. The state tells how far
    // the attempt got.
    if (auto volume = fs::open(desc, iter->part); !volume) return volume.error();
    bflow->state = BOOTFLOWST_FS;
  }
  return bootmeth_read_bootflow(bflow->method, bflow);
}

int bootdev_get_bootflow(udevice *dev, bootflow_iter *iter, bootflow *bflow) {
  bootflow_init(bflow, dev, iter->method);
  auto *ops = driver_ops<bootdev_ops>(dev);
  // A driver with its own method, which need not have a block device, takes precedence over the
  // partition search.
  if (ops && ops->get_bootflow) return ops->get_bootflow(dev, iter, bflow);
  udevice *blk;
  int error = bootdev_get_sibling_blk(dev, &blk);
  if (error) return error == -EOPNOTSUPP ? -ESHUTDOWN : error;
  return bootdev_find_in_blk(dev, blk, iter, bflow);
}

int bootdev_find_by_label(const char *label, udevice **devp, int *method_flagsp) {
  auto [medium, number] = read_label(label);
  if (medium.empty()) return -EINVAL;
  int method_flags = 0;
  uclass_id id = class_of(medium);
  if (id == UCLASS_INVALID) {
    // These two labels name a protocol, not a class of media. Both lead to Ethernet, and the flag
    // keeps them apart.
    if (medium == "pxe") method_flags = BOOTFLOW_METHF_PXE_ONLY;
    else if (medium == "dhcp") method_flags = BOOTFLOW_METHF_DHCP_ONLY;
    else return -EPFNOSUPPORT;
    id = UCLASS_ETH;
  }
  // "usb" is the class of the controllers, but boot devices belong to the storage devices, as in
  // bind_for_medium().
  if (id == UCLASS_USB) id = UCLASS_MASS_STORAGE;

  uclass *uc;
  if (int error = uclass_get(id, &uc)) return error;
  for (udevice &candidate : devices(uc)) {
    if (number != -1 && dev_seq(&candidate) != number) continue;
    // A medium without a boot device is passed over, so a label without a number can still match a
    // later one.
    if (udevice *dev = bootdev_of(&candidate, id)) {
      *devp = dev;
      if (method_flagsp) *method_flagsp = method_flags;
      return 0;
    }
  }
  return -ENOENT;
}

// Runs the hunters for a label, or all of them if it is null. The number is ignored: "mmc1" hunts
// like "mmc". An error does not stop the remaining hunters, and the last one is returned.
int bootdev_hunt(const char *spec) {
  std::string_view medium = spec ? read_label(spec).medium : "";
  bool network = spec && (!strcmp(spec, "dhcp") || !strcmp(spec, "pxe"));
  int result = 0;
  auto hunters = bootdev_hunter_entries();
  for (size_t i = 0; i < hunters.size(); i++) {
    uclass_id id = hunters[i].uclass;
    if (spec && medium != uclass_get_name(id) && !(network && id == UCLASS_ETH)) continue;
    if (int error = run_hunter(i)) result = error;
  }
  return result;
}

int bootdev_hunt_prio(bootdev_prio_t prio) {
  int result = 0;
  auto hunters = bootdev_hunter_entries();
  for (size_t i = 0; i < hunters.size(); i++) {
    if (hunters[i].prio != prio) continue;
    int error = run_hunter(i);
    // Finding no such medium is normal in a scan by priority, so it is not reported.
    if (error && error != -ENOENT) result = error;
  }
  return result;
}

int bootdev_hunt_and_find_by_label(const char *label, udevice **devp, int *method_flagsp) {
  if (int error = bootdev_hunt(label)) return error;
  return bootdev_find_by_label(label, devp, method_flagsp);
}

int bootdev_next_label(bootflow_iter *iter, udevice **devp, int *method_flagsp) {
  // cur_label is the label last used and starts at -1, hence the increment first. A null pointer
  // ends the list. Labels that cannot be hunted or found are skipped.
  while (const char *label = iter->labels[++iter->cur_label]) {
    if (!bootdev_hunt_and_find_by_label(label, devp, method_flagsp)) return 0;
  }
  iter->cur_label--;  // so that further calls stay at the end
  return -ENODEV;
}

int bootdev_next_prio(bootflow_iter *iter, udevice **devp) {
  for (;;) {
    if (udevice *dev = device_from(iter->cur_prio, iter->cur_number + 1)) {
      // The place moves on before the probe, so a device that fails is skipped and not tried
      // forever.
      iter->cur_number = dev_seq(dev);
      if (device_probe(dev)) continue;
      *devp = dev;
      return 0;
    }
    if (iter->cur_prio == BOOTDEVP_7_NET_FALLBACK) return -ENODEV;
    iter->cur_prio = bootdev_prio_t(iter->cur_prio + 1);
    // Numbers start again in each priority: the next search begins at -1 + 1 = 0.
    iter->cur_number = -1;
    if (iter->hunts) {
      // Hunting comes before the next search, so that it sees newly bound devices. After an error,
      // a further call carries on with this priority, whose hunt is not repeated.
      if (int error = bootdev_hunt_prio(iter->cur_prio)) return error;
    }
  }
}

udevice *bootdev_current(const bootflow_iter *iter) {
  udevice *dev;
  int error = iter->labels ? bootdev_find_by_label(iter->labels[iter->cur_label], &dev, nullptr)
                           : uclass_find_device_by_seq(UCLASS_BOOTDEV, iter->cur_number, &dev);
  return error || device_probe(dev) ? nullptr : dev;
}

int bootdev_setup_iter(bootflow_iter *iter, udevice **devp, int *method_flagsp) {
  bootstd_priv *std;
  if (int error = bootstd_get_priv(&std)) {
    log_err(UCLASS_BOOTSTD, "Missing bootstd device\n");
    return error;
  }
  if (iter->hunts) {
    // This happens even if labels are used. When bootdev_next_prio() reaches the same priority,
    // hunters that succeeded here are not run again.
    if (int error = bootdev_hunt_prio(BOOTDEVP_1_PRE_SCAN)) return error;
  }
  bool ok;
  iter->labels = bootstd_get_bootdev_order(&ok);
  // A null list alone means that no order is set, and priorities are used; only the flag reveals a
  // failure.
  if (!ok) return -ENOMEM;
  *method_flagsp = 0;
  iter->cur_label = iter->cur_number = -1;
  iter->cur_prio = BOOTDEVP_0_NONE;
  udevice *dev;
  int error = iter->labels ? bootdev_next_label(iter, &dev, method_flagsp) : bootdev_next_prio(iter, &dev);
  if (error) return -ENOENT;
  // bootdev_next_label() finds a device without probing it, unlike bootdev_next_prio().
  if ((error = device_probe(dev))) return error;
  *devp = dev;
  return 0;
}

// The data allotted to each device here holds the priority that device_from() compares.
UCLASS_DRIVER(bootdev) = {
    .name = "bootdev",
    .id = UCLASS_BOOTDEV,
    .per_device_plat_auto = sizeof(bootdev_uc_plat),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
