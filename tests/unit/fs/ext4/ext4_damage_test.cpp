// Tests volumes with damaged or forged structures. Nothing may crash or loop forever, and a failed write must not have
// changed blocks in use.
#include <algorithm>
#include <cstring>
#include <random>

#include <gtest/gtest.h>

#include "ext4_card.h"
#include "platform.h"

namespace tarn {
namespace {

constexpr size_t kBlock = 1024;
constexpr ulong kMostReads = 30'000;  // device blocks per operation; the card has about 6,000

// The volume to be damaged. It has one block group, so that a single bitmap shows all blocks in use.
struct Victim {
  explicit Victim(const char *options)
      : card{options,
             {{"boot/kernel", sample(300'000, 1)}, {"boot/other", "x"}, {"sparse", holes()}, {"@link", kLink}},
             3 * MiB / 512},
        sound{card.disk.data} {
    std::span<const u8> volume = card.volume();
    auto number = [&](size_t at) { return volume[at] | volume[at + 1] << 8 | volume[at + 2] << 16; };
    bitmap = number(2 * kBlock) * kBlock;
    for (size_t block : {1, 2, number(2 * kBlock), number(2 * kBlock + 4)}) structures.push_back(block);
    for (size_t i = 0; i < 6; i++) structures.push_back(number(2 * kBlock + 8) + i);
    // Directories, extent blocks and the journal's superblock are recognised by their contents.
    for (size_t block = 3; block < volume.size() / kBlock; block++) {
      const u8 *data = &volume[block * kBlock];
      bool directory = memmem(data, kBlock, "kernel", 6) || memmem(data, kBlock, "sparse", 6);
      bool extents = data[0] == 0x0a && data[1] == 0xf3, journal = data[0] == 0xc0 && data[1] == 0x3b;
      if (directory || extents || journal) structures.push_back(block);
    }
  }

  inline static const std::string kLink = std::string(70, '/') + "boot/other";  // too long for its inode
  static std::string holes() {
    std::string text(400'000, 0);
    for (size_t at = 0; at < text.size(); at += 20'000) text[at] = 'x';
    return text;
  }

  // Whether a block that is in use has changed since `before`.
  bool touched(const std::vector<u8> &before) {
    std::span<const u8> volume = card.volume();
    const u8 *old = &before[Ext4Card::kStart * 512], *used = &sound[Ext4Card::kStart * 512 + bitmap];
    for (size_t block = 1; block < volume.size() / kBlock; block++) {
      bool in_use = used[(block - 1) / 8] >> (block - 1) % 8 & 1;
      if (in_use && memcmp(&volume[block * kBlock], old + block * kBlock, kBlock)) return true;
    }
    return false;
  }

  // Restores the sound volume and changes some bytes of its structures.
  void damage(std::mt19937 &random) {
    EXPECT_TRUE(card.neighbours_untouched());
    card.disk.data = sound;
    for (int changes = 1 + int(random() % 3); changes--;) {
      size_t block = structures[random() % structures.size()];
      // Important fields are mostly at the start of a structure, and small or extreme values cause the most trouble.
      size_t at = random() % 2 ? random() % kBlock : random() % 128;
      const u8 values[] = {0, 1, 0x7f, 0x80, 0xff, u8(random())};
      card.volume()[block * kBlock + at] = values[random() % 6];
    }
  }

  template <class Operation>
  void bounded(Operation operation) {
    card.disk.blocks_read = 0;
    if (auto volume = card.select()) operation(*volume);
    ASSERT_LT(card.disk.blocks_read, kMostReads);
  }

  void read_all() {
    const std::vector<u8> before = card.disk.data;
    for (const char *path : {"/", "/boot"}) bounded([&](FileSystem &volume) { (void)volume.list(path); });
    for (const char *path : {"/boot/kernel", "/sparse"}) {
      bounded([&](FileSystem &volume) { (void)volume.read(path, bytes_at(buffer.data(), buffer.size()), 0); });
    }
    ASSERT_TRUE(card.disk.data == before) << "reading must not write";
  }

  bool write(const char *path) {
    int error = -1;
    bounded([&](FileSystem &volume) { error = volume.write(path, bytes_at(buffer.data(), 50'000), 0); });
    return !error;
  }

  Ext4Card card;
  std::vector<u8> sound;
  size_t bitmap;
  std::vector<size_t> structures;
  std::vector<char> buffer = std::vector<char>(1'000'000);
};

TEST(Ext4Damage, IsToleratedAndNotMadeWorse) {
  for (const char *options : {"-t ext2 -b 1024", "-t ext4 -b 1024 -J size=1 -O ^metadata_csum",
                              "-t ext4 -b 1024 -J size=1 -O ^metadata_csum,^64bit,uninit_bg"}) {
    Victim victim{options};
    std::mt19937 random{11};
    int refused = 0;
    for (int round = 0; round < 40; round++) {
      SCOPED_TRACE(std::string{options} + ", round " + std::to_string(round));
      console_output.clear();
      victim.damage(random);
      victim.read_all();
      for (const char *path : {"/boot/kernel", "/sparse", "/boot/new"}) {
        const std::vector<u8> before = victim.card.disk.data;
        if (victim.write(path)) break;
        refused++;
        ASSERT_FALSE(victim.touched(before)) << path << console_output;
      }
    }
    EXPECT_GT(refused, 5);
  }
}

// Random changes rarely replace a whole number. This test replaces every number by the values that cause the most
// trouble.
TEST(Ext4Damage, NoNumberIsTrusted) {
  for (const char *options : {"-t ext2 -b 1024", "-t ext4 -b 1024 -J size=1 -O ^metadata_csum"}) {
    Victim victim{options};
    std::span<u8> volume = victim.card.volume();
    for (size_t block : victim.structures) {
      for (size_t at = block * kBlock; at < (block + 1) * kBlock; at += 2) {
        const u8 number[] = {volume[at], volume[at + 1]};
        if (!number[0] && !number[1]) continue;
        for (u16 value : {0, 1, 0x7ffc, 0xffff}) {
          SCOPED_TRACE(std::string{options} + ", byte " + std::to_string(at) + ": " + std::to_string(value));
          memcpy(&volume[at], &value, sizeof value);
          victim.bounded([&](FileSystem &card) {
            (void)card.list("/boot");
            (void)card.read("/link", bytes_at(victim.buffer.data(), 10), 0);
          });
        }
        std::ranges::copy(number, &volume[at]);
      }
    }
  }
}

// The loader searches directories of a card at each start, so a wrong size must not make this take forever.
TEST(Ext4Damage, AWrongDirectorySizeDoesNotDelaySearches) {
  Victim victim{"-t ext2 -b 1024"};
  victim.card.tool("/usr/sbin/debugfs -w -R 'set_inode_field /boot size 1024000000' {} 2>&1");
  ASSERT_TRUE(victim.card.select());
  console_output.clear();
  victim.card.list("/boot");
  EXPECT_NE(console_output.find("Failed to iterate over directory"), std::string::npos) << console_output;
}

TEST(Ext4Damage, DamagedJournalsAreHandledSafely) {
  Victim victim{"-t ext4 -b 1024 -J size=1 -O ^metadata_csum"};
  FakeDisk &disk = victim.card.disk;
  disk.blocks_written = 0;
  ASSERT_TRUE(victim.write("/boot/kernel"));
  ulong all = disk.blocks_written;
  disk.data = victim.sound;
  disk.power_lasts = all - 6;  // in the middle of the writes that the journal protects
  ASSERT_FALSE(victim.write("/boot/kernel"));
  disk.power_lasts = ~0ul;
  victim.sound = disk.data;
  victim.structures.clear();
  for (size_t block = 0; block < victim.card.volume().size() / kBlock; block++) {
    const u8 magic[] = {0xc0, 0x3b, 0x39, 0x98};
    if (!memcmp(&victim.card.volume()[block * kBlock], magic, sizeof magic)) victim.structures.push_back(block);
  }
  ASSERT_GE(victim.structures.size(), 3u);

  std::mt19937 random{12};
  int refused = 0;
  for (int round = 0; round < 50; round++) {
    SCOPED_TRACE(round);
    victim.damage(random);
    victim.read_all();
    const std::vector<u8> before = disk.data;
    console_output.clear();
    if (victim.write("/boot/new")) continue;
    refused++;
    bool recovered = console_output.find("Journal Recovery Completed\n") != std::string::npos;
    EXPECT_TRUE(recovered || disk.data == before) << console_output;
  }
  EXPECT_GT(refused, 5);
}

}  // namespace
}  // namespace tarn
