// A new kernel for the boot image on the card: what lies behind the old one moves, so everything is checked and read
// before the first block is written.
#include <algorithm>
#include <cstring>

#include "boot/android/android_image.h"
#include "boot/android/boot_image_header.h"
#include "common/console/console.h"
#include "common/console/log.h"
#include "download/fastboot/fb_mmc.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

constexpr char kUnreadable[] = "unable to read boot image header";

class KernelUpdate {
 public:
  KernelUpdate(blk_desc *dev, const Download &kernel) : dev_{dev}, kernel_{kernel} {}

  // Null, or the reason why it did not work.
  const char *run();

 private:
  const char *read_header();
  const char *plan();
  const char *write();

  u64 pages(u64 bytes) const { return (bytes + header_->page_size - 1) / header_->page_size; }
  lbaint_t sectors(u64 pages) const { return pages * (header_->page_size / dev_->blksz); }
  u8 *free_memory() const { return reinterpret_cast<u8 *>(align_up(kernel_.address + kernel_.size, 4096)); }
  bool move(lbaint_t start, lbaint_t count, void *to) { return blk_dread(dev_, start, count, to) == count; }
  bool store(lbaint_t start, lbaint_t count, const void *from) {
    return fb_mmc_blk_write(dev_, start, count, from) == count;
  }

  blk_desc *dev_;
  const Download &kernel_;
  disk_partition partition_;
  andr_boot_img_hdr_v0 *header_ = nullptr;  // in free memory, followed by what has to move
  lbaint_t header_sectors_ = 0;
  u8 *moved_ = nullptr;
  u64 moved_pages_ = 0;
  lbaint_t moved_from_ = 0, moved_to_ = 0;
};

const char *KernelUpdate::read_header() {
  header_sectors_ = (sizeof(*header_) + dev_->blksz - 1) / dev_->blksz;
  u8 *memory = free_memory();
  if (header_sectors_ * dev_->blksz > free_ram_at(ulong(memory))) return kUnreadable;
  header_ = reinterpret_cast<andr_boot_img_hdr_v0 *>(memory);
  moved_ = memory + header_sectors_ * dev_->blksz;
  if (!move(partition_.start, header_sectors_, header_)) {
    log_err(LOGC_NONE, "cannot read header from boot partition\n");
    return kUnreadable;
  }
  if (!is_android_boot_image_header(header_)) {
    log_err(LOGC_NONE, "bad boot image magic\n");
    return kUnreadable;
  }
  if (header_->header_version >= 3) return "zImage flashing supported only for boot images v2 and less";
  if (header_->second_size) return "moving second stage is not supported yet";
  return header_->page_size && header_->page_size % dev_->blksz == 0 ? nullptr : kUnreadable;
}

// Everything behind the kernel moves in one piece.
const char *KernelUpdate::plan() {
  u32 version = header_->header_version;
  u64 old_kernel = pages(header_->kernel_size), new_kernel = pages(kernel_.size);
  moved_pages_ = pages(header_->ramdisk_size);
  if (version >= 1) moved_pages_ += pages(header_->recovery_dtbo_size);
  if (version >= 2) moved_pages_ += pages(header_->dtb_size);
  if (sectors(1 + new_kernel + moved_pages_) > partition_.size) return "too large for partition";
  moved_from_ = partition_.start + sectors(1 + old_kernel);
  moved_to_ = partition_.start + sectors(1 + new_kernel);

  bool readable = sectors(1 + old_kernel + moved_pages_) <= partition_.size &&
                  moved_pages_ * header_->page_size <= free_ram_at(ulong(moved_)) &&
                  move(moved_from_, sectors(moved_pages_), moved_);
  if (!readable) return "cannot read ramdisk from boot partition";
  if (version >= 1 && header_->recovery_dtbo_size)
    header_->recovery_dtbo_offset = header_->recovery_dtbo_offset + (new_kernel - old_kernel) * header_->page_size;
  header_->kernel_size = kernel_.size;
  return nullptr;
}

const char *KernelUpdate::write() {
  // The card gets whole blocks; what lies behind the kernel in memory has been copied already.
  lbaint_t kernel_sectors = (kernel_.size + dev_->blksz - 1) / dev_->blksz;
  if (!store(partition_.start, header_sectors_, header_)) return "cannot write back boot image header";
  if (!store(partition_.start + sectors(1), kernel_sectors, kernel_.data())) return "cannot write new kernel";
  if (!store(moved_to_, sectors(moved_pages_), moved_)) return "cannot write back original ramdisk";
  return nullptr;
}

const char *KernelUpdate::run() {
  puts("Flashing zImage\n");
  if (part_get_info_by_name(dev_, "boot", &partition_) < 0) return "cannot find boot partition";
  if (const char *failure = read_header()) return failure;
  if (const char *failure = plan()) return failure;
  return write();
}

}  // namespace

void fb_mmc_update_zimage(blk_desc *dev, const Download &kernel, char *response) {
  if (const char *failure = KernelUpdate{dev, kernel}.run()) {
    log_err(LOGC_NONE, "%s\n", failure);
    fastboot_fail(failure, response);
    return;
  }
  puts("........ zImage was updated in boot partition\n");
  fastboot_okay(nullptr, response);
}

}  // namespace tarn
