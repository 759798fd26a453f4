// What verified boot writes into the device tree of the operating system.
#include "boot/standard/vbe.h"

#include <cstring>
#include <optional>

#include <gtest/gtest.h>
#include <libfdt.h>

#include "boot/bootm.h"
#include "boot/standard/bootmeth.h"
#include "common/events/event.h"
#include "common/hash/checksum.h"
#include "device_tree.h"
#include "devicetree/ofnode.h"
#include "driver_model.h"
#include "drivers/rng/rng.h"
#include "fake_disk.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Starts again at 1 on every call, so the bytes that a request receives don't depend on earlier
// reads.
int count_up(udevice *, void *data, size_t length) {
  for (size_t i = 0; i < length; i++) static_cast<u8 *>(data)[i] = u8(i + 1);
  return 0;
}
constexpr dm_rng_ops kCounting = {.read = count_up};
constexpr udevice_id kRngIds[] = {{"test,counting-rng"}, {}};
DRIVER(test_vbe_rng) = {.name = "test_vbe_rng", .id = UCLASS_RNG, .of_match = kRngIds, .ops = &kCounting};

// Runs the device tree fixup on freshly compiled trees: fit_ holds the kernel's requests and tree_
// receives the answers under /chosen. A test calls start() to set up the devices, then fix_up(),
// and reads the outcome with property().
class VbeTest : public DriverModelTest {
 protected:
  // Fixes up a new device tree, for a kernel with these `requests` if there are any.
  int fix_up(const std::string &requests = "") {
    fit_ = compile_tree("images { kernel { " + requests + " }; };");
    tree_ = compile_tree("chosen { };", 4096);
    if (!requests.empty()) {
      images_.fit_hdr_os = fit_.data();
      images_.fit_noffset_os = fdt_path_offset(fit_.data(), "/images/kernel");
    }
    blkcache_invalidate(-1, 0);  // tests change the disk's contents directly
    oftree_reset();
    oftree tree = oftree_from_fdt(tree_.data());
    event_ft_fixup fixup = {.tree = tree.fdt, .images = &images_};
    // Sends the event instead of calling the boot method directly, so the result is what the
    // registered handler reports.
    return event_notify(EVT_FT_FIXUP, &fixup, sizeof fixup);
  }
  std::string property(const char *path, const char *name) {
    // A path that doesn't exist gives a negative node, for which fdt_getprop() returns null, so a
    // missing node and a missing property both read as "(none)". Strings keep their final zero
    // byte, which the expected values must include.
    int length, node = fdt_path_offset(tree_.data(), path);
    auto *value = static_cast<const char *>(fdt_getprop(tree_.data(), node, name, &length));
    return value ? std::string(value, size_t(length)) : "(none)";
  }
  static std::string cell(u32 value) {
    be32 stored = value;
    return {reinterpret_cast<char *>(&stored), 4};
  }

  bootm_headers images_{};
  std::vector<u64> fit_, tree_;
};

TEST_F(VbeTest, RequestsOfTheKernelAreAnswered) {
  start("rng { compatible = \"test,counting-rng\"; };");
  // None of these requests has vbe,required, so "move" and "odd", which can't be fulfilled, only
  // leave an error in their nodes and fix_up() still returns 0.
  ASSERT_EQ(fix_up("seed { compatible = \"vbe,random-rand\"; vbe,size = <8>; };"
                   "aslr { compatible = \"vbe,aslr-rand\"; };"
                   "move { compatible = \"vbe,aslr-move\"; };"
                   "odd { compatible = \"vbe,odd\"; };"
                   "hint { note = \"kept\"; };"),
            0);
  EXPECT_EQ(property("/chosen/seed", "data"), "\1\2\3\4\5\6\7\10");
  EXPECT_EQ(property("/chosen/aslr", "data"), "\1\2\3\4");
  EXPECT_EQ(property("/chosen/move", "vbe,errnum"), cell(u32(-ENOTSUPP)));
  EXPECT_EQ(property("/chosen/move", "vbe,error"), "(none)");
  EXPECT_EQ(property("/chosen/odd", "vbe,error"), std::string("Unknown request: odd\0", 21));
  EXPECT_EQ(property("/chosen/hint", "note"), std::string("kept\0", 5));
}

