// GUID partition tables: Linux tools accept what the loader writes, even if the power fails while it writes.
#include "drivers/block/partitions/gpt.h"

#include <cstring>
#include <random>

#include "common/hash/checksum.h"
#include "disk_fixture.h"
#include "drivers/block/partitions/part_dos.h"

namespace tarn {
namespace {

// The single quotes keep the semicolons and ${disk} from the loader's shell, so the gpt command
// gets them unchanged. Nothing sets `disk` beforehand; after writing, it holds the GUID of the
// disk.
constexpr char kList[] =
    "'uuid_disk=${disk};name=boot,size=1M,bootable,type=system;name=rootfs,size=-,"
    "uuid=11111111-2222-3333-4444-555555555555'";

class Gpt : public DiskTest {
 protected:
  using DiskTest::DiskTest;

  // Forgets the known type and table first, so the table is read from the medium again. A space
  // follows each name, and a disk without a table gives "".
  std::string names(FakeDisk &disk) {
    disk.device.part_type = PART_TYPE_UNKNOWN;
    disk.device.table = {};
    std::string found;
    int error = for_each_partition(&disk.device, [&](int, const disk_partition &info) {
      found += std::string(info.name) + " ";
      return true;
    });
    EXPECT_EQ(error, 0);
    return found;
  }

