// Tests volumes with damaged or forged structures, most of which have a correct checksum. Nothing may crash, loop
// forever or write.
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <random>
#include <ranges>

#include <gtest/gtest.h>

#include "common/hash/checksum.h"
#include "fs/ubifs/files.h"
#include "fs/ubifs/index/lprops.h"
#include "fs/ubifs/index/tnc.h"
#include "fs/ubifs/mount.h"
#include "fs/ubifs/node_io.h"
#include "fs/ubifs/ubifs.h"
#include "host_tools.h"
#include "platform.h"
#include "ubifs_volume.h"

namespace tarn {
namespace {

constexpr u64 kMostRead = 8;  // in multiples of the flash's size, for each call of use()

// A structure that has a checksum.
struct Target {
  size_t at, size;
  bool is_lpt;  // part of the tree of eraseblock properties
};

class Victim {
 public:
  explicit Victim(UbifsVolume *volume) : volume_{volume}, sound_{volume->flash.data} {
    find_nodes();
    find_lpt_nodes();
  }

  void damage(std::mt19937 &random) {
    volume_->flash.data = sound_;
    for (int nodes = 1 + int(random() % 2); nodes--;) {
      const auto &kind = kinds_[random() % kinds_.size()];
      const Target &target = kind[random() % kind.size()];
      u8 *node = &volume_->flash.data[target.at];
      size_t header = target.is_lpt ? 2 : 8;
      for (int changes = 1 + int(random() % 3); changes--;) {
        // Important fields are mostly at the start, and small or extreme values cause the most trouble.
        size_t range = std::min(target.size - header, size_t(random() % 2 ? 64 : 400));
        const u8 values[] = {0, 1, 0x7f, 0x80, 0xff, u8(random())};
        node[header + random() % range] = values[random() % 6];
      }
      if (random() % 10) correct_checksum(node, target);
    }
  }

  void restore() { volume_->flash.data = sound_; }

  // Replaces every number in turn by the values that cause the most trouble.
  template <class Use>
  void distrust_each_number(Use use) {
    constexpr size_t kDamagedBytes = 168;  // how much of a node is changed; the rest is file data or unused
    for (const Target &target : std::views::join(kinds_)) {
      u8 *node = &volume_->flash.data[target.at];
      for (size_t at = target.is_lpt ? 2 : 8; at + 2 <= std::min(target.size, kDamagedBytes); at += 2) {
        const u16 sound = u16(node[at] | node[at + 1] << 8);
        for (u16 value : {u16{0}, u16(sound + 1), u16{0x7ff8}, u16{0xffff}}) {
          if (value == sound) continue;
          SCOPED_TRACE("node " + std::to_string(target.at) + ", byte " + std::to_string(at) + ": " +
                       std::to_string(value));
          memcpy(node + at, &value, sizeof value);
          correct_checksum(node, target);
          use();
          if (testing::Test::HasFailure()) return;
        }
        std::copy_n(&sound_[target.at], target.size, node);
      }
    }
  }

 private:
  static void correct_checksum(u8 *node, const Target &target) {
    if (target.is_lpt) {
      le16 crc = crc16(0xffff, node + 2, target.size - 2);
      memcpy(node, &crc, sizeof crc);
    } else {
      le32 crc = ubifs_node_crc(node, target.size);
      memcpy(node + 4, &crc, sizeof crc);
    }
  }

  // Groups the nodes by type, so that each type is damaged equally often.
  void find_nodes() {
    std::map<int, std::vector<Target>> types;
    for (size_t at = 0; at + sizeof(ubifs_ch) <= sound_.size(); at += 8) {
      auto *ch = reinterpret_cast<const ubifs_ch *>(&sound_[at]);
      if (ch->magic != UBIFS_NODE_MAGIC || at + ch->len > sound_.size()) continue;
      types[ch->node_type].push_back({at, ch->len, false});
    }
    for (auto &[type, nodes] : types) kinds_.push_back(nodes);
  }

