/*
 * Binds a block device for each FakeDisk below a parent of the class that the interface calls for,
 * and serves its transfers from the vector `data`. The driver's functions get only a udevice and
 * find the object in the map `disks`. read(), write() and erase() all end in transfer(), which
 * applies simulated faults and counts the blocks. The first disk starts the driver model if it is
 * not running, and the last one then stops it.
 */
#include "fake_disk.h"

#include <algorithm>
#include <cstring>
#include <map>

#include <gtest/gtest.h>

#include "arch/global_data.h"
#include "device_tree.h"
#include "devicetree/ofnode.h"
#include "driver_model.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {

namespace {

struct Interface {
  uclass_id id;
  const char *parent_driver;
};
const std::map<std::string, Interface> interfaces = {
    {"mmc", {UCLASS_MMC, "fake_card_slot"}},
    {"usb", {UCLASS_USB, "fake_stick"}},
    {"host", {UCLASS_HOST, "fake_host"}},
    {"efiloader", {UCLASS_EFI_LOADER, "fake_host"}},
};

std::map<const udevice *, FakeDisk *> disks;
bool started_driver_model;

udevice *create_parent(const char *driver) {
  if (!gd->dm_root) {
    // Static, because gd->fdt_blob keeps pointing into it after this function returns.
    static auto empty_tree = compile_tree("");
    if (!gd->fdt_blob) gd->fdt_blob = empty_tree.data();
    oftree_reset();
    EXPECT_EQ(dm_init(false), 0);
    started_driver_model = true;
  }
  udevice *parent = nullptr;
  EXPECT_EQ(device_bind_driver(gd->dm_root, driver, driver, &parent), 0);
  return parent;
}

blk_desc &create_disk(udevice *parent, const std::string &interface, int number, ulong block_size, lbaint_t blocks) {
  udevice *dev = nullptr;
  EXPECT_EQ(blk_create_device(parent, "fake_disk", "fake_disk", interfaces.at(interface).id, number, block_size, blocks,
                              &dev),
            0);
  return *uclass_plat<blk_desc>(dev);
}

// Calls `copy` with the address and the size of the blocks that can be transferred.
template <class Copy>
ulong transfer(const udevice *dev, lbaint_t start, lbaint_t count, ulong &counter, Copy copy) {
  FakeDisk &disk = *disks.at(dev);
  if (disk.error) return disk.error;
  if (disk.hwpart || !disk.power_lasts) return 0;
  // With good_blocks at 10, a transfer of 4 blocks from block 8 stops after 2.
  lbaint_t done = start < disk.good_blocks ? std::min(count, disk.good_blocks - start) : 0;
  // The counter also tells the direction: erase() passes blocks_written and so uses up power_lasts
  // like a write.
  bool writes = &counter == &disk.blocks_written;
  // First `done` is cut to what the power allows, then subtracted, so power_lasts stops at 0 and
  // does not wrap.
  if (writes) disk.power_lasts -= done = std::min<lbaint_t>(done, disk.power_lasts);
  counter += done;
  if (disk.backing && !writes) disk.backing(writes, start, done);
  if (done) copy(&disk.data[start * disk.device.blksz], done * disk.device.blksz);
  if (disk.backing && writes) disk.backing(writes, start, done);
  return done;
}

// Uses up until_error first, then errors: with 2 and 1, two calls succeed, the third fails and the
// fourth succeeds. Reads and writes share the same errors.
bool fails(ulong &until_error, ulong &errors) {
  if (until_error) return until_error--, false;
  return errors && errors--;
}

ulong read(udevice *dev, lbaint_t start, lbaint_t count, void *buffer) {
  FakeDisk &disk = *disks.at(dev);
  if (fails(disk.reads_until_error, disk.errors)) return 0;
  return transfer(dev, start, count, disk.blocks_read, [&](u8 *blocks, size_t size) { memcpy(buffer, blocks, size); });
}

ulong write(udevice *dev, lbaint_t start, lbaint_t count, const void *buffer) {
  FakeDisk &disk = *disks.at(dev);
  if (disk.write_protected || fails(disk.writes_until_error, disk.errors)) return 0;
  return transfer(dev, start, count, disk.blocks_written,
                  [&](u8 *blocks, size_t size) { memcpy(blocks, buffer, size); });
}

ulong erase(udevice *dev, lbaint_t start, lbaint_t count) {
  return transfer(dev, start, count, disks.at(dev)->blocks_written,
                  [&](u8 *blocks, size_t size) { memset(blocks, 0, size); });
}

int select_hwpart(udevice *dev, int hwpart) {
  if (hwpart > 1) return -ENODEV;
  disks.at(dev)->hwpart = hwpart;
  return 0;
}

constexpr blk_ops fake_disk_ops = {read, write, erase, select_hwpart};

}  // namespace

// create_disk() needs parent_, which therefore has to be declared before `device` in the class.
FakeDisk::FakeDisk(const std::string &interface, int number, lbaint_t blocks, ulong block_size)
    : data(blocks * block_size),
      good_blocks{blocks},
      parent_{create_parent(interfaces.at(interface).parent_driver)},
      device{create_disk(parent_, interface, number, block_size, blocks)} {
  disks[device.bdev] = this;
  // A copy for hardware partition 1 directly follows the disk's own descriptor, so the class data
  // must have room for both.
  blk_desc *boot_area = &device + 1;
  *boot_area = device;
  boot_area->hwpart = 1;
}

FakeDisk::~FakeDisk() {
  // Otherwise a later disk with the same number could be given cached blocks of this one.
  blkcache_invalidate(-1, 0);
  disks.erase(device.bdev);
  EXPECT_EQ(device_remove(parent_, DM_REMOVE_NORMAL), 0);
  EXPECT_EQ(device_unbind(parent_), 0);
  // exchange() runs only when the last disk is gone, and resets the flag for the next one that
  // starts the model.
  if (disks.empty() && std::exchange(started_driver_model, false)) stop_driver_model();
}

DRIVER(fake_disk) = {.name = "fake_disk", .id = UCLASS_BLK, .ops = &fake_disk_ops};
// create_parent() binds these three by the names in `interfaces`. They have no operations and only
// give a disk a parent of the right class.
DRIVER(fake_card_slot) = {.name = "fake_card_slot", .id = UCLASS_MMC};
DRIVER(fake_stick) = {.name = "fake_stick", .id = UCLASS_MASS_STORAGE};
DRIVER(fake_host) = {.name = "fake_host", .id = UCLASS_HOST};

// Classes are searched in the order of their records' names: because of the prefix "zz", the loader's own are found
// first.
UCLASS_DRIVER(zz_fake_mmc) = {.name = "mmc", .id = UCLASS_MMC};
UCLASS_DRIVER(zz_fake_mass_storage) = {.name = "usb_mass_storage", .id = UCLASS_MASS_STORAGE};
UCLASS_DRIVER(zz_fake_host) = {.name = "host", .id = UCLASS_HOST};

}  // namespace tarn
