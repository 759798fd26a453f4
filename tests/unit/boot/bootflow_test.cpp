// Tests the order in which a scan looks for systems, on fake boot devices that only record each call.
#include "boot/standard/bootflow.h"

#include <functional>

#include <gtest/gtest.h>

#include "boot/standard/bootmeth.h"
#include "boot/standard/bootstd.h"
#include "common/heap/heap.h"
#include "driver_model.h"
#include "empty_environment.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

std::string steps;
int partitions;        // the last partition's number on every device; higher numbers return -ESHUTDOWN
std::string missing;   // the step, such as "fast/0/pxe", that finds no medium
std::string bootable;  // the step that finds a system

int note_step(udevice *dev, bootflow_iter *iter, bootflow *bflow) {
  std::string step = std::string(dev->name) + "/" + std::to_string(iter->part) + "/" + iter->method->name;
  steps += step + " ";
  if (step == missing) return -ENODEV;
  if (iter->part > partitions) return -ESHUTDOWN;
  iter->max_part = 30;
  bflow->state = BOOTFLOWST_READY;
  return step == bootable ? 0 : -ENOENT;
}

int bind_fast(udevice *dev) {
  uclass_plat<bootdev_uc_plat>(dev)->prio = BOOTDEVP_2_INTERNAL_FAST;
  return 0;
}
int bind_slow(udevice *dev) {
  uclass_plat<bootdev_uc_plat>(dev)->prio = BOOTDEVP_5_SCAN_SLOW;
  return 0;
}
constexpr bootdev_ops kNoting = {.get_bootflow = note_step};
DRIVER(test_bootdev_fast) = {.name = "test_bootdev_fast", .id = UCLASS_BOOTDEV, .bind = bind_fast, .ops = &kNoting};
DRIVER(test_bootdev_slow) = {.name = "test_bootdev_slow", .id = UCLASS_BOOTDEV, .bind = bind_slow, .ops = &kNoting};

// The boot method that a scan tries first. Its systems call `system_runs`, and then fail to start.
std::function<void()> system_runs;
int run_system(udevice *, bootflow *) {
  if (system_runs) system_runs();
  return -EINVAL;
}
constexpr bootmeth_ops kFirstMethod = {.order = -1, .boot = run_system};
DRIVER(test_bootmeth) = {.name = "bootmeth_first", .id = UCLASS_BOOTMETH, .ops = &kFirstMethod};

// A boot method that needs no boot device. It can't be probed unless a test sets `has_global_method`.
bool has_global_method;
int bind_global(udevice *dev) {
  uclass_plat<bootmeth_uc_plat>(dev)->flags = BOOTMETHF_GLOBAL;
  return 0;
}
int probe_global(udevice *) { return has_global_method ? 0 : -ENODEV; }
int find_without_device(udevice *, bootflow *) { return 0; }
constexpr bootmeth_ops kGlobalMethod = {.order = 9, .read_bootflow = find_without_device};
DRIVER(test_bootmeth_global) = {.name = "bootmeth_global",
                                .id = UCLASS_BOOTMETH,
                                .bind = bind_global,
                                .probe = probe_global,
                                .ops = &kGlobalMethod};

// The steps of a scan for one partition, such as "fast/0": all boot methods that need a device, in their order.
std::string all(const std::string &place) {
  std::string result;
  for (udevice &method : devices(UCLASS_BOOTMETH))
    if (!(uclass_plat<bootmeth_uc_plat>(&method)->flags & BOOTMETHF_GLOBAL)) result += place + "/" + method.name + " ";
  return result;
}
std::string all_after_the_first(const std::string &place) { return all(place).substr((place + "/first ").size()); }

int hunts;
int hunt(const bootdev_hunter *) {
  hunts++;
  return 0;
}
BOOTDEV_HUNTER(test_hunter) = {
    .prio = BOOTDEVP_5_SCAN_SLOW, .uclass = UCLASS_NOP, .drv = DRIVER_GET(test_bootdev_slow), .hunt = hunt};

class BootflowTest : public DriverModelTest {
 protected:
  BootflowTest() {
    steps.clear();
    bootable.clear();
    missing.clear();
    system_runs = nullptr;
    has_global_method = false;
    partitions = 0;
    hunts = 0;
    start("");
    add("test_bootdev_slow", "slow");
    add("test_bootdev_fast", "fast");
  }
  ~BootflowTest() override { bootflow_iter_uninit(&iter); }

