// Tests the interface through which the rest of the loader uses file systems.
#include "fs/fs.h"

#include <algorithm>
#include <memory>

#include <gtest/gtest.h>

#include "fs/ext4/ext4_card.h"
#include "fs/fat/fat_card.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Uses ext4 and FAT volumes through the common interface, on fake disks that can fail, lose power
// or call a function for each transfer. Helpers build an image and copy it to a fake stick, and a
// table of them lets tests loop over both types. Several tests repeat an operation and let the
// failure come one transfer later each time, until the operation succeeds or a limit is reached.
// Tests that replace a stick's data or count its transfers have to call blkcache_invalidate first,
// or cached blocks would hide the disk.
std::string read(fs::Volume &volume, const char *path) {
  char text[20];
  auto size = volume.read(path, bytes_at(text, sizeof text));
  return size ? std::string(text, *size) : "error " + std::to_string(size.error());
}

// The stick gets its own copy of the image, so the card that built it may be gone afterwards. The
// image should be a whole number of 512-byte blocks, because the division rounds down.
std::unique_ptr<FakeDisk> make_stick(int number, std::span<const u8> volume) {
  auto stick = std::make_unique<FakeDisk>("usb", number, volume.size() / 512);
  std::ranges::copy(volume, stick->data.begin());
  return stick;
}

std::unique_ptr<FakeDisk> ext4_stick(int number, const Files &files, size_t size = 12 * MiB) {
  Ext4Card card{"-t ext4 -O ^metadata_csum", files, size / 512};
  return make_stick(number, card.volume());
}

std::unique_ptr<FakeDisk> fat_stick(int number, const Files &files, size_t size = 12 * MiB) {
  FatCard card{"-s 1", size / 512};
  Files all = files;
  for (const auto &[path, data] : files) {
    // Adds the directory that a path starts with: "directory/file" also yields "directory/".
    // Deeper directories are not added, so callers would have to list them.
    if (size_t end = path.find('/'); end != path.npos) all[path.substr(0, end + 1)];
  }
  card.put(all);
  return make_stick(number, {card.volume(), card.volume_size()});
}

// Default arguments are lost when calling through a pointer, so tests that use this table pass the
// size themselves.
constexpr decltype(&ext4_stick) kTypes[] = {ext4_stick, fat_stick};

TEST(FileSystems, SeveralVolumesAreOpenAtATime) {
  auto first_stick = ext4_stick(0, {{"name", "first"}}), second_stick = ext4_stick(1, {{"name", "second"}});
  FatCard card{"-F 16 -s 1", 5000};
  card.put({{"name", "third"}});
  auto first = fs::open("usb", "0"), second = fs::open("usb", "1"), third = fs::open("host", "0:1");
  ASSERT_TRUE(first && second && third);
  EXPECT_EQ(first->type_name() + std::string{third->type_name()}, "ext4fat");
  // The second round shows that the volumes still work after another object for the second stick
  // was opened and closed.
  for (int round = 0; round < 2; round++) {
    EXPECT_EQ(read(*first, "name"), "first");
    EXPECT_EQ(read(*second, "name"), "second");
    EXPECT_EQ(read(*third, "name"), "third");
    EXPECT_TRUE(fs::open("usb", "1"));  // closing it doesn't affect the others
  }
  EXPECT_EQ(first->write("/new", bytes_at("1", 1)), 0);
  EXPECT_EQ(third->write("new", bytes_at("3", 1)), 0);
  EXPECT_FALSE(second->exists("/new"));
  first_stick->hwpart = 1;  // another hardware partition was selected
  auto again = fs::open(&first_stick->device, 0);
  EXPECT_EQ(again->replace("/new", bytes_at("one", 3)), 0);
  // The first object wrote "1" itself, so it must notice that the file has been replaced since.
  EXPECT_EQ(read(*first, "/new"), "one") << "changed through another object";
  EXPECT_EQ(read(*third, "new"), "3");
  // A volume of another type than the requested one gives -ENODATA, a missing disk -ENODEV.
  EXPECT_EQ(fs::open("usb", "0", FS_TYPE_FAT).error(), -ENODATA);
  EXPECT_EQ(fs::open("usb", "7").error(), -ENODEV);
}