  // Adds the nodes of the tree of eraseblock properties that mounting has read.
  void find_lpt_nodes() {
    ASSERT_TRUE(volume_->mount()) << console_output;
    const ubifs_info *c = ubifs_mounted();
    kinds_.push_back({lpt_node(c->ltab_lnum, c->ltab_offs, c->ltab_sz)});
    std::vector<std::vector<Target>> levels(size_t(c->nroot->level + 1));
    levels.back().push_back(lpt_node(c->lpt_lnum, c->lpt_offs, c->nnode_sz));
    find_lpt_nodes_below(*c->nroot, &levels);
    kinds_.insert(kinds_.end(), levels.begin(), levels.end());
  }
  void find_lpt_nodes_below(const ubifs_nnode &nnode, std::vector<std::vector<Target>> *levels) {
    const ubifs_info *c = ubifs_mounted();
    for (const ubifs_nbranch &branch : nnode.nbranch) {
      if (!branch.lnum || !branch.nnode) continue;
      int size = nnode.level > 1 ? c->nnode_sz : c->pnode_sz;
      (*levels)[size_t(nnode.level - 1)].push_back(lpt_node(branch.lnum, branch.offs, size));
      if (nnode.level > 1) find_lpt_nodes_below(*branch.nnode, levels);
    }
  }
  Target lpt_node(int lnum, int offs, int size) {
    std::vector<u8> bytes(size_t(size), 0);
    EXPECT_EQ(ubifs_leb_read(ubifs_mounted(), lnum, bytes.data(), offs, size, true), 0);
    auto found = std::search(sound_.begin(), sound_.end(), bytes.begin(), bytes.end());
    return {size_t(found - sound_.begin()), size_t(size), true};
  }

