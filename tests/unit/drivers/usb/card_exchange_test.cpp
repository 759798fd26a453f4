// A card reader whose card is exchanged at any moment, with file systems, partitions and the block cache above it.
#include <filesystem>
#include <fstream>
#include <unistd.h>

#include "driver_model.h"
#include "drivers/block/partitions/part.h"
#include "drivers/usb/host/usb_host.h"
#include "drivers/usb/host/usb_storage.h"
#include "fake_bus.h"
#include "fs/fs.h"
#include "platform.h"

namespace tarn {
namespace {

// A card with one FAT volume, in which the file "name" tells which card it is.
Bytes make_card(const std::string &name, int megabytes, int start) {
  const std::string path = testing::TempDir() + "exchanged." + std::to_string(getpid());
  const std::string volume = path + "@@" + std::to_string(start * 512);
  std::ofstream{path + ".name"} << name;
  const std::string command = "export PATH=$PATH:/usr/sbin; (truncate -s " + std::to_string(megabytes) + "M " + path +
                              " && echo " + std::to_string(start) + ",6144,6 | sfdisk " + path +
                              " && mkfs.vfat --offset " + std::to_string(start) + " " + path + " 3072 && mcopy -i " +
                              volume + " " + path + ".name ::name) > /dev/null 2>&1";
  EXPECT_EQ(system(command.c_str()), 0);
  Bytes card(size_t(megabytes) << 20);
  std::ifstream{path, std::ios::binary}.read(reinterpret_cast<char *>(card.data()), std::streamsize(card.size()));
  std::filesystem::remove(path);
  std::filesystem::remove(path + ".name");
  return card;
}

class CardExchange : public DriverModelTest {
 protected:
  CardExchange() {
    clock_step_us = 100;
    start("bus { compatible = \"test,usb-bus\"; };");
    bus.root.plug(1, reader);
    reader->data = first;
    reader->last_block = first.size() / 512 - 1;
    EXPECT_EQ(usb_init(), 0);
  }
  ~CardExchange() override {
    bus.fault = nullptr;
    usb_stop();
    clock_step_us = 1;
  }

