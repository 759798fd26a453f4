// Read-only access to UBIFS, the file system of UBI volumes. One volume is mounted at a time. The flash is never
// changed: the journal is replayed in memory.
#pragma once

#include "fs/fs_types.h"

namespace tarn {

// --- Mounting for commands: these return 0, or 1 after printing a message ---

// `vol_name` is "ubi0:NAME" or "ubi:NAME", or by number "ubi0_3" or "ubi3". A volume that is already mounted is
// unmounted first, even if the new one can't be mounted.
[[nodiscard]] int cmd_ubifs_mount(const char *vol_name);
// UBI also calls this before the volume or its device goes away.
int cmd_ubifs_umount();
bool ubifs_is_mounted();

// --- Files of the mounted volume ---

// Always accesses the volume that is mounted at the time of the call. While none is mounted, all functions fail.
class UbifsFileSystem final : public FileSystem {
 public:
  [[nodiscard]] int list(const char *path) override;
  [[nodiscard]] std::expected<u64, int> size(const char *path) override;
  // `offset` must be a multiple of 4096.
  [[nodiscard]] std::expected<size_t, int> read(const char *path, ByteSpan buffer, u64 offset) override;
};

[[nodiscard]] OpenedFileSystem open_ubifs(blk_desc *device, const disk_partition &partition);

}  // namespace tarn
