// Tests fastboot, from the host's commands to the blocks on the card.
#include "download/fastboot/fastboot.h"

#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

#include "boot/android/boot_image_header.h"
#include "download/fastboot/image_sparse.h"
#include "drivers/block/partitions/disk_fixture.h"
#include "drivers/block/partitions/part.h"
#include "drivers/mmc/mmc.h"
#include "usb_cable.h"

namespace tarn {

constexpr uint kEraseGroup = 1024;
// Answers any device number with the same static card, whose erase groups of 1024 blocks are what
// the erase test relies on.
mmc *find_mmc_device(int) {
  static mmc card;
  card.erase_grp_size = kEraseGroup;
  return &card;
}

namespace {

constexpr int kIn = 1, kOut = 2;
// Blocks have 512 bytes, so this is 12 MiB. The last partition ends before block 20480, which
// leaves 4096 blocks behind it to show writes that run past its end.
constexpr lbaint_t kCardBlocks = 12 * 2048;

// The bytes repeat after 256 places, but `i / 4096` adds one more for each 4096 bytes, so that
// data written to the wrong block is noticed: byte 0 is 1 and byte 4096 is 2.
std::string pattern(size_t size) {
  std::string text(size, 0);
  for (size_t i = 0; i < size; i++) text[i] = char(1 + i * 11 + i / 4096);
  return text;
}

// Gives each test a fresh card with three partitions: boot in sectors 2048 to 10239, small in
// 10240 to 11239 and rootfs in 12288 to 20479. A test either runs the command in `start` and plays
// the host on a UsbCable, or calls without_wire() and then say() and load(), which bypass USB.
class FastbootTest : public DiskTest {
 protected:
  FastbootTest() {
    // The table is made by sfdisk only for the first test of the process; later tests copy the
    // bytes.
    static const std::vector<u8> partitioned = [this] {
      host(
          "printf 'label: gpt\nstart=2048,size=8192,name=boot\nstart=10240,size=1000,name=small\n"
          "start=12288,size=8192,name=rootfs\n' | sfdisk -q $disk",
          card);
      return card.data;
    }();
    card.data = partitioned;
    // The card's bytes were replaced directly, so the loader has to be told that what it knows of
    // the partitions may be out of date.
    part_changed(&card.device);
    char number[24];
    snprintf(number, sizeof(number), "%lx", ulong(memory.data()));
    // The size is hexadecimal: 0x800000 bytes, half of `memory`, the same buffer that
    // without_wire() sets up.
    start = std::string("fastboot -l ") + number + " -s 800000 usb 0";
    console_output.clear();
  }

  // Passes a command line directly to the loader, without USB. Returns the answer.
  std::string say(std::string line) {
    char response[FASTBOOT_RESPONSE_LEN] = "";
    (void)fastboot_handle_command(line.data(), response);
    return response;
  }
  // Downloads an image in the host's three steps: 5000 bytes are announced as 00001388, passed in
  // pieces of 4096 and 904 bytes, and then completed. A failed ASSERT leaves only this function;
  // the calling test goes on.
  void load(const std::string &image) {
    char size[12];
    snprintf(size, sizeof(size), "%08x", uint(image.size()));
    ASSERT_EQ(say(std::string("download:") + size), std::string("DATA") + size);
    char response[FASTBOOT_RESPONSE_LEN] = "";
    for (size_t at = 0; at < image.size(); at += 4096) {
      std::string piece = image.substr(at, 4096);
      fastboot_data_download(piece.data(), u32(piece.size()), response);
    }
    fastboot_data_complete(response);
    ASSERT_STREQ(response, "OKAY");
  }
  // Returns a copy, so that the state before a command can be compared with the state after it.
  std::string on_card(lbaint_t sector, size_t size) {
    return {reinterpret_cast<char *>(card.data.data()) + sector * 512, size};
  }
  // Has to come before say() and load(), because it tells fastboot where downloads go and how long
  // they may be.
  void without_wire() { fastboot_init(ulong(memory.data()), u32(memory.size() / 2)); }

