// Cuts the power after every single block of a change. The volume must then have the old or the new state: for the
// loader, for its next write, and for a stock Linux, which checks the same disks later.
#include <gtest/gtest.h>

#include "ext4_card.h"
#include "linux_case.h"
#include "platform.h"

namespace tarn {
namespace {

// Linux replays the journal when it mounts the volume.
const char *kLinuxScript = R"(
mount -o loop $1 /mnt || exit
cd /mnt
md5sum $(find * -type f | sort)
cd /
umount /mnt
e2fsck -fn $1 >/tmp/complaints 2>&1 || cat /tmp/complaints
)";

Files with(Files files, const std::string &path, const std::string &data) {
  files[path] = data;
  return files;
}

// Returns those of the named files that exist.
Files present(Ext4Card &card, const Files &named) {
  Files found;
  for (const auto &[path, _] : named) {
    if (std::string data = card.read("/" + path); data != "(none)") found[path] = data;
  }
  return found;
}

bool needs_recovery(Ext4Card &card) { return card.volume()[1024 + 96] & 4; }

struct Kind {
  const char *name, *options;
};

class Ext4PowerCuts : public testing::TestWithParam<Kind> {};
INSTANTIATE_TEST_SUITE_P(, Ext4PowerCuts,
                         testing::Values(Kind{"ext3", "-t ext3 -b 1024 -J size=1"},
                                         Kind{"ext4",
                                              "-t ext4 -b 1024 -J size=1 -O ^metadata_csum,^flex_bg,uninit_bg"}),
                         [](const auto &info) { return std::string{info.param.name}; });

TEST_P(Ext4PowerCuts, LeaveTheOldOrTheNewState) {
  const std::string old = sample(20'000, 1), next = sample(17'000, 2), large = sample(900'000, 3);
  const Files before{{"boot/kernel", old}, {"other", sample(5000, 4)}, {"large", large}};
  const std::string larger = sample(950'000, 5);
  struct {
    const char *what, *path;
    const std::string &data;
    bool in_old_place;  // there is no space for two copies, so a power cut may also lose the file
  } changes[] = {{"new", "boot/new", next, false},
                 {"overwritten", "boot/kernel", next, false},
                 {"in_old_place", "large", larger, true}};
  Ext4Card card{GetParam().options, before, 3 * MiB / 512};
  const std::vector<u8> saved = card.disk.data;

  for (const auto &[what, path, data, in_old_place] : changes) {
    SCOPED_TRACE(what);
    const Files after = with(before, path, data);
    std::vector<std::string> accepted{md5_listing(before), md5_listing(after)};
    Files without = before;
    if (in_old_place) {
      without.erase(path);
      accepted.push_back(md5_listing(without));
    }
    LinuxCase judged{"ext4_power_cut_" + std::string{GetParam().name} + "_" + what, kLinuxScript, accepted};
    // Writes the file until the power fails after `power` blocks. Returns the number of blocks written.
    auto change = [&](ulong power) {
      card.disk.data = saved;
      card.disk.blocks_written = 0;
      card.disk.power_lasts = power;
      card.write(std::string{"/"} + path, data);
      card.disk.power_lasts = ~0ul;
      return card.disk.blocks_written;
    };
    auto expect_old_or_new = [&] {
      Files found = present(card, after);
      ASSERT_TRUE(found == before || found == after || (in_old_place && found == without));
    };
    const ulong all = change(~0ul);
    ASSERT_EQ(card.complaints(), "");
    ASSERT_TRUE(present(card, after) == after);
    for (ulong blocks = 0; blocks < all; blocks++) {
      // To save time, most cuts between blocks of plain data are skipped.
      if (in_old_place && blocks > 60 && blocks + 60 < all && blocks % 1000) continue;
      SCOPED_TRACE("cut after block " + std::to_string(blocks));
      change(blocks);
      expect_old_or_new();
      // Only volumes whose journal has to be replayed are also checked by Linux.
      if (needs_recovery(card)) judged.add("after_" + std::to_string(blocks), card.volume());
      // The next write recovers the journal, and leaves a clean volume.
      ASSERT_EQ(card.write("/mark", "x"), 0) << console_output;
      expect_old_or_new();
      if (blocks % 8 == 0) ASSERT_EQ(card.complaints(), "");
    }
  }
}

}  // namespace
}  // namespace tarn
