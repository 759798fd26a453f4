// The "ubi" command, and volumes opened by other code.
#include <algorithm>
#include <cstring>

#include "common/text/format.h"
#include "env/env.h"
#include "fs/ubifs/ubifs.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "ubi_flash.h"

namespace tarn {
namespace {

// Runs the "ubi" command as a user would type it and checks its status, its printed text and what
// ends up on the flash. The constructor attaches the fake flash, so a test begins with a working
// device. Commands that need memory get the address of `content` through run_with_content(), and
// `status` keeps the result of the latest command. Attaching again within a test makes UBI rebuild
// its state, so the checks after it see what really reached the flash. Sizes, addresses and IDs in
// the commands are hexadecimal.
struct UbiCommand : UbiTest {
  UbiCommand() { attach(); }
  // In `command`, @ stands for the address of `content`.
  std::string run_with_content(std::string command) {
    // A 64-bit address has at most 16 hexadecimal digits, which fit here with the final zero.
    // `command` must contain an @, because replace() throws if find() returns npos.
    char address[20];
    snprintf(address, sizeof(address), "%lx", ulong(content.data()));
    return run(command.replace(command.find('@'), 1, address));
  }
  std::vector<u8> content = noise(400'000);
};

TEST_F(UbiCommand, InvalidCommandsAreRejected) {
  const std::string long_name(128, 'x'), longest_name(127, 'x');
  const struct {
    std::string command, output;
  } kCases[] = {
      {"ubi create '' 100", "verify_mkvol_req failed 22"},
      {"ubi create " + long_name + " 100", "Name too long!\nverify_mkvol_req failed 36"},
      {"ubi create v 8000000000000000", "verify_mkvol_req failed 22"},
      {"ubi create v 7fffffffffffffff", "not enough PEBs, only"},
      {"ubi create v 100 x", "Incorrect type"},
      {"ubi create v 100 s 80", "verify_mkvol_req failed 22"},
      {"ubi create taken 100", "volume \"taken\" exists (ID 0)"},
      {"ubi create v 100 s 0", "volume 0 already exists"},
      {"ubi create", "Please see usage"},
      {"ubi remove v", "Volume v not found!"},
      {"ubi check", "Error, no volume name passed"},
      {"ubi list -x", "Usage"},
      {"ubi write @ taken 1f001", "size > volume size! Aborting!"},
      {"ubi write.part @ taken 10 ffffffff", "size > volume size! Aborting!"},
      {"ubi write.part @ taken 10", "Couldnt or partially wrote data"},
      {"ubi write.part @ taken", "Please see usage"},
      {"ubi write @ taken zz", "Please see usage"},
      {"ubi write.part @ taken 10 2k", "Please see usage"},
      {"ubi create v 10k", "Please see usage"},
      {"ubi create v 100 s zz", "Please see usage"},
      {"ubi read @", "Please see usage"},
  };
  // Several cases need a volume with ID 0. Its 0x100 bytes are rounded up to one LEB of 126,976
  // (0x1f000) bytes, so 0x1f001 is the smallest size that doesn't fit.
  ASSERT_EQ(try_run("ubi create taken 100"), 0);
  for (const auto &[command, message] : kCases) {
    std::string output = command.contains('@') ? run_with_content(command) : run(command);
    EXPECT_NE(status, 0) << command;
    EXPECT_NE(output.find(message), std::string::npos) << command << ":\n" << output;
  }
  // Both limits are reached here: a name of 127 characters, and ID 0x7f, which is 127. One more of
  // either is rejected above.
  EXPECT_EQ(try_run("ubi create " + longest_name + " 100 s 7f --skipcheck"), 0);
  // Attaching again proves that skip_check is stored on the flash and not just remembered.
  EXPECT_TRUE(attach());
  EXPECT_TRUE(ubi_find_volume(longest_name.c_str())->skip_check);
  run("ubi list -numeric ids; ubi list names");
  EXPECT_STREQ(env_get("ids"), "0 127");
  EXPECT_EQ(env_get("names"), "taken " + longest_name);
}

TEST_F(UbiCommand, AVolumeIsWrittenInPieces) {
  for (const char *type : {"d", "s"}) {
    run(std::string{"ubi create v 60000 "} + type);
    run_with_content("ubi write.part @ v 1000 50000");
    EXPECT_EQ(run_with_content("ubi read @ v"), "updating");
    const ulong start = ulong(content.data());
    // Pieces of 0x12345 bytes end in the middle of pages and LEBs. After the first 0x1000 bytes
    // come four whole pieces and a last one of 25,324 bytes, for which 25,325 are passed.
    for (size_t done = 0x1000, piece; done < 0x50000; done += piece) {
      piece = std::min<size_t>(0x50000 - done, 0x12345);
      char command[80];
      // The last piece is one byte longer than announced, which is ignored.
      snprintf(command, sizeof(command), "ubi write.part %lx v %lx", start + done, piece + (done + piece == 0x50000));
      run(command);
      EXPECT_EQ(status, 0);
    }
    EXPECT_TRUE(attach());
    auto written = read("v");
    // A dynamic volume is read up to its full size, so what follows the written 0x50000 bytes is
    // cut off.
    written.resize(0x50000);
    EXPECT_TRUE(std::equal(written.begin(), written.end(), content.begin()));
    // An emptied volume contains nothing of the old data, and accepts no further pieces.
    EXPECT_EQ(write("v", {}), 0);
    run_with_content("ubi write.part @ v 10");
    EXPECT_NE(status, 0);
    auto emptied = read("v");
    // If nothing at all is read, this holds too, as both sides are 0.
    EXPECT_EQ(std::ranges::count(emptied, 0xff), ssize_t(emptied.size()));
    run("ubi remove v");
  }
}

// Linux writes to pages that look erased in a file system's image, and NAND pages can't be written twice.
TEST_F(UbiCommand, ErasedPagesOfAnImageAreNotWritten) {
  run("ubi create v 60000 d");
  EXPECT_EQ(write("v", std::vector<u8>(0x50000, 0xff)), 0);
  // The write reports success, but -1 means that LEB 0 has no PEB: nothing was stored for it.
  EXPECT_EQ(ubi_find_volume("v")->eba_tbl[0], -1);
}

// If no ECC detects changed bits, as on NOR flash, the volume's own checksum must.
TEST_F(UbiCommand, ChangedBitsOfAStaticVolumeAreNoticed) {
  run("ubi create v 60000 s");
  std::string output = run_with_content("ubi write @ v 50000");
  ASSERT_EQ(status, 0) << output;
  // 64 bytes of noise are enough to find the data on the flash, wherever UBI has put it. The bit
  // that is flipped belongs to content[0x100].
  auto at = std::search(flash.data.begin(), flash.data.end(), content.begin() + 0x100, content.begin() + 0x140);
  ASSERT_NE(at, flash.data.end());
  *at ^= 1;
  run_with_content("ubi read @ v 50000");
  EXPECT_NE(status, 0);
}

TEST_F(UbiCommand, AMountedVolumeIsUnmountedBeforeItChanges) {
  // The LEB size given to mkfs.ubifs must match the one of the attached flash: 131,072 - 2 * 2048
  // = 126,976.
  auto image = through_tool(
      "PATH=$PATH:/usr/sbin; d=$(mktemp -d); mkdir $d/f; echo hello >$d/f/file; mkfs.ubifs -r $d/f -o $d/i -m 2048 -e "
      "126976 "
      "-c 30; cat $d/i; rm -r $d");
  run("ubi create boot");
  for (const char *change : {"ubi write @ boot 10", "ubi remove boot", "ubi detach"}) {
    if (!ubi_current_device()) attach();
    // The change before this one removed the volume.
    if (!strcmp(change, "ubi detach")) run("ubi create boot");
    ASSERT_EQ(write("boot", image), 0);
    ASSERT_EQ(cmd_ubifs_mount("ubi0:boot"), 0) << take_output();
    if (strchr(change, '@')) run_with_content(change);
    else run(change);
    EXPECT_EQ(status, 0) << change;
    EXPECT_FALSE(ubifs_is_mounted()) << change;
  }
}

TEST_F(UbiCommand, TheUserCanSetTheHeaderOffset) {
  // Without subpages each header takes a page, so data starts at 4096. With a shift of 2, the
  // second header goes to 2048 >> 2 = 512 and data starts at 2048, unless "2K" moves the header to
  // the next page. A header at 4036 would end at 4100, beyond its page. The last number is 2^64 +
  // 2048, which must not wrap around to a valid 2048.
  const struct {
    int subpages;
    const char *offset;
    int leb_start;  // 0: rejected
  } kCases[] = {
      {0, nullptr, 4096},
      {2, nullptr, 2048},
      {2, "2K", 4096},
      {2, "0x800,20", 4096},
      {2, "520", 2048},
      {2, "514", 0},
      {2, "32", 0},
      {0, "4036", 0},
      {2, "2x", 0},
      {2, "4G", 0},
      {2, "", 0},
      {0, "131072", 0},
      {0, "0x7fffffc0", 0},
      {0, "2048,769", 0},
      {0, "2048,20,-5", 0},
      {0, "2048,20,32", 0},
      {0, "2048,20,3", 4096},
      {0, "2048,20,3,4", 0},
      {0, "18446744073709553664", 0},
  };
  for (const auto &[subpages, offset, leb_start] : kCases) {
    // The flash is detached before its contents and geometry change, and erased so that headers
    // from the previous case can't influence this one.
    ubi_detach();
    std::ranges::fill(flash.data, 0xff);
    flash.mtd.subpage_sft = subpages;
    bool attached = !ubi_part("UBI", offset);
    EXPECT_EQ(attached ? ubi_current_device()->leb_start : 0, leb_start) << (offset ? offset : "(none)");
    EXPECT_EQ(!attached, !ubi_current_device());
  }
}

TEST_F(UbiCommand, OpenModesDecideWhoCanShareAVolume) {
  run("ubi create v 100000; ubi create vol 100 s");
  ASSERT_EQ(write("v", content) + write("vol", {1, 2, 3}), 0);
  const struct {
    int first, second;
    bool together;
  } kCases[] = {
      {UBI_READONLY, UBI_READONLY, true},   {UBI_READONLY, UBI_READWRITE, true},  {UBI_READWRITE, UBI_READWRITE, false},
      {UBI_READONLY, UBI_EXCLUSIVE, false}, {UBI_EXCLUSIVE, UBI_READONLY, false}, {UBI_METAONLY, UBI_METAONLY, false},
      {UBI_METAONLY, UBI_READWRITE, true},
  };
  for (const auto &[first, second, together] : kCases) {
    // "v" was created first and has ID 0, so both calls open the same volume, once by name and
    // once by ID.
    ubi_volume_desc *one = ubi_open_volume_nm(0, "v", first);
    ubi_volume_desc *two = ubi_open_volume(0, 0, second);
    ASSERT_FALSE(is_error(one));
    EXPECT_EQ(together ? 0 : -EBUSY, is_error(two) ? pointer_error(two) : 0) << first << second;
    if (!is_error(two)) ubi_close_volume(two);
    ubi_close_volume(one);
  }
  // "vo" is only the beginning of "vol", and names must match as a whole.
  EXPECT_EQ(pointer_error(ubi_open_volume_nm(0, "vo", UBI_READONLY)), -ENODEV);
  EXPECT_EQ(pointer_error(ubi_open_volume_nm(1, "v", UBI_READONLY)), -ENODEV);
  EXPECT_EQ(pointer_error(ubi_open_volume(0, 128, UBI_READONLY)), -EINVAL);

  ubi_volume_desc *desc = ubi_open_volume_nm(0, "vol", UBI_READWRITE);
  ASSERT_FALSE(is_error(desc));
  u8 bytes[4];
  EXPECT_EQ(ubi_leb_read(desc, 0, bytes, 1, 2, 0), 0);
  EXPECT_EQ(bytes[1], 3);
  EXPECT_EQ(ubi_leb_read(desc, 0, bytes, 1, 3, 0), -EINVAL);
  // In 32 bits, offset plus length would wrap around to -2 and seem to fit.
  EXPECT_EQ(ubi_leb_read(desc, 0, bytes, 0x7fffffff, 0x7fffffff, 0), -EINVAL);
  // LEBs of a static volume can't be unmapped one by one, and the refused call must leave LEB 0
  // mapped.
  EXPECT_EQ(ubi_leb_unmap(desc, 0), -EROFS);
  EXPECT_EQ(ubi_is_mapped(desc, 0), 1);
  ubi_close_volume(desc);
}

}  // namespace
}  // namespace tarn
