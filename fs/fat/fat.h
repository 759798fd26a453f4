// The FAT12, FAT16 and FAT32 file systems, as the file-system layer sees them. No state of the volume is kept between
// operations.
#pragma once

#include "fs/fs_types.h"

namespace tarn {

class FatFileSystem final : public FileSystem {
 public:
  FatFileSystem(blk_desc *device, const disk_partition &partition) : device_{device}, partition_{partition} {}

  [[nodiscard]] std::expected<u64, int> size(const char *path) override;
  [[nodiscard]] std::expected<size_t, int> read(const char *path, ByteSpan buffer, u64 offset) override;
  [[nodiscard]] std::expected<ObjectPtr<fs_dir_stream>, int> open_directory(const char *path) override;
  [[nodiscard]] int uuid(char *text) override;

  [[nodiscard]] int write(const char *path, ByteView data, u64 offset) override;
  // Like write(), but a position of -1 appends to the file.
  [[nodiscard]] int write_at(const char *path, loff_t position, ByteView data);
  [[nodiscard]] int replace(const char *path, ByteView contents) override;
  [[nodiscard]] int patch(const char *path, ByteView data, u64 offset) override;
  [[nodiscard]] bool has_room(u64 size) override;
  [[nodiscard]] int remove(const char *path) override;
  [[nodiscard]] int make_directory(const char *path) override;

  // Prints what "fatinfo" shows.
  [[nodiscard]] int print_info();

 private:
  blk_desc *device_;
  disk_partition partition_;
};

// Returns 0 if the partition holds a FAT file system, -ENODATA if it doesn't, or another error if it can't be read.
[[nodiscard]] int fat_probe(blk_desc *device, const disk_partition &partition);
[[nodiscard]] OpenedFileSystem open_fat(blk_desc *device, const disk_partition &partition);

}  // namespace tarn