  // Like separate commands, these look up the device each time.
  static std::string read(const std::string &file) {
    std::string text(10'000, 0);
    auto volume = fs::open("usb", "0:1");
    if (!volume) return "";
    text.resize(volume->read(file.c_str(), bytes_at(text.data(), text.size())).value_or(0));
    return text;
  }
  static bool write(const std::string &file, const std::string &text) {
    auto volume = fs::open("usb", "0:1");
    return volume && !volume->write(file.c_str(), bytes_at(text.data(), text.size()));
  }

  const Bytes first = make_card("first", 4, 2048), second = make_card("second card", 8, 4096);
  FakeUsbBus bus;
  std::shared_ptr<FakeUsbDisk> reader = std::make_shared<FakeUsbDisk>();
};

TEST_F(CardExchange, NothingOfTheOldCardReachesTheNewOne) {
  const std::string text(5000, 'x');
  ASSERT_EQ(read("name"), "first");
  int before = bus.transfers;
  ASSERT_TRUE(write("name", text));
  const int transfers = bus.transfers - before;
  ASSERT_GT(transfers, 20);

  int refused = 0;
  for (int moment = 0; moment <= transfers; moment++) {
    SCOPED_TRACE(testing::Message() << "exchanged before transfer " << moment);
    reader->exchange(first);
    ASSERT_EQ(read("name"), "first");
    const int begin = bus.transfers;
    bus.fault = [=, this](int transfer) {
      if (transfer == begin + moment) reader->exchange(second);
      return Fault::kNone;
    };
    bool written = write("name", text);
    if (bus.transfers == begin + moment) reader->exchange(second);
    bus.fault = nullptr;
    // The new card must be unchanged, unless it was there before the write began.
    if (!written || reader->data == second) {
      refused += !written;
      EXPECT_TRUE(reader->data == second);
      EXPECT_EQ(read("name"), "second card");
    } else {
      EXPECT_LE(moment, 3);
    }
    EXPECT_TRUE(write("another", text));
    EXPECT_EQ(read("another"), text);
    EXPECT_EQ(read("name"), written && moment <= 3 ? text : "second card");
    if (HasFailure()) return;
  }
  EXPECT_GT(refused, transfers / 2);
}

// Code that keeps a descriptor or a partition's device can't read or write another card with it.
TEST_F(CardExchange, StaleDescriptorsAreRejected) {
  blk_desc *desc = blk_get_devnum_by_uclass_id(UCLASS_USB, 0);
  ASSERT_TRUE(desc);
  udevice *partition = nullptr;
  (void)device_find_first_child_by_uclass(desc->bdev, UCLASS_PARTITION, &partition);
  ASSERT_TRUE(partition);
  Bytes block(512, 0xee);
  EXPECT_EQ(part_blk_read(partition, 0, 1, block.data()), 1u);
  reader->exchange(second);
  for (int i = 0; i < 4; i++) {
    EXPECT_EQ(part_blk_write(partition, 0, 1, block.data()), 0u);
    EXPECT_EQ(part_blk_read(partition, 0, 1, block.data()), 0u);
    EXPECT_EQ(blk_dwrite(desc, 0, 1, block.data()), 0u);
  }
  EXPECT_TRUE(reader->data == second);

  ASSERT_EQ(blk_get_devnum_by_uclass_id(UCLASS_USB, 0), desc);
  EXPECT_EQ(desc->lba, second.size() / 512);
  (void)device_find_first_child_by_uclass(desc->bdev, UCLASS_PARTITION, &partition);
  ASSERT_TRUE(partition);
  EXPECT_EQ(plat<disk_part>(partition)->gpt_part_info.start, 4096u);
}

// The device reports only once that the card was exchanged, and this answer may be lost.
TEST_F(CardExchange, FailedWritesAreNotRepeatedOnANewCard) {
  const Bytes blocks(1024, 0xee);
  for (u8 protocol : {US_PR_BULK, US_PR_CBI, US_PR_CB}) {
    usb_stop();
    reader->speak(protocol);
    ASSERT_EQ(usb_init(), 0);
    for (Fault fault : {Fault::kStall, Fault::kNoAnswer, Fault::kShort}) {
      for (int bad = 0; bad < 12; bad++) {
        SCOPED_TRACE(testing::Message() << "protocol " << int{protocol} << ", fault " << int(fault) << " at " << bad);
        blk_desc *desc = blk_get_devnum_by_uclass_id(UCLASS_USB, 0);
        ASSERT_TRUE(desc);
        reader->exchange(second);
        const int begin = bus.transfers;
        bus.fault = [=](int transfer) { return transfer == begin + bad ? fault : Fault::kNone; };
        for (int i = 0; i < 2; i++) EXPECT_EQ(blk_dwrite(desc, 7, 2, blocks.data()), 0u);
        bus.fault = nullptr;
        ASSERT_TRUE(reader->data == second);
        EXPECT_EQ(read("name"), "second card");

        // Now the answer is lost while the medium is looked up.
        reader->exchange(first);
        const int lookup = bus.transfers;
        bus.fault = [=](int transfer) { return transfer == lookup + bad ? fault : Fault::kNone; };
        desc = blk_get_devnum_by_uclass_id(UCLASS_USB, 0);
        bus.fault = nullptr;
        if (desc && blk_dwrite(desc, 7, 2, blocks.data())) EXPECT_EQ(desc->lba, first.size() / 512);
        else EXPECT_TRUE(reader->data == first);
        EXPECT_EQ(read("name"), "first");
      }
    }
  }
}

TEST_F(CardExchange, AnEmptyReaderWaitsForTheNextCard) {
  ASSERT_EQ(read("name"), "first");
  reader->medium = false;
  EXPECT_EQ(read("name"), "") << "though all of it is in the cache";
  EXPECT_FALSE(write("name", "new"));
  reader->medium = true;
  // Not by exchange(): a change is reported only once, and the reader has reported it while it was empty.
  reader->data = second;
  reader->last_block = second.size() / 512 - 1;
  EXPECT_EQ(read("name"), "second card");

  // A card is pulled out while it starts. The next one has as much time as any other.
  reader->medium = false;
  EXPECT_EQ(read("name"), "");
  reader->turns_at_us = ~0ull;
  bus.fault = [this, end = clock_us + 1'000'000](int) {
    reader->medium = clock_us < end;
    return Fault::kNone;
  };
  EXPECT_EQ(read("name"), "");
  bus.fault = nullptr;
  clock_us += 60'000'000;
  reader->medium = true;
  reader->turns_at_us = clock_us + 1'000'000;
  EXPECT_EQ(read("name"), "second card");
}

}  // namespace
}  // namespace tarn
