// Boot images: their parts are found, and damaged images never cause an access outside the image.
#include "boot/image.h"

#include <cstring>
#include <functional>
#include <memory>
#include <random>

#include <gtest/gtest.h>
#include <libfdt.h>

#include "arch/global_data.h"
#include "boot/android/android_image.h"
#include "env/env.h"
#include "env/env_table.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "tests/images.h"

namespace tarn {
namespace {

// An image in a heap block of its exact size. The loader is told that this block is all RAM, and the sanitizer detects
// accesses past its end.
class Memory {
 public:
  // The members are initialised in the order of their declaration, so size_ already holds the
  // image's size when malloc uses it. Keep only one Memory alive at a time: a second one would
  // replace the RAM range in gd, and whichever is destroyed first would clear it for both.
  explicit Memory(const std::string &image) : size_{image.size()}, data_{static_cast<char *>(::malloc(size_))} {
    memcpy(data_.get(), image.data(), size_);
    gd->ram_base = address();
    gd->ram_size = size_;
  }
  ~Memory() { gd->ram_base = gd->ram_size = 0; }

  ulong address() const { return ulong(data_.get()); }
  const legacy_img_hdr *legacy() const { return reinterpret_cast<const legacy_img_hdr *>(data_.get()); }
  const void *data() const { return data_.get(); }
  // A failed expectation does not end the function. The bytes are still copied, so the sanitizer
  // sees a wrong range as well, even where the caller discards the string.
  std::string at(ulong address, ulong length) const {
    EXPECT_TRUE(address >= this->address() && address + length <= this->address() + size_);
    return {reinterpret_cast<const char *>(address), length};
  }

