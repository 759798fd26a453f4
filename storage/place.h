// Places that images are written to. Code that receives an image, from a host tool, the network or memory, doesn't need
// to know the medium.
//
//   storage::DiskArea area{device, partition};
//   int err = area.begin(size);                        // if the size is known: fails before anything is changed
//   while (...) err = area.write(offset, piece);       // in order, starting at 0, without gaps
//   err = area.finish(offset);                         // only now the image is complete
//
// Except for a file, the object may be created anew for each piece: it remembers nothing that it can't find out again.
// Results are 0 or a negative error number; -ENOSPC: the image is larger than the place. Where an image can be read
// back, read() returns the number of bytes, which is smaller at the end of the place. After erase(), none of the old
// data can be read.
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
  // The size of each piece except the last one must be a multiple of this.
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

// A range of blocks on a disk, or in any hardware partition of a card. If the last piece ends within a block, the rest
// of that block is filled with zeros.
class DiskArea final : public Place {
 public:
  DiskArea(blk_desc *device, lbaint_t start, lbaint_t count) : device_{device}, start_{start}, count_{count} {}
  DiskArea(blk_desc *device, const disk_partition &partition) : DiskArea{device, partition.start, partition.size} {}

  blk_desc *device() const { return device_; }
  lbaint_t start() const { return start_; }  // in blocks, like count()
  lbaint_t count() const { return count_; }
  u64 size() const override { return u64(count_) * device_->blksz; }
  u32 unit() const override { return u32(device_->blksz); }
  [[nodiscard]] int write(u64 offset, ByteView piece) override;
  [[nodiscard]] int finish(u64 size) override;  // updates the disk's partition devices
  [[nodiscard]] int erase();
  [[nodiscard]] s64 read(u64 offset, ByteSpan buffer);

 private:
  [[nodiscard]] int erase_blocks();
  [[nodiscard]] int write_zeros(lbaint_t start, lbaint_t count);

  blk_desc *device_;
  lbaint_t start_, count_;
};

// A range of whole eraseblocks of a flash memory. Bad blocks are skipped, and those that turn out to be bad are marked.
// Each block is erased when writing reaches its start, so pieces may end within a block. Write-protected blocks are
// unlocked for writing and locked again afterwards. Skipped blocks and the offset of a failure are reported to the
// user.
class FlashArea final : public Place {
 public:
  enum Content {
    kPlain,
    // A UBI image. Its erased pages are not written, and the area after it is erased at the end. Until then UBI can't
    // attach the area: with old blocks in it, or with blocks missing, an incomplete image might be taken for a complete
    // one.
    kUbi,
  };
  FlashArea(mtd_info *flash, u64 start, u64 size, Content content = kPlain)
      : flash_{flash}, start_{start}, size_{size}, content_{content} {}
  explicit FlashArea(mtd_info *flash) : FlashArea{flash, 0, flash->size} {}

  u64 size() const override { return size_; }  // including bad blocks
  u32 unit() const override { return flash_->writesize; }
  [[nodiscard]] int begin(u64 size) override;  // takes bad blocks into account
  [[nodiscard]] int write(u64 offset, ByteView piece) override;
  [[nodiscard]] int finish(u64 size) override;
  // Does finish() in steps, because it takes minutes on some memories. `*done` is initially the size of the image.
  // Returns 1 if there is more to do.
  [[nodiscard]] int finish_step(u64 *done);
  [[nodiscard]] int erase();
  [[nodiscard]] s64 read(u64 offset, ByteSpan buffer);

 private:
  u64 end() const { return start_ + size_; }
  // Sets `*place` to the offset of the good block with this number, or to end() if there is none.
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

// Memory-mapped flash, from the start of a sector to the end of its bank. The loader's protection of sectors is lifted
// while they are written.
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

// A file, which replaces one of the same name. The strings must outlive the object.
class File final : public Place {
 public:
  // `interface` and `device` select the file system as for fs::open().
  File(const char *interface, const char *device, const char *path, int type = FS_TYPE_ANY)
      : interface_{interface}, device_{device}, path_{path}, type_{type} {}

  bool exists() const;
  u64 size() const override;                           // of the existing file
  [[nodiscard]] int begin(u64) override { return 0; }  // the file system checks the size
  // Buffers data, so that the medium is written in large pieces.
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
