// Alternates on SD and eMMC cards: ranges of blocks, partitions, files, and scripts to run.
#include <cstring>

#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/mmc/mmc.h"
#include "fs/fs.h"
#include "lib/error_codes.h"
#include "shell/cli.h"
#include "storage/dfu/dfu_media.h"
#include "storage/place.h"

namespace tarn {
namespace {

// --- Blocks ---

int with_blocks(dfu_entity *dfu, auto use) {
  const mmc_internal_data &place = dfu->data.mmc;
  mmc *card = find_mmc_device(place.dev_num);
  if (!card) {
    log_err(UCLASS_MMC, "Device MMC %d - not found!", place.dev_num);
    return -ENODEV;
  }
  blk_desc *area = blk_area(mmc_get_blk_desc(card), place.hw_partition);
  return area ? use(storage::DiskArea{area, place.lba_start, place.lba_size}) : -ENODEV;
}

int reported(int error) {
  if (error == -ENOSPC) {
    printf("Request would exceed designated area!\n");
    return -EINVAL;
  }
  if (error < 0) log_err(UCLASS_MMC, "MMC operation failed");
  return error < 0 ? -EIO : error;
}

int size_of_blocks(dfu_entity *dfu, u64 *size) {
  return with_blocks(dfu, [=](const storage::DiskArea &area) { return *size = area.size(), 0; });
}
s64 read_blocks(dfu_entity *dfu, u64 offset, ByteSpan buffer) {
  return reported(with_blocks(dfu, [=](storage::DiskArea area) { return int(area.read(offset, buffer)); }));
}
int write_blocks(dfu_entity *dfu, u64 offset, ByteView data) {
  return reported(with_blocks(dfu, [=](storage::DiskArea area) { return area.write(offset, data); }));
}
int finish_blocks(dfu_entity *dfu) {
  return with_blocks(dfu, [=](storage::DiskArea area) { return area.finish(dfu->transfer.offset); });
}
int check_blocks(dfu_entity *dfu, u64 size) {
  return reported(with_blocks(dfu, [=](storage::DiskArea area) {
    const blk_desc &device = *area.device();
    // The area may end behind the card: boards of a family share one list, but their cards differ in size.
    if (area.begin(size) || area.start() + (size + device.blksz - 1) / device.blksz > device.lba) return -ENOSPC;
    const bool has_partition_table = !device.hwpart && area.start() <= 1;
    return has_partition_table ? kDfuChangesPlaces : 0;
  }));
}
constexpr dfu_medium_ops block_ops = {size_of_blocks, read_blocks, write_blocks, finish_blocks,
                                      nullptr,        nullptr,     check_blocks};

// --- Files ---

// The file that is being written. It buffers data, so it must exist until the end of the transfer.
storage::File *open_file;

void close_file() { ObjectPtr<storage::File>{std::exchange(open_file, nullptr)}; }

storage::File file_of(dfu_entity *dfu) {
  return {"mmc", dfu->data.mmc.device, dfu->name, dfu->layout == DFU_FS_FAT ? FS_TYPE_FAT : FS_TYPE_EXT};
}

int complain(const char *operation, int error) {
  if (error) printf("dfu: %s error!\n", error == -ENODEV ? "fs_set_blk_dev" : operation);
  return error;
}

int size_of_file(dfu_entity *dfu, u64 *size) {
  const storage::File file = file_of(dfu);
  *size = file.size();
  return *size || file.exists() ? 0 : complain("fs_size", -ENOENT);
}
s64 read_file(dfu_entity *dfu, u64 offset, ByteSpan buffer) {
  s64 length = file_of(dfu).read(offset, buffer);
  return length < 0 ? complain("fs_read", int(length)) : length;
}
int write_file(dfu_entity *dfu, u64 offset, ByteView data) {
  if (!offset) {
    close_file();
    void *memory = calloc(1, sizeof(storage::File));
    if (!memory) return -ENOMEM;
    open_file = new (memory) storage::File{file_of(dfu)};
  }
  return open_file ? complain("fs_write", open_file->write(offset, data)) : -EINVAL;
}
int flush_file(dfu_entity *dfu) {
  if (!open_file) return 0;
  int error = complain("fs_write", open_file->finish(dfu->transfer.offset));
  close_file();
  return error;
}
void free_file(dfu_entity *) { close_file(); }
constexpr dfu_medium_ops file_ops = {size_of_file, read_file, write_file, flush_file, nullptr, free_file};

// --- Write-only alternates ---

int nothing_to_read(dfu_entity *, u64 *size) { return *size = 0, 0; }
s64 refuse_reading(dfu_entity *dfu, u64, ByteSpan) {
  printf("%s: Layout (%s) not (yet) supported!\n", "dfu_read_medium_mmc", dfu_get_layout(dfu->layout));
  return -1;
}

int drop(dfu_entity *, u64, ByteView) { return 0; }
constexpr dfu_medium_ops skip_ops = {nothing_to_read, refuse_reading, drop};

int run_script(dfu_entity *, u64, ByteView data) {
  // The script's commands may use DFU themselves, so the current list and state are put aside.
  ScopeExit restore{[outer = std::exchange(dfu_current, {})] {
    dfu_free_entities();
    dfu_current = outer;
  }};
  return run_command_list(reinterpret_cast<const char *>(data.data()), int(data.size()), 0);
}
int script_may_have_changed_the_list(dfu_entity *) {
  dfu_reinit_needed = true;
  return 0;
}
constexpr dfu_medium_ops script_ops = {nothing_to_read, refuse_reading, run_script, script_may_have_changed_the_list};

// --- Filling an alternate ---

constexpr struct {
  const char *word;
  dfu_layout layout;
  const dfu_medium_ops *ops;
} kKinds[] = {
    {"raw", DFU_RAW_ADDR, &block_ops}, {"part", DFU_RAW_ADDR, &block_ops}, {"fat", DFU_FS_FAT, &file_ops},
    {"ext4", DFU_FS_EXT4, &file_ops},  {"skip", DFU_SKIP, &skip_ops},      {"script", DFU_SCRIPT, &script_ops},
};

bool read_number(const char *text, long *number) {
  const bool negative = *text == '-';
  ulong value;
  if (strict_strtoul(text + negative, 0, &value)) return false;
  *number = long(negative ? -value : value);
  return true;
}

// Reads the optional hardware partition: "mmcpart 1" or, after a partition, "offset 1".
int read_hardware_partition(DfuArguments arguments, const char *word, mmc_internal_data *place) {
  long number;
  if (arguments.size() == 3) return 0;
  if (arguments.size() != 5 || strcmp(arguments[3], word) || !read_number(arguments[4], &number)) {
    log_err(UCLASS_MMC, "DFU mmc raw accept 'mmcpart <partnum>' option.\n");
    return -EINVAL;
  }
  place->hw_partition = int(number);
  return 0;
}

int find_partition(mmc *card, int dev, int part, mmc_internal_data *place) {
  blk_desc *disk = mmc_get_blk_desc(card);
  place->hw_partition = 0;  // the partitions are those of the main area
  disk_partition info;
  if (part_get_info(disk, part, &info)) {
    log_err(UCLASS_MMC, "Couldn't find part #%d on mmc device #%d\n", part, dev);
    return -ENODEV;
  }
  place->lba_start = info.start;
  place->lba_size = info.size;
  return 0;
}

int find_card(int number, mmc **card) {
  *card = find_mmc_device(number);
  if (!*card) {
    log_err(UCLASS_MMC, "Couldn't find MMC device no. %d.\n", number);
    return -ENODEV;
  }
  if (!init_mmc_device(number, false)) {
    log_err(UCLASS_MMC, "Couldn't init MMC device.\n");
    return -ENODEV;
  }
  return 0;
}

int fill_place(dfu_entity *dfu, mmc *card, DfuArguments arguments, long first, long second) {
  mmc_internal_data *place = &dfu->data.mmc;
  if (!strcmp(arguments[0], "raw")) {
    if (first < 0 || second < 0) return -EINVAL;
    place->lba_start = u64(first);
    place->lba_size = u64(second);
    return read_hardware_partition(arguments, "mmcpart", place);
  }
  int dev = first == -1 ? place->dev_num : int(first);
  snprintf(place->device, sizeof place->device, "%x:%x", dev, int(second));
  if (strcmp(arguments[0], "part")) return 0;
  if (int error = find_partition(card, dev, int(second), place)) return error;
  return read_hardware_partition(arguments, "offset", place);
}

}  // namespace

int dfu_fill_entity_mmc(dfu_entity *dfu, const char *devstr, DfuArguments arguments) {
  long number, first, second;
  if (arguments.size() < 3) {
    log_err(UCLASS_MMC, "The number of parameters are not enough.\n");
    return -EINVAL;
  }
  if (!read_number(devstr, &number) || !read_number(arguments[1], &first) || !read_number(arguments[2], &second))
    return -EINVAL;
  mmc *card;
  if (int error = find_card(int(number), &card)) return error;
  dfu->dev_type = DFU_DEV_MMC;
  // Raw blocks are in the hardware partition that the user selected last, unless the description names another one.
  dfu->data.mmc = {.dev_num = int(number), .hw_partition = mmc_get_blk_desc(card)->selected_hwpart};
  for (const auto &kind : kKinds) {
    if (strcmp(kind.word, arguments[0])) continue;
    dfu->layout = kind.layout;
    dfu->ops = kind.ops;
    return fill_place(dfu, card, arguments, first, second);
  }
  log_err(UCLASS_MMC, "Memory layout (%s) not supported!\n", arguments[0]);
  return -ENODEV;
}

}  // namespace tarn
