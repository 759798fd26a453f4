// Replaces the kernel in the boot image on the card. Everything after the kernel may have to move, so all checks and
// reads are done before the first block is written.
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
  KernelUpdate(const storage::DiskArea &partition, const Download &kernel) : partition_{partition}, kernel_{kernel} {}

  // Returns null, or the reason for the failure.
  const char *run();

 private:
  const char *read_header();
  const char *plan();
  const char *write();

  // Rounds a size in bytes up to whole pages of the image.
  u64 paged(u64 bytes) const { return (bytes + header_->page_size - 1) / header_->page_size * header_->page_size; }
  u8 *free_memory() const { return reinterpret_cast<u8 *>(align_up(kernel_.address + kernel_.size, 4096)); }
  bool read(u64 offset, u64 size, void *to) { return partition_.read(offset, bytes_at(to, size)) == s64(size); }

  storage::DiskArea partition_;
  const Download &kernel_;
  andr_boot_img_hdr_v0 *header_ = nullptr;  // in free memory, followed by the data that has to move
  u64 header_size_ = 0;                     // rounded up to whole blocks
  u8 *moved_ = nullptr;
  u64 moved_size_ = 0, moved_from_ = 0, moved_to_ = 0;
};

const char *KernelUpdate::read_header() {
  header_size_ = align_up(u64{sizeof(*header_)}, u64{partition_.unit()});
  u8 *memory = free_memory();
  if (header_size_ > free_ram_at(ulong(memory))) return kUnreadable;
  header_ = reinterpret_cast<andr_boot_img_hdr_v0 *>(memory);
  moved_ = memory + header_size_;
  if (!read(0, header_size_, header_)) {
    log_err(LOGC_NONE, "cannot read header from boot partition\n");
    return kUnreadable;
  }
  if (!is_android_boot_image_header(header_)) {
    log_err(LOGC_NONE, "bad boot image magic\n");
    return kUnreadable;
  }
  if (header_->header_version >= 3) return "zImage flashing supported only for boot images v2 and less";
  if (header_->second_size) return "moving second stage is not supported yet";
  return header_->page_size && header_->page_size % partition_.unit() == 0 ? nullptr : kUnreadable;
}

// Everything after the kernel moves in one piece.
const char *KernelUpdate::plan() {
  u32 version = header_->header_version, page = header_->page_size;
  u64 old_kernel = paged(header_->kernel_size), new_kernel = paged(kernel_.size);
  moved_size_ = paged(header_->ramdisk_size);
  if (version >= 1) moved_size_ += paged(header_->recovery_dtbo_size);
  if (version >= 2) moved_size_ += paged(header_->dtb_size);
  moved_from_ = page + old_kernel;
  moved_to_ = page + new_kernel;
  if (moved_to_ + moved_size_ > partition_.size()) return "too large for partition";

  bool readable = moved_from_ + moved_size_ <= partition_.size() && moved_size_ <= free_ram_at(ulong(moved_)) &&
                  read(moved_from_, moved_size_, moved_);
  if (!readable) return "cannot read ramdisk from boot partition";
  if (version >= 1 && header_->recovery_dtbo_size)
    header_->recovery_dtbo_offset = header_->recovery_dtbo_offset + new_kernel - old_kernel;
  header_->kernel_size = kernel_.size;
  return nullptr;
}

const char *KernelUpdate::write() {
  if (partition_.write(0, bytes_at(header_, header_size_))) return "cannot write back boot image header";
  if (partition_.write(header_->page_size, kernel_.bytes())) return "cannot write new kernel";
  if (partition_.write(moved_to_, bytes_at(moved_, moved_size_))) return "cannot write back original ramdisk";
  return nullptr;
}

const char *KernelUpdate::run() {
  if (const char *failure = read_header()) return failure;
  if (const char *failure = plan()) return failure;
  return write();
}

const char *update(blk_desc *dev, const Download &kernel) {
  puts("Flashing zImage\n");
  disk_partition partition;
  if (part_get_info_by_name(dev, "boot", &partition) < 0) return "cannot find boot partition";
  return KernelUpdate{{dev, partition}, kernel}.run();
}

}  // namespace

void fb_mmc_update_zimage(blk_desc *dev, const Download &kernel, char *response) {
  if (const char *failure = update(dev, kernel)) {
    log_err(LOGC_NONE, "%s\n", failure);
    fastboot_fail(failure, response);
    return;
  }
  puts("........ zImage was updated in boot partition\n");
  fastboot_okay(nullptr, response);
}

}  // namespace tarn
