// Strings that name devices and partitions, the partition tables of PCs and CDs, and partitions as devices.
#include "drivers/block/partitions/part.h"

#include <cstring>

#include "common/events/event.h"
#include "disk_fixture.h"
#include "drivers/block/partitions/part_dos.h"
#include "drivers/core/device.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Checks how text such as "0:2" selects a disk and a partition, how GPT, DOS and CD tables are
// read, and how partitions become devices. The tests let sgdisk, sfdisk and similar tools change
// the fake disk through host(), then query it with direct calls or with shell commands through
// run(). Messages of direct calls are compared in console_output, those of commands in output.
// Limits such as good_blocks make chosen reads fail, and part_init() then has the table examined
// under the new limit. Two event listeners write down which devices come and go.
struct Part : DiskTest {
  // Joins "number:start+size " for each partition the walk reports. Entries found before a failure
  // stay in the result, so a partly readable table gives both text and a negative error.
  std::string list(blk_desc *desc) {
    std::string found;
    error = for_each_partition(desc, [&](int part, const disk_partition &info) {
      found += std::to_string(part) + ":" + std::to_string(info.start) + "+" + std::to_string(info.size) + " ";
      return true;
    });
    return found;
  }
  int error = 0;  // of the last call of list()
};

// Partition numbers start at 2 on the first disk, so "0" falls back to partition 1 and fails.
// Numbers are hexadecimal: "0:a" is partition 10, and 100000000 is 2^32, too large for 32 bits.
// With "auto" the stick yields 3, its EFI system partition (type ef00), while the other disk,
// which has none, yields its first partition.
TEST_F(Part, StringsSelectDevicesAndPartitions) {
  FakeDisk bare{"mmc", 1, 100}, stick{"usb", 0, 4 * 2048};
  host("sgdisk --new=2:2048:2148 --new=3:4096:4196 --change-name=3:root --new=10:6144:6200 $disk");
  host("sgdisk --new=2:2048:2148 --new=3:4096:4196 --typecode=3:ef00 $disk", stick);
  struct {
    const char *interface, *text;
    bool whole_allowed;
    int result;
    // An empty message is found in any output, so for rows without one the check for silence after
    // a success does the work.
    const char *message = "";
  } cases[] = {
      {"mmc", "0:2", false, 2},
      {"mmc", ":2", false, 2},
      {"mmc", "0:a", false, 10},
      {"mmc", "0:auto", false, 2},
      {"usb", "0:auto", false, 3},
      {"mmc", "0:0", true, 0},
      {"mmc", "0:0", false, -ENOENT, "** Bad partition specification mmc 0:0 **\n"},
      {"mmc", "0:x", true, -ENOENT, "** Bad partition specification mmc 0:x **\n"},
      {"mmc", "0", true, -ENOENT, "** Invalid partition 1 **\n"},
      {"mmc", "100000000:2", true, -EINVAL, "** Bad device specification mmc 100000000 **\n"},
      {"mmc", "0.x:2", true, -EINVAL, "** Bad HW partition specification mmc x **\n"},
      {"mmc", "0.2:2", true, -ENODEV, "** Bad device specification mmc 0.2 **\n"},
      {"mmc", "7", true, -ENODEV, "** Bad device specification mmc 7 **\n"},
      {"floppy", "0", true, -ENODEV, "** Bad device specification floppy 0 **\n"},
      {"mmc", "1", true, 0},
      {"mmc", "1:auto", true, 0},
      {"mmc", "1", false, -EPROTONOSUPPORT, "** No partition table - mmc 1 **\n"},
      {"mmc", "1:1", true, -EPROTONOSUPPORT, "** No partition table - mmc 1 **\n"},
      {"mmc", "-", true, -ENODEV, "** No device specified **\n"},
      {"mmc", nullptr, true, -ENODEV, "** No device specified **\n"},
      {"ubi", "0", true, -EINVAL, "UBIFS not mounted"},
      {"mmc", "0#root", true, 3},
      {"mmc", "0#roo", true, -EINVAL, "Could not find \"roo\" partition\n"},
  };
  for (auto &row : cases) {
    blk_desc *desc;
    disk_partition info;
    // Messages pile up across calls, and one from an earlier row could satisfy the search below.
    console_output.clear();
    int result = part_get_info_by_dev_and_name_or_num(row.interface, row.text, &desc, &info, row.whole_allowed);
    SCOPED_TRACE(std::string(row.interface) + " " + (row.text ? row.text : "(none)"));
    EXPECT_EQ(result, row.result);
    EXPECT_NE(console_output.find(row.message), std::string::npos) << console_output;
    if (result >= 0) EXPECT_EQ(console_output, "");
  }
  // An empty device text is replaced by this variable, so the result must be partition 3 of disk
  // 0.
  env_set("bootdevice", "0:3");
  blk_desc *desc;
  disk_partition info;
  EXPECT_EQ(blk_get_device_part_str("mmc", "", &desc, &info, 0), 3);
  EXPECT_STREQ(info.name, "root");
}

