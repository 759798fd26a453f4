// See disk_commands.h.
#include "disk_commands.h"

#include <cstring>
#include <iterator>

#include "arch/arm/cpu/armv8/cpu.h"
#include "boot/bootm.h"
#include "boot/fit/fit.h"
#include "boot/image.h"
#include "cmd/memory_operand.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "drivers/block/block_buffer.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "lib/bytes.h"
#include "memory_map/ram.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// --- The commands of one interface ---

int show_current(uclass_id id, int devnum) {
  if (!blk_print_device_num(id, devnum)) return CMD_RET_SUCCESS;
  printf("\nno %s devices available\n", blk_get_uclass_name(id));
  return CMD_RET_FAILURE;
}

int list_tables(uclass_id id) {
  if (blk_list_part(id)) printf("\nno %s partition table available\n", blk_get_uclass_name(id));
  return CMD_RET_SUCCESS;
}

int select_device(uclass_id id, int devnum, int *current) {
  if (blk_show_device(id, devnum)) return CMD_RET_FAILURE;
  *current = devnum;
  printf("... is now current device\n");
  return CMD_RET_SUCCESS;
}

int print_table(uclass_id id, int devnum) {
  if (!blk_print_part_devnum(id, devnum)) return CMD_RET_SUCCESS;
  printf("\n%s device %d not available\n", blk_get_uclass_name(id), devnum);
  return CMD_RET_FAILURE;
}

bool check_buffer(bool write, uclass_id id, int devnum, ulong address, ulong count) {
  const blk_desc *desc = blk_get_devnum_by_uclass_id(id, devnum);
  ulong bytes;
  if (!desc) return true;  // the transfer reports this
  if (__builtin_mul_overflow(count, desc->blksz, &bytes)) bytes = ~0ul;
  return (write ? check_memory : check_target)(address, bytes);
}

int transfer(bool write, char *const argv[], uclass_id id, int devnum) {
  Numbers numbers{3, argv};
  ulong address = numbers.hex(0), count = numbers.hex(2);
  lbaint_t block = numbers.hex(1);
  if (numbers.refused() || !check_buffer(write, id, devnum, address, count)) return CMD_RET_FAILURE;
  void *buffer = reinterpret_cast<void *>(address);
  printf("\n%s %s: device %d block # %llu, count %lu ... ", blk_get_uclass_name(id), write ? "write" : "read", devnum,
         block, count);
  ulong done =
      write ? blk_write_devnum(id, devnum, block, count, buffer) : blk_read_devnum(id, devnum, block, count, buffer);
  if (blk_desc *desc = write ? blk_get_devnum_by_uclass_id(id, devnum) : nullptr) part_changed(desc, block, count);
  printf("%ld blocks %s: %s\n", done, write ? "written" : "read", done == count ? "OK" : "ERROR");
  return done == count ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
}

// --- Images in a partition without a file system ---

constexpr ulong kDefaultAddress = 0x89800000;

enum DiskbootStep : int {
  kStarted = 41,
  kAddressKnown = 42,
  kPartitionFound = 46,
  kFirstBlockRead = 48,
  kFormatKnown = 49,
  kHeaderChecked = 50,
  kImageRead = 51,
  kFitRead = 140,
  kFitChecked = 141,
};

// Records that the step was reached, or that it failed.
bool record(DiskbootStep step, bool reached) {
  (reached ? bootstage_mark_name : bootstage_error_name)(step, "common_diskboot");
  return reached;
}

class RawImage {
 public:
  RawImage(blk_desc *desc, const disk_partition &info, int part, ulong address)
      : desc_{desc}, info_{info}, part_{part}, address_{address} {}

  bool load() {
    if (!record(kFirstBlockRead, read(0, 1))) return false;
    u64 length = find_length();
    if (!length) return false;
    blocks_ = (length + desc_->blksz - 1) / desc_->blksz;
    if (!record(kImageRead, read(1, blocks_ - 1))) return false;
    flush_cache(address_, blocks_ * desc_->blksz);
    if (!is_fit_) return true;
    bool good = !fit_check_format(data(), length);
    if (!good) printf("** Bad FIT image format\n");
    return record(kFitChecked, good);
  }