  static void add(const char *driver, const char *name) {
    udevice *dev;
    EXPECT_EQ(device_bind_driver(dm_root(), driver, name, &dev), 0);
  }
  static void remove(const char *name) {
    udevice *dev;
    ASSERT_EQ(uclass_find_device_by_name(UCLASS_BOOTDEV, name, &dev), 0);
    EXPECT_EQ(device_remove(dev, DM_REMOVE_NORMAL), 0);
    EXPECT_EQ(device_unbind(dev), 0);
  }

  EmptyEnvironment environment;

  bootflow_iter iter{};
  bootflow bflow{};
};

TEST_F(BootflowTest, MethodsThenPartitionsThenDevicesByPriority) {
  partitions = 1;
  EXPECT_EQ(bootflow_scan_first(&iter, true, &bflow), -ENODEV);
  EXPECT_EQ(steps, all("fast/0") + all("fast/1") + "fast/2/first " + all("slow/0") + all("slow/1") + "slow/2/first ");
  EXPECT_EQ(hunts, 1);
  bootflow_iter_uninit(&iter);
  (void)bootflow_scan_first(&iter, true, &bflow);
  EXPECT_EQ(hunts, 1) << "each hunter runs once";
}

// After a system was found, the rest of the same device must still be scanned.
TEST_F(BootflowTest, TheScanContinuesAfterAFoundSystem) {
  bootable = "slow/0/first";
  EXPECT_EQ(bootflow_scan_first(&iter, false, &bflow), 0);
  EXPECT_EQ(bflow.dev->name, std::string("slow"));
  EXPECT_EQ(bootflow_boot(&bflow), -EINVAL);
  bootflow_free(&bflow);
  steps.clear();
  EXPECT_EQ(bootflow_scan_next(&iter, &bflow), -ENODEV);
  EXPECT_EQ(steps, all_after_the_first("slow/0") + "slow/1/first ");
}

// The memory of removed devices may be in use for something else when the scan goes on.
TEST_F(BootflowTest, AFailedBootMayRemoveDevices) {
  add("test_bootdev_slow", "slower");
  bootable = "slow/0/first";
  system_runs = [] {
    remove("slow");
    add("test_bootdev_slow", "new");
  };
  ASSERT_EQ(bootflow_scan_first(&iter, false, &bflow), 0);
  EXPECT_EQ(bootflow_run_boot(&iter, &bflow), -EINVAL);
  bootflow_free(&bflow);
  steps.clear();
  EXPECT_EQ(bootflow_scan_next(&iter, &bflow), -ENODEV);
  EXPECT_EQ(steps, all("slower/0") + "slower/1/first " + all("new/0") + "new/1/first ");
}

TEST_F(BootflowTest, AMissingMediumDoesNotEndTheScan) {
  missing = "fast/0/first";
  bootable = "slow/0/pxe";
  EXPECT_EQ(bootflow_scan_first(&iter, false, &bflow), 0);
  EXPECT_TRUE(steps.starts_with("fast/0/first slow/0/first ") && steps.ends_with(" slow/0/pxe ")) << steps;
  bootflow_free(&bflow);
}

TEST_F(BootflowTest, MethodsWithoutADeviceComeFirst) {
  has_global_method = true;
  EXPECT_EQ(bootflow_scan_first(&iter, false, &bflow), 0);
  EXPECT_EQ(bflow.method->name, std::string("global"));
  EXPECT_EQ(steps, "");
  EXPECT_EQ(bootflow_scan_next(&iter, &bflow), -ENODEV);
  EXPECT_EQ(steps, all("fast/0") + "fast/1/first " + all("slow/0") + "slow/1/first ");
}

// `boot_targets` may come from a file, with tabs and carriage returns.
TEST_F(BootflowTest, LabelsMayBeSeparatedByAnyWhitespace) {
  env_set("boot_targets", " mmc1\tusb0  pxe\r");
  bool ok;
  char **order = bootstd_get_bootdev_order(&ok);
  ASSERT_TRUE(ok);
  std::string labels;
  for (char **label = order; *label; ++label) labels += std::string(*label) + "|";
  EXPECT_EQ(labels, "mmc1|usb0|pxe|");
  tarn::free(order);
}

TEST_F(BootflowTest, UnusableLabelsAreSkipped) {
  env_set("boot_targets", "ubifs0  mmc1 usb0");
  EXPECT_EQ(bootflow_scan_first(&iter, false, &bflow), -ENODEV);
  EXPECT_EQ(steps, "");
}

}  // namespace
}  // namespace tarn
