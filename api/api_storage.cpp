// Storage devices for standalone programs, which enumerate them one by one and then refer to them by an opaque cookie.
// A cookie is compared with the existing devices before it is used.

#include "api_private.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"

namespace tarn {
namespace {

enum StorageKind { ENUM_IDE, ENUM_USB, ENUM_SCSI, ENUM_MMC, ENUM_SATA, ENUM_MAX };

struct stor_spec {
  int max_dev;
  bool enum_started, enum_ended;
  int type;
  const char *name;  // null: not available to programs
};
stor_spec specs[ENUM_MAX];

blk_desc *usable_device(const stor_spec &spec, int index) {
  blk_desc *desc = blk_get_dev(spec.name, index);
  return desc && desc->type != DEV_TYPE_UNKNOWN ? desc : nullptr;
}

// Returns the index of a device among those of its kind, -1 if it isn't one of them.
int device_index(const stor_spec &spec, const void *cookie) {
  for (int i = 0; cookie && spec.name && i < spec.max_dev; i++) {
    if (blk_get_dev(spec.name, i) == cookie) return i;
  }
  return -1;
}

int kind_of(const void *cookie) {
  int kind = 0;
  while (kind < ENUM_MAX && device_index(specs[kind], cookie) < 0) kind++;
  return kind;
}

// Finds the next usable device of this kind after the one in `info`, and describes it there.
bool next_device(stor_spec &spec, device_info *info) {
  for (int i = device_index(spec, info->cookie) + 1; spec.name && i < spec.max_dev; i++) {
    blk_desc *desc = usable_device(spec, i);
    if (!desc) continue;
    info->cookie = desc;
    info->type = spec.type;
    info->stor = {.block_count = desc->lba, .block_size = desc->blksz};
    return true;
  }
  spec.enum_ended = true;
  return false;
}

blk_desc *valid_device(void *cookie) {
  int kind = kind_of(cookie);
  return kind < ENUM_MAX ? usable_device(specs[kind], device_index(specs[kind], cookie)) : nullptr;
}

ulong blocks_done(ulong result) { return long(result) < 0 ? 0 : result; }

}  // namespace

void dev_stor_init() {
  specs[ENUM_USB] = {.max_dev = 7, .type = DEV_TYP_STOR | DT_STOR_USB, .name = "usb"};
  specs[ENUM_MMC] = {.max_dev = 3, .type = DEV_TYP_STOR | DT_STOR_MMC, .name = "mmc"};
}

int dev_enum_storage(device_info *info) {
  if (!info->cookie) {
    for (stor_spec &spec : specs) spec.enum_started = spec.enum_ended = false;
  }
  int current = kind_of(info->cookie);
  for (int kind = 0; kind < ENUM_MAX; kind++) {
    stor_spec &spec = specs[kind];
    if (spec.enum_ended) continue;
    if (kind != current && spec.enum_started) {
      printf("ERROR @ %s(): ", "dev_enum_stor");
      printf("group%d - out of order iteration\n", kind);
      spec.enum_ended = true;
      continue;
    }
    spec.enum_started = true;
    if (next_device(spec, info)) return API_OK;
  }
  info->cookie = nullptr;
  return API_OK;
}

int dev_open_stor(void *cookie) { return valid_device(cookie) ? API_OK : API_ENODEV; }

ulong dev_read_stor(void *cookie, void *buffer, ulong count, ulong start) {
  blk_desc *desc = valid_device(cookie);
  return desc ? blocks_done(blk_dread(desc, start, count, buffer)) : 0;
}

ulong dev_write_stor(void *cookie, const void *buffer, ulong count, ulong start) {
  blk_desc *desc = valid_device(cookie);
  return desc ? blocks_done(blk_dwrite(desc, start, count, buffer)) : 0;
}

}  // namespace tarn