 private:
  // The block comes from malloc, so it has to go back through free; the default deleter of
  // unique_ptr would use delete.
  struct Free {
    void operator()(char *block) const { ::free(block); }
  };
  // Must stay in front of data_, whose initialiser reads it.
  size_t size_;
  std::unique_ptr<char, Free> data_;
};

// A length of 0 is taken to mean that there is no such part, and the data address is then not
// used. An empty part and a missing one therefore look the same to the tests.
std::string part(const Memory &memory, ulong index) {
  ulong data, length;
  image_multi_getimg(memory.legacy(), index, &data, &length);
  return length ? memory.at(data, length) : "";
}

// Calls `use` with many copies of `good` that have a few wrong numbers in the first `header` bytes.
void with_damage(const std::string &good, size_t header, const std::function<void(std::string &)> &use) {
  // The fixed seed gives the same damage in every run, so a failing round can be repeated.
  std::mt19937 random{11};
  // Numbers at the edges of signed and unsigned 32-bit arithmetic, where adding an offset or
  // rounding up can wrap around, together with the exact size of the image.
  const uint32_t values[] = {0, 1, 3, 4, 0x40, 0x7fffffff, 0x80000000, 0xfffffffc, 0xffffffff, uint32_t(good.size())};
  for (int round = 0; round < 3000; round++) {
    std::string image = good;
    // The counter starts at 0, 1 or 2 and runs down to 0, so one to three numbers are written. Two
    // of them may hit the same offset.
    for (int i = random() % 3; i >= 0; i--) {
      // Half of the values come from the list, the others are below twice the image's size, so
      // that many are plausible and just too large or just small enough.
      uint32_t value = random() % 2 ? values[random() % std::size(values)] : random() % (2 * good.size());
      // Offsets are multiples of four below `header`: with 64 they run from 0 to 60.
      size_t offset = random() % (header / 4) * 4;
      // Legacy headers and device trees hold big-endian numbers, Android headers little-endian
      // ones. Both orders are used so that the same damage suits each format.
      random() % 2 ? put_big_endian(image, offset, value) : put_little_endian(image, offset, value);
    }
    use(image);
    console_output.clear();
  }
}

// Works in 256 bytes, then packs the tree and cuts the string to the size that the packed header
// states. The string block comes last and holds only "compatible" with its null, 11 bytes, so the
// packed tree does not end at a multiple of four and needs padding.
std::string small_tree(const char *compatible) {
  std::string tree(256, '\0');
  fdt_create_empty_tree(tree.data(), int(tree.size()));
  fdt_setprop_string(tree.data(), 0, "compatible", compatible);
  fdt_pack(tree.data());
  tree.resize(fdt_totalsize(tree.data()));
  tree = padded(tree, 4);  // so that another one may follow
  // The header has to count the padding too, because the next tree begins where this one's total
  // size ends.
  fdt_set_totalsize(tree.data(), uint32_t(tree.size()));
  return tree;
}

// "first" has 5 bytes, so the second part begins 8 bytes after it, while "second!!" fills its 8
// bytes and needs no padding. Index 3 is the first one without a part.
TEST(LegacyImage, PartsStartAtFourByteBoundaries) {
  Memory memory{LegacyImage{.type = 4}.with(several_files({"first", "second!!", "3"}))};
  EXPECT_TRUE(image_check_hcrc(memory.legacy()));
  EXPECT_TRUE(image_check_dcrc(memory.legacy()));
  EXPECT_EQ(image_multi_count(memory.legacy()), 3u);
  EXPECT_EQ(part(memory, 0), "first");
  EXPECT_EQ(part(memory, 1), "second!!");
  EXPECT_EQ(part(memory, 2), "3");
  EXPECT_EQ(part(memory, 3), "");
}

// The memory after the image contains unrelated data.
TEST(LegacyImage, PartsBeyondTheEndOfTheImageAreIgnored) {
  std::string image = LegacyImage{.type = 4}.with(several_files({"first", "second"}));
  // The second part really has 6 bytes and ends the image. Sizes 7 and 8 reach past that end, but
  // round up to the same 8 bytes as 6 does, and only the second part is lost. 9 rounds up to 12,
  // and then the first part is refused as well.
  for (uint32_t size : {6, 7, 8, 9}) {
    put_big_endian(image, kLegacyHeader + 4, size);
    // The neighbour is in the same heap block, so neither the sanitizer nor at() would object to
    // reading it. Only the comparison shows it: a size of 7 that was believed would give
    // "seconda".
    Memory memory{image + "a neighbour"};
    EXPECT_EQ(part(memory, 0), size < 9 ? "first" : "");
    EXPECT_EQ(part(memory, 1), size == 6 ? "second" : "") << size;
  }
}

TEST(LegacyImage, DamagedImagesAreReadWithinBounds) {
  const std::string good = LegacyImage{.type = 4}.with(several_files({"first", "second!!", std::string(300, 'x')}));
  // The 16 bytes after the header are the table of sizes: three parts and the zero that ends the
  // table.
  with_damage(good, kLegacyHeader + 16, [](std::string &image) {
    // Without the right magic number and a renewed header checksum, nearly every damaged image
    // would be turned away at once, and the code that uses the sizes would hardly run.
    put_big_endian(image, 0, IH_MAGIC);
    seal_legacy_header(image);
    Memory memory{image};
    ASSERT_EQ(genimg_get_format(memory.data()), IMAGE_FORMAT_LEGACY);
    image_print_contents(memory.data());
    (void)image_check_dcrc(memory.legacy());
    // Goes beyond the three real parts on purpose. The strings are not needed, as at() has already
    // checked the range.
    for (ulong i = 0; i < 5; i++) part(memory, i);
    char *script;
    uint length;
    // The script's address and length are used only after a result of 0, which means success.
    if (!image_locate_script(const_cast<void *>(memory.data()), 0, nullptr, nullptr, &script, &length))
      memory.at(ulong(script), length);
  });
}

TEST(Image, NamesAndNumbers) {
  EXPECT_EQ(genimg_get_arch_id("ARM64"), IH_ARCH_ARM64);
  EXPECT_EQ(genimg_get_arch_id("aarch64"), -1);
  EXPECT_EQ(genimg_get_arch_id("ppc"), genimg_get_arch_id("powerpc"));
  EXPECT_STREQ(genimg_get_os_name(0x50), "Unknown OS");
  // The two bytes with which gzip data begins. One byte is too few to decide, hence the error for
  // a length of 1 below.
  const u8 gzip[] = {0x1f, 0x8b}, zeros[2] = {};
  EXPECT_EQ(image_decomp_type(gzip, 2), IH_COMP_GZIP);
  EXPECT_EQ(image_decomp_type(zeros, 2), IH_COMP_NONE);
  EXPECT_EQ(image_decomp_type(gzip, 1), -EINVAL);
}

TEST(Image, LoadingRefusesWhatDoesNotFit) {
  char from[100] = "payload", to[100] = "untouched";
  ulong end;
  // The load address and the destination are the same buffer, as are the image's address and the
  // source, so `end` can be compared with `to` directly.
  auto load = [&](int compression, ulong length, uint room) {
    return image_decomp(compression, ulong(to), ulong(from), IH_TYPE_KERNEL, to, from, length, room, &end);
  };
  EXPECT_EQ(load(IH_COMP_NONE, 100, 99), -ENOSPC);
  EXPECT_EQ(load(IH_COMP_ZSTD, 100, 100), -ENOSYS);
  EXPECT_STREQ(to, "untouched");
  // `end` has no initial value, so this also requires that a refused load sets it, to the start of
  // the destination.
  EXPECT_EQ(end, ulong(to));
  // 8 bytes are "payload" with its null, which is why the result can be compared as a string.
  EXPECT_EQ(load(IH_COMP_NONE, 8, 100), 0);
  EXPECT_STREQ(to, "payload");
  EXPECT_EQ(end, ulong(to) + 8);
}

TEST(Image, OverlappingCopiesInBothDirections) {
  std::string text;
  // Consecutive numbers, 0 to 369, make exactly 1000 characters. The text does not repeat itself
  // at the distances used below, so bytes copied from the wrong place are noticed.
  for (int i = 0; text.size() < 1000; i++) text += std::to_string(i);
  // The sign decides whether the end or the start of the source is overwritten first. The
  // distances lie below and above the 64 that is passed to the copy. With the text at 500, the
  // copies stay within 200 to 1800 of the 2000 bytes.
  for (int shift : {-300, -7, 7, 300}) {
    std::string room(2000, ' ');
    room.replace(500, text.size(), text);
    memmove_wd(&room[500 + shift], &room[500], text.size(), 64);
    EXPECT_EQ(room.substr(500 + shift, text.size()), text) << shift;
  }
}

TEST(ImageArgument, NamesAnAddressAndAPart) {
  image_load_addr = 0x1000;
  // The address is hexadecimal and defaults to image_load_addr. The first `#` starts the
  // configuration, which takes all that follows, including another `#` or a `:`. Without a `#`,
  // the `:` starts the name of the image.
  const struct {
    const char *argument;
    ulong address;
    const char *configuration, *image;
  } cases[] = {
      {nullptr, 0x1000, "", ""},   {"9000", 0x9000, "", ""},    {"9000#a#b", 0x9000, "a#b", ""},
      {"#a:b", 0x1000, "a:b", ""}, {"9000:i", 0x9000, "", "i"}, {":i", 0x1000, "", "i"},
  };
  for (auto &expected : cases) {
    const char *configuration = "", *image = "";
    EXPECT_EQ(genimg_get_kernel_addr_fit(expected.argument, &configuration, &image), expected.address);
    EXPECT_STREQ(configuration, expected.configuration);
    EXPECT_STREQ(image, expected.image);
  }
}

// Gives each test an empty environment, because reading an Android kernel writes the variable
// bootargs, which would otherwise reach the next test.
class AndroidImages : public testing::Test {
 protected:
  void SetUp() override {
    hdestroy_r(&env_htab);
    (void)hcreate_r(20, &env_htab);
    // Set only once the new table exists, and cleared again in TearDown, so that variables are not
    // looked up in a destroyed table.
    gd->flags |= GD_FLG_ENV_READY;
  }
  void TearDown() override {
    hdestroy_r(&env_htab);
    gd->flags &= ~GD_FLG_ENV_READY;
  }
};

TEST_F(AndroidImages, SectionsStartAtPageBoundaries) {
  AndroidImage image{.kernel = std::string(5000000, 'k'), .ramdisk = std::string(1000000, 'r')};
  image.trees = small_tree("first") + small_tree("second");
  Memory memory{image.bytes()};
  ulong address, length;
  u32 size;
  // Mind the two conventions: the kernel, ramdisk and second-stage functions return 0 for success,
  // those for device trees return true.
  ASSERT_EQ(android_image_get_kernel(memory.data(), nullptr, 1, &address, &length), 0);
  EXPECT_EQ(address, memory.address() + 2048);
  EXPECT_EQ(android_image_get_kload(memory.data(), nullptr), address);
  ASSERT_EQ(android_image_get_ramdisk(memory.data(), nullptr, &address, &length), 0);
  EXPECT_EQ(memory.at(address, length), image.ramdisk);
  ASSERT_TRUE(android_image_get_dtb_img_addr(memory.address(), 0, &address));
  // Pages have 2048 bytes. The header takes one, the kernel's 5000000 bytes take 2442 pages or
  // 5001216 bytes, and the ramdisk's 1000000 bytes take 489 pages or 1001472 bytes.
  EXPECT_EQ(address, memory.address() + 2048 + 5001216 + 1001472);
  ASSERT_TRUE(android_image_get_dtb_by_index(memory.address(), ~0ul, 1, &address, &size));
  EXPECT_EQ(memory.at(address, size), small_tree("second"));
  // The message is compared with the whole output, so earlier output has to go. Indexes start at
  // 0, which makes 2 the first invalid one for two trees.
  console_output.clear();
  EXPECT_FALSE(android_image_get_dtb_by_index(memory.address(), ~0ul, 2, &address, &size));
  EXPECT_EQ(console_output, "Error: Index is out of bounds (2/2)\n");
}

TEST_F(AndroidImages, ExtendsTheCommandLine) {
  AndroidImage image{.version = 0, .kernel = "kernel"};
  image.command_line = std::string(512, 'c');  // not null-terminated
  image.more_command_line = "ontinued";
  // Fills all 16 bytes of its field, so there is no null here either.
  image.name = "sixteen letters.";
  Memory memory{image.bytes()};
  ulong address, length;
  const std::string whole = image.command_line + image.more_command_line;
  // The first call finds no bootargs and sets the 512 and 8 characters joined without a gap. The
  // second one finds them set and appends the same text after a space.
  for (const std::string &expected : {whole, whole + " " + whole}) {
    ASSERT_EQ(android_image_get_kernel(memory.data(), nullptr, 1, &address, &length), 0);
    EXPECT_EQ(env_get("bootargs"), expected);
  }
}

// The kernel may have a legacy header of its own. The size in it must not exceed the kernel's area.
TEST_F(AndroidImages, AKernelsHeaderCannotExceedItsArea) {
  std::string kernel = LegacyImage{}.with("kernel");
  // The kernel has 6 bytes after its own header, so a size of 7 claims one byte more than the
  // Android header grants.
  for (auto [size, result] : {std::pair{6, 0}, {7, -EINVAL}}) {
    put_big_endian(kernel, 12, uint32_t(size));
    Memory memory{AndroidImage{.kernel = kernel}.bytes()};
    ulong address, length;
    EXPECT_EQ(android_image_get_kernel(memory.data(), nullptr, 1, &address, &length), result) << size;
  }
}

TEST_F(AndroidImages, DamagedImagesAreReadWithinBounds) {
  for (uint32_t version : {0, 1, 2}) {
    AndroidImage image{.version = version, .kernel = LegacyImage{}.with("kernel"), .ramdisk = "ramdisk", .second = "2"};
    image.trees = version == 2 ? small_tree("a tree") + small_tree("another") : "";
    with_damage(image.bytes(), 64, [](std::string &damaged) {
      // Damage may have hit the magic number, and without it the image would not be examined
      // further.
      damaged.replace(0, 8, "ANDROID!");
      Memory memory{damaged};
      // Each kernel that is accepted extends bootargs, which would grow from round to round.
      env_set("bootargs", nullptr);
      ulong address, length;
      u32 size;
      android_print_contents(memory.data());
      if (!android_image_get_kernel(memory.data(), nullptr, 1, &address, &length)) {
        memory.at(address, length);
        if (length) android_image_get_kcomp(memory.data(), nullptr);
      }
      if (!android_image_get_ramdisk(memory.data(), nullptr, &address, &length)) memory.at(address, length);
      if (!android_image_get_second(memory.data(), &address, &length)) memory.at(address, length);
      for (u32 i = 0; i < 3; i++)
        if (android_image_get_dtb_by_index(memory.address(), ~0ul, i, &address, &size)) memory.at(address, size);
    });
  }
}

TEST(TreeTable, DamagedTablesAreReadWithinBounds) {
  const std::string good = tree_table({small_tree("first"), small_tree("second")});
  {
    // The scope ends this Memory before with_damage creates others, which set the RAM range anew.
    Memory memory{good};
    ulong address;
    u32 size;
    ASSERT_TRUE(android_dt_get_fdt_by_index(memory.address(), 1, &address, &size));
    EXPECT_EQ(memory.at(address, size), small_tree("second"));
  }
  // Here the damage may fall anywhere: in the table's header, in its entries or in the trees
  // themselves.
  with_damage(good, good.size(), [](std::string &damaged) {
    Memory memory{damaged};
    android_dt_print_contents(memory.address());
    ulong address;
    u32 size;
    for (u32 i = 0; i < 3; i++)
      if (android_dt_get_fdt_by_index(memory.address(), i, &address, &size)) memory.at(address, size);
  });
}

}  // namespace
}  // namespace tarn
