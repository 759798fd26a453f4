// The order in which a scan looks for systems, on boot devices that only note who asked.
#include "boot/standard/bootflow.h"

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
int partitions;        // of every device; its last step tells that no more come
std::string missing;   // the step at which the medium turns out to be gone
std::string bootable;  // the step at which something is found

int note_step(udevice *dev, bootflow_iter *iter, bootflow *bflow) {
  std::string step = std::string(dev->name) + "/" + std::to_string(iter->part) + "/" + iter->method->name;
  steps += step + " ";
  if (step == missing) return -ENODEV;
  if (iter->part > partitions) return -ESHUTDOWN;
  iter->max_part = 30;
  bflow->state = BOOTFLOWST_READY;
  bflow->buf = strdup("include nothing");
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

int hunts;
int hunt(const bootdev_hunter *, bool) {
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
    partitions = 0;
    hunts = 0;
    start("");
    udevice *slow, *fast;
    EXPECT_EQ(device_bind_driver(dm_root(), "test_bootdev_slow", "slow", &slow), 0);
    EXPECT_EQ(device_bind_driver(dm_root(), "test_bootdev_fast", "fast", &fast), 0);
  }
  ~BootflowTest() override { bootflow_iter_uninit(&iter); }

  EmptyEnvironment environment;

  bootflow_iter iter{};
  bootflow bflow{};
};

TEST_F(BootflowTest, MethodsThenPartitionsThenDevicesByPriority) {
  partitions = 1;
  EXPECT_EQ(bootflow_scan_first(nullptr, nullptr, &iter, BOOTFLOWIF_HUNT, &bflow), -ENODEV);
  EXPECT_EQ(steps,
            "fast/0/extlinux fast/0/efi fast/0/pxe fast/1/extlinux fast/1/efi fast/1/pxe fast/2/extlinux "
            "slow/0/extlinux slow/0/efi slow/0/pxe slow/1/extlinux slow/1/efi slow/1/pxe slow/2/extlinux ");
  EXPECT_EQ(hunts, 1);
  bootflow_iter_uninit(&iter);
  bootflow_scan_first(nullptr, nullptr, &iter, BOOTFLOWIF_HUNT, &bflow);
  EXPECT_EQ(hunts, 1) << "each hunter runs once";
}

// What comes behind a find on the same device must not be lost.
TEST_F(BootflowTest, TheScanGoesOnBehindAFind) {
  bootable = "slow/0/extlinux";
  EXPECT_EQ(bootflow_scan_first(nullptr, nullptr, &iter, 0, &bflow), 0);
  EXPECT_EQ(bflow.dev->name, std::string("slow"));
  EXPECT_EQ(bootflow_boot(&bflow), -EINVAL) << "the configuration cannot be read";
  bootflow_free(&bflow);
  steps.clear();
  EXPECT_EQ(bootflow_scan_next(&iter, &bflow), -ENODEV);
  EXPECT_EQ(steps, "slow/0/efi slow/0/pxe slow/1/extlinux ");
}

TEST_F(BootflowTest, AMissingMediumEndsOnlyItsOwnPart) {
  missing = "fast/0/extlinux";
  bootable = "slow/0/pxe";
  EXPECT_EQ(bootflow_scan_first(nullptr, nullptr, &iter, 0, &bflow), 0);
  EXPECT_EQ(steps, "fast/0/extlinux slow/0/extlinux slow/0/efi slow/0/pxe ");
  bootflow_free(&bflow);
}

TEST_F(BootflowTest, FailuresAreReturnedOnDemand) {
  EXPECT_EQ(bootflow_scan_first(nullptr, nullptr, &iter, BOOTFLOWIF_ALL, &bflow), -ENOENT);
  bootflow_free(&bflow);
  EXPECT_EQ(bootflow_scan_next(&iter, &bflow), -ENOENT);
  bootflow_free(&bflow);
  EXPECT_EQ(steps, "fast/0/extlinux fast/0/efi ");
}

TEST_F(BootflowTest, LabelsThatLeadNowhereAreSkipped) {
  env_set("boot_targets", "ubifs0  mmc1 usb0");
  EXPECT_EQ(bootflow_scan_first(nullptr, nullptr, &iter, 0, &bflow), -ENODEV);
  EXPECT_EQ(steps, "");
}

}  // namespace
}  // namespace tarn