  FakeDisk card{"mmc", 1, kCardBlocks};
  std::vector<u8> memory = std::vector<u8>(0x1000000);
  std::string start;
};

TEST_F(FastbootTest, FlashesOverTheWire) {
  UsbCable cable;
  // These are 787432 bytes, or 0xc03e8, the number in the download command and in `filesize`. The
  // last 1000 bytes need two blocks, so 1538 blocks or 787456 bytes are reported as written.
  std::string image = pattern(3 * 512 * 512 + 1000);
  auto command = [&](const std::string &line) {
    EXPECT_TRUE(cable.send(kOut, line));
    return cable.receive(kIn, 64);
  };
  cable.plug_in([&] {
    cable.enumerate();
    EXPECT_EQ(command("getvar:version"), "OKAY0.4");
    EXPECT_EQ(command("download:000c03e8"), "DATA000c03e8");
    EXPECT_TRUE(cable.send(kOut, image));
    EXPECT_EQ(cable.receive(kIn, 64), "OKAY");
    EXPECT_EQ(command("flash:rootfs"), "OKAY");
    // A command that is too long must be refused without ending the session: the next one is still
    // answered.
    EXPECT_EQ(command(std::string(4096, 'x')), "FAILbuffer overflow");
    EXPECT_EQ(command("continue"), "OKAY");
  });
  EXPECT_EQ(run(start), 0);
  EXPECT_EQ(on_card(12288, image.size()), image);
  EXPECT_STREQ(env_get("filesize"), "c03e8");
  EXPECT_NE(output.find("........ wrote 787456 bytes to 'rootfs'\n"), std::string::npos) << output;
  EXPECT_EQ(cable.requests_in_use, 0);
  console_input.clear();
}

// The host's request to boot is only carried out after the answer has been sent and the controller has been stopped.
TEST_F(FastbootTest, BootsOnlyAfterStoppingTheController) {
  // Setting a variable takes the place of booting, so the test can see whether and when the boot
  // command ran.
  env_set("fastboot_bootcmd", "setenv booted yes");
  // The variable is not cleared between the rounds, so the round that must not boot has to come
  // first.
  for (bool answer_is_taken : {false, true}) {
    UsbCable cable;
    cable.plug_in([&] {
      cable.enumerate();
      EXPECT_TRUE(cable.send(kOut, "boot"));
      // Gives the board time to boot too early, while its answer is still waiting for the host.
      cable.let_pass(50);
      EXPECT_EQ(env_get("booted"), nullptr);
      if (answer_is_taken) {
        EXPECT_EQ(cable.receive(kIn, 64), "OKAY");
      }
    });
    EXPECT_EQ(run(start), 0);
    EXPECT_EQ(env_get("booted") != nullptr, answer_is_taken);
    console_input.clear();
  }
}

TEST_F(FastbootTest, IncompleteDownloadsAreNotFlashed) {
  UsbCable cable;
  cable.plug_in([&] {
    // Each round starts a download of 1 MiB, sends at most 45056 bytes of it and then connects
    // anew. Whether the answer is read and whether time passes vary with the round, so that the
    // connection breaks off in different states of the loader.
    for (int when = 0; when < 12; when++) {
      cable.enumerate();
      EXPECT_TRUE(cable.send(kOut, "download:00100000"));
      if (when % 2) {
        EXPECT_EQ(cable.receive(kIn, 64), "DATA00100000");
      }
      cable.send(kOut, pattern(4096 * when));
      if (when % 3) cable.let_pass(when);
    }
    cable.enumerate();
    EXPECT_TRUE(cable.send(kOut, "flash:rootfs"));
    EXPECT_EQ(cable.receive(kIn, 64), "FAILno image downloaded") << "an incomplete image must not be flashed";
  });
  ulong written = card.blocks_written;
  EXPECT_EQ(run(start), 0);
  // Counting the written blocks shows that nothing reached the card, wherever it might have gone.
  EXPECT_EQ(card.blocks_written, written);
}

TEST_F(FastbootTest, CommandOperands) {
  UsbCable cable;
  struct Case {
    const char *line;
    int result;
    const char *message;
  };
  // The last case has valid operands but names a controller that does not exist, so it fails later
  // than the others, with -ENODEV.
  for (const Case &c : {Case{"fastboot", 1, "Usage"},
                        {"fastboot usb", 1, "Usage"},
                        {"fastboot -l", 1, "Usage"},
                        {"fastboot -x 1 usb 0", 1, "Usage"},
                        {"fastboot udp", 1, "Fastboot UDP not enabled\n"},
                        {"fastboot usb 1a", 1, "Error: Wrong USB controller index format\n"},
                        {"fastboot usb 3", 1, "USB init failed: -19\n"}}) {
    EXPECT_EQ(run(c.line), c.result) << c.line;
    EXPECT_NE(output.find(c.message), std::string::npos) << c.line << output;
  }
}

TEST_F(FastbootTest, Variables) {
  without_wire();
  // A variable of this form takes precedence over the computed answer: boot answers "mine", while
  // small answers its real size, 1000 * 512 = 0x7d000 bytes.
  env_set("fastboot.partition-size:boot", "mine");
  struct Case {
    const char *question, *answer;
  };
  // The downloads test the limits of the size: 00800001 is one byte more than the buffer holds,
  // and 100000010 would shrink to 0x10 if it were cut to 32 bits. As all of them are refused,
  // there is still no image for the final flash command.
  for (const Case &c : std::initializer_list<Case>{
           {"getvar", "FAILmissing var"},
           {"getvar:xyz", "FAILVariable not implemented"},
           {"getvar:max-download-size", "OKAY0x00800000"},
           {"getvar:version-bootloader", "OKAYQ-Tarn 2023.10-vexor-r3.1-vsk1"},
           {"getvar:version-baseband", "OKAYN/A"},
           {"getvar:product", "FAILBoard not set"},
           {"getvar:platform", "FAILplatform not set"},
           {"getvar:serialno", "FAILValue not set"},
           {"getvar:current-slot", "OKAYa"},
           {"getvar:is-userspace", "OKAYno"},
           {"getvar:partition-size:boot", "OKAYmine"},
           {"getvar:partition-size:small", "OKAY0x000000000007d000"},
           {"getvar:partition-size:none", "FAILinvalid partition or device"},
           {"getvar:partition-size", "FAILpartition not given"},
           {"getvar:has-slot:rootfs", "OKAYno"},
           {"getvar:has-slot:", "FAILinvalid partition name"},
           {"getvar:has-slot:aVeryLongNameThatNobodyGivesToAPartition", "FAILinvalid partition or device"},
           {"getvar:partition-type:small", "FAILfailed to set partition"},
           {"reboot-bootloader", "FAILCannot set reboot flag"},
           {"oem run:x", "FAILUnsupported command"},
           {"foo", "FAILunrecognized command"},
           {"", "FAILunrecognized command"},
           {"download:00000000", "FAILExpected nonzero image size"},
           {"download:00800001", "FAIL00800001"},
           {"download:100000010", "FAIL100000010"},
           {"download", "FAILExpected command parameter"},
           {"flash:rootfs", "FAILno image downloaded"},
       })
    EXPECT_EQ(say(c.question), c.answer) << c.question;
}

// Parameters from the host must never be run as commands.
TEST_F(FastbootTest, OemCommandsTakeNumbersOnly) {
  without_wire();
  EXPECT_EQ(say("oem bootbus:0;setenv owned 1"), "FAILCannot set oem bootbus");
  EXPECT_EQ(say("oem partconf:$(x)"), "FAILCannot set oem partconf");
  EXPECT_EQ(say("oem partconf:1 1 1 1 1 1 1 1 1 1 1"), "FAILCannot set oem partconf")
      << "the parameter would be truncated";
  EXPECT_EQ(say("oem partconf"), "FAILExpected command parameter");
  // The variable would exist if the text after the semicolon had been run as a command of its own.
  EXPECT_EQ(env_get("owned"), nullptr);
  EXPECT_EQ(say("oem format"), "FAILpartitions not set");
}

TEST_F(FastbootTest, FlashesAliasesRawAreasAndPartitionTables) {
  without_wire();
  std::string image = pattern(5000);
  load(image);
  env_set("fastboot_partition_alias_system", "rootfs");
  // The start and the length are in blocks, and several spaces may separate them. The 16 blocks
  // hold 8192 bytes, enough for the image.
  env_set("fastboot_raw_partition_loader", "0x1f00  0x10");
  EXPECT_EQ(say("flash:system"), "OKAY");
  EXPECT_EQ(on_card(12288, 5000), image);
  EXPECT_EQ(say("flash:loader"), "OKAY");
  EXPECT_EQ(on_card(0x1f00, 5000), image);
  // The loaded image is only a pattern, so it must not be accepted as a partition table.
  EXPECT_EQ(say("flash:gpt"), "FAILinvalid GPT partition");
  EXPECT_EQ(say("flash:mbr"), "FAILinvalid MBR partition");
  EXPECT_EQ(say("download:00000010"), "DATA00000010");
  EXPECT_EQ(say("flash:rootfs"), "FAILno image downloaded")
      << "the next download has already overwritten a part of the image";
  // One byte more than the 1000 blocks of the partition, so writing it would touch the block
  // behind.
  load(pattern(1000 * 512 + 1));
  std::string behind = on_card(10240 + 1000, 512);
  EXPECT_EQ(say("flash:small"), "FAILtoo large for partition");
  EXPECT_EQ(on_card(10240 + 1000, 512), behind);
  // The image stays loaded when flashing fails, so the commands below need no new download.
  card.error = -EIO;
  EXPECT_TRUE(say("flash:rootfs").starts_with("FAIL"));
  card.error = 0;
  // The card now fails from the eleventh block of rootfs on, so writing starts well and breaks off
  // in the middle.
  card.good_blocks = 12288 + 10;
  EXPECT_EQ(say("flash:rootfs"), "FAILfailed writing to device");
  card.good_blocks = kCardBlocks;

  // A GPT begins with the protective MBR, its header and 32 sectors of entries, 34 sectors in all.
  // They are wiped before flashing, so finding them again proves that they were written.
  std::string table = on_card(0, 34 * 512);
  for (int i = 0; i < 34 * 512; i++) card.data[i] = 0;
  load(table);
  EXPECT_EQ(say("flash:gpt"), "OKAY");
  EXPECT_EQ(on_card(0, 34 * 512), table);
}

// The images are made by the usual host tool.
TEST_F(FastbootTest, SparseImages) {
  without_wire();
  // The patterns have to be stored in full, while the zeros and the repeated word can be stored as
  // fills. The total is padded to 306 blocks of 4096 bytes, as the format counts in whole blocks.
  std::string raw = pattern(200000) + std::string(600000, 0) + pattern(50000);
  for (int i = 0; i < 100000; i++) raw += "\x11\x22\x33\x44";
  raw.resize((raw.size() + 4095) / 4096 * 4096);
  std::string name = testing::TempDir() + "sparse_test." + std::to_string(getpid());
  std::ofstream{name} << raw;
  ASSERT_EQ(system(("img2simg " + name + " " + name + ".simg").c_str()), 0);
  std::ifstream file{name + ".simg"};
  std::string sparse{std::istreambuf_iterator<char>{file}, {}};
  std::filesystem::remove(name);
  std::filesystem::remove(name + ".simg");
  // Makes sure that the tool did shorten the repeated parts; otherwise the test would only cover
  // stored data.
  ASSERT_LT(sparse.size(), raw.size() / 2);

  load(sparse);
  EXPECT_EQ(say("flash:rootfs"), "OKAY");
  EXPECT_EQ(on_card(12288, raw.size()), raw);
  // These are the free sectors between small and rootfs. The image needs 2448 sectors and small
  // has 1000, so an unchecked write would land here.
  std::string behind = on_card(11240, 1048 * 512);
  EXPECT_EQ(say("flash:small"), "FAILRequest would exceed partition size!");
  EXPECT_EQ(on_card(11240, 1048 * 512), behind);

  // Damaged images must cause no writes outside the partition, and no reads beyond the end of the image.
  std::string card_before = on_card(0, 12288 * 512), card_behind = on_card(20480, 1000 * 512);
  std::vector<u8> exact;
  // Damages each byte of the 28-byte file header and the first 12-byte chunk header, then every
  // second byte up to 119.
  for (size_t place = 0; place < 120; place += 1 + (place > 40)) {
    for (u8 value : {0x01, 0xff}) {
      // Every third place also cuts the image short: place 0 leaves just the file header, and
      // place 3 leaves 148 bytes.
      std::string bad = sparse.substr(0, place % 3 ? sparse.size() : place * 40 + 28);
      if (place < bad.size()) bad[place] = char(value);
      exact.assign(bad.begin(), bad.end());
      storage::DiskArea area{&card.device, 12288, 8192};
      char response[FASTBOOT_RESPONSE_LEN];
      (void)write_sparse_image(area, "fuzzed", bytes_at(exact.data(), exact.size()), response);
    }
  }
  // Compared inside EXPECT_TRUE, so a failure does not print 6 MiB of data.
  EXPECT_TRUE(on_card(0, 12288 * 512) == card_before);
  EXPECT_TRUE(on_card(20480, 1000 * 512) == card_behind);
}

// Takes the lowest bytes of the value as they lie in memory, so it needs a little-endian host and
// at most 8 bytes: little(28, 2) gives 1c 00.
std::string little(u64 value, int bytes) { return {reinterpret_cast<const char *>(&value), size_t(bytes)}; }

TEST_F(FastbootTest, SparseCornerCases) {
  without_wire();
  auto header = [](u32 block, u32 blocks, u32 chunks) {
    return little(0xed26ff3a, 4) + little(1, 4) + little(28, 2) + little(12, 2) + little(block, 4) + little(blocks, 4) +
           little(chunks, 4) + little(0, 4);
  };
  // The size counts the chunk's own 12-byte header, so a block of 4096 bytes makes 4108.
  auto chunk = [](u16 type, u32 blocks, u32 size) { return little(type, 4) + little(blocks, 4) + little(size, 4); };
  struct Case {
    std::string image, answer;
  };
  std::string data = pattern(4096);
  // The block sizes 1000 and 0 are refused as they are not positive multiples of 512. The third
  // image promises two blocks but brings one. Checksum chunks are skipped with or without their
  // four bytes, and must not shift the data after them.
  for (const Case &c : {
           Case{header(1000, 0, 0), "FAILsparse image block size issue"},
           {header(0, 0, 0), "FAILsparse image block size issue"},
           {header(4096, 2, 1) + chunk(0xcac1, 1, 4108) + data, "FAILsparse image write failure"},
           {header(4096, 1, 2) + chunk(0xcac1, 1, 4108) + data + chunk(0xcac4, 0, 12), "OKAY"},
           {header(4096, 1, 2) + chunk(0xcac4, 0, 16) + "crc!" + chunk(0xcac1, 1, 4108) + data, "OKAY"},
           // The gap is 4 GiB long: the offset of the data after it must not wrap around to the start of the partition.
           {header(4096, 0x100001, 2) + chunk(0xcac3, 0x100000, 12) + chunk(0xcac1, 1, 4108) + data,
            "FAILRequest would exceed partition size!"},
           {header(4096, 1, 1) + chunk(0xcac9, 1, 12), "FAILUnknown chunk type"},
       }) {
    load(c.image);
    EXPECT_EQ(say("flash:rootfs"), c.answer);
  }
  EXPECT_EQ(on_card(12288, 4096), data);
}

// Erases exactly the partition, even if it shares erase groups with its neighbours or is smaller than a group.
TEST_F(FastbootTest, ErasesThePartitionOnly) {
  without_wire();
  // With groups of 1024 blocks, 1500 to 5499 contains three whole groups, 2048 to 5119, and parts
  // of 548 and 380 blocks at its ends. The second area lies inside the first group and contains no
  // whole one.
  for (auto [place, start, count] : {std::tuple{"1500 4000", 1500, 4000}, {"1 1000", 1, 1000}}) {
    // This wipes the partition table too, which does no harm here because the area is defined by a
    // variable.
    card.data.assign(card.data.size(), 0xaa);
    env_set("fastboot_raw_partition_odd", place);
    EXPECT_EQ(say("erase:odd"), "OKAY");
    EXPECT_EQ(on_card(start, count * 512), std::string(count * 512, 0)) << place;
    EXPECT_EQ(on_card(start - 1, 512) + on_card(start + count, 512), std::string(1024, char(0xaa))) << place;
  }
  EXPECT_EQ(say("erase:mmc1boot0"), "FAILFailed to erase EMMC_BOOT part");
  EXPECT_EQ(say("erase:none"), "FAILinvalid partition or device");
}

// The ramdisk and the device trees after the kernel are moved if the new kernel needs another number of pages.
TEST_F(FastbootTest, ReplacesTheKernelOfABootImage) {
  without_wire();
  constexpr u32 kPage = 2048;
  // Fills the part with zeros up to a whole page: 10000 bytes become 10240, which is 5 pages.
  auto paged = [](std::string part) {
    part.resize((part.size() + kPage - 1) / kPage * kPage);
    return part;
  };
  std::string ramdisk = pattern(30000), dtbo = pattern(700), dtb = pattern(5000);
  andr_boot_img_hdr_v0 header{};
  memcpy(header.magic, "ANDROID!", 8);
  header.kernel_size = 10000;
  header.ramdisk_size = u32(ramdisk.size());
  header.page_size = kPage;
  header.header_version = 2;
  header.recovery_dtbo_size = u32(dtbo.size());
  // The parts before it are the header's page, 5 pages of kernel and 15 pages for the 30000 bytes
  // of ramdisk.
  header.recovery_dtbo_offset = kPage + 5 * kPage + 15 * kPage;
  header.dtb_size = u32(dtb.size());
  // Reads the header at the time of the call, so its fields must be updated before an image is
  // built.
  auto image = [&](const std::string &kernel) {
    return paged({reinterpret_cast<char *>(&header), sizeof(header)}) + paged(kernel) + paged(ramdisk) + paged(dtbo) +
           paged(dtb);
  };
  load(image(pattern(10000)));
  ASSERT_EQ(say("flash:boot"), "OKAY");

  std::string kernel = pattern(100'001);
  load(kernel);
  ASSERT_EQ(say("flash:zImage"), "OKAY");
  header.kernel_size = u32(kernel.size());
  // The new kernel needs 49 pages instead of 5, so everything after it moves by 44 pages.
  header.recovery_dtbo_offset = kPage + 49 * kPage + 15 * kPage;
  std::string expected = image(kernel), found = on_card(2048, expected.size());
  // The 351 bytes between the kernel's end and the next page are padding, and are left out of the
  // comparison.
  size_t kernel_end = kPage + kernel.size(), ramdisk_start = kPage + 49 * kPage;
  EXPECT_TRUE(found.substr(0, kernel_end) == expected.substr(0, kernel_end));
  EXPECT_TRUE(found.substr(ramdisk_start) == expected.substr(ramdisk_start));

  std::string before = on_card(0, 16384 * 512);
  // This kernel alone would fit into the 8192 blocks, but not together with the header and the
  // ramdisk. It must be refused before anything is written.
  load(pattern(8192 * 512 - 30000));
  EXPECT_EQ(say("flash:zimage"), "FAILtoo large for partition");
  EXPECT_TRUE(on_card(0, 16384 * 512) == before);
  // None of these page sizes is a power of two, and dividing by the first would be fatal.
  for (u32 page : {0, 100, 3000}) {
    header.page_size = page;
    memcpy(&card.data[2048 * 512], &header, sizeof(header));
    // The header was changed directly in the card's bytes, so blocks that the loader has cached
    // must be dropped, or it would still see the old page size.
    blkcache_invalidate(-1, 0);
    EXPECT_EQ(say("flash:zimage"), "FAILunable to read boot image header");
  }
}

}  // namespace
}  // namespace tarn
