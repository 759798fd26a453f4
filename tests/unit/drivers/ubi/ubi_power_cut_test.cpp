// The power fails before every single write and erase of a session with volumes. Whatever it was doing, the next attach
// finds each volume old, new or marked as damaged, and all others as they were.
#include <functional>

#include "linux_case.h"
#include "ubi_flash.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;

struct UbiPowerCut : UbiTest {
  UbiPowerCut() : UbiTest{{.block = 32 * 1024, .blocks = 24}} {}

  // "absent", "damaged", or the content as far as it was written.
  Bytes state(const char *volume) {
    // Absent and damaged are single letters, so that they compare like contents. The marker is
    // checked before reading, as the content of a half-updated volume doesn't matter.
    ubi_volume *vol = ubi_find_volume(volume);
    if (!vol) return {'a'};
    if (vol->upd_marker) return {'d'};
    // Erased flash reads as 0xff, so trailing 0xff bytes are cut off and the unwritten rest of a
    // volume doesn't count. A new volume gives an empty content.
    Bytes content = read(volume);
    while (!content.empty() && content.back() == 0xff) content.pop_back();
    return content;
  }
  using State = std::map<std::string, Bytes>;
  State states() {
    State all;
    for (const char *volume : {"kept", "kept static", "changing", "removed", "new"}) all[volume] = state(volume);
    return all;
  }
};

TEST_F(UbiPowerCut, EveryVolumeIsOldOrNewOrMarked) {
  const Bytes kept = noise(50'000), old = noise(70'000, 2), changed = noise(40'000, 3);
  ASSERT_TRUE(attach());
  // The command takes sizes in hexadecimal: 18000 is 98,304 bytes, enough for the 70,000 of `old`.
  run("ubi create kept 10000; ubi create 'kept static' 10000 s; ubi create changing 18000 s; ubi create removed 8000");
  ASSERT_EQ(write("kept", kept) + write("kept static", kept) + write("changing", old) + write("removed", kept), 0);

  // The steps build on each other, so their order matters. Each names the one volume that it may
  // change.
  const std::pair<const char *, std::function<int()>> kSteps[] = {
      {"new", [&] { return try_run("ubi create new 9000"); }},
      {"new", [&] { return write("new", changed); }},
      {"changing", [&] { return write("changing", changed); }},
      {"changing", [&] { return try_run("ubi skipcheck changing on"); }},
      {"removed", [&] { return try_run("ubi remove removed"); }},
      {"removed", [&] { return try_run("ubi create removed 10000 s"); }},
      {"new", [&] { return write("new", {}); }},
  };
  for (const auto &[volume, step] : kSteps) {
    const Bytes before = flash.data;
    const State old_state = states();
    flash.operations = 0;
    ASSERT_EQ(step(), 0);
    // An uninterrupted run tells how many operations the step needs, and so how many places there
    // are to cut it.
    const long operations = flash.operations;
    ASSERT_TRUE(attach());
    const State new_state = states();
    const Bytes after = flash.data;
    for (long cut = 0; cut < operations; cut++) {
      flash.data = before;
      // These pages are recorded apart from the data, so restoring the data alone would keep the
      // damage of the previous cut.
      flash.unreadable_pages.clear();
      ASSERT_TRUE(attach());
      flash.operations_left = cut;
      flash.torn = cut % 2;
      // The result is ignored, since the step is expected to fail somewhere. Detaching comes
      // before the power returns, so that it can't complete anything on the flash.
      step();
      ubi_detach();
      flash.operations_left = -1;
      ASSERT_TRUE(attach()) << "after " << cut;
      for (const auto &[name, content] : states()) {
        // The old state is accepted for every volume, the new one or the damage marker only for
        // the volume of this step.
        bool fits = content == old_state.at(name) ||
                    (name == volume && (content == new_state.at(name) || content == Bytes{'d'}));
        ASSERT_TRUE(fits) << name << " after " << cut << " of " << operations;
      }
    }
    // The next step starts from the completed result, not from that of the last cut.
    flash.data = after;
    flash.unreadable_pages.clear();
    ASSERT_TRUE(attach());
  }
}

TEST_F(UbiPowerCut, FormattingGoesOn) {
  const Bytes erased = flash.data;
  ASSERT_TRUE(attach());
  const long operations = flash.operations;
  for (long cut = 0; cut < operations; cut++) {
    flash.data = erased;
    flash.unreadable_pages.clear();
    flash.operations_left = cut;
    flash.torn = cut % 2;
    // Attaching to an erased flash formats it, and here it is interrupted. The attach after the
    // cut must finish the job, and creating a volume shows that the result can be used.
    attach();
    ubi_detach();
    flash.operations_left = -1;
    ASSERT_TRUE(attach()) << "after " << cut << " of " << operations;
    ASSERT_EQ(try_run("ubi create x 1"), 0);
  }
}

}  // namespace
}  // namespace tarn
