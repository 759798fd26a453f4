// Firmware updates: each piece is checked before it is written.
#include "boot/fit/update.h"

#include <cstring>
#include <map>

#include <gtest/gtest.h>
#include <sys/mman.h>

#include "arch/global_data.h"
#include "device_tree.h"
#include "devicetree/ofnode.h"
#include "drivers/mtd/flash.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "storage/dfu/dfu.h"

namespace tarn {

// Memory-mapped flash, its second sector protected.
static flash_info_t bank{.size = 0x80000, .sector_count = 2, .start = {0x60900000, 0x60940000}, .protect = {0, 1}};

int is_flash_available() { return 1; }
flash_info_t *addr2info(ulong) { return &bank; }
// Gives the last byte of the 0x40000-byte sector that holds the address: 0x60940007 becomes
// 0x6097ffff.
int flash_sect_roundb(ulong *address) {
  *address |= 0x3ffff;
  return 0;
}
int flash_sect_protect(int, ulong, ulong) { return 0; }
// `last` is the final byte itself and not one past it, hence the + 1. The addresses are used as
// pointers, so a test that gets here must have mapped the bank.
int flash_sect_erase(ulong first, ulong last) {
  memset(reinterpret_cast<void *>(first), 0xff, last + 1 - first);
  return 0;
}
// flash_write() copies the data whatever this result is. The fixture doesn't reset it, so a test
// that changes it has to set it back.
static int flash_result;
int flash_write(const char *source, ulong address, ulong count) {
  memcpy(reinterpret_cast<void *>(address), source, count);
  return flash_result;
}

static std::map<std::string, std::string> written;
static int dfu_result;

// Records the piece before returning dfu_result, so `written` also holds a piece whose write is
// reported as failed.
int dfu_write_by_name(const char *name, const void *data, uint length, const char *, const char *) {
  written[name] = {static_cast<const char *>(data), length};
  return dfu_result;
}
int dfu_check_by_name(const char *, uint, const char *, const char *) { return 0; }

namespace {

// Builds the source text of one image node. The content is written as hexadecimal bytes, "a" as
// "61 ", and hash-1 is computed from the same content, so a piece is intact until a test changes
// the compiled package.
std::string piece(const std::string &name, const std::string &content, const std::string &type = "firmware") {
  std::string digest;
  for (u8 byte : host_digest("sha256", {content.begin(), content.end()})) {
    char text[4];
    snprintf(text, sizeof text, "%02x ", byte);
    digest += text;
  }
  return name + " { type = \"" + type + "\"; compression = \"none\"; load = <0x60940000>; data = [" +
         [&] {
           std::string bytes;
           for (char c : content) {
             char text[4];
             // Without the cast, a signed char above 0x7f would print as eight digits, of which
             // the buffer keeps only "fff".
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
  ~UpdateTest() override {
    // The pointer leads into control_, which is destroyed after this body has run.
    gd->fdt_blob = nullptr;
    dfu_result = 0;
  }
  // Sets the keys in the loader's own device tree.
  void use_keys(const std::string &keys) {
    control_ = compile_tree(keys);
    gd->fdt_blob = control_.data();
    oftree_reset();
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
  // The package is held in 64-bit elements, so its length in bytes is size() * 8. Changing one
  // letter leaves the stored hash as it was, and the two no longer match.
  auto *bytes = reinterpret_cast<char *>(fit.data());
  *static_cast<char *>(memmem(bytes, fit.size() * 8, "first piece", 11)) = 'F';
  EXPECT_EQ(fit_update(fit.data()), 1);
  EXPECT_EQ(written, (std::map<std::string, std::string>{{"two", "second"}}));
  EXPECT_NE(console_output.find("Error: invalid update hash, aborting\n"), std::string::npos);
}

// A piece without a hash is accepted. An update package has no configuration that could be signed, so only a key that
// is required for images protects it. Boards that start only signed systems reject all updates if there is no such key.
TEST_F(UpdateTest, UnsignedUpdatesAreRejectedIfImagesMustBeSigned) {
  auto fit = package("one { type = \"firmware\"; load = <0>; data = \"unchecked\"; };" + piece("two", "second"));
  // `written` is the number of pieces that must arrive. A key required only for configurations
  // lets both through. One required for images stops even "two", whose hash is right, because it
  // has no signature. The last board sets bootsecure without a key for images, so it writes
  // nothing.
  const struct {
    const char *config, *required;
    size_t written;
  } boards[] = {{"", "conf", 2}, {"", "image", 0}, {"config { bootsecure = <1>; }; ", "conf", 0}};
  for (auto &board : boards) {
    written.clear();
    use_keys(board.config + ("signature { key-a { algo = \"sha256,rsa2048\"; required = \"" +
                             std::string{board.required} + "\"; }; };"));
    EXPECT_EQ(fit_update(fit.data()) != 0, !board.written) << board.config << board.required;
    EXPECT_EQ(written.size(), board.written) << board.config << board.required;
  }
}

TEST_F(UpdateTest, AFailedWriteEndsTheUpdate) {
  auto fit = package(piece("one", "first piece") + piece("two", "second"));
  dfu_result = -EIO;
  EXPECT_EQ(fit_update(fit.data()), -EIO);
  EXPECT_EQ(written.size(), 1u);
}

TEST_F(UpdateTest, FlashIsProtectedAgainAfterwards) {
  // The memory has to lie exactly at the bank's addresses. MAP_FIXED_NOREPLACE fails instead of
  // replacing an existing mapping, and the check that follows ends the test before it writes
  // elsewhere.
  void *memory = mmap(reinterpret_cast<void *>(bank.start[0]), bank.size, PROT_READ | PROT_WRITE,
                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0);
  ASSERT_EQ(ulong(memory), bank.start[0]);
  auto fit = package(piece("one", "in flash"));
  // No interface is named, so the piece goes to flash at its load address 0x60940000, the start of
  // the protected sector.
  EXPECT_EQ(update_tftp(ulong(fit.data()), nullptr, nullptr), 0);
  EXPECT_EQ(memcmp(reinterpret_cast<void *>(bank.start[1]), "in flash", 8), 0);
  EXPECT_NE(console_output.find("Un-Protected 1 sectors\nErasing 0x60940000 - 0x6097ffffCopying to flash...done\n"
                                "Protected 1 sectors\n"),
            std::string::npos)
      << console_output;
  EXPECT_EQ(bank.protect[1], 1);
  flash_result = 1;
  EXPECT_EQ(update_tftp(ulong(fit.data()), nullptr, nullptr), 1) << "a failed write must be reported";
  flash_result = 0;
}

TEST_F(UpdateTest, PackagesWithoutFirmwareAreRejected) {
  EXPECT_EQ(fit_update(nullptr), -EINVAL);
  std::vector<u64> nothing(32);
  EXPECT_EQ(fit_update(nothing.data()), -EINVAL);
  auto kernel = package(piece("kernel", "no firmware", "kernel"));
  EXPECT_EQ(fit_update(kernel.data()), -EINVAL);
  // The same package gives 1 here and -EINVAL from fit_update(), so a caller of update_tftp()
  // can't rely on failures being negative.
  EXPECT_EQ(update_tftp(ulong(kernel.data()), "mmc", "0"), 1);
  EXPECT_EQ(update_tftp(ulong(nothing.data()), "mmc", nullptr), -EINVAL);
}

}  // namespace
}  // namespace tarn
