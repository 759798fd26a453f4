// Firmware updates: every piece is checked before anything is written.
#include "boot/update.h"

#include <cstring>
#include <map>

#include <gtest/gtest.h>

#include "common/global_data.h"
#include "device_tree.h"
#include "drivers/mtd/flash.h"
#include "drivers/usb/usb.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {

// A flash of four sectors, the second one protected.
static ulong sectors[] = {0x60000000, 0x60001000, 0x60002000, 0x60003000};
static u8 protection[] = {0, 1, 0, 0};
static flash_info_t bank{.size = 0x4000, .sector_count = 4, .start = sectors, .protect = protection};
static int erase_result, protected_at_erase;

[[gnu::weak]] flash_info_t *addr2info(ulong) { return &bank; }
[[gnu::weak]] int flash_sect_roundb(ulong *address) {
  *address |= 0xfff;
  return 0;
}
[[gnu::weak]] int flash_sect_erase(ulong, ulong) {
  protected_at_erase = protection[1];
  return erase_result;
}

static std::map<std::string, std::string> written;
static int dfu_result;

[[gnu::weak]] int flash_write(const char *source, ulong address, ulong length) {
  written[std::to_string(address - sectors[0])] = {source, length};
  return 0;
}

int dfu_write_by_name(const char *name, void *data, uint length, const char *, const char *) {
  written[name] = {static_cast<char *>(data), length};
  return dfu_result;
}

namespace {

std::string piece(const std::string &name, const std::string &content, const std::string &type = "firmware") {
  std::string digest;
  for (u8 byte : host_digest("sha256", {content.begin(), content.end()})) {
    char text[4];
    snprintf(text, sizeof text, "%02x ", byte);
    digest += text;
  }
  return name + " { type = \"" + type + "\"; compression = \"none\"; load = <0x60000000>; data = [" +
         [&] {
           std::string bytes;
           for (char c : content) {
             char text[4];
             snprintf(text, sizeof text, "%02x ", u8(c));
             bytes += text;
           }
           return bytes;
         }() +
         "]; hash-1 { algo = \"sha256\"; value = [" + digest + "]; }; };";
}

class UpdateTest : public testing::Test {
 protected:
  UpdateTest() {
    written.clear();
    console_output.clear();
    dfu_result = 0;
    use_keys("");
  }
  ~UpdateTest() override { gd->fdt_blob = nullptr; }
  // Of the loader's own tree.
  void use_keys(const std::string &keys) {
    control_ = compile_tree(keys);
    gd->fdt_blob = control_.data();
  }
  static std::vector<u64> package(const std::string &pieces) {
    return compile_tree("description = \"update\"; timestamp = <1>; images { " + pieces + " };");
  }

 private:
  std::vector<u64> control_;
};

TEST_F(UpdateTest, ADamagedPieceIsLeftOutAndReported) {
  auto fit = package(piece("one", "first piece") + piece("two", "second") + piece("kernel", "no firmware", "kernel"));
  EXPECT_EQ(fit_update(fit.data()), 0);
  EXPECT_EQ(written, (std::map<std::string, std::string>{{"one", "first piece"}, {"two", "second"}}));

  written.clear();
  auto *bytes = reinterpret_cast<char *>(fit.data());
  *static_cast<char *>(memmem(bytes, fit.size() * 8, "first piece", 11)) = 'F';
  EXPECT_EQ(fit_update(fit.data()), 1);
  EXPECT_EQ(written, (std::map<std::string, std::string>{{"two", "second"}}));
  EXPECT_NE(console_output.find("Error: invalid update hash, aborting\n"), std::string::npos);
}

TEST_F(UpdateTest, WhatNobodySignedChangesNothingWhereKeysAreRequired) {
  auto fit = package(piece("one", "first piece"));
  for (const char *kind : {"conf", "image"}) {
    use_keys(std::string("signature { key-a { algo = \"sha256,rsa2048\"; required = \"") + kind + "\"; }; };");
    EXPECT_NE(fit_update(fit.data()), 0) << kind;
    EXPECT_TRUE(written.empty()) << kind;
  }
}

TEST_F(UpdateTest, AFailedWriteEndsTheUpdate) {
  auto fit = package(piece("one", "first piece") + piece("two", "second"));
  dfu_result = -EIO;
  EXPECT_EQ(fit_update(fit.data()), -EIO);
  EXPECT_EQ(written.size(), 1u);
}

TEST_F(UpdateTest, FlashIsProtectedAgainWhateverHappens) {
  auto fit = package(piece("one", std::string(0x1800, 'x')));
  for (int error : {0, 1}) {
    written.clear();
    erase_result = error;
    EXPECT_EQ(update_tftp(ulong(fit.data()), nullptr, nullptr), error);
    EXPECT_EQ(written.size(), error ? 0u : 1u);
    EXPECT_EQ(protected_at_erase, 0);
    EXPECT_EQ(protection[1], 1);
    EXPECT_EQ(protection[0], 0);
  }
}

TEST_F(UpdateTest, OnlyWholeRequestsAreTaken) {
  EXPECT_EQ(fit_update(nullptr), -EINVAL);
  std::vector<u64> nothing(32);
  EXPECT_EQ(fit_update(nothing.data()), -EINVAL);
  EXPECT_EQ(update_tftp(ulong(nothing.data()), "mmc", nullptr), -EINVAL);
}

}  // namespace
}  // namespace tarn
