// Places to put an image: whoever receives one, from a host tool, the network or memory, writes it without knowing the
// medium.
//
//   storage::DiskArea area{device, partition};
//   int err = area.begin(size);                        // when the size is known: refused before anything has changed
//   while (...) err = area.write(offset, piece);       // in order, from 0 on, without gaps
//   err = area.finish(offset);                         // only now all of it is there
//
// No place remembers more of a transfer than saves it work, apart from files: the object may be made anew for each
// piece. Results are 0 or a negative error number; -ENOSPC: the image passes the end of the place. Where an image can
// be read back, read() returns the number of bytes, fewer at the end of the place; erase() leaves nothing that can be
// read.
#pragma once

#include "common/heap/owner.h"
#include "drivers/block/partitions/part.h"
#include "drivers/mtd/mtd.h"
#include "fs/fs.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn::storage {

class Place {
 public:
  virtual u64 size() const = 0;  // in bytes
  // Each piece but the last one is a multiple of it.
  virtual u32 unit() const { return 1; }

  [[nodiscard]] virtual int begin(u64 size) { return size > this->size() ? -ENOSPC : 0; }
  [[nodiscard]] virtual int write(u64 offset, ByteView piece) = 0;
  [[nodiscard]] virtual int finish([[maybe_unused]] u64 size) { return 0; }
  [[nodiscard]] int write_all(ByteView image) {
    int err = begin(image.size());
    if (!err) err = write(0, image);
    return err ? err : finish(image.size());
  }

 protected:
  ~Place() = default;
};

// Blocks of a card, in whichever hardware partition, or of another disk. What the last piece leaves of its last block
// becomes zero.
class DiskArea final : public Place {
 public:
  DiskArea(blk_desc *device, lbaint_t start, lbaint_t count) : device_{device}, start_{start}, count_{count} {}
  DiskArea(blk_desc *device, const disk_partition &partition) : DiskArea{device, partition.start, partition.size} {}

  blk_desc *device() const { return device_; }
  lbaint_t start() const { return start_; }  // in blocks, like the next
  lbaint_t count() const { return count_; }
  u64 size() const override { return u64(count_) * device_->blksz; }
  u32 unit() const override { return u32(device_->blksz); }
  [[nodiscard]] int write(u64 offset, ByteView piece) override;
  [[nodiscard]] int finish(u64 size) override;  // tells those who know what was there
  [[nodiscard]] int erase();
  [[nodiscard]] s64 read(u64 offset, ByteSpan buffer);

 private:
  [[nodiscard]] int erase_blocks();
  [[nodiscard]] int write_zeros(lbaint_t start, lbaint_t count);

  blk_desc *device_;
  lbaint_t start_, count_;
};

// A range of whole eraseblocks of a flash memory. Bad blocks are passed over, and those that turn out to be bad are
// marked. Writing erases each block when it gets there, so that pieces may end within a block. Blocks that are
// protected open for that and close again. Tells the user about the blocks that are skipped and where it failed.
class FlashArea final : public Place {
 public:
  enum Content {
    kPlain,
    // Pages in the erased state are not written, and what lies behind the image is erased. Until then nobody can attach
    // it: with the old blocks, or without the missing ones, half an image might pass for a whole one.
    kUbi,
  };
  FlashArea(mtd_info *flash, u64 start, u64 size, Content content = kPlain)
      : flash_{flash}, start_{start}, size_{size}, content_{content} {}
  explicit FlashArea(mtd_info *flash) : FlashArea{flash, 0, flash->size} {}

  u64 size() const override { return size_; }  // with the bad blocks
  u32 unit() const override { return flash_->writesize; }
  [[nodiscard]] int begin(u64 size) override;  // knows the bad blocks
  [[nodiscard]] int write(u64 offset, ByteView piece) override;
  [[nodiscard]] int finish(u64 size) override;
  // The same in steps, as it takes minutes on some memories. `done` is the image's size at first. 1: there is more to
  // do.
  [[nodiscard]] int finish_step(u64 *done);
  [[nodiscard]] int erase();
  [[nodiscard]] s64 read(u64 offset, ByteSpan buffer);

 private:
  u64 end() const { return start_ + size_; }
  // Where the good block with this number is on the flash; end() when there is none.
  [[nodiscard]] int find_block(u64 number, u64 *place);
  [[nodiscard]] int erase_block(u64 place);
  [[nodiscard]] int erase_from(u64 place);
  [[nodiscard]] int open_block(u64 number, u64 *place);
  [[nodiscard]] int mark_incomplete();
  [[nodiscard]] int write_blocks(u64 offset, ByteView piece);
  [[nodiscard]] int write_pages(u64 place, ByteView pages);
  [[nodiscard]] int write_within(u64 place, ByteView piece);

  mtd_info *flash_;
  u64 start_, size_;
  Content content_;
  u64 known_number_ = 0, known_place_ = ~u64{0};  // the block found last
};

// Flash that the processor reads like memory, from the beginning of a sector to the end of its bank. Marks that protect
// sectors are lifted meanwhile.
class MappedFlash final : public Place {
 public:
  explicit MappedFlash(ulong address) : address_{address} {}
  u64 size() const override;
  [[nodiscard]] int begin(u64 size) override;
  [[nodiscard]] int write(u64 offset, ByteView piece) override;

 private:
  [[nodiscard]] int erase_sectors(ulong first, ulong last);
  ulong address_;
};

// A file, which replaces one of the same name. The texts must outlive the object.
class File final : public Place {
 public:
  // The file system is named as for fs::open().
  File(const char *interface, const char *device, const char *path, int type = FS_TYPE_ANY)
      : interface_{interface}, device_{device}, path_{path}, type_{type} {}

  bool exists() const;
  u64 size() const override;                           // of the present file
  [[nodiscard]] int begin(u64) override { return 0; }  // the file system finds out
  // Gathered: small pieces don't reach the medium one by one.
  [[nodiscard]] int write(u64 offset, ByteView piece) override;
  [[nodiscard]] int finish(u64 size) override;
  [[nodiscard]] s64 read(u64 offset, ByteSpan buffer);

 private:
  [[nodiscard]] std::expected<fs::Volume, int> open() const;
  [[nodiscard]] int write_through(u64 offset, ByteView data);
  [[nodiscard]] int flush();

  const char *interface_, *device_, *path_;
  int type_;
  HeapPtr<u8> gathered_;
  u64 gathered_offset_ = 0;
  size_t gathered_size_ = 0;
};

}  // namespace tarn::storage