  UbifsVolume *volume_;
  std::vector<u8> sound_;
  std::vector<std::vector<Target>> kinds_;
};

void use(UbifsVolume *volume, const std::vector<std::string> &files) {
  volume->flash.bytes_read = 0;
  if (volume->mount()) {
    for (const char *path : {"/", "/kept", "/work", "/work/1"}) volume->list(path);
    static std::vector<std::byte> buffer(200'000);
    for (const std::string &path : files) {
      auto size = UbifsFileSystem{}.size(path.c_str());
      if (size && *size <= buffer.size()) (void)UbifsFileSystem{}.read(path.c_str(), buffer, 0);
    }
  }
  EXPECT_LT(volume->flash.bytes_read, kMostRead * volume->flash.data.size());
}

void damage_again_and_again(UbifsVolume *volume, const std::vector<std::string> &files, int times) {
  Victim victim{volume};
  std::mt19937 random{1};
  int refused = 0;
  for (int i = 0; i < times && !testing::Test::HasFailure(); i++) {
    SCOPED_TRACE(i);
    victim.damage(random);
    use(volume, files);
    refused += !ubifs_is_mounted();
  }
  EXPECT_GT(refused, times / 10);
  victim.restore();
  EXPECT_TRUE(volume->mount()) << console_output;
}

const char *kTimes = getenv("DAMAGES");  // how often to damage each volume, for longer runs

TEST(UbifsDamage, DamagedImagesOfMkfsAreHandledSafely) {
  Files files{{"kept/1", sample(60'000, 1)}, {"kept/2", std::string(150'000, 'x')}, {"@link", "kept/2"}};
  for (int i = 0; i < 60; i++) files["work/same" + std::to_string(i)] = "x";
  for (const char *options : {"-x zlib -f 8", "-x lzo -k test -f 4"}) {
    UbifsVolume volume{files, {.flash = {.blocks = 64}, .mkfs_options = options}};
    damage_again_and_again(&volume, {"kept/1", "kept/2", "link", "work/same7"}, kTimes ? atoi(kTimes) : 100);
  }
}

template <class Node>
void seal(Node *node) {
  node->ch.crc = ubifs_node_crc(node, sizeof *node);
}

// Adds a node after the last data in an eraseblock.
template <class Node>
void add_node(UbifsVolume *volume, int lnum, u8 type, Node node) {
  u8 *leb = volume->leb(lnum), *end = leb + volume->leb_size();
  while (end != leb && end[-1] == 0xff) end--;
  node.ch = {.magic = UBIFS_NODE_MAGIC, .sqnum = 1000, .len = sizeof node, .node_type = type};
  seal(&node);
  memcpy(leb + align_up(size_t(end - leb), std::max(volume->flash.mtd.writesize, 8u)), &node, sizeof node);
}

// Leaves the volume as after a power cut while the master node was written. All files are in the journal, which also
// truncates one of them.
void leave_as_after_power_cut(UbifsVolume *volume, const char *truncated) {
  ASSERT_TRUE(volume->mount()) << console_output;
  ubifs_info *c = ubifs_mounted();
  add_node(volume, UBIFS_LOG_LNUM, UBIFS_REF_NODE, ubifs_ref_node{.lnum = u32(c->main_first), .jhead = 1});
  u32 inum = ubifs_findfile(c, truncated).value();
  add_node(volume, c->main_first, UBIFS_TRUN_NODE, ubifs_trun_node{.inum = inum, .old_size = 9000, .new_size = 4096});
  struct Orphan {
    ubifs_ch ch;
    le64 cmt_no, inum;
  };
  add_node(volume, c->orph_first, UBIFS_ORPH_NODE, Orphan{.inum = 10'000});
  auto *master = reinterpret_cast<ubifs_mst_node *>(volume->leb(UBIFS_MST_LNUM));
  master->flags = 0;  // without UBIFS_MST_NO_ORPHS: there are orphans
  seal(master);
  std::fill_n(volume->leb(UBIFS_MST_LNUM + 1), volume->leb_size(), 0xff);
}

// Random changes rarely replace a whole number. This test replaces every number in turn.
TEST(UbifsDamage, NoNumberIsTrusted) {
  const std::string text = sample(9000, 1);
  UbifsVolume volume{{{"kept/1", text}, {"@link", "kept/1"}, {"other", "x"}},
                     {.flash = {.block = 16 * 1024, .page = 512}, .mkfs_options = "-x none -f 3"}};
  leave_as_after_power_cut(&volume, "kept/1");
  Victim victim{&volume};
  EXPECT_TRUE(volume.read("kept/1") == text.substr(0, 4096) + std::string(9000 - 4096, 0)) << console_output;
  victim.distrust_each_number([&] { use(&volume, {"kept/1", "link"}); });
}

// This is not damage: Linux can encrypt the names in a directory.
TEST(UbifsDamage, NamesWithZeroBytesAreNoObstacle) {
  const std::string text = sample(4096, 1);
  UbifsVolume volume{{{"kernel", text}, {"encrypted", "x"}}, {.mkfs_options = "-x none"}};
  leave_as_after_power_cut(&volume, "kernel");
  const std::string_view name = "encrypted";
  auto *found = &*std::ranges::search(volume.flash.data, name).begin();
  found[4] = 0;
  auto *dent = reinterpret_cast<ubifs_dent_node *>(found - sizeof(ubifs_dent_node));
  dent->ch.crc = ubifs_node_crc(dent, dent->ch.len);
  ASSERT_TRUE(volume.mount()) << console_output;
  EXPECT_TRUE(volume.read("kernel") == text);
}

// Programs may write a file before they give it a name. Until then, its inode has no links, as if it were deleted.
TEST(UbifsJournal, FilesThatGetTheirNameLaterKeepTheirData) {
  const std::string text = sample(9000, 1);
  for (bool deleted_again : {false, true}) {
    UbifsVolume volume{{{"file", text}}, {.flash = {.type = MTD_NORFLASH, .block = 65536, .page = 1}}};
    ASSERT_TRUE(volume.mount()) << console_output;
    ubifs_info *c = ubifs_mounted();
    ubifs_ino_node inode;
    ASSERT_EQ(ubifs_tnc_locate(c, {ubifs_findfile(c, "file").value(), UBIFS_INO_KEY}, &inode), 0);
    add_node(&volume, UBIFS_LOG_LNUM, UBIFS_REF_NODE, ubifs_ref_node{.lnum = u32(c->main_first), .jhead = 1});
    for (u32 links : {0, 1, 0}) {
      inode.nlink = links;
      add_node(&volume, c->main_first, UBIFS_INO_NODE, inode);
      if (links && !deleted_again) break;
    }
    ASSERT_TRUE(volume.mount()) << console_output;
    EXPECT_TRUE(volume.read("file") == (deleted_again ? "(none)" : text)) << console_output;
  }
}

TEST(UbifsDamage, DamagedJournalsOfLinuxAreHandledSafely) {
  const std::string folder = build_folder + "/linux/killed_flash/";
  if (!std::filesystem::exists(folder)) GTEST_SKIP() << "needs tests/linux/make_killed_flash";
  for (const char *name : {"nand1.img", "nand2.img", "nand3.img", "nand4.img"}) {
    UbifsVolume volume{folder + name, {.blocks = 64}};
    damage_again_and_again(&volume, {"kept/1", "kept/5", "work/log1", "work/1/file1"}, kTimes ? atoi(kTimes) : 50);
  }
}

}  // namespace
}  // namespace tarn