TEST_F(Part, DosTablesAreReadAsLinuxDoes) {
  // The empty line leaves slot 4 unused. The extended partition covers blocks 4096 to 7167, so the
  // last two entries lie inside it and are numbered from 5.
  host("printf '2048,512\\n2560,512,ef\\n4096,3072,E\\n\\n5120,512,c,*\\n6144,512\\n' | sfdisk $disk");
  EXPECT_EQ(list(&disk.device), "1:2048+512 2:2560+512 3:4096+3072 5:5120+512 6:6144+512 ");
  // Type ef decides here, although it is partition 5 that carries the boot flag.
  EXPECT_EQ(part_get_bootable(&disk.device), 2);
  // sfdisk prints the identifier as 0x and eight digits; the prefix and the line end are cut off.
  std::string id = host("sfdisk --disk-id $disk").substr(2, 8);
  run("part uuid mmc 0:5");
  EXPECT_EQ(output, id + "-05\n");
  run("part list mmc 0");
  EXPECT_NE(output.find("  3\t4096      \t3072      \t" + id + "-03\t05 Extd\n  5\t5120      \t512       \t" + id +
                        "-05\t0c Boot\n"),
            output.npos)
      << output;
}

// In the first row block 4096, which holds the table inside the extended partition, is the first
// unreadable one: three partitions are found, then the walk fails. The second row has a zeroed
// primary GPT header and an unreadable last block, where the backup header is. The third leaves
// just the protective MBR readable. The last keeps the previous table but makes even block 0
// unreadable.
TEST_F(Part, ReadErrorsAreNotTreatedAsMissingPartitions) {
  struct {
    const char *table;
    lbaint_t good_blocks;
    const char *found;
    int first;
  } cases[] = {
      {"printf '2048,512\n2560,512,ef\n4096,3072,E\n\n5120,512,c,*\n' | sfdisk $disk", 4096,
       "1:2048+512 2:2560+512 3:4096+3072 ", 0},
      {"sgdisk --zap-all --new=1:2048:4095 $disk; dd if=/dev/zero of=$disk seek=1 count=1 conv=notrunc", kBlocks - 1,
       "", -EIO},
      {"sgdisk --zap-all --new=1:2048:4095 $disk", 1, "", -EIO},
      {"true", 0, "", -EIO},
  };
  for (auto &row : cases) {
    SCOPED_TRACE(row.table);
    // The limit of the previous row is lifted first, so that the tools' changes are made on a
    // fully readable disk.
    disk.good_blocks = disk.device.lba;
    host(row.table);
    disk.good_blocks = row.good_blocks;
    part_init(&disk.device);
    console_output.clear();
    EXPECT_EQ(list(&disk.device), row.found);
    EXPECT_EQ(error, -EIO);
    disk_partition info;
    // Partition 1 of the DOS table is described in block 0, so it can be looked up even though the
    // walk over the whole table fails.
    EXPECT_EQ(part_get_info(&disk.device, 1, &info), row.first);
    EXPECT_EQ(run("part list mmc 0 -bootable v"), 1);
    // A repair must not write anything: there may be partitions that can't be read now.
    const std::vector<u8> before = disk.data;
    EXPECT_EQ(run("gpt repair mmc 0"), 1);
    EXPECT_EQ(disk.data, before);
  }
  disk.good_blocks = disk.device.lba;
  // One read fails and the later ones succeed, unlike the lasting limits above. The second
  // part_init() must therefore find the GPT that the last rows left in place.
  disk.reads_until_error = 0;
  disk.errors = 1;
  part_init(&disk.device);
  EXPECT_EQ(disk.device.part_type, PART_TYPE_UNKNOWN) << "the protective MBR must not be taken for a DOS table";
  EXPECT_EQ(console_output.substr(console_output.size() - 23), "** Can't read mmc 0 **\n");
  part_init(&disk.device);
  EXPECT_EQ(list(&disk.device), "1:2048+2048 ");
}

