// Block I/O on the loader's devices.
#include "efi/disk/disk_io.h"

#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "efi/core/bracket.h"
#include "efi/core/event.h"
#include "efi/disk/disk.h"

namespace tarn {
namespace {

// The buffer needn't be aligned, although the media's `io_align` demands it: common boot menus use unaligned buffers.
efi_status_t check_transfer(const efi_block_io &disk, u32 media_id, u64 lba, size_t size, const void *buffer) {
  const efi_block_io_media &media = *disk.media;
  if (media_id != media.media_id) return EFI_MEDIA_CHANGED;
  if (!media.media_present) return EFI_NO_MEDIA;
  if (size && !buffer) return EFI_INVALID_PARAMETER;
  // A partial block counts as a whole one, so the range check also covers it: with 512-byte
  // blocks, 1000 bytes count as 2 blocks, and they give EFI_BAD_BUFFER_SIZE only if both blocks
  // lie on the disk.
  const u64 blocks = size / media.block_size + (size % media.block_size != 0), all = media.last_block + 1;
  // The subtraction can't wrap, as `lba + blocks` could for a huge `lba`. With a `last_block` of
  // 99, `all` is 100: 2 blocks at 98 pass, 2 blocks at 99 don't. An `lba` of 100 passes only with
  // a size of 0.
  if (lba > all || blocks > all - lba) return EFI_INVALID_PARAMETER;
  return size % media.block_size ? EFI_BAD_BUFFER_SIZE : EFI_SUCCESS;
}

// If the device is a partition, `lba` is relative to its start.
template <class Buffer>
efi_status_t transfer(efi_block_io *self, u64 lba, size_t size, Buffer *buffer,
                      ulong (*partition)(udevice *, lbaint_t, lbaint_t, Buffer *),
                      ulong (*disk)(udevice *, lbaint_t, lbaint_t, Buffer *)) {
  if (!size) return EFI_SUCCESS;
  // `self` must be the `ops` member inside an efi_disk_obj. For a copy of the table elsewhere, the
  // computed address of the object would be wrong.
  udevice *dev = container_of<&efi_disk_obj::ops>(self)->header.dev;
  const lbaint_t blocks = size / self->media->block_size;
  ulong done = (device_get_uclass_id(dev) == UCLASS_PARTITION ? partition : disk)(dev, lba, blocks, buffer);
  efi_timer_check();
  // A short count fails the whole transfer; the caller isn't told how many blocks were done.
  return done == blocks ? EFI_SUCCESS : EFI_DEVICE_ERROR;
}

efi_status_t efi_disk_reset(efi_block_io *, bool) { return EFI_SUCCESS; }
efi_status_t efi_disk_flush_blocks(efi_block_io *) { return EFI_SUCCESS; }

efi_status_t efi_disk_read_blocks(efi_block_io *self, u32 media_id, u64 lba, size_t size, void *buffer) {
  if (!self) return EFI_INVALID_PARAMETER;
  if (efi_status_t status = check_transfer(*self, media_id, lba, size, buffer)) return status;
  return transfer<void>(self, lba, size, buffer, part_blk_read, blk_read);
}

efi_status_t efi_disk_write_blocks(efi_block_io *self, u32 media_id, u64 lba, size_t size, void *buffer) {
  if (!self) return EFI_INVALID_PARAMETER;
  // Comes before the check of the media id, so a write to a read-only disk gives
  // EFI_WRITE_PROTECTED even if the id is outdated.
  if (self->media->read_only) return EFI_WRITE_PROTECTED;
  if (efi_status_t status = check_transfer(*self, media_id, lba, size, buffer)) return status;
  return transfer<const void>(self, lba, size, buffer, part_blk_write, blk_write);
}

}  // namespace

constinit const efi_block_io block_io_disk_template = {
    .reset = efi_service<efi_disk_reset>,
    .read_blocks = efi_service<efi_disk_read_blocks>,
    .write_blocks = efi_service<efi_disk_write_blocks>,
    .flush_blocks = efi_service<efi_disk_flush_blocks>,
};

}  // namespace tarn
