// UBIFS, the file system of UBI volumes, for reading. One volume is mounted at a time. What the flash holds is never
// changed: after a power cut the journal is replayed in memory.
#pragma once

#include "fs/fs_types.h"

namespace tarn {

// --- Mounting, as the commands do it: 0, or 1 after a message ---

// `vol_name` is "ubi0:NAME", "ubi:NAME" or by number "ubi0_3", "ubi3". What was mounted before is unmounted in any
// case.
[[nodiscard]] int cmd_ubifs_mount(const char *vol_name);
// UBI does it by itself before the volume or its device goes away.
int cmd_ubifs_umount();
bool ubifs_is_mounted();

// --- Files of the mounted volume ---

// Follows the mount: it can be made at any time, and finds nothing while no volume is mounted.
class UbifsFileSystem final : public FileSystem {
 public:
  [[nodiscard]] int list(const char *path) override;
  [[nodiscard]] std::expected<u64, int> size(const char *path) override;
  // `offset` must be a multiple of 4096.
  [[nodiscard]] std::expected<size_t, int> read(const char *path, ByteSpan buffer, u64 offset) override;
};

[[nodiscard]] OpenedFileSystem open_ubifs(blk_desc *device, const disk_partition &partition);

}  // namespace tarn
