// Alternates on flash memories. Bad blocks are skipped.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/mtd/mtd.h"
#include "drivers/mtd/mtd_partitions.h"
#include "lib/error_codes.h"
#include "storage/dfu/dfu_media.h"
#include "storage/place.h"

namespace tarn {
namespace {

storage::FlashArea area_of(const dfu_entity *dfu) {
  const mtd_internal_data &place = dfu->data.mtd;
  return {place.info, place.start, place.size, place.ubi ? storage::FlashArea::kUbi : storage::FlashArea::kPlain};
}

int size_of_flash(dfu_entity *dfu, u64 *size) { return *size = dfu->data.mtd.size, 0; }
s64 read_flash(dfu_entity *dfu, u64 offset, ByteSpan buffer) { return area_of(dfu).read(offset, buffer); }
int write_flash(dfu_entity *dfu, u64 offset, ByteView data) { return area_of(dfu).write(offset, data); }
// Completes an image. If it is one of UBI, the rest of the area is erased, because older UBI blocks there would damage
// it.
int flush_flash(dfu_entity *dfu) {
  // The image has been received completely: Ctrl-C must not interrupt this.
  const int former = disable_ctrlc(1);
  ScopeExit restore{[=] { disable_ctrlc(former); }};
  dfu_transfer &transfer = dfu->transfer;
  transfer.flushed = std::max(transfer.flushed, transfer.offset);
  return area_of(dfu).finish_step(&transfer.flushed);
}
int check_flash(dfu_entity *dfu, u64 size) { return area_of(dfu).begin(size); }
uint no_wait(dfu_entity *) { return 0; }
void release_flash(dfu_entity *dfu) { put_mtd_device(dfu->data.mtd.info); }

constexpr dfu_medium_ops flash_ops = {size_of_flash, read_flash,    write_flash, flush_flash,
                                      no_wait,       release_flash, check_flash};

int use_partition(mtd_internal_data *place, const char *text) {
  ulong wanted;
  if (strict_strtoul(text, 10, &wanted)) return -EINVAL;
  const mtd_info *partition = mtd_partition_by_number(place->info, wanted);
  if (!partition) {
    printf("No partition %lu in %s\n", wanted, place->info->name);
    return -ENODEV;
  }
  place->start = partition->offset;
  place->size = partition->size;
  return 0;
}

int find_window(mtd_internal_data *place, DfuArguments arguments) {
  if (arguments.empty()) return -EINVAL;
  const char *kind = arguments[0];
  if (!strcmp(kind, "raw")) {
    if (arguments.size() != 3 || strict_strtoul(arguments[1], 16, &place->start) ||
        strict_strtoul(arguments[2], 16, &place->size))
      return -EINVAL;
    return 0;
  }
  place->ubi = !strcmp(kind, "partubi");
  if (place->ubi || !strcmp(kind, "part")) return arguments.size() == 2 ? use_partition(place, arguments[1]) : -EINVAL;
  printf("%s: Memory layout (%s) not supported!\n", "dfu_fill_entity_mtd", kind);
  return -EINVAL;
}

// Limits the area to the chip's size: boards of a family share one list, but their chips differ in size.
int fit_window(mtd_internal_data *place) {
  const u64 end = place->info->size;
  place->start = std::min(place->start, end);
  place->size = std::min(place->size, end - place->start);
  const u32 block = place->info->erasesize;
  if (place->start % block) printf("Offset not aligned with a block (0x%x)\n", block);
  else if (place->size % block) printf("Size not aligned with a block (0x%x)\n", block);
  else return 0;
  return -EINVAL;
}

}  // namespace

int dfu_fill_entity_mtd(dfu_entity *dfu, const char *devstr, DfuArguments arguments) {
  mtd_probe_devices();
  mtd_info *flash = get_mtd_device_nm(devstr);
  if (is_error(flash)) return -ENODEV;
  mtd_internal_data *place = &dfu->data.mtd;
  *place = {.info = flash};
  int error = find_window(place, arguments);
  if (!error) error = fit_window(place);
  if (error) {
    put_mtd_device(flash);
    return error;
  }
  dfu->dev_type = DFU_DEV_MTD;
  dfu->layout = DFU_RAW_ADDR;
  dfu->max_buf_size = flash->erasesize;
  dfu->ops = &flash_ops;
  return 0;
}

}  // namespace tarn
