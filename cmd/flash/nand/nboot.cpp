// The "nboot" command: loads an image from raw NAND flash, and boots it if "autostart" is enabled.
#include <algorithm>
#include <cstring>
#include <optional>

#include "boot/bootm.h"
#include "boot/fit/fit.h"
#include "boot/image.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "drivers/mtd/mtdparts/mtdparts.h"
#include "drivers/mtd/nand/raw/nand.h"
#include "drivers/mtd/nand/raw/nand_util.h"
#include "env/env.h"
#include "lib/bytes.h"
#include "memory_map/ram.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

constexpr ulong kDefaultAddress = 0x89800000;

enum NbootStep : int {
  kStarted = 52,
  kWordsChecked = 53,
  kDeviceNamed = 54,
  kDeviceFound = 55,
  kFormatKnown = 57,
  kImageRead = 58,
  kSuffixChecked = 53,
  kFirstPageRead = 55,
  kFitChecked = 151,
  kFitRefused = 150,
};

bool record(NbootStep step, bool reached, const char *function) {
  (reached ? bootstage_mark_name : bootstage_error_name)(step, function);
  return reached;
}

class NandImage {
 public:
  NandImage(mtd_info *mtd, u64 offset, ulong address) : mtd_{mtd}, offset_{offset}, address_{address} {}

  bool load() {
    if (!record_load(kFirstPageRead, read(mtd_->writesize))) return false;
    u64 length = find_length();
    if (!record_load(kFormatKnown, length)) return false;
    if (!read(length)) return record_load(kImageRead, false);
    if (!is_fit_) return true;
    if (fit_check_format(data(), ~0ul)) {
      record_load(kFitRefused, false);
      puts("** Bad FIT image format\n");
      return false;
    }
    record_load(kFitChecked, true);
    fit_print_contents(data());
    return true;
  }

 private:
  static bool record_load(NbootStep step, bool reached) { return record(step, reached, "nand_load_image"); }
  const void *data() const { return reinterpret_cast<const void *>(address_); }

  // `length` comes from the image itself, and is untrusted.
  bool read(u64 length) {
    size_t size = length;
    if (length <= writable_memory_at(address_) &&
        !nand_read_skip_bad(mtd_, loff_t(offset_), &size, nullptr, loff_t(mtd_->size),
                            reinterpret_cast<u8 *>(address_)))
      return true;
    puts("** Read error\n");
    return false;
  }

  // Returns the length that the image's header gives, or 0 after printing a message if this isn't an image.
  u64 find_length() {
    switch (genimg_get_format(data())) {
      case IMAGE_FORMAT_LEGACY: {
        const auto *header = static_cast<const legacy_img_hdr *>(data());
        image_print_contents(header);
        return u64(header->ih_size) + sizeof *header;
      }
      case IMAGE_FORMAT_FIT: {
        constexpr size_t kTotalSize = 4;
        puts("Fit image detected...\n");
        is_fit_ = true;
        be32 size;
        memcpy(static_cast<void *>(&size), static_cast<const u8 *>(data()) + kTotalSize, sizeof size);
        return size;
      }
      default: puts("** Unknown image type\n"); return 0;
    }
  }

  mtd_info *mtd_;
  u64 offset_;
  ulong address_;
  bool is_fit_ = false;
};

int nand_load_image(mtd_info *mtd, u64 offset, ulong address, const char *command) {
  if (const char *suffix = strchr(command, '.')) {
    constexpr const char *kSuffixes[] = {".jffs2", ".e", ".i"};
    if (std::ranges::none_of(kSuffixes, [&](const char *known) { return !strcmp(suffix, known); })) {
      printf("Unknown nand load suffix '%s'\n", suffix);
      record(kSuffixChecked, false, "nand_load_image");
      return CMD_RET_FAILURE;
    }
  }
  printf("\nLoading from %s, offset 0x%lx\n", mtd->name, ulong(offset));
  if (!NandImage{mtd, offset, address}.load()) return CMD_RET_FAILURE;
  image_load_addr = address;
  return bootm_maybe_autostart();
}

bool mark(NbootStep step, bool reached) { return record(step, reached, "do_nandboot"); }

mtd_info *find_device(int number) {
  mtd_info *mtd = get_nand_dev_by_index(number);
  if (!mtd) printf("\n** Device %d not available\n", number);
  return mark(kDeviceFound, mtd) ? mtd : nullptr;
}

// Returns the command's result, or nothing if the operands don't name a partition.
std::optional<int> boot_partition(int argc, char *const argv[]) {
  if (argc < 2) return {};
  const char *name = argv[argc == 2 ? 1 : 2];
  u64 number;
  mtd_device *device;
  part_info *part;
  u8 part_number;
  if (parse_ulong(name, 16, &number) || mtdparts_init() || find_dev_and_part(name, &device, &part_number, &part))
    return {};
  if (device->id->type != MTD_DEV_ID_NAND) {
    puts("Not a NAND device\n");
    return CMD_RET_FAILURE;
  }
  if (argc > 3) {
    mark(kWordsChecked, false);
    return CMD_RET_USAGE;
  }
  Numbers numbers{argc, argv};
  ulong address = argc == 3 ? numbers.hex(1) : kDefaultAddress;
  if (numbers.refused()) return CMD_RET_FAILURE;
  mtd_info *mtd = find_device(device->id->num);
  return mtd ? nand_load_image(mtd, part->offset, address, argv[0]) : CMD_RET_FAILURE;
}

int do_nandboot(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (auto result = boot_partition(argc, argv)) return *result;
  mark(kStarted, true);
  if (!mark(kWordsChecked, argc <= 4)) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  ulong address = numbers.hex(1, kDefaultAddress);
  u64 offset = numbers.hex(3);
  numbers.hex(2);
  if (numbers.refused()) return CMD_RET_FAILURE;
  const char *device = argc > 2 ? argv[2] : env_get("bootdevice");
  if (!device) puts("\n** No boot device **\n");
  if (!mark(kDeviceNamed, device)) return CMD_RET_FAILURE;
  mtd_info *mtd = find_device(int(leading_hex(device)));  // "bootdevice" may also contain a partition: "0:3"
  return mtd ? nand_load_image(mtd, offset, address, argv[0]) : CMD_RET_FAILURE;
}

}  // namespace

COMMAND(nboot) = {
    .name = "nboot",
    .maxargs = 4,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_nandboot,
    .usage = "boot from NAND device",
    .help = "[partition] | [[[loadAddr] dev] offset]",
};

}  // namespace tarn
