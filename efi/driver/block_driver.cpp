// Disks that an application provides become block devices of the loader, with their partitions and file systems.
#include <algorithm>
#include <bit>
#include <cstring>

#include "common/console/log.h"
#include "common/events/event.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "efi/core/bracket.h"
#include "efi/disk/disk.h"
#include "efi/driver/driver.h"

namespace tarn {
namespace {

// Wraps an application's block I/O protocol in a block device of the loader. Binding creates the
// device, stores the handle and protocol in its platform data and probes it, which links it to the
// handle. Reads and writes then go back to the application's functions, through an aligned buffer
// where needed. Each call into the application is recorded in a list on the stack, so that a
// device isn't removed while code still waits for it.
struct efi_blk_plat {
  efi_handle_t handle;
  efi_block_io *io;
};

// A transfer that is in progress, on the stack of the function that waits for it. A transfer may cause another one.
struct Transfer {
  const udevice *dev;
  const Transfer *outer;
};
constinit const Transfer *innermost = nullptr;

using Operation = efi_status_t (*efi_block_io::*)(efi_block_io *, u32, u64, size_t, void *);

bool ask_application(udevice *dev, Operation operation, lbaint_t start, size_t size, void *buffer) {
  efi_block_io *io = plat<efi_blk_plat>(dev)->io;
  // Linked in before the call, because the application may start another transfer or try to
  // disconnect this disk from within it.
  const Transfer transfer{dev, innermost};
  innermost = &transfer;
  efi_status_t status = efi_call(io->*operation, io, io->media->media_id, start, size, buffer);
  innermost = transfer.outer;
  return status == EFI_SUCCESS;
}

// Applications may reject buffers without the alignment that they demand, which the loader's callers don't know. Such
// transfers go through an aligned buffer.
ulong transfer(udevice *dev, Operation operation, lbaint_t start, lbaint_t count, void *buffer) {
  const efi_block_io_media &media = *plat<efi_blk_plat>(dev)->io->media;
  const size_t block = media.block_size, alignment = media.io_align;
  // An alignment of 0 or 1, or one that isn't a power of two, sets no demand here and the buffer
  // is passed on as it is. With 16, a buffer at 0x1004 leaves a remainder of 4 and takes the
  // slower way below.
  if (!std::has_single_bit(alignment) || reinterpret_cast<u64>(buffer) % alignment == 0)
    return ask_application(dev, operation, start, count * block, buffer) ? count : 0;
  // At most 64 KiB per piece, but at least one block if blocks are larger. With 512-byte blocks,
  // 300 blocks go as 128, 128 and 44.
  const lbaint_t most = std::min<lbaint_t>(count, std::max<lbaint_t>(64 * KiB / block, 1));
  HeapPtr<u8> aligned{static_cast<u8 *>(memalign(alignment, most * block))};
  if (!aligned) return 0;
  const bool writes = operation == &efi_block_io::write_blocks;
  for (lbaint_t done = 0; done < count; done += most) {
    u8 *piece = static_cast<u8 *>(buffer) + done * block;
    const size_t size = std::min(count - done, most) * block;
    if (writes) memcpy(aligned.get(), piece, size);
    // Reports 0 blocks even if earlier pieces went through, so callers see either the full count
    // or a failure.
    if (!ask_application(dev, operation, start + done, size, aligned.get())) return 0;
    if (!writes) memcpy(piece, aligned.get(), size);
  }
  return count;
}

ulong efi_bl_read(udevice *dev, lbaint_t start, lbaint_t count, void *buffer) {
  return transfer(dev, &efi_block_io::read_blocks, start, count, buffer);
}
ulong efi_bl_write(udevice *dev, lbaint_t start, lbaint_t count, const void *buffer) {
  return transfer(dev, &efi_block_io::write_blocks, start, count, const_cast<void *>(buffer));
}

efi_status_t create_device(const efi_block_io &io, udevice **dev) {
  int number = blk_next_free_devnum(UCLASS_EFI_LOADER);
  if (number < 0) return EFI_OUT_OF_RESOURCES;
  // Room for "efiblk#" (7), the 10 digits of the largest int and the terminator.
  auto name = HeapPtr<char>::zeroed(18);
  if (!name) return EFI_OUT_OF_RESOURCES;
  snprintf(name.get(), 18, "efiblk#%d", number);
  if (blk_create_device(dm_root(), "efi_blk", name.get(), UCLASS_EFI_LOADER, number, io.media->block_size,
                        io.media->last_block + 1, dev))
    return EFI_OUT_OF_RESOURCES;
  // From here on the device owns the name. On the failing return above, the HeapPtr still frees
  // it.
  name.release();
  device_set_name_alloced(*dev);
  return EFI_SUCCESS;
}

efi_status_t efi_bl_bind(efi_driver_binding_extended_protocol *, efi_handle_t handle, void *interface) {
  auto *io = static_cast<efi_block_io *>(interface);
  if (!efi_search_obj(handle) || !io) return EFI_INVALID_PARAMETER;
  if (handle->dev) return EFI_SUCCESS;
  udevice *dev;
  if (efi_status_t status = create_device(*io, &dev)) return status;
  *plat<efi_blk_plat>(dev) = {handle, io};
  // The platform data must be filled in before this, because efi_bl_probe takes the handle from
  // it.
  if (!device_probe(dev)) return EFI_SUCCESS;
  device_remove(dev, DM_REMOVE_NORMAL);  // it may be active, if only an event listener has failed
  if (handle->dev) efi_unlink_dev(handle);
  device_unbind(dev);
  return EFI_DEVICE_ERROR;
}

// The device may be removed and probed again, as after a new partition table. It is linked to the application's handle
// each time.
int efi_bl_probe(udevice *dev) { return efi_link_dev(plat<efi_blk_plat>(dev)->handle, dev); }

efi_status_t efi_bl_init(efi_driver_binding_extended_protocol *binding) {
  if (event_register("efi_disk add", EVT_DM_POST_PROBE, efi_disk_probe, binding)) {
    log_err(LOGC_EFI, "Event registration for efi_disk add failed\n");
    return EFI_OUT_OF_RESOURCES;
  }
  if (event_register("efi_disk del", EVT_DM_PRE_REMOVE, efi_disk_remove, binding)) {
    log_err(LOGC_EFI, "Event registration for efi_disk del failed\n");
    return EFI_OUT_OF_RESOURCES;
  }
  return EFI_SUCCESS;
}

bool is_at_work(const udevice *dev) {
  // Searches the whole list, not just its head: if disk A's application code reads from disk B, B
  // is innermost, but A is still waiting.
  for (const Transfer *transfer = innermost; transfer; transfer = transfer->outer)
    if (transfer->dev == dev) return true;
  return false;
}

constexpr blk_ops efi_blk_ops = {.read = efi_bl_read, .write = efi_bl_write};
constexpr efi_driver_ops block_driver_ops = {.protocol = &efi_block_io_guid,
                                             .child_protocol = &efi_block_io_guid,
                                             .init = efi_bl_init,
                                             .bind = efi_bl_bind,
                                             .is_at_work = is_at_work};

}  // namespace

// The stack grows downwards, so inner transfers have lower addresses. With transfers at 0x8100 and
// 0x8800 and a `stack` of 0x8400, the first is forgotten and the second stays.
void efi_forget_transfers(const void *stack) {
  while (innermost && innermost < stack) innermost = innermost->outer;
}

// create_device finds this driver by its name, so the two strings must match.
DRIVER(efi_blk) = {
    .name = "efi_blk",
    .id = UCLASS_BLK,
    .probe = efi_bl_probe,
    .plat_auto = sizeof(efi_blk_plat),
    .ops = &efi_blk_ops,
};

// efi_driver_init picks this entry by its class id and reads `ops` as efi_driver_ops, not as
// blk_ops.
DRIVER(efi_block) = {.name = "EFI block driver", .id = UCLASS_EFI_LOADER, .ops = &block_driver_ops};

}  // namespace tarn
