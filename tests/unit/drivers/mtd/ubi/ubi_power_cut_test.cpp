// The power fails before every single write and erase of a session with volumes. The next attach must find the volume
// that was being changed old, new or marked as damaged, and all others unchanged.
#include <functional>

#include "linux_case.h"
#include "storage/place.h"
#include "ubi_flash.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;

// Warnings that Linux may print when it attaches the flash after a power cut.
constexpr char kAfterPowerCut[] = "repaired='table copy #[12] is corrupted|misses . LEBs'";
// The raw string starts with a line break, so a caller can put the assignment of "repaired" in
// front of it, and the last grep then drops the warnings that match. A volume whose update marker
// is 1 is reported as damaged without being read. The lines are sorted by name, which makes them
// comparable with text().
constexpr char kLinuxScript[] = R"(
modprobe nandsim id_bytes=0x20,0xa1,0x00,0x15
nandwrite -q --skip-all-ffs /dev/mtd0 $1
modprobe ubi
dmesg -c >/dev/null
ubiattach -m 0 -O 2048 >/dev/null
for volume in /sys/class/ubi/ubi0_*; do
  content=damaged
  [ $(cat $volume/upd_marker) = 1 ] || content=$(md5sum </dev/${volume##*/})
  echo "$(cat $volume/name): ${content%% *}"
done | sort
dmesg | grep -iE "error|warning|fail" | grep -vE "$repaired"
ubidetach -m 0
rmmod nandsim
)";

// Prints "refused" if ubiattach fails and nothing if it succeeds. Messages of the attach itself
// are discarded, so the expected output is that single word.
constexpr char kRefuse[] = R"(
modprobe nandsim id_bytes=0x20,0xa1,0x00,0x15
nandwrite -q --skip-all-ffs /dev/mtd0 $1
modprobe ubi
ubiattach -m 0 -O 2048 >/dev/null 2>&1 || echo refused
rmmod nandsim
)";

struct UbiPowerCut : UbiTest {
  UbiPowerCut() : UbiTest{{.blocks = 24}} {}

  using State = std::map<std::string, std::string>;  // of each volume: "damaged" or its MD5 digest, as Linux prints it
  // Looks up five fixed names. A volume that does not exist gets no entry, so a created or removed
  // volume shows up as a difference between two states. The content of a marked volume is not
  // read, because an interrupted update may have left anything there.
  State states() {
    State all;
    for (const char *volume : {"kept", "stable", "changing", "removed", "new"}) {
      const ubi_volume *vol = ubi_find_volume(volume);
      if (vol) all[volume] = vol->upd_marker ? "damaged" : md5(read(volume));
    }
    return all;
  }
  // The listing of one nameless file begins with the 32 hexadecimal digits of the digest. An empty
  // string in the map means that the digest is not computed yet, which cannot be mistaken for a
  // result, as even empty content has a digest.
  std::string md5(const Bytes &content) {
    std::string &digest = known_[content];
    if (digest.empty()) digest = md5_listing({{"", {content.begin(), content.end()}}}).substr(0, 32);
    return digest;
  }
  // Gives the lines that the Linux script prints. The map is ordered by name, like the script's
  // sorted output.
  static std::string text(const State &state) {
    std::string all;
    for (const auto &[name, content] : state) all += name + ": " + content + "\n";
    return all;
  }

 private:
  // Keyed by the whole content. The same few contents come back after nearly all cuts, so most
  // lookups need no new digest.
  std::map<Bytes, std::string> known_;
};

