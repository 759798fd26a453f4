// Volumes as the loader's other houses use them.
#include "fs/fs.h"

#include <algorithm>
#include <memory>

#include <gtest/gtest.h>

#include "fs/ext4/ext4_card.h"
#include "fs/fat/fat_card.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

std::string read(fs::Volume &volume, const char *path) {
  char text[20];
  auto size = volume.read(path, bytes_at(text, sizeof text));
  return size ? std::string(text, *size) : "error " + std::to_string(size.error());
}

std::unique_ptr<FakeDisk> ext4_stick(int number, const std::string &text) {
  Ext4Card card{"-t ext4 -O ^metadata_csum", {{"name", text}}};
  auto stick = std::make_unique<FakeDisk>("usb", number, card.volume().size() / 512);
  std::ranges::copy(card.volume(), stick->data.begin());
  return stick;
}

TEST(FileSystems, SeveralVolumesAreOpenAtATime) {
  auto first_stick = ext4_stick(0, "first"), second_stick = ext4_stick(1, "second");
  FatCard card{"-F 16 -s 1", 5000};
  card.put({{"name", "third"}});
  auto first = fs::open("usb", "0"), second = fs::open("usb", "1"), third = fs::open("host", "0:1");
  ASSERT_TRUE(first && second && third);
  EXPECT_EQ(first->type_name() + std::string{third->type_name()}, "ext4fat");
  for (int round = 0; round < 2; round++) {
    EXPECT_EQ(read(*first, "name"), "first");
    EXPECT_EQ(read(*second, "name"), "second");
    EXPECT_EQ(read(*third, "name"), "third");
    EXPECT_TRUE(fs::open("usb", "1"));  // closes nothing but itself
  }
  EXPECT_EQ(first->write("/new", bytes_at("1", 1)), 0);
  EXPECT_EQ(third->write("new", bytes_at("3", 1)), 0);
  EXPECT_FALSE(second->exists("/new"));
  auto again = fs::open(&first_stick->device, 0);
  EXPECT_EQ(again->replace("/new", bytes_at("one", 3)), 0);
  EXPECT_EQ(read(*first, "/new"), "one") << "changed through another object";
  EXPECT_EQ(read(*third, "new"), "3");
  EXPECT_EQ(fs::open("usb", "0", FS_TYPE_FAT).error(), -ENODATA);
  EXPECT_EQ(fs::open("usb", "7").error(), -ENODEV);
}

TEST(FileSystems, AListingOutlivesItsVolumeButNotTheDisk) {
  auto card = std::make_unique<FatCard>("-F 16 -s 1", 5000);
  card->put({{"a", "x"}, {"b", "y"}});
  auto directory = fs::open("host", "0:1")->open_directory("/");
  ASSERT_TRUE(directory);
  EXPECT_EQ((*directory->next())->name, std::string{"a"});
  EXPECT_EQ((*directory->next())->name, std::string{"b"});
  EXPECT_EQ(directory->next().value(), nullptr);
  card.reset();
  EXPECT_EQ(directory->next().error(), -ENODEV);
}

}  // namespace
}  // namespace tarn
