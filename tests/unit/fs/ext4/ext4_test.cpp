// Tests volumes that mke2fs has created with all the usual options. e2fsck checks them after the loader has written to
// them.
#include <algorithm>
#include <cstring>
#include <optional>

#include <gtest/gtest.h>

#include "ext4_card.h"
#include "platform.h"

extern "C" size_t __sanitizer_get_current_allocated_bytes();  // its header isn't always installed

namespace tarn {
namespace {

// The name becomes part of the test's name, so it may only have letters, digits and underscores.
// The options go into a shell command and may contain substitutions.
struct Kind {
  const char *name, *options;
};

class Ext4Kinds : public testing::TestWithParam<Kind> {};
// With 12 MiB and blocks of 1 KiB, a volume has 12,288 blocks: two groups with -g 8192, but 24
// with -g 512.
INSTANTIATE_TEST_SUITE_P(
    , Ext4Kinds,
    testing::Values(Kind{"ext2", "-t ext2 -b 1024"},
                    Kind{"first_revision",  // the option's name depends on the version of mke2fs
                         "-t ext2 -b 1024 $(mke2fs -r 0 2>&1 | grep -q removed && echo -E revision=0 || echo -r 0)"},
                    Kind{"ext3", "-t ext3 -b 2048"}, Kind{"ext3_large_blocks", "-t ext3 -b 4096 -I 128 -O ^filetype"},
                    Kind{"ext4", "-t ext4 -b 4096 -O ^metadata_csum,encrypt,verity"},
                    Kind{"ext4_small_blocks", "-t ext4 -b 1024 -O ^metadata_csum"},
                    Kind{"lazy_groups", "-t ext4 -b 1024 -g 8192 -O ^metadata_csum,^64bit,^flex_bg,uninit_bg"},
                    Kind{"many_groups", "-t ext4 -b 1024 -g 512 -O ^metadata_csum,uninit_bg"},
                    Kind{"tables_and_groups",
                         "-t ext4 -b 2048 -O ^metadata_csum,^extents,^64bit,uninit_bg,sparse_super2"}),
    [](const auto &info) { return std::string{info.param.name}; });

// In blocks of 1 KiB, the large file takes 2,247, the last of which holds only 97 bytes. That is
// more than the 12 direct and 256 indirect blocks of an old block map, so double indirect ones are
// needed too. The small file fits into one block of any size.
const std::string kLarge = sample(2'300'001, 1), kSmall = sample(777, 2), kOther = sample(100'000, 3);

// Four pieces of 3000 bytes lie between long runs of zeros, for which mke2fs can leave holes.
std::string sparse() {
  std::string text(3'000'000, 0);
  for (size_t at : {0, 70'000, 1'500'000, 2'900'000}) text.replace(at, 3000, sample(3000, unsigned(at)));
  return text;
}

// The target of "far" has 75 characters, too many for the inode, so it needs a block of its own.
// "up" is relative to /boot and not to the root, "all" leads to a directory, and "circle" to
// itself.
Files some_files() {
  return {{"large", kLarge},        {"small", kSmall},          {"other", kOther},
          {"sparse", sparse()},     {"boot/deep/file", kOther}, {"@link", "small"},
          {"@boot/up", "../large"}, {"@all", "/boot/deep"},     {"@far", "/boot/" + std::string(60, '/') + "deep/file"},
          {"@circle", "circle"}};
}

TEST_P(Ext4Kinds, FilesComeBackByteForByte) {
  Ext4Card card{GetParam().options, some_files()};
  // In blocks of 1 KiB, the 100,000 bytes of /other end in block 97, so the preallocated blocks
  // begin right behind them, and the new size of 140,000 reaches into block 136. With larger
  // blocks, the added part is at least partly a hole. Both must read as zeros.
  bool has_extents = card.tool("dumpe2fs -h {}").find("extent") != std::string::npos;
  // Preallocated blocks still contain deleted data, but must be read as zeros.
  if (has_extents) card.tool("debugfs -w -R 'fallocate /other 98 140' {}; debugfs -w -R 'sif /other size 140000' {}");
  const struct {
    const char *path;
    std::string content;
  } expected[] = {{"/large", kLarge},
                  {"small", kSmall},
                  {"/sparse", sparse()},
                  {"//boot//deep/file", kOther},
                  {"/link", kSmall},
                  {"/boot/up", kLarge},
                  {"/all/file", kOther},
                  {"/far", kOther},
                  {"/boot/../boot/./up", kLarge},
                  {"/boot", "(none)"},
                  {"/small/x", "(none)"},
                  {"/missing", "(none)"},
                  {"/circle", "(none)"},
                  {"/other", has_extents ? kOther + std::string(40'000, 0) : kOther}};
  for (const auto &[path, content] : expected) EXPECT_TRUE(card.read(path) == content) << path;

  // The second range crosses the border between two blocks of 1 KiB, and the fourth is the last
  // byte of the file.
  for (auto [offset, size] : {std::pair{0, 1}, {1023, 2}, {5000, 70'000}, {2'300'000, 1}, {12345, 2'000'001}}) {
    EXPECT_TRUE(card.read("/large", offset, size) == kLarge.substr(size_t(offset), size_t(size))) << offset;
  }
  // The offset equals the file's size, so read() asks for zero bytes, which the loader refuses.
  EXPECT_EQ(card.read("/large", 2'300'001), "(unreadable)");
}

TEST_P(Ext4Kinds, EveryWriteLeavesACleanVolume) {
  Ext4Card card{GetParam().options, some_files()};
  // The ln command of debugfs doesn't raise the link count, so it is set by hand.
  card.tool("debugfs -w -R 'ln /other /boot/second_name' {}; debugfs -w -R 'sif /other links_count 2' {}");
  // An extended attribute that is too long for the inode gets its own block. Here, two files share this block.
  card.tool("printf %0400d 7 >{}.note; debugfs -w -R 'ea_set -f {}.note /large user.note' {}; rm {}.note");
  // This takes the number of the attribute block from /large and enters it in /sparse as well.
  // e2fsck then corrects the block's reference count, which the writes below must keep right when
  // they replace either file.
  card.tool(R"(block=$(debugfs -R 'stat /large' {} | sed -n 's/.*File ACL: \([0-9]*\).*/\1/p')
               debugfs -w -R "set_inode_field /sparse file_acl $block" {}; e2fsck -fy {})");
  // The volume must be clean before the first write, or later complaints couldn't be blamed on the
  // loader.
  ASSERT_EQ(card.complaints(), "");
  // /large shares its attribute block, /other has a second name, and /new is first created and
  // then replaced. /link and /far get what their targets already contain, so the checks at the end
  // hold whether a write follows a link or replaces it.
  const struct {
    const char *path;
    const std::string &content;
  } writes[] = {{"/new", kLarge},    {"/boot/new", kSmall}, {"/large", kOther}, {"/other", kLarge},
                {"/sparse", kLarge}, {"/link", kSmall},     {"/far", kOther},   {"/new", kSmall}};
  for (const auto &[path, content] : writes) {
    ASSERT_EQ(card.write(path, content), 0) << path << console_output;
    ASSERT_EQ(card.complaints(), "") << path;
    EXPECT_TRUE(card.read(path) == content) << path;
  }
  for (size_t length : {1, 59, 60, 200}) {
    std::string name = "/link" + std::to_string(length), text(length, '/');
    // Without its last slash, the text is followed by "small", so the targets have length + 4
    // characters: 5, 63, 64 and 204. Only the first fits into the 60 bytes that an inode has for
    // it.
    text.replace(length - 1, 1, "");
    ASSERT_EQ(card.link(name, text + "small"), 0);
    ASSERT_EQ(card.complaints(), "") << name;
    EXPECT_TRUE(card.read(name) == kSmall) << name;
  }
  // The second name still leads to the old contents, so writing /other must not have changed the
  // inode that both names shared.
  EXPECT_TRUE(card.read("/boot/second_name") == kOther);
  EXPECT_TRUE(card.read("/small") == kSmall);
  EXPECT_TRUE(card.read("/boot/deep/file") == kOther);
}

TEST(Ext4, RefusedWritesChangeNothing) {
  // Cases with the same options must stay together, because they share a card, and the changes to
  // it add up. For instance, the encrypted flag replaces the hash tree flag of the case before.
  const struct {
    const char *options, *path, *message, *change = nullptr;
  } cases[] = {
      {"-t ext4", "/new", "Unsupported feature metadata_csum found, not writing.\n"},
      {"-t ext4 -O ^metadata_csum,bigalloc", "/new", "Unsupported feature found, not writing.\n"},
      {"-t ext4 -O ^metadata_csum,inline_data", "/new", "Unsupported feature found, not writing.\n"},
      {"-t ext4 -O ^metadata_csum,meta_bg,^resize_inode", "/new", "Unsupported feature found, not writing.\n"},
      // Other systems can leave volumes in these states.
      {"-t ext2", "/boot/new", "hash tree directory\n", "set_inode_field /boot flags 0x1000"},
      {"-t ext2", "/boot/new", "encrypted directory\n", "set_inode_field /boot flags 0x800"},
      {"-t ext2", "/new", "File system needs a check, not writing.\n", "set_super_value state 3"},
      {"-t ext2", "/new", "File system needs a check, not writing.\n", "set_super_value state 0"},
      {"-t ext3", "new", "Please supply Absolute path\n"},
      {"-t ext3", "/boot", "It is a Directory\n"},
      {"-t ext3", "/", "It is a Directory\n"},
      {"-t ext3", "/missing/new", "Invalid path\n"},
      {"-t ext3", "/all/new", "Invalid path\n"},
      {"-t ext3", "/small/new", "Invalid path\n"},
  };
  std::optional<Ext4Card> card;
  const char *made = nullptr;
  for (const auto &[options, path, message, change] : cases) {
    SCOPED_TRACE(std::string{options} + " " + path);
    // The strings are compared by content, as equal literals needn't have the same address. A new
    // card is only made when the options change, which saves time.
    if (!made || strcmp(made, options)) card.emplace(made = options, some_files(), 8 * MiB / 512);
    if (change) card->tool(std::string{"debugfs -w -R '"} + change + "' {}");
    // The copy is taken after debugfs has made its change, so that any difference is the loader's.
    auto before = card->disk.data;
    console_output.clear();
    EXPECT_NE(card->write(path, kSmall), 0);
    EXPECT_NE(console_output.find(message), std::string::npos) << console_output;
    EXPECT_TRUE(card->disk.data == before);
  }

  // The card of the last case, ext3 with 8 MiB, is used again. Names may have 255 bytes at most,
  // and 30,000,000 bytes exceed the whole volume.
  auto before = card->disk.data;
  EXPECT_NE(card->write("/" + std::string(256, 'x'), kSmall), 0);
  EXPECT_NE(card->write("/other", std::string(30'000'000, 0)), 0);
  EXPECT_NE(console_output.find("Not enough space on partition !!!\n"), std::string::npos);
  EXPECT_TRUE(card->disk.data == before);
}

// After a power cut, the next system only repairs the volume if it isn't marked as clean.
TEST(Ext4, PowerCutsWithoutAJournalAskForACheck) {
  Ext4Card card{"-t ext2 -b 1024", {{"old", kOther}}, 3 * MiB / 512};
  const std::vector<u8> saved = card.disk.data;
  bool written = false;
  // Each round starts from the saved disk and lets one more block through, until the power lasts
  // for the whole write. The limit in the loop keeps a write that never succeeds from running
  // forever.
  for (ulong blocks = 0; !written; blocks++) {
    ASSERT_LT(blocks, 1000u);
    card.disk.data = saved;
    card.disk.power_lasts = blocks;
    written = !card.write("/old", kSmall);
    card.disk.power_lasts = ~0ul;
    // Without -f, e2fsck skips a volume that is marked as clean. Damage behind such a mark would
    // therefore remain, and complaints(), which forces a check, would find it.
    card.tool("e2fsck -p {}");
    ASSERT_EQ(card.complaints(), "") << "cut after block " << blocks;
  }
}

// The power fails while the loader writes, and again while it undoes that.
TEST(Ext4, ARecoveryMayBeInterrupted) {
  Ext4Card card{"-t ext4 -b 1024 -J size=1 -O ^metadata_csum", {{"old", kOther}}, 4 * MiB / 512};
  const std::vector<u8> saved = card.disk.data;
  const ulong before = card.disk.blocks_written;
  ASSERT_EQ(card.write("/old", kSmall), 0);
  const ulong blocks = card.disk.blocks_written - before;
  card.disk.data = saved;
  // The power fails four blocks before the end of the write, which must report the failure.
  card.disk.power_lasts = blocks - 4;
  ASSERT_NE(card.write("/old", kSmall), 0);
  const std::vector<u8> interrupted = card.disk.data;
  // Each round starts from the same interrupted state and cuts the next write, which has to
  // recover the volume first, one block later.
  for (ulong cut = 0; cut < blocks; cut++) {
    card.disk.data = interrupted;
    card.disk.power_lasts = cut;
    (void)card.write("/new", "x");
    // Bit 4 of this byte in the superblock says that the journal must be replayed. e2fsck -n
    // doesn't replay it, so its complaints only count when the bit is clear.
    const bool is_marked = card.volume()[1024 + 96] & 4;
    EXPECT_TRUE(is_marked || card.complaints().empty()) << cut;
  }
}

// The journal is a ring buffer: its last transaction is followed by older ones, which must not be replayed.
TEST(Ext4, OldTransactionsInTheJournalAreNotReplayed) {
  const std::string block(1024, 'x');
  Ext4Card card{"-t ext4 -b 1024 -J size=1 -O ^metadata_csum", {{"first", block}, {"second", block}}, 3 * MiB / 512};
  // Both files get "old" and then "new" in separate transactions, and only the last, for /first,
  // isn't replayed yet. Whoever goes on into the older ones behind it would bring back "old".
  card.tool(R"(
log() {  # a transaction for each file: its name, and the new content
  (echo jo
  while [ $1 ]; do
    printf '\300;9\230%1020s' $2 >{}.$2  # it looks like a block of the journal's own
    echo jw -b $(debugfs -R "bmap /$1 0" {} 2>/dev/null) {}.$2
    shift 2
  done
  echo jc) | debugfs -w {}
}
log first old second old
debugfs -w -R jr {}
log second new
debugfs -w -R jr {}
log first new
rm {}.old {}.new)");
  // The block begins with the journal's magic number, which the log stores as zeros together with
  // a flag. The loader must put it back. The length is 4 + 1017 + 3 = 1024 bytes, as printed by
  // the script.
  const std::string expected = "\xc0;9\x98" + std::string(1017, ' ') + "new";
  bool written = false;
  // The disk isn't restored between rounds, so each recovery goes on from what the failed one
  // before has left. Both files must read as new after each failure.
  for (ulong good = 0; !written; good++) {
    ASSERT_LT(good, 100u);
    for (const char *path : {"/first", "/second"}) EXPECT_TRUE(card.read(path) == expected) << path << good;
    card.disk.writes_until_error = good;
    card.disk.errors = 1;
    written = !card.write("/mark", "x");
    card.disk.errors = 0;
  }
  for (const char *path : {"/first", "/second"}) EXPECT_TRUE(card.read(path) == expected) << path;
  EXPECT_EQ(card.complaints(), "");
}

// A start of the system opens the volume a dozen times, and each scan of a long journal takes seconds.
TEST(Ext4, ALongJournalIsScannedOnce) {
  // The log holds the file's only block 300 times. The file's size stays 3, so reading gives "new"
  // without the line's end.
  Ext4Card card{"-t ext4 -b 1024 -J size=1 -O ^metadata_csum", {{"file", "old"}}};
  card.tool(R"(
echo new | dd bs=1k conv=sync of={}.new
place=$(debugfs -R 'bmap /file 0' {} 2>/dev/null)
(echo jo; for i in $(seq 300); do echo jw -b $place {}.new; done; echo jc) | debugfs -w {}
rm {}.new)");
  most_reallocated = 1000;
  EXPECT_FALSE(card.select()) << "without memory for the list, old contents would be read";
  // The limit is global, so it must be lifted before anything else allocates.
  most_reallocated = ~size_t{0};

  // This opens the disk directly, because select() announces a change of the disk each time, and
  // so would hide whether the list of the journal is kept.
  auto contents = [](FakeDisk &disk) {
    const lbaint_t blocks = disk.device.lba - 2 * Ext4Card::kStart;
    auto volume = open_ext4(&disk.device, {.start = Ext4Card::kStart, .size = blocks, .blksz = 512});
    std::string text(3, 0);
    return volume && (*volume)->read("/file", bytes_at(text.data(), text.size()), 0) ? text : "(none)";
  };
  FakeDisk &disk = card.disk;
  disk.blocks_read = 0;
  EXPECT_EQ(contents(disk), "new");
  // This notes the cost of the first scan and restarts the count for the second, which must need
  // less than a quarter of the reads.
  const ulong first = std::exchange(disk.blocks_read, 0);
  EXPECT_EQ(contents(disk), "new");
  EXPECT_LT(disk.blocks_read, first / 4);

  // The disk gets another state of the same volume, whose superblocks are the same, but not its log.
  const std::vector<u8> with_log = disk.data;
  // These are the journal's magic number and the type of a descriptor block, in big-endian order.
  // The first one found starts the log.
  const u8 log_start[] = {0xc0, 0x3b, 0x39, 0x98, 0, 0, 0, 1}, nothing[512] = {};
  const size_t log = size_t(std::ranges::search(disk.data, log_start).begin() - disk.data.begin());
  // The kept list must be dropped after each of three events: a write through the device,
  // part_changed() and blk_probe(). The last two follow changes made straight in memory, which the
  // loader can't notice by itself.
  EXPECT_EQ(blk_dwrite(&disk.device, log / 512, 1, nothing), 1u);
  EXPECT_EQ(contents(disk), "old");
  disk.data = with_log;
  part_changed(&disk.device);
  EXPECT_EQ(contents(disk), "new");
  // Without its magic number, the first block of the log doesn't count any more, so the file reads
  // as old.
  disk.data[log] = 0;
  EXPECT_EQ(blk_probe(disk.device.bdev), 0);
  EXPECT_EQ(contents(disk), "old");

  FakeDisk of_program{"efiloader", 0, disk.device.lba};  // its contents change unnoticed
  of_program.data = with_log;
  EXPECT_EQ(contents(of_program), "new");
  // Nothing announces this change, so the list of such a disk must not be kept at all.
  of_program.data[log] = 0;
  EXPECT_EQ(contents(of_program), "old");
}

// On a large disk, the list of a full journal takes a quarter of the loader's heap, and more while it grows.
TEST(Ext4, TheListOfOneJournalMakesRoomForTheNext) {
  constexpr size_t kBlocks = 800;
  Ext4Card card{"-t ext4 -b 1024 -J size=1 -O ^metadata_csum", {{"file", "old"}}};
  // A single transaction covers 800 blocks that don't belong to the file, so it still reads as
  // "old".
  card.tool(R"(
head -c 800k /dev/zero >{}.new
(echo jo; echo jw -b 8000-8799 {}.new; echo jc) | debugfs -w {}
rm {}.new)");
  EXPECT_EQ(card.read("/file"), "old");
  // The heap is measured while the list of the first opening is still kept.
  const size_t with_list = __sanitizer_get_current_allocated_bytes();
  most_reallocated = 1000;
  EXPECT_FALSE(card.select());
  most_reallocated = ~size_t{0};
  // Opening fails for lack of memory, but the earlier list must be gone by then: at least 800 * 8
  // = 6400 bytes less are in use. If it were freed only after the new one was complete, both would
  // need space at once.
  EXPECT_LT(__sanitizer_get_current_allocated_bytes() + kBlocks * sizeof(u64), with_list);
}

// Linux was enlarging the volume when its power failed: only the journal has the new size. There may be fast commits
// behind the log, too. The loader ignores them, but then must not write, as that would discard them.
TEST(Ext4, AVolumeMayHaveBeenGrowing) {
  Ext4Card card{"-t ext4", {}};
  // The volume is made with 4 MiB in a larger file, saved, enlarged and given a file. cmp finds
  // the blocks that differ; it counts bytes from 1, hence the subtraction. Their new contents go
  // into a transaction, and then the old ones are copied back, so that only the log knows the new
  // size and the new file.
  card.tool(R"(
mke2fs -q -F -t ext4 -b 1024 -N 64 -O ^metadata_csum {} 4M
cp {} {}.old
resize2fs {}
echo content >{}.file
debugfs -w -R 'write {}.file new' {}
blocks=$(cmp -l {} {}.old | awk '{ print int(($1 - 1) / 1024) }' | uniq)
for block in $blocks; do dd if={} bs=1k skip=$block count=1; done >{}.log
(echo jo; echo jw -b $(echo $blocks | tr ' ' ,) {}.log; echo jc) | debugfs -w {}
for block in $blocks; do dd if={}.old of={} bs=1k skip=$block seek=$block count=1 conv=notrunc; done
rm {}.*)");
  // The old superblock was copied back with the other blocks, so this mark has to be set by hand.
  card.volume()[1024 + 96] |= 4;  // the journal is in use
  EXPECT_EQ(card.read("/new"), "content\n");

  const u8 journal_start[] = {0xc0, 0x3b, 0x39, 0x98, 0, 0, 0, 4};
  // Byte 43 is the lowest of the journal's big-endian incompatible features, where 0x20 stands for
  // fast commits. The other byte is the state of the volume. Both references point into the disk's
  // memory, so no tool needs to run between the changes.
  u8 &features = std::ranges::search(card.volume(), journal_start).begin()[43], &state = card.volume()[1024 + 58];
  features |= 0x20;
  console_output.clear();
  EXPECT_EQ(card.read("/new"), "content\n");
  EXPECT_NE(console_output.find("the latest changes may be missing"), std::string::npos);
  EXPECT_NE(card.write("/newer", kLarge), 0);
  features &= ~0x20;
  state |= 2;  // Linux has found errors
  EXPECT_NE(card.write("/newer", kLarge), 0);
  state &= ~2;
  // The same write now succeeds, which shows that the two refusals came from the feature and the
  // state alone.
  EXPECT_EQ(card.write("/newer", kLarge), 0) << console_output;
  EXPECT_EQ(card.complaints(), "");
}

// Volumes get this layout when Linux grows them. Each group only has space for a few files, so that most groups are
// needed.
TEST(Ext4, GroupDescriptorsMayBeOutsideTheFirstGroup) {
  Files files;
  for (int i = 0; i < 300; i++) files["file" + std::to_string(i)] = sample(3000, unsigned(i));
  for (const char *features : {"", ",^flex_bg,^64bit", ",^flex_bg,^sparse_super", ",^flex_bg,sparse_super2"}) {
    SCOPED_TRACE(features);
    // Groups of 256 blocks divide the 12,288 into 48. The files are only read, because the loader
    // refuses to write to volumes with meta_bg.
    Ext4Card card{std::string{"-t ext4 -b 1024 -g 256 -N 200 -O meta_bg,^resize_inode,^has_journal"} + features, files};
    for (const auto &[path, data] : files) ASSERT_TRUE(card.read(path) == data) << path;
  }
}

TEST(Ext4, AFileIsReplacedWithoutSpaceForTwoCopies) {
  std::string most = sample(9'000'000, 7);
  Ext4Card card{"-t ext4 -O ^metadata_csum", {{"image", sample(9'000'000, 6)}}};
  // The volume has no space for two copies. replace() fails, because it must never lose the old file.
  auto volume = card.select();
  // replace() needs the object itself, since the card has no function for it.
  ASSERT_TRUE(volume);
  auto before = card.disk.data;
  EXPECT_NE(volume->replace("/image", bytes_at(most.data(), most.size())), 0);
  EXPECT_TRUE(card.disk.data == before);
  // An ordinary write may give up the old file first, so it succeeds where replace() did not.
  ASSERT_EQ(card.write("/image", most), 0) << console_output;
  EXPECT_EQ(card.complaints(), "");
  EXPECT_TRUE(card.read("/image") == most);

  Ext4Card second{"-t ext2 -b 1024", {}};
  // An entry with a name of 250 bytes takes 260. Together with the 44 bytes of ".", ".." and
  // lost+found, three of them fill 824 bytes of the first block. The remaining 200 are too few for
  // a fourth, which therefore starts a new block.
  for (char name : {'a', 'b', 'c'}) ASSERT_EQ(second.write("/" + std::string(250, name), kSmall), 0);
  const std::string begins_a_block = "/" + std::string(250, 'd');
  // The second round replaces a file whose entry is the first in its block, so no entry before it
  // can take over its space.
  for (int i : {0, 1}) ASSERT_EQ(second.write(begins_a_block, most), 0) << i << console_output;
  EXPECT_EQ(second.complaints(), "");
}

// Directories have a maximum size, which depends on how their blocks are mapped.
TEST(Ext4, DirectoriesFillUp) {
  const struct {
    const char *options, *message;
  } cases[] = {{"-t ext2 -b 1024", "Directory exceeds limit\n"},
               {"-t ext4 -b 1024 -O ^metadata_csum", "Directory uses extents\n"}};
  // Each name has 200 letters and a number, so a block of 1 KiB holds only four entries, and the
  // limit is reached before 200 files. The first refused write ends the loop and must leave the
  // volume clean.
  for (const auto &[options, message] : cases) {
    Ext4Card card{options, {{"directory/first", kSmall}}};
    int files = 0;
    console_output.clear();
    while (files < 200 && !card.write("/directory/" + std::to_string(files) + std::string(200, 'n'), "x")) files++;
    EXPECT_NE(console_output.find(message), std::string::npos) << files;
    EXPECT_GT(files, 2);
    EXPECT_EQ(card.complaints(), "");
    EXPECT_EQ(card.write("/directory/first", kOther), 0) << "an existing entry needs no space";
    EXPECT_TRUE(card.read("/directory/first") == kOther);
  }
}

// Some disks have blocks of 4 KiB. Volumes with smaller blocks can't be read from them.
TEST(Ext4, DisksWithLargeBlocks) {
  for (const char *options : {"-t ext4 -b 4096 -O ^metadata_csum", "-t ext4 -b 1024"}) {
    Ext4Card card{options, some_files()};
    // This volume starts at block 0 of its disk, without guard areas. The card only serves to
    // create and check it.
    FakeDisk disk{"usb", 0, card.volume().size() / 4096, 4096};
    std::ranges::copy(card.volume(), disk.data.begin());
    disk_partition partition{.size = disk.device.lba, .blksz = 4096};
    // This field of the superblock is the number of times that 1024 is doubled to get the block
    // size: 0 for 1 KiB, 2 for 4 KiB.
    if (card.volume()[1024 + 24] == 0) {
      EXPECT_FALSE(open_ext4(&disk.device, partition));
      continue;
    }
    auto volume = open_ext4(&disk.device, partition);
    ASSERT_TRUE(volume);
    const std::string data = kSmall;
    EXPECT_EQ((*volume)->write("/new", bytes_at(data.data(), data.size()), 0), 0) << console_output;
    // The result goes back to the card, where e2fsck and reads in blocks of 512 bytes can check
    // it.
    std::ranges::copy(disk.data, card.volume().begin());
    EXPECT_EQ(card.complaints(), "");
    EXPECT_TRUE(card.read("/new") == kSmall);
    EXPECT_TRUE(card.read("/large") == kLarge);
  }
}

TEST(Ext4, ListsDirectories) {
  // The size of a symbolic link is the length of its target: 6 for "kernel".
  Ext4Card card{"-t ext4", {{"boot/kernel", kOther}, {"boot/deep/x", "x"}, {"@boot/link", "kernel"}}};
  std::string listing = card.list("/boot");
  for (const char *line :
       {"<DIR>       1024 .\n", "          100000 kernel\n", "<SYM>          6 link\n", "<DIR>       1024 deep\n"}) {
    EXPECT_NE(listing.find(line), std::string::npos) << line << listing;
  }
  EXPECT_EQ(card.list("/boot/kernel"), "** Can not find directory. **\n");
  // A UUID is printed as 36 characters, and one more byte ends the string.
  char uuid[37];
  auto volume = card.select();
  ASSERT_TRUE(volume);
  EXPECT_EQ(volume->uuid(uuid), 0);
  EXPECT_NE(card.tool("dumpe2fs -h {}").find(uuid), std::string::npos);
}

}  // namespace
}  // namespace tarn
