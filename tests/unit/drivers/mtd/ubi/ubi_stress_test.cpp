// Long sessions with volumes in which anything may happen at any time: power cuts, also during the recovery from an
// earlier one, blocks that wear out or need correction, a full device.
#include <algorithm>
#include <random>

#include "ubi_flash.h"

namespace tarn {
namespace {

// The content stays empty while a volume is damaged, so that two damaged volumes compare equal
// whatever an interrupted update has left in them.
struct Volume {
  bool is_static;
  bool damaged;  // by an interrupted update
  std::vector<u8> content;
  bool operator==(const Volume &) const = default;
};
using Volumes = std::map<std::string, Volume>;

// A change of one volume, and all volumes that must exist afterwards.
struct Change {
  std::string volume, command;  // without a command, new content is written
  Volumes result;
};

class UbiStress : public UbiTest, public testing::WithParamInterface<u32> {
 protected:
  static constexpr int kBlocks = 32;

  UbiStress() : UbiTest{{.block = 16 * 1024, .blocks = kBlocks}}, random_{GetParam()} {}

  // Returns 0 to count - 1. The count must be positive, since it is used as a divisor.
  int pick(int count) { return int(random_() % u32(count)); }
  bool one_in(int count) { return !pick(count); }
  // A dynamic volume is read up to its full capacity, with 0xff after the data. Such bytes cannot
  // be told from the end of the content, so they are removed from both sides of the comparison.
  static void drop_erased_end(std::vector<u8> *content) {
    while (!content->empty() && content->back() == 0xff) content->pop_back();
  }
  Volumes volumes();
  Change choose_change(const Volumes &now);
  // For 15, between 0 and 14 operations still succeed. Half of the cuts tear the next one.
  void cut_power_within(int operations) {
    flash.operations_left = pick(operations);
    flash.torn = one_in(2);
  }

 private:
  // Seeded with the test's parameter, so a failure can be repeated. An additional call of pick()
  // changes all later choices.
  std::minstd_rand random_;
};

Volumes UbiStress::volumes() {
  Volumes all;
  for (int id = 0; id < ubi_current_device()->vtbl_slots; id++) {
    const ubi_volume *vol = ubi_current_device()->volumes[id];
    if (!vol) continue;
    Volume &found = all[vol->name] = {vol->vol_type == UBI_STATIC_VOLUME, vol->upd_marker, {}};
    if (!found.damaged) found.content = read(vol->name);
    if (!found.is_static) drop_erased_end(&found.content);
  }
  return all;
}

// Picks one of five names. A missing volume is created, an existing one is removed in one of four
// cases and otherwise written. UBI must be attached, as the capacity is taken from it.
Change UbiStress::choose_change(const Volumes &now) {
  const std::string name{char('a' + pick(5))};
  Change change{.volume = name, .result = now};
  if (!now.contains(name)) {
    const bool is_static = one_in(2);
    change.result[name] = {.is_static = is_static};
    // One in eight volumes asks for all the space that is left, which soon fills the device. The
    // others get 0x9000 or 0xc000 bytes. The index picks 'd' for 0 and 's' for 1.
    change.command = "ubi create " + name + (one_in(8) ? " - " : one_in(2) ? " 9000 " : " c000 ") + "ds"[is_static];
  } else if (one_in(4)) {
    change.result.erase(name);
    change.command = "ubi remove " + name;
  } else {
    const ubi_volume *vol = ubi_find_volume(name.c_str());
    const int capacity = vol->reserved_pebs * vol->usable_leb_size;
    // A quarter of the writes fill the volume exactly. The others have any length from 0 to the
    // capacity.
    std::vector<u8> content = noise(size_t(one_in(4) ? capacity : pick(capacity + 1)), u32(pick(1000)) + 1);
    drop_erased_end(&content);
    change.result[name] = {now.at(name).is_static, false, content};
  }
  return change;
}

TEST_P(UbiStress, EveryVolumeIsOldNewOrMarkedAsUpdating) {
  const bool wears_out = GetParam() % 2;
  ASSERT_TRUE(attach());
  Volumes now;
  for (int step = 0; step < 60 && !ubi_current_device()->ro_mode; step++) {
    // Weak blocks are drawn anew in each step, whereas worn ones add up until UBI may run out of
    // spares and become read-only, which ends the loop.
    flash.weak_blocks.clear();
    for (int i = pick(3); i; i--) flash.weak_blocks.insert(u32(pick(kBlocks)));
    if (wears_out && one_in(20)) flash.worn_blocks.insert(u32(pick(kBlocks)));

    const Change change = choose_change(now);
    const bool cut = one_in(2);
    if (cut) cut_power_within(one_in(2) ? 15 : 150);
    SCOPED_TRACE(std::to_string(step) + ": " + change.volume + " " + change.command + " " +
                 std::to_string(flash.operations_left));
    take_output();
    if (change.command.empty()) status = write(change.volume, change.result.at(change.volume).content);
    else try_run(change.command);
    const std::string output = take_output();
    const bool is_full = output.contains("not enough PEBs") || output.contains("No space left");
    // Without a cut, a change may fail for lack of space or because worn blocks have made UBI
    // read-only.
    if (!cut) EXPECT_TRUE(!status || is_full || (wears_out && ubi_current_device()->ro_mode)) << output;

    ubi_detach();
    // Up to three further cuts hit the recovery, each after at most 11 operations.
    for (int cuts = cut ? pick(4) : 0; cuts; cuts--) {
      cut_power_within(12);
      attach();
      ubi_detach();
    }
    flash.operations_left = -1;
    ASSERT_TRUE(attach()) << take_output();

    // A volume that did not exist before has no damaged form: its creation either happened or did
    // not.
    Volumes damaged = now;
    if (auto volume = damaged.find(change.volume); volume != damaged.end())
      volume->second = {volume->second.is_static, true, {}};
    const Volumes found = volumes();
    ASSERT_TRUE(found == change.result || ((cut || status) && (found == now || found == damaged))) << take_output();
    // After a cut the outcome is not known in advance, so the next step builds on what was found.
    now = found;
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, UbiStress, testing::Range(1u, 7u));

}  // namespace
}  // namespace tarn