TEST_F(UbiPowerCut, EveryVolumeIsOldNewOrMarkedAsUpdating) {
  const Bytes kept = noise(50'000), old = noise(130'000, 2), changed = noise(40'000, 3);
  ASSERT_TRUE(attach());
  // Sizes are hexadecimal: 20000 stands for 131072 bytes, which holds the 130000 of the old
  // content.
  run("ubi create kept 10000; ubi create stable 10000 s; ubi create changing 20000 s; ubi create removed 8000");
  ASSERT_EQ(write("kept", kept) + write("stable", kept) + write("changing", old) + write("removed", kept), 0);

  // The order matters, since a step starts from the flash that the one before it left: "new" must
  // be created before it is written, and "removed" must be gone before it is created again. The
  // named volume is the one that may be found damaged after a cut.
  const struct {
    const char *name, *volume;
    std::function<int()> run;
  } kSteps[] = {
      {"create", "new", [&] { return try_run("ubi create new 9000"); }},
      {"write_dynamic", "new", [&] { return write("new", changed); }},
      {"write_static", "changing", [&] { return write("changing", changed); }},
      {"change_flag", "changing", [&] { return try_run("ubi skipcheck changing on"); }},
      {"move", "kept",
       [&] {
         // Reading a block that needs correction makes UBI move its data. The volume's content
         // stays the same, so the old and the new state are equal here. The result of the read is
         // ignored because the power may fail during it.
         flash.weak_blocks = {u32(peb_of("kept"))};
         read("kept");
         flash.weak_blocks.clear();
         return 0;
       }},
      {"remove", "removed", [&] { return try_run("ubi remove removed"); }},
      {"create_again", "removed", [&] { return try_run("ubi create removed 10000 s"); }},
      {"empty", "new", [&] { return write("new", {}); }},
  };
  for (const auto &step : kSteps) {
    const Bytes before = flash.data;
    const State old_state = states();
    // The step first runs without a cut to count its writes and erases. The cuts tried below are 0
    // to operations - 1, so the power fails once before each of them.
    flash.operations = 0;
    ASSERT_EQ(step.run(), 0);
    const long operations = flash.operations;
    // Attaching again makes the new state come from the flash and not from what UBI still holds in
    // memory.
    ASSERT_TRUE(attach());
    const Bytes after = flash.data;
    const State new_state = states();
    // For "create" this adds a volume that the old state does not have, so a new volume that is
    // marked as damaged is accepted too.
    State damaged = old_state;
    damaged[step.volume] = "damaged";
    // Linux is given the same three outcomes that the loop below accepts, and has to print one of
    // them.
    LinuxCase judged{std::string{"ubi_power_cut_"} + step.name,
                     std::string{kAfterPowerCut} + kLinuxScript,
                     {text(old_state), text(damaged), text(new_state)}};

    for (long cut = 0; cut < operations; cut++) {
      flash.data = before;
      // The unreadable pages are kept apart from the data, so restoring the data does not reset
      // them. Without this, pages torn by an earlier cut would still fail here.
      flash.unreadable_pages.clear();
      ASSERT_TRUE(attach());
      // Set after the attach, so that the whole allowance is left for the step: that many
      // operations succeed, then the power is off. Odd cuts also tear the operation that fails.
      flash.operations_left = cut;
      flash.torn = cut % 2;
      step.run();
      // Drops what UBI has in memory, as a real loss of power would.
      ubi_detach();
      // Remainders 2 and 3 are one even and one odd cut, so recovery is interrupted with and
      // without a torn operation. Cut 15, for example, has the remainder 3 and lets the recovery
      // do 15 % 13 = 2 operations.
      if (cut % 4 > 1) {  // again, while the loader recovers from the first cut
        flash.operations_left = cut % 13;
        attach();
        ubi_detach();
      }
      flash.operations_left = -1;
      // The image is taken before the next attach can repair it, so Linux does its own recovery.
      // The cuts 10, 30, 50 and so on all have the remainder 2 when divided by 4, so these images
      // have been through a second cut as well.
      if (cut % 20 == 10) judged.add(std::to_string(cut), flash.data);
      ASSERT_TRUE(attach()) << "after " << cut;
      const State state = states();
      EXPECT_TRUE(state == old_state || state == damaged || state == new_state)
          << step.name << " after " << cut << " of " << operations << ":\n"
          << text(state);
    }
    // The next step continues from the completed one, not from the remains of the last cut.
    flash.data = after;
    flash.unreadable_pages.clear();
    ASSERT_TRUE(attach());
  }
  // After the whole session without a cut, Linux must have nothing to complain about, so the
  // pattern is a word that its warnings are not expected to contain.
  LinuxCase{"ubi_written", std::string{"repaired=nothing"} + kLinuxScript, {text(states())}}.add("disk", flash.data);
}

// UBI is attached when an image is written over it. If the power fails, the next attach may succeed, and the flash may
// change before the image is written again.
TEST_F(UbiPowerCut, AnImageWrittenOverTheAttachedFlashIsWhole) {
  const Bytes erased = flash.data, kernel = noise(300'000), later = noise(40'000, 3);
  load_image("[kernel]\nmode=ubi\nimage=@kernel@\nvol_id=3\nvol_type=static\nvol_name=kernel\n", {{"kernel", kernel}});
  const Bytes image = flash.data;
  // Writes the whole image through the same path for the interrupted attempt and for the
  // repetition.
  auto program = [&] {
    return storage::FlashArea{&flash.mtd, 0, flash.mtd.size, storage::FlashArea::kUbi}.write_all(
        bytes_at(image.data(), image.size()));
  };

  flash.data = erased;
  ASSERT_TRUE(attach());
  run("ubi create kept 10000; ubi create stable 60000 s");
  ASSERT_EQ(write("kept", noise(50'000)) + write("stable", noise(300'000, 2)), 0);
  const Bytes before = flash.data;
  // Linux lists all volumes, so its output also shows that "kept" and "stable" are gone. The loop
  // itself reads just these two.
  const State programmed = {{"kernel", md5(kernel)}, {"new", md5(later)}};
  LinuxCase judged{"ubi_written_over", std::string{"repaired=nothing"} + kLinuxScript, {text(programmed)}};
  for (long cut : {0, 1, 2, 40, 100, 150}) {
    flash.data = before;
    flash.unreadable_pages.clear();
    ASSERT_TRUE(attach());
    flash.operations_left = cut;
    flash.torn = cut % 2;
    EXPECT_NE(program(), 0);
    // UBI must be detached even if the first operation fails. Otherwise it would go on using
    // tables that no longer describe the flash.
    EXPECT_EQ(ubi_current_device(), nullptr);
    flash.operations_left = -1;
    // If the remains can be attached, UBI gets the chance to change blocks before the image is
    // written again.
    if (attach()) write("kept", noise(1'000, 4));

    ASSERT_EQ(program(), 0);
    // The image must be usable, not just readable: a new volume has to find room and take data.
    ASSERT_EQ(try_run("ubi part UBI; ubi create new 10000 s"), 0);
    ASSERT_EQ(write("new", later), 0);
    State state;
    for (const char *volume : {"kernel", "new"}) state[volume] = md5(read(volume));
    EXPECT_EQ(state, programmed) << "after " << cut;
    judged.add(std::to_string(cut), flash.data);
  }
}

// The image's blocks and the old ones may belong to the same volumes, so after a power cut, UBI could mix them.
TEST_F(UbiPowerCut, HalfAnImageIsNotTakenForAWholeOne) {
  const Bytes erased = flash.data, kept = noise(300'000, 4);
  // For blocks with the image sequence number 0, UBI skips the comparison of these numbers, so
  // they do not reveal that blocks come from two different images.
  load_image("[kept]\nmode=ubi\nimage=@kept@\nvol_id=0\nvol_type=dynamic\nvol_name=kept\nvol_size=400KiB\n",
             {{"kept", kept}}, "-Q 0");
  const Bytes image = flash.data;
  ASSERT_TRUE(attach());
  const State programmed = states();
  flash.data = erased;
  ASSERT_TRUE(attach());
  // The size is 0x64000 = 409600 bytes, the 400 KiB of the image's volume. With the same name and
  // size, a mixture of old and new blocks could pass for a valid volume.
  run("ubi create kept 64000");
  ASSERT_EQ(write("kept", noise(300'000, 5)), 0);
  const State old = states();
  ubi_detach();
  const Bytes before = flash.data;
  LinuxCase judged{"ubi_half_written", kRefuse, {"refused\n"}};

  // There is no upper limit: the loop ends at the first cut that comes too late to disturb the
  // writing. That last round is checked like the others, and its image must be whole.
  for (long cut = 0;; cut++) {
    flash.data = before;
    flash.unreadable_pages.clear();
    flash.operations_left = cut;
    flash.torn = cut % 2;
    const int err = storage::FlashArea{&flash.mtd, 0, flash.mtd.size, storage::FlashArea::kUbi}.write_all(
        bytes_at(image.data(), 5 * flash.mtd.erasesize));
    flash.operations_left = -1;
    if (attach()) {
      const State state = states();
      // The old volumes may survive if at most one operation was done. From cut 2 on, a flash that
      // can be attached must contain the complete image.
      EXPECT_TRUE(state == programmed || (state == old && cut < 2)) << text(state) << " after " << cut;
    } else if (cut % 50 == 2) {
      // The cuts 2, 52, 102 and so on, as far as they are refused here, must be refused by Linux
      // too.
      judged.add(std::to_string(cut), flash.data);
    }
    if (!err) break;
  }
}

// An image may have more blocks than the flash, or more than it has good ones.
TEST_F(UbiPowerCut, AnImageThatIsTooLongIsNotTakenForAWholeOne) {
  const Bytes erased = flash.data;
  load_image("[kept]\nmode=ubi\nimage=@kept@\nvol_id=0\nvol_type=dynamic\nvol_name=kept\n", {{"kept", noise(600'000)}});
  const u32 block = flash.mtd.erasesize;
  const Bytes image(flash.data.begin(), flash.data.begin() + 7 * block);
  for (u32 last_bad : {0, 1}) {
    flash.data = erased;
    flash.bad_blocks = last_bad ? std::set<u32>{5} : std::set<u32>{};
    // Six blocks without a bad one, or seven of which one is bad: both leave six good blocks for
    // an image of seven.
    storage::FlashArea area{&flash.mtd, 0, (6 + last_bad) * u64{block}, storage::FlashArea::kUbi};
    EXPECT_EQ(area.write(0, bytes_at(image.data(), 4 * block)), 0);
    // The first four blocks fit and are accepted, so the lack of room shows up in the middle of
    // the image. What has been written by then must not be attached.
    EXPECT_EQ(area.write(4 * block, bytes_at(image.data() + 4 * block, 3 * block)), -ENOSPC);
    EXPECT_FALSE(attach());
  }
  // A last block that can be erased but not written must not prevent the writing of a short image.
  flash.data = erased;
  flash.bad_blocks = {};
  // The replacement has to be a plain function pointer, so the lambda cannot capture anything. A
  // static variable is within its reach all the same.
  static int (*write)(mtd_info *, loff_t, size_t, size_t *, const u8 *);
  write = std::exchange(
      flash.mtd._write, +[](mtd_info *mtd, loff_t to, size_t length, size_t *done, const u8 *data) {
        return u64(to) >= mtd->size - mtd->erasesize ? -EIO : write(mtd, to, length, done, data);
      });
  storage::FlashArea area{&flash.mtd, 0, flash.mtd.size, storage::FlashArea::kUbi};
  EXPECT_EQ(area.write_all(bytes_at(image.data(), image.size())), 0);
  // UBI may want to use the last block when it attaches, so the real function must be back by
  // then.
  flash.mtd._write = write;
  EXPECT_TRUE(attach());
}

// NOR flash is written byte by byte, so headers are cut in two as well.
struct UbiPowerCutOnNor : UbiTest {
  UbiPowerCutOnNor() : UbiTest{{.type = MTD_NORFLASH, .block = 32 * 1024, .page = 1, .blocks = 16}} {}
};

TEST_F(UbiPowerCutOnNor, EveryVolumeIsOldNewOrMarkedAsUpdating) {
  const Bytes kept = noise(5'000), old = noise(40'000, 2), changed = noise(3'000, 3);
  ASSERT_TRUE(attach());
  run("ubi create kept 5000 s; ubi create changing 10000 s");
  ASSERT_EQ(write("kept", kept) + write("changing", old), 0);
  const Bytes before = flash.data;
  flash.operations = 0;
  ASSERT_EQ(write("changing", changed), 0);
  const long operations = flash.operations;
  // Steps of 7 examine the start of each stretch of 22000 operations closely, and steps of 997
  // cross the rest. From 0 the small steps lead to 301, and 22 large ones to 22235. Its remainder
  // 235 is below 300, so the small steps begin again.
  for (long cut = 0; cut < operations; cut += cut % 22'000 < 300 ? 7 : 997) {
    flash.data = before;
    ASSERT_TRUE(attach());
    flash.operations_left = cut;
    flash.torn = cut % 2;
    write("changing", changed);
    ubi_detach();
    flash.operations_left = -1;
    ASSERT_TRUE(attach()) << "after " << cut;
    EXPECT_TRUE(read("kept") == kept);
    const Bytes content = read("changing");
    // With the marker set, the content may be anything. Without it, half-written data would be an
    // error.
    EXPECT_TRUE(ubi_find_volume("changing")->upd_marker || content == old || content == changed) << "after " << cut;
  }
}

TEST_F(UbiPowerCut, InterruptedFormattingIsContinued) {
  const Bytes erased = flash.data;
  ASSERT_TRUE(attach());
  // The first attach formats the erased flash, so the operations counted so far are the ones to
  // interrupt.
  const long operations = flash.operations;
  for (long cut = 0; cut < operations; cut++) {
    flash.data = erased;
    flash.unreadable_pages.clear();
    flash.operations_left = cut;
    flash.torn = cut % 2;
    attach();
    ubi_detach();
    flash.operations_left = -1;
    ASSERT_TRUE(attach()) << "after " << cut << " of " << operations;
    // The continued formatting must leave a device that also accepts changes.
    ASSERT_EQ(try_run("ubi create x 1"), 0);
  }
}

}  // namespace
}  // namespace tarn