// A read error may be remembered for the rest of a command, but not until the next write to the disk.
TEST_F(Part, TheNextCommandRetriesAfterAReadError) {
  host("sgdisk --zap-all --new=1:2048:4095 $disk");
  FakeDisk stick{"usb", 0, kBlocks};
  stick.data = disk.data;
  // With 0 good blocks not even the MBR can be read; with 1 it can, but the GPT header behind it
  // can't.
  for (lbaint_t good : {0, 1}) {
    stick.good_blocks = kBlocks;
    part_init(&stick.device);
    // For the fully unreadable disk the kind of table must be unknown too, so that the command has
    // to detect it. In the other round the kind is known and reading the entries fails.
    if (!good) stick.device.part_type = PART_TYPE_UNKNOWN;
    // part_init() has just read the table. What is remembered of it must go, or the commands would
    // succeed without touching the disk.
    blk_forget(&stick.device);
    stick.good_blocks = good;
    // The second attempt must still name the read error instead of reporting a missing partition.
    for (int i = 0; i < 2; i++) {
      EXPECT_EQ(run("part start usb 0 1"), 1);
      EXPECT_NE(output.find("** Can't read "), output.npos) << good << output;
    }
    stick.good_blocks = kBlocks;
    // Nothing resets the disk between the failures and this call, so the command itself has to try
    // again.
    EXPECT_EQ(run("part start usb 0 1"), 0) << good;
  }
}

// The partitions' devices are created as soon as the table can be read again. UEFI finds no partitions without them.
TEST_F(Part, PartitionDevicesAppearOnceTheTableIsReadable) {
  // The second row reuses the first row's GPT but can read block 0. In the third, blocks 0 to 4095
  // show the first partition and the extended one; the partition inside the latter is the third,
  // found once block 4096 is readable.
  struct {
    const char *table;
    lbaint_t good_blocks;
    int then, later;
  } cases[] = {{"sgdisk --zap-all --new=1:2048:4095 --new=3:4096:5000 $disk", 0, 0, 2},
               {"true", 1, 0, 2},
               {"sgdisk --zap-all $disk; printf '2048,512\n4096,3072,E\n\n5120,512\n' | sfdisk $disk", 4096, 2, 3}};
  udevice *dev = disk.device.bdev, *first = nullptr;
  // The count includes the disk's own device, which is subtracted.
  auto partitions = [&] { return device_get_decendent_count(dev) - 1; };
  for (auto &row : cases) {
    SCOPED_TRACE(row.table);
    host(row.table);
    // Removing the disk's device makes the next blk_get_dev() start it afresh under the new limit.
    ASSERT_EQ(device_remove(dev, DM_REMOVE_NORMAL), 0);
    disk.good_blocks = row.good_blocks;
    // The second lookup must not add the same partitions again.
    for (int i = 0; i < 2; i++) {
      ASSERT_TRUE(blk_get_dev("mmc", 0));
      EXPECT_EQ(partitions(), row.then);
    }
    device_find_first_child(dev, &first);
    disk.good_blocks = kBlocks;
    ASSERT_TRUE(blk_get_dev("mmc", 0));
    EXPECT_EQ(partitions(), row.later);
    udevice *now = nullptr;
    device_find_first_child(dev, &now);
    // When no partition was readable before, there is no earlier device to compare with.
    EXPECT_TRUE(!first || first == now) << "existing devices must be kept: they may be in use";
  }
}

// Programs write blocks without calling part_changed(), so every write may change the table.
TEST_F(Part, WrittenTablesTakeEffectAtOnce) {
  // A GPT takes 34 blocks at the start of a disk: the protective MBR, the header and 32 blocks of
  // entries.
  constexpr lbaint_t kTable = 34;
  host("sgdisk --zap-all --new=1:4096:5000 $disk");
  const std::vector<u8> written = disk.data;
  host("sgdisk --zap-all --new=1:2048:4095 $disk");
  EXPECT_EQ(list(&disk.device), "1:2048+2048 ");
  // Both copies are replaced, the primary from block 1 on and the backup in the last 34 blocks.
  // Blocks 4096 to 5000 inclusive then make a partition of 905 blocks.
  for (lbaint_t start : {lbaint_t{1}, kBlocks - kTable})
    ASSERT_EQ(blk_dwrite(&disk.device, start, kTable, &written[start * 512]), kTable);
  EXPECT_EQ(list(&disk.device), "1:4096+905 ");
}