TEST_F(VbeTest, FailedRequiredRequestsStopTheBoot) {
  start("rng { compatible = \"test,counting-rng\"; };");
  EXPECT_EQ(fix_up("move { compatible = \"vbe,aslr-move\"; vbe,required; };"), -ENOTSUPP);
  // This and the next two requests fail even without vbe,required because they are malformed: 257
  // is one above the limit of 0x100, then the size is missing, then the "vbe," prefix.
  EXPECT_EQ(fix_up("seed { compatible = \"vbe,random-rand\"; vbe,size = <257>; };"), -E2BIG);
  EXPECT_EQ(property("/chosen/seed", "vbe,error"), std::string("vbe,size 0x101 exceeds max size 0x100\0", 38));
  EXPECT_EQ(fix_up("seed { compatible = \"vbe,random-rand\"; };"), -EINVAL);
  EXPECT_EQ(fix_up("seed { compatible = \"random\"; };"), -EINVAL);
}

// Adds a disk that holds the state of the installed firmware. The area starts at 0x1000, so the
// state record lies at 0x1000 + 0x200 = 0x1200 and the version text at 0x1000 + 0x400 = 0x1400.
class VbeSimpleTest : public VbeTest {
 protected:
  void start_method(int version_offset = 0x400) {
    disk_.reset();
    start(
        "bootstd { compatible = \"q-tarn,boot-std\"; firmware0 { compatible = \"fwupd,vbe-simple\"; "
        "storage = \"mmc1\"; area-start = <0x1000>; area-size = <0x8000>; state-offset = <0x200>; "
        "state-size = <0x40>; version-size = <0x100>; version-offset = <" +
        std::to_string(version_offset) + ">; }; };");
    disk_.emplace("mmc", 1, 64);
    strcpy(reinterpret_cast<char *>(&disk_->data[0x1400]), "v2.3 of summer");
    write_record(0x61);
  }
  // The upper four bits of `header` give the record's size as a power of two, the lower four its
  // version: 0x61 means 1 << 6 = 64 bytes, equal to state-size, and version 1. Byte 0 is the
  // checksum of the other 63 bytes, so it has to be computed last.
  void write_record(u8 header) {
    u8 *record = &disk_->data[0x1200];
    record[1] = header;
    le32 number = 0x00020003;
    memcpy(record + 4, &number, 4);
    record[0] = crc8(0, record + 1, (1 << (header >> 4)) - 1);
  }
  std::optional<FakeDisk> disk_;
};

TEST_F(VbeSimpleTest, TheTreeDescribesTheInstalledFirmware) {
  start_method();
  ASSERT_EQ(fix_up(), 0);
  const char *node = "/chosen/fwupd/firmware0";
  EXPECT_EQ(property(node, "cur-version"), std::string("v2.3 of summer\0", 15));
  EXPECT_EQ(property(node, "cur-vernum"), cell(0x00020003));
  EXPECT_EQ(property(node, "storage"), std::string("mmc1\0", 5));
  EXPECT_EQ(property(node, "bootloader-version").substr(0, 7), "2023.10");

  udevice *dev;
  vbe_find_first_device(&dev);
  ASSERT_TRUE(dev);
  char text[100];
  EXPECT_EQ(driver_ops<bootmeth_ops>(dev)->get_state_desc(dev, text, sizeof text), 0);
  EXPECT_STREQ(text, "Version: v2.3 of summer\nVernum: 2/3");
}

TEST_F(VbeSimpleTest, ADamagedStateStopsTheBoot) {
  start_method();
  // Alters the version number but not the checksum in byte 0, which covers it.
  disk_->data[0x1205] ^= 1;
  EXPECT_EQ(fix_up(), -EPERM) << "checksum";
  write_record(0x62);
  EXPECT_EQ(fix_up(), -EPERM) << "version";
  // The record now claims 1 << 7 = 128 bytes, more than the 0x40 of state-size. Its checksum is
  // valid, so only the size can be the cause.
  write_record(0x71);
  EXPECT_EQ(fix_up(), -ENOEXEC) << "size";
  disk_->error = -EIO;
  EXPECT_EQ(fix_up(), -EIO);
  disk_->error = 0;
  // 0x410 isn't a multiple of the 512-byte block, unlike the default 0x400.
  start_method(0x410);
  EXPECT_EQ(fix_up(), -EBADF);
}

}  // namespace
}  // namespace tarn