// An application can provide a disk whose blocks are stored in a file. Each transfer is then an operation on another
// volume, in the middle of an operation on this one.
TEST(FileSystems, ADiskMayBeStoredInAFileOfAnotherVolume) {
  for (auto make_outer : kTypes) {
    for (auto make_inner : kTypes) {
      SCOPED_TRACE(testing::Message() << (make_outer == fat_stick) << (make_inner == fat_stick));
      auto disk = make_inner(1, {{"name", "inner"}, {"large", sample(100'000, 1)}}, 2 * MiB);
      const std::string image{disk->data.begin(), disk->data.end()};
      auto card = make_outer(0, {{"disk", image}, {"name", "outer"}}, 12 * MiB);
      // From here on the contents exist only in the outer file. A block that is used without being
      // fetched from there shows up as 0xee.
      std::ranges::fill(disk->data, 0xee);
      int nested = 0;
      // For a read, this fills the range in disk->data from the outer file; for a write, it
      // carries the range over to that file. Start 4 and count 2 stand for bytes 2048 to 3071.
      disk->backing = [&](bool writes, lbaint_t start, lbaint_t count) {
        std::span<u8> blocks = std::span{disk->data}.subspan(start * 512, count * 512);
        auto outer = fs::open(&card->device, 0);
        ASSERT_TRUE(outer);
        std::vector<u8> whole(image.size());
        ASSERT_EQ(outer->read("/disk", bytes_at(whole.data(), whole.size())), whole.size());
        if (writes) {
          std::ranges::copy(blocks, whole.begin() + ptrdiff_t(start * 512));
          // The whole image is written back, since write() would end the file after a shorter
          // piece.
          ASSERT_EQ(outer->write("/disk", bytes_at(whole.data(), whole.size())), 0);
        } else {
          std::ranges::copy(std::span{whole}.subspan(start * 512, count * 512), blocks.begin());
        }
        nested++;
      };

      auto inner = fs::open(&disk->device, 0);
      ASSERT_TRUE(inner);
      EXPECT_EQ(read(*inner, "/name"), "inner");
      const std::string large = sample(70'000, 2);
      EXPECT_EQ(inner->write("/large", bytes_at(large.data(), large.size())), 0);
      EXPECT_EQ(inner->write("/new", bytes_at("1", 1)), 0);
      // Makes sure that the transfers really were nested.
      EXPECT_GT(nested, 20);
      // Without this, the data could come from the cache instead of the outer file.
      blkcache_invalidate(-1, 0);
      std::string found(large.size(), 0);
      EXPECT_EQ(inner->read("/large", bytes_at(found.data(), found.size())), found.size());
      EXPECT_TRUE(found == large);
      EXPECT_EQ(read(*inner, "/new"), "1");
      auto outer = fs::open(&card->device, 0);
      ASSERT_TRUE(outer);
      EXPECT_EQ(read(*outer, "/name"), "outer");
      // A failed ASSERT in the callback leaves only the callback, so the test has to stop here.
      if (HasFailure()) return;
    }
  }
}

// If a read error were reported as a missing file, the caller might create a new one.
TEST(FileSystems, ReadErrorsAreNotReportedAsMissingFiles) {
  for (auto make : kTypes) {
    auto stick = make(0, {{"directory/file", sample(3000, 1)}}, 2 * MiB);
    char buffer[3000];
    int errors = 0;
    for (int good = 0;; good++) {
      SCOPED_TRACE(testing::Message() << (make == fat_stick) << ", good transfers: " << good);
      blkcache_invalidate(-1, 0);
      stick->error = good ? 0 : -EIO;
      // Each round has its own countdown: with good = 3, the third call sets the error. With good
      // = 0, the error is already set before the first transfer.
      stick->backing = [&, left = good](bool, lbaint_t, lbaint_t) mutable { stick->error = --left ? 0 : -EIO; };
      auto volume = fs::open(&stick->device, 0);
      if (!volume) {
        EXPECT_EQ(volume.error(), -EIO);
        errors++;
        continue;
      }
      auto size = volume->size("/directory/file");
      // size() may fail here, but only with the disk's error. A result of -ENOENT would be the
      // mistake this test looks for.
      if (!size) EXPECT_EQ(size.error(), -EIO);
      auto done = volume->read("/directory/file", bytes_at(buffer, sizeof buffer), 700);
      // The first successful read ends the loop. It starts at 700, so 2300 of the 3000 bytes are
      // expected.
      if (done) {
        EXPECT_TRUE(std::string(buffer, *done) == sample(3000, 1).substr(700));
        break;
      }
      EXPECT_EQ(done.error(), -EIO);
      errors++;
      if (HasFailure()) return;
    }
    // Ensures that the error struck at several different points.
    EXPECT_GT(errors, 4);
    stick->backing = nullptr;
    stick->error = 0;
    auto volume = fs::open(&stick->device, 0);
    // The counterpart: on a working disk, a missing file and a missing directory are both reported
    // as such.
    for (const char *path : {"/directory/other", "/other/file"}) EXPECT_EQ(volume->size(path).error(), -ENOENT);
    // A readable disk without a file system must give -ENODATA, not a read error.
    std::ranges::fill(stick->data, 0);
    blkcache_invalidate(-1, 0);
    EXPECT_EQ(fs::open(&stick->device, 0).error(), -ENODATA);
  }
}

// After a power cut, the current contents of a file may only be in the journal.
TEST(FileSystems, AnUnreadableJournalIsAnError) {
  const std::string old = sample(3000, 1), changed = sample(3000, 2);
  auto stick = ext4_stick(0, {{"file", old}});
  // The ext4 superblock starts at byte 1024, and its incompatible features are at offset 96. Bit 4
  // is set while the journal has to be replayed.
  auto needs_recovery = [&] { return stick->data[1024 + 96] & 4; };
  const std::vector<u8> before = stick->data;
  int errors = 0, cuts = 0;
  for (ulong blocks = 1;; blocks++) {
    stick->data = before;
    blkcache_invalidate(-1, 0);
    auto volume = fs::open(&stick->device, 0);
    ASSERT_TRUE(volume);
    // Set only after opening, so that the cut falls into the write.
    stick->power_lasts = blocks;
    bool written = !volume->write("/file", bytes_at(changed.data(), changed.size()));
    stick->power_lasts = ~0ul;
    if (written) break;
    // Without the flag, the journal isn't needed, so this cut has nothing to test.
    if (!needs_recovery()) continue;
    cuts++;
    for (int good = 1;; good++) {
      SCOPED_TRACE(testing::Message() << blocks << " blocks written, then good transfers: " << good);
      blkcache_invalidate(-1, 0);
      stick->error = 0;
      stick->backing = [&, left = good](bool, lbaint_t, lbaint_t) mutable { stick->error = --left == 0 ? -EIO : 0; };
      std::string found(old.size(), 0);
      auto torn = fs::open(&stick->device, 0);
      // Passes on an error from opening, so that both places where the journal may be unreadable
      // are checked alike.
      auto done = torn ? torn->read("/file", bytes_at(found.data(), found.size())) : std::unexpected{torn.error()};
      // The cut may lie before or after the point where the change takes effect, so both contents
      // are right, but never a mixture.
      if (done) EXPECT_TRUE(found == old || found == changed);
      else EXPECT_EQ(done.error(), -EIO);
      errors += !done;
      if (HasFailure()) return;
      // A success doesn't end this loop, as a later transfer may still fail. The limit does.
      if (good > 60) break;
    }
    stick->backing = nullptr;
    stick->error = 0;
  }
  EXPECT_GT(cuts, 3);
  EXPECT_GT(errors, 20);
}

// After a failed transfer, the caller may try again, or continue with another operation.
TEST(FileSystems, AFailedTransferLeavesTheVolumeUsable) {
  const std::string old = sample(3000, 1), other = sample(5000, 2), piece = other.substr(0, 10);
  // The lowest bit selects patch or replace, the next one the type: 3 is a patch on FAT.
  for (int kind = 0; kind < 4; kind++) {
    const bool patches = kind & 1;
    const auto make = kTypes[kind / 2];
    // A patch keeps the remaining 2990 bytes, while replacing leaves just the 5000 new ones.
    const std::string changed = patches ? piece + old.substr(piece.size()) : other;
    auto stick = make(0, {{"file", old}}, 12 * MiB);
    const std::vector<u8> before = stick->data;
    const struct {
      const char *what;
      // Selects the counter of the disk that runs down to the failure.
      ulong FakeDisk::*limit;
      ulong errors;
    } failures[] = {{"one read fails", &FakeDisk::reads_until_error, 1},
                    {"one write fails", &FakeDisk::writes_until_error, 1},
                    {"nothing works any more", &FakeDisk::power_lasts, 0}};
    for (auto [what, limit, errors] : failures) {
      ulong &left = *stick.*limit;
      bool hit = true;
      for (ulong good = 0; hit; good++) {
        SCOPED_TRACE(testing::Message() << (make == fat_stick) << patches << ", " << what << " after " << good);
        stick->data = before;
        blkcache_invalidate(-1, 0);
        auto volume = fs::open("usb", "0");
        ASSERT_TRUE(volume);
        EXPECT_EQ(volume->size("/file"), old.size());
        left = good;
        stick->errors = errors;
        const bool done = !(patches ? volume->patch("/file", bytes_at(piece.data(), piece.size()), 0)
                                    : volume->replace("/file", bytes_at(changed.data(), changed.size())));
        // A counter at 0 means that the failure point was reached. If something is left, the
        // operation needed fewer transfers, and the loop ends. This has to be read before the
        // counter is reset.
        hit = !left;
        left = ~0ul;
        stick->errors = 0;
        if (!hit) EXPECT_TRUE(done);
        // Uses the same object on purpose, since the failure must not leave it in an unusable
        // state.
        EXPECT_EQ(volume->write("/other", bytes_at("1", 1)), 0);
        std::string found(changed.size(), 0);
        // A failed read leaves an empty string, which matches none of the accepted contents.
        found.resize(volume->read("/file", bytes_at(found.data(), found.size())).value_or(0));
        // After a failed write or a power cut, the change may be complete although an error was
        // reported. After a failed read, the old contents must still be there.
        EXPECT_TRUE(found == (done ? changed : old) || (limit != &FakeDisk::reads_until_error && found == changed));
        EXPECT_EQ(read(*volume, "/other"), "1");
        if (HasFailure()) return;
      }
    }
  }
}

// Applications change their disks without notifying the loader, so no blocks of them may be cached.
TEST(FileSystems, DisksOfApplicationsAreNotCached) {
  for (auto make : kTypes) {
    FakeDisk disk{"efiloader", 0, 2 * MiB / 512};
    auto first = make(0, {{"first", "1"}}, 2 * MiB), second = make(1, {{"second", "2"}}, 2 * MiB);
    disk.data = first->data;
    EXPECT_TRUE(fs::open(&disk.device, 0)->exists("/first"));
    // The cache is deliberately not invalidated between the two images, because stale blocks would
    // then go unnoticed.
    disk.data = second->data;
    EXPECT_TRUE(fs::open(&disk.device, 0)->exists("/second"));
  }
}

TEST(FileSystems, DisksWithTooLargeBlocksAreRefused) {
  FakeDisk disk{"usb", 0, 1024, 8192};
  EXPECT_FALSE(fs::open(&disk.device, 0));
}

TEST(FileSystems, AListingOutlivesItsVolumeButNotTheDisk) {
  auto card = std::make_unique<FatCard>("-F 16 -s 1", 5000);
  card->put({{"a", "x"}, {"b", "y"}});
  // The volume is a temporary that is gone after this statement, so the listing has to work
  // without it.
  auto directory = fs::open("host", "0:1")->open_directory("/");
  ASSERT_TRUE(directory);
  EXPECT_EQ((*directory->next())->name, std::string{"a"});
  EXPECT_EQ((*directory->next())->name, std::string{"b"});
  // The end of the listing is a success with a null pointer, unlike an error.
  EXPECT_EQ(directory->next().value(), nullptr);
  card.reset();
  // Even a listing that has reached its end must report the missing disk.
  EXPECT_EQ(directory->next().error(), -ENODEV);
}

}  // namespace
}  // namespace tarn