// Tests clear this right before the step they examine, because their preparations cause events
// too.
std::string heard;
int hear(void *, event *event) {
  heard += (event->type == EVT_DM_PRE_REMOVE ? "-" : "+") + std::string(event->data.dm.dev->name) + " ";
  return 0;
}
// Gives the second registration a function of its own; the event's type still decides the sign in
// hear().
int hear_arrival(void *context, event *event) { return hear(context, event); }
EVENT_LISTENER(EVT_DM_PRE_REMOVE, hear);
EVENT_LISTENER(EVT_DM_POST_PROBE, hear_arrival);

// Code that keeps its own list of disks, such as UEFI, is informed about the new one.
TEST_F(Part, AnExchangedDiskIsAnnouncedAgain) {
  ASSERT_EQ(device_probe(disk.device.bdev), 0);
  host("sgdisk --new=1:2048:4095 $disk");
  heard.clear();
  part_changed(&disk.device);
  part_changed(&disk.device);
  // The first call has no partition device to remove yet. In the second, the partition goes before
  // its disk. On arrival the partition comes first as well, since it is started before the disk's
  // own probe is announced.
  EXPECT_EQ(heard, "-fake_disk +fake_disk:1 +fake_disk -fake_disk:1 -fake_disk +fake_disk:1 +fake_disk ");
}

// The code that writes a partition may have files open on another one.
TEST_F(Part, WritingAPartitionReannouncesOnlyThatPartition) {
  for (const char *table : {"sgdisk --zap-all --new=1:2048:4095 --new=2:4096:0 $disk",
                            "sgdisk --zap-all $disk; printf '2048,2048\n4096,\n' | sfdisk $disk"}) {
    host(table);
    ASSERT_EQ(device_probe(disk.device.bdev), 0);
    // Brings the devices in line with the new table before listening starts, so that the next call
    // reports nothing but its own effect.
    part_changed(&disk.device);
    disk_partition last;
    ASSERT_EQ(part_get_info(&disk.device, 2, &last), 0);
    heard.clear();
    part_changed(&disk.device, last.start, last.size);
    EXPECT_EQ(heard, "-fake_disk:2 +fake_disk:2 ");
  }
  // An image for both USB sticks and CDs, whose second partition begins at block 0 and so contains the table.
  std::fill_n(&disk.data[446 + 16 + 8], 4, u8{0});
  part_changed(&disk.device);
  heard.clear();
  part_changed(&disk.device, 0, 1);
  EXPECT_EQ(heard, "-fake_disk:1 -fake_disk:2 -fake_disk +fake_disk:1 +fake_disk:2 +fake_disk ");
}

TEST_F(Part, SearchesEndIfExtendedPartitionsFormALoop) {
  // Writes one entry of a DOS table: the 55 aa signature at byte 510, then in the 16-byte record
  // at 446 + 16 * slot the type at offset 4 and the little-endian start at offset 8.
  auto entry = [&](lbaint_t sector, int slot, u8 type, u32 start) {
    u8 *record = &disk.data[sector * 512];
    record[510] = 0x55;
    record[511] = 0xaa;
    record[446 + 16 * slot + 4] = type;
    le32 stored = start;
    memcpy(&record[446 + 16 * slot + 8], static_cast<const void *>(&stored), 4);
  };
  entry(0, 0, 5, 100);
  // Starts inside an extended partition count from its beginning, so 0 means block 100 again. Four
  // such links per table would multiply the visits at each level if the search had no limit.
  for (int slot = 0; slot < 4; slot++) entry(100, slot, 5, 0);
  part_init(&disk.device);
  disk_partition info;
  EXPECT_EQ(part_get_info(&disk.device, 5, &info), -ENOENT);
  EXPECT_EQ(console_output, "** Nested DOS partitions detected, stopping **\n");
  run("part list mmc 0");
  EXPECT_NE(output.find("** Nested DOS partitions detected, stopping **\n"), output.npos);
  // The message must not be repeated for each of the looping links.
  EXPECT_LT(output.size(), 300u) << output;
}

TEST_F(Part, DisksWithoutAPartitionTableAreUsedWhole) {
  // A FAT boot sector ends in 55 aa just like a DOS table, so the signature alone can't tell the
  // two apart.
  host("mkfs.vfat $disk");
  blk_desc *desc;
  disk_partition info;
  EXPECT_EQ(blk_get_device_part_str("mmc", "0", &desc, &info, 1), 0);
  EXPECT_EQ(info.size, kBlocks);
}