 private:
  const void *data() const { return reinterpret_cast<const void *>(address_); }

  // The length comes from the image itself and is untrusted, so the target of each part is checked.
  bool read(lbaint_t first, lbaint_t count) {
    if (!count) return true;
    ulong start = address_ + first * desc_->blksz, bytes = count * desc_->blksz;
    if (!check_target(start, bytes)) return false;
    if (blk_dread(desc_, info_.start + first, count, reinterpret_cast<void *>(start)) == count) return true;
    printf("** Read error on %d:%d\n", desc_->devnum, part_);
    return false;
  }

  // Returns the length that the image's header gives, or 0 after printing a message if this isn't a valid image.
  u64 find_length() {
    switch (genimg_get_format(data())) {
      case IMAGE_FORMAT_LEGACY: {
        const auto *header = static_cast<const legacy_img_hdr *>(data());
        record(kFormatKnown, true);
        if (!record(kHeaderChecked, image_check_hcrc(header))) {
          printf("\n** Bad Header Checksum **\n");
          return 0;
        }
        image_print_contents(header);
        return u64(header->ih_size) + sizeof *header;
      }
      case IMAGE_FORMAT_FIT: {
        constexpr size_t kTotalSize = 4;
        record(kFitRead, true);
        printf("Fit image detected...\n");
        is_fit_ = true;
        be32 size;
        memcpy(static_cast<void *>(&size), static_cast<const u8 *>(data()) + kTotalSize, sizeof size);
        return size;
      }
      default:
        record(kFormatKnown, false);
        printf("** Unknown image type\n");
        return 0;
    }
  }

  blk_desc *desc_;
  const disk_partition &info_;
  int part_;
  ulong address_;
  lbaint_t blocks_ = 0;
  bool is_fit_ = false;
};

}  // namespace

int blk_common_cmd(int argc, char *const argv[], uclass_id id, int *cur_devnump) {
  auto begins = [&](const char *word) { return argc > 1 && !strncmp(argv[1], word, strlen(word)); };
  if (argc == 2) {
    if (begins("inf")) return blk_list_devices(id), CMD_RET_SUCCESS;
    if (begins("dev")) return show_current(id, *cur_devnump);
    if (begins("part")) return list_tables(id);
  } else if (argc == 3) {
    bool selects = begins("dev");
    if (!selects && !begins("part")) return CMD_RET_USAGE;
    Numbers numbers{argc, argv};
    int devnum = numbers.decimal(2);
    if (numbers.refused()) return CMD_RET_FAILURE;
    return selects ? select_device(id, devnum, cur_devnump) : print_table(id, devnum);
  } else if (argc == 5) {
    bool write = !strcmp(argv[1], "write");
    if (write || !strcmp(argv[1], "read")) return transfer(write, argv + 2, id, *cur_devnump);
  }
  return CMD_RET_USAGE;
}

int common_diskboot(const char *intf, int argc, char *const argv[]) {
  if (!record(kStarted, argc <= 3)) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  ulong address = numbers.hex(1, kDefaultAddress);
  if (numbers.refused()) return CMD_RET_FAILURE;
  record(kAddressKnown, true);

  blk_desc *desc;
  disk_partition info;
  int part = blk_get_device_part_str(intf, argc > 2 ? argv[2] : nullptr, &desc, &info, 1);
  if (!record(kPartitionFound, part >= 0)) return CMD_RET_FAILURE;
  printf("\nLoading from %s device %d, partition %d: Name: %.32s  Type: %.32s\n", intf, desc->devnum, part, info.name,
         info.type);

  if (!RawImage{desc, info, part, address}.load()) return CMD_RET_FAILURE;
  image_load_addr = address;
  return bootm_maybe_autostart();
}

}  // namespace tarn