  // Changes a header and corrects its checksum.
  void forge(lbaint_t lba, auto change) {
    auto &header = *reinterpret_cast<gpt_header *>(&disk.data[lba * 512]);
    change(header);
    header.header_crc32 = 0;
    // The checksum is computed while its own field is 0. The limit of 512 keeps a forged header
    // size, such as 0xffffffff, from reading far past the header's sector.
    header.header_crc32 = crc32(0, &header, std::min<u32>(header.header_size, 512));
    part_init(&disk.device);
  }
};

// A UEFI application can provide a disk that is stored in a file on another disk. Then the other disk's table may be
// read while this disk's table is being read.
TEST_F(Gpt, ATableCanBeReadWhileReadingAnotherOne) {
  FakeDisk other{"usb", 0, 8192};
  ASSERT_EQ(run("gpt write usb 0 'name=other,size=1M'"), 0) << output;
  ASSERT_EQ(run(std::string("gpt write mmc 0 ") + kList), 0) << output;
  // Each access to this disk now reads the whole table of the other one. A buffer that both share
  // would be overwritten in the middle of the work.
  disk.backing = [&](bool, lbaint_t, lbaint_t) { EXPECT_EQ(names(other), "other "); };
  part_init(&disk.device);
  EXPECT_EQ(names(disk), "boot rootfs ");
  disk.backing = nullptr;
  EXPECT_EQ(names(disk), "boot rootfs ");
}

TEST_F(Gpt, HostToolsAcceptWrittenTables) {
  ASSERT_EQ(run(std::string("gpt write mmc 0 ") + kList), 0) << output;
  EXPECT_EQ(output, "Writing GPT: success!\n");
  EXPECT_EQ(problems(), "");
  std::string dump = host("sfdisk --dump $disk");
  // The first partition starts at 34, after the MBR, the header and 32 sectors of entries. 1M is
  // 2048 sectors.
  EXPECT_NE(dump.find("start=          34, size=        2048, type=C12A7328-F81F-11D2-BA4B-00A0C93EC93B"), dump.npos);
  EXPECT_NE(dump.find("name=\"boot\", attrs=\"LegacyBIOSBootable\""), dump.npos) << dump;
  // "-" takes all that is left: from 34 + 2048 = 2082 to 8158, the last sector before the 33 of
  // the second copy, which makes 6077.
  EXPECT_NE(dump.find("start=        2082, size=        6077"), dump.npos) << dump;
  EXPECT_NE(dump.find("uuid=11111111-2222-3333-4444-555555555555, name=\"rootfs\""), dump.npos) << dump;

  run("gpt guid mmc 0");
  EXPECT_EQ(output, std::string(env_get("disk")) + "\nsuccess!\n");
  EXPECT_EQ(run(std::string("gpt verify mmc 0 ") + kList), 0);
  EXPECT_EQ(run("gpt verify mmc 0 'name=boot,size=2M;name=rootfs,size=-'"), 1);
  EXPECT_EQ(run("gpt setenv mmc 0 rootfs"), 0);
  // Numbers in variables are hexadecimal: 0x822 is 2082.
  EXPECT_STREQ(env_get("gpt_partition_addr"), "822");
  EXPECT_EQ(run("gpt enumerate mmc 0"), 0);
  EXPECT_STREQ(env_get("gpt_partition_list"), "boot rootfs");
  run("part list mmc 0 -bootable b; part start mmc 0 rootfs s; part uuid mmc 0:2 u; part number mmc 0 rootfs n");
  // The four variables are joined without separators: 1, 822, the UUID and 0x2.
  EXPECT_EQ(std::string(env_get("b")) + env_get("s") + env_get("u") + env_get("n"),
            "182211111111-2222-3333-4444-5555555555550x2");
}

TEST_F(Gpt, ValuesMayComeFromVariables) {
  env_set("rest", "-");
  env_set("place", "1M");
  env_set("some", "512K");
  // The quotes keep the variables from the shell, so the gpt command itself must replace them.
  ASSERT_EQ(run("gpt write mmc 0 'name=a,size=${some},start=${place};name=b,size=${rest}'"), 0) << output;
  EXPECT_EQ(run("gpt verify mmc 0 'name=a,size=512K,start=1M;name=b,size=-'"), 0) << output;
  // Once replaced, "-" stands before the last partition, which isn't allowed.
  EXPECT_EQ(run("gpt write mmc 0 'name=a,size=${rest};name=b,size=${some}'"), 1);
}

TEST_F(Gpt, InvalidPartitionListsChangeNothing) {
  // An existing table makes every unwanted write visible.
  host("sgdisk --new=1:2048:4095 $disk");
  const std::vector<u8> before = disk.data;
  // Partitions p0 to p128 are 129, one more than the table has entries.
  std::string crowd = "name=p0,size=512";
  for (int i = 1; i <= 128; i++) crowd += ";name=p" + std::to_string(i) + ",size=512";
  // Among these, 100 bytes aren't a whole sector, 9M exceeds the 4 MiB disk and 17592186044416M is
  // 2^64 bytes, which wraps around to 0. Starts of 512 and 1K lie inside the table itself, and
  // 1536K is in the middle of the first partition.
  for (const std::string &list : {
           std::string("name=a"),
           std::string("size=1M"),
           std::string("name=a,size=100"),
           std::string("name=a,size=1Mx"),
           std::string("name=a,size=-;name=b,size=1M"),
           std::string("name=a,size=9M"),
           std::string("name=a,size=17592186044416M"),
           std::string("name=a,size=1M,start=512"),
           std::string("name=a,size=1M,start=1K"),
           std::string("name=a,size=1M,start=1M;name=b,size=1M,start=1536K"),
           std::string("name=a,size=1M,uuid=nonsense"),
           std::string("name=a2345678901234567890123456789012,size=1M"),
           crowd,
       }) {
    EXPECT_EQ(run("gpt write mmc 0 '" + list + "'"), 1) << list;
    EXPECT_NE(output.find("error!\n"), output.npos) << list;
    EXPECT_EQ(disk.data, before) << list;
  }
  // 31 characters are the longest name that is accepted; the list above has one of 32.
  EXPECT_EQ(run("gpt write mmc 0 'name=a234567890123456789012345678901,size=1M,start=1M'"), 0);
  EXPECT_EQ(names(disk), "a234567890123456789012345678901 ");
}

// Cuts the power after every single block of each change. The loader and Linux tools must then find either the old
// table or the new one.
TEST_F(Gpt, PowerCutsLeaveTheOldOrTheNewTable) {
  // The old state is a complete table, a table with only its second copy, or an MBR, whose
  // partitions have no names.
  const char *const preparations[] = {
      "sgdisk --new=1:2048:4095 --change-name=1:old $disk",
      // Only the second copy of the old table is left.
      "sgdisk --new=1:2048:4095 --change-name=1:old $disk; dd if=/dev/zero of=$disk seek=1 count=33 conv=notrunc",
      "echo 2048,2048,c | sfdisk $disk",
  };
  for (const char *preparation : preparations) {
    std::ranges::fill(disk.data, 0);
    host(preparation);
    const std::vector<u8> before = disk.data;
    bool was_new = false;
    // Each round starts from the same old disk and lets one more block be written than the round
    // before, until the command completes.
    for (ulong cut = 1;; cut++) {
      ASSERT_LT(cut, 100u);
      disk.data = before;
      disk.power_lasts = cut;
      part_init(&disk.device);
      run("gpt write mmc 0 'name=new,size=1M,start=2M'");
      // If some of the allowance is left, no write was cut off, and this is the last round.
      bool finished = disk.power_lasts;
      // The power must be back before the result is examined.
      disk.power_lasts = std::numeric_limits<ulong>::max();
      part_init(&disk.device);

      disk_partition info;
      ASSERT_EQ(part_get_info(&disk.device, 1, &info), 0) << preparation << " cut after " << cut;
      bool is_new = !strcmp(info.name, "new");
      // The old partition starts at 2048 and the new one at 2M, which is sector 4096.
      EXPECT_TRUE(is_new || info.start == 2048) << cut;
      // Once a cut after n blocks shows the new table, a later cut must show it too.
      EXPECT_TRUE(is_new || !was_new) << "the old table came back after " << cut;
      was_new = is_new;
      if (cut % 16 == 1 || finished) {
        std::string seen = host("partx --show --noheadings --output START,END,NAME $disk");
        EXPECT_NE(seen.find(is_new ? "4096 6143 new" : "2048 4095"), seen.npos) << cut << ": " << seen;
      }
      if (finished) break;
    }
    EXPECT_TRUE(was_new);
    EXPECT_EQ(problems(), "");
  }
}

TEST_F(Gpt, RepairRestoresEitherCopyAndTouchesNoPartition) {
  host("sgdisk --new=1:2048:4095 --change-name=1:data $disk");
  const std::vector<u8> good = disk.data;
  // These are the header and an entry sector of the first copy, then the header and an entry
  // sector of the second. One changed bit is enough to break a checksum.
  for (lbaint_t damaged : {1, 5, int(kBlocks - 1), int(kBlocks - 20)}) {
    disk.data = good;
    disk.data[damaged * 512 + 20] ^= 1;
    part_init(&disk.device);
    EXPECT_EQ(names(disk), "data ");
    EXPECT_EQ(run("gpt repair mmc 0"), 0);
    EXPECT_EQ(disk.data, good) << damaged;
  }
  std::fill_n(disk.data.begin(), 512, 0);  // the table isn't looked for without the protective MBR
  part_init(&disk.device);
  EXPECT_EQ(names(disk), "");
  EXPECT_EQ(run("gpt repair mmc 0"), 0);
  EXPECT_EQ(names(disk), "data ");
  EXPECT_EQ(problems(), "");
  // Spoils the signatures of both headers. With no good copy left, repair has to fail without
  // writing.
  disk.data[512] = disk.data[(kBlocks - 1) * 512] = 0;
  part_init(&disk.device);
  ulong written = disk.blocks_written;
  EXPECT_EQ(run("gpt repair mmc 0"), 1);
  EXPECT_EQ(disk.blocks_written, written);

  // Two good tables that differ: the first one counts.
  disk.data = good;
  host("sgdisk --new=2:4096:5000 $disk");
  // Puts back sectors 1 to 33 of the earlier table. The first copy now lacks the new partition,
  // while the second copy has it.
  std::copy(good.begin() + 512, good.begin() + 34 * 512, disk.data.begin() + 512);
  const std::vector<u8> differing = disk.data;
  part_init(&disk.device);
  EXPECT_EQ(run("gpt repair mmc 0"), 0);
  EXPECT_EQ(disk.data, good);

  // A read error must not destroy a good copy. If only the second copy can't be read, it may be rewritten.
  constexpr ulong kSecondHeader = 5;
  std::vector<u8> damaged = good;
  damaged[(kBlocks - 1) * 512 + 20] ^= 1;
  // In both cases the first copy is good, and the second is either broken or valid but different.
  for (const std::vector<u8> &before : {damaged, differing}) {
    // Lets a different read fail in each round.
    for (ulong read = 0; read < 8; read++) {
      SCOPED_TRACE(testing::Message() << (before == damaged) << " " << read);
      disk.data = before;
      part_init(&disk.device);
      disk.reads_until_error = read;
      disk.errors = read < kSecondHeader ? 1 : 2;  // a second copy that can't be read is tried twice
      const bool repaired = !run("gpt repair mmc 0");
      disk.errors = 0;
      // Repair may give up after a read error. If it claims success, or if only the second header
      // was unreadable, the disk must be fully restored.
      if (repaired || read == kSecondHeader) EXPECT_EQ(disk.data, good);
      // Whatever the result, the first copy and partition 1, which ends at sector 4095, stay as
      // they were.
      EXPECT_TRUE(std::equal(good.begin(), good.begin() + 4096 * 512, disk.data.begin()));
    }
  }

  disk.data[512] = disk.data[(kBlocks - 1) * 512] = 0;
  part_init(&disk.device);
  written = disk.blocks_written;

  // The contents of a smaller disk: its table is valid, but its second copy isn't at the end of this disk.
  FakeDisk small{"mmc", 1, kBlocks / 2};
  host("sgdisk --new=1:2048:3071 --change-name=1:moved $disk", small);
  std::ranges::fill(disk.data, 0);
  // The smaller disk ends at sector 4095, so that is where its second copy lies now, instead of at
  // 8191.
  std::ranges::copy(small.data, disk.data.begin());
  part_init(&disk.device);
  EXPECT_EQ(names(disk), "moved ");
  EXPECT_EQ(run("gpt verify mmc 0"), 1);
  // Repair reports success here, but the counter below shows that it leaves such a disk alone.
  EXPECT_EQ(run("gpt repair mmc 0"), 0);
  EXPECT_EQ(disk.blocks_written, written);
}

TEST_F(Gpt, InvalidHeadersAreRejected) {
  host("sgdisk --new=1:2048:4095 --change-name=1:data $disk");
  const std::vector<u8> good = disk.data;
  // forge gives each header a matching checksum, so only checks of the fields can reject it.
  // 0x02000001 entries of 128 bytes are 2^32 + 128 bytes, which is just 128 in 32 bits.
  void (*const lies[])(gpt_header &) = {
      [](gpt_header &header) { header.num_partition_entries = 0x02000001; },
      [](gpt_header &header) { header.num_partition_entries = 0; },
      [](gpt_header &header) { header.sizeof_partition_entry = 0; },
      [](gpt_header &header) { header.sizeof_partition_entry = 256; },
      [](gpt_header &header) { header.header_size = 0; },
      [](gpt_header &header) { header.header_size = 513; },
      [](gpt_header &header) { header.header_size = 0xffffffff; },
      [](gpt_header &header) { header.partition_entry_lba = ~0ull; },
      [](gpt_header &header) { header.my_lba = 2; },
      [](gpt_header &header) { header.last_usable_lba = ~0ull; },
  };
  for (auto lie : lies) {
    disk.data = good;
    forge(1, lie);
    EXPECT_EQ(names(disk), "data ") << "the second copy is good";
    EXPECT_EQ(is_valid_gpt_buf(&disk.device, disk.data.data(), 34 * 512), -1);
    // Now both copies carry the same lie, so there is nothing to fall back on.
    forge(kBlocks - 1, lie);
    EXPECT_EQ(names(disk), "");
  }
}

TEST_F(Gpt, OnlyValidTableImagesAreWritten) {
  FakeDisk source{"mmc", 1, kBlocks};
  host("sgdisk --new=1:2048:4095 --change-name=1:image $disk", source);
  // An image needs 34 sectors: the MBR, the header and 32 sectors of entries.
  EXPECT_EQ(write_mbr_and_gpt_partitions(&disk.device, source.data.data(), 33 * 512), -1) << "entries cut off";
  std::vector<u8> damaged = source.data;
  // Changes an entry but not the header, so the checksum of the entries no longer matches.
  damaged[2 * 512 + 40]++;
  EXPECT_EQ(write_mbr_and_gpt_partitions(&disk.device, damaged.data(), 34 * 512), -1);
  // With one block less, the second copy has no room at the place that the header names.
  FakeDisk smaller{"mmc", 2, kBlocks - 1};
  EXPECT_EQ(write_mbr_and_gpt_partitions(&smaller.device, source.data.data(), 34 * 512), -1);
  EXPECT_EQ(disk.blocks_written + smaller.blocks_written, 0u);
  EXPECT_EQ(write_mbr_and_gpt_partitions(&disk.device, source.data.data(), 34 * 512), 0);
  // The image holds only the first copy, so equal disks prove that the second one was derived from
  // it correctly.
  EXPECT_EQ(disk.data, source.data);
  EXPECT_EQ(write_mbr_sector(&disk.device, source.data.data()), 0);
  // Sector 1 holds the header, which isn't an MBR and must be refused.
  EXPECT_EQ(write_mbr_sector(&disk.device, &source.data[512]), -1);
}

// Changes bytes of the tables at random. Any result is accepted if the sanitizers find no errors and reading never
// changes the disk.
TEST_F(Gpt, DamagedTablesDoNoHarm) {
  // The second disk has an MBR with an extended partition, so the chain of logical partitions is
  // damaged as well.
  for (const char *preparation : {"sgdisk --new=1:2048:4095 --new=2:4096:6143 $disk",
                                  "printf '2048,1024\\n4096,3072,E\\n\\n\\n5120,512\\n6144,512\\n' | sfdisk $disk"}) {
    std::ranges::fill(disk.data, 0);
    host(preparation);
    const std::vector<u8> good = disk.data;
    ulong written = disk.blocks_written;
    // The fixed seed repeats the same damage in every run, so a failure can be reproduced.
    std::mt19937 random(1);
    for (int round = 0; round < 60; round++) {
      disk.data = good;
      for (int i = 0; i < 3; i++) {
        // The places are the partition table of the MBR, the header, the entries and the tables at
        // sectors 4096 and 5632, which belong to the logical partitions.
        size_t place = std::array{446u, 512u, 1024u, 4096u * 512 + 446, 5632u * 512 + 446}[random() % 5];
        disk.data[place + random() % (place == 446 ? 66 : 92)] = u8(random());
      }
      // Every other round corrects the header's checksum; otherwise damage to the header would
      // mostly be stopped there and never reach the code behind it.
      if (round % 2) forge(1, [](gpt_header &) {});
      part_init(&disk.device);
      names(disk);
      run("part list mmc 0");
    }
    EXPECT_EQ(disk.blocks_written, written);
  }
}

struct GptPlacement : Gpt {
  // The offset is in bytes and means sector 2048.
  GptPlacement() : Gpt("config { q-tarn,efi-partition-entries-offset = <1048576>; };") {}
};

TEST_F(GptPlacement, EntriesMayBeStoredAfterTheFirstBootStages) {
  ASSERT_EQ(run("gpt write mmc 0 'name=first,size=1M'"), 0);
  EXPECT_EQ(problems(), "");
  EXPECT_EQ(run("part start mmc 0 1"), 0);
  // The first partition follows the 32 sectors of entries: 2048 + 32 = 2080, or 0x820.
  EXPECT_EQ(output, "820\n");

  // A table made by other tools has no space for the entries at the configured offset: its first partition begins at
  // that very block.
  std::ranges::fill(disk.data, 0);
  host("sgdisk --new=1:2048:4095 --change-name=1:data $disk");
  const std::vector<u8> good = disk.data;
  // Only the first header is spoiled. Repair must keep the entries where they were, since at
  // sector 2048 they would overwrite the partition's data.
  disk.data[512] = 0;
  part_init(&disk.device);
  EXPECT_EQ(run("gpt repair mmc 0"), 0);
  EXPECT_EQ(disk.data, good);
}

}  // namespace
}  // namespace tarn