TEST_F(Part, BootImagesOfACdArePartitions) {
  constexpr char kMake[] =
      "d=$(mktemp -d); seq 9999 | head -c 8192 > $d/boot.img; "
      "xorriso -as mkisofs -quiet -o $d/cd -b boot.img -no-emul-boot -boot-load-size 16 $d/boot.img; "
      "dd if=$d/cd of=$disk conv=notrunc; cp $d/boot.img $disk.boot; rm -r $d";
  host(kMake);
  EXPECT_EQ(disk.device.part_type, PART_TYPE_ISO);
  disk_partition info;
  ASSERT_EQ(part_get_info(&disk.device, 1, &info), 0);
  // The boot image has 8192 bytes, which are 16 blocks of 512.
  EXPECT_EQ(info.size, 16u);
  // If the partition's content differs from the image, the first 64 KiB are zeroed. That destroys
  // the volume descriptor at 32 KiB, so the type checked next is no longer ISO.
  host("cmp --bytes=8192 --ignore-initial=" + std::to_string(info.start * 512) +
       ":0 $disk $disk.boot || "
       "dd if=/dev/zero of=$disk count=128 conv=notrunc; rm $disk.boot");
  EXPECT_EQ(disk.device.part_type, PART_TYPE_ISO) << "the partition differs from the boot image";
  // The same bytes on a disk with blocks of 2048 bytes: start and size must shrink to a quarter,
  // 16 blocks becoming 4.
  FakeDisk cd{"usb", 0, kBlocks / 4, 2048};
  cd.data = disk.data;
  part_init(&cd.device);
  EXPECT_EQ(list(&cd.device), "1:" + std::to_string(info.start / 4) + "+4 ");
}

TEST_F(Part, PartitionsAreDevicesOfTheirOwn) {
  host("sgdisk --new=1:2048:2057 --new=3:4096:4196 $disk");
  ASSERT_TRUE(blk_get_dev("mmc", 0));
  udevice *part = nullptr;
  ASSERT_EQ(device_find_first_child(disk.device.bdev, &part), 0);
  EXPECT_STREQ(part->name, "fake_disk:1");
  EXPECT_EQ(dev_get_blk(part), &disk.device);

  std::vector<u8> block(512 * 12, 0x11);
  EXPECT_TRUE(blk_area(&disk.device, 1));
  // The partition has blocks 0 to 9, at 2048 to 2057 of the disk. Selecting hardware partition 1
  // just before must not divert this write.
  EXPECT_EQ(part_blk_write(part, 9, 1, block.data()), 1u) << "partitions are in hardware partition 0";
  EXPECT_EQ(disk.data[2057 * 512], 0x11);
  EXPECT_EQ(part_blk_write(part, 8, 3, block.data()), 2u) << "cut at the partition's end";
  EXPECT_EQ(disk.data[2058 * 512], 0);
  EXPECT_EQ(part_blk_read(part, 10, 1, block.data()), 0u);
  // Adding the partition's start to this number would wrap around to block 2047, so the range must
  // be checked before the addition.
  EXPECT_EQ(part_blk_read(part, ~0ull, 1, block.data()), 0u);
  // Reads past the partition's end through the disk, so that blocks 2056 to 2063 may be cached for
  // the next read.
  EXPECT_EQ(blk_read(disk.device.bdev, 2056, 8, block.data()), 8u);
  EXPECT_EQ(part_blk_read(part, 8, 8, block.data()), 2u) << "even if the cache has more blocks";

  run("gpt write mmc 0 'name=only,size=1M'");
  EXPECT_EQ(device_get_decendent_count(disk.device.bdev), 2) << "the disk and its new partition";
  EXPECT_EQ(device_remove(disk.device.bdev, DM_REMOVE_NORMAL), 0);
  EXPECT_EQ(device_probe(disk.device.bdev), 0);
  EXPECT_EQ(device_get_decendent_count(disk.device.bdev), 2);

  FakeDisk source{"mmc", 1, kBlocks};
  host("printf '64,128\n192,128\n' | sfdisk -q $disk", source);
  // Writing an MBR must replace the partition devices too: the disk and two partitions make three.
  EXPECT_EQ(write_mbr_sector(&disk.device, source.data.data()), 0);
  EXPECT_EQ(device_get_decendent_count(disk.device.bdev), 3);
}

}  // namespace
}  // namespace tarn
