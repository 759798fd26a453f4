// The current device, and operations on whole volumes by name.
#include "drivers/mtd/ubi/ubi.h"

#include <algorithm>
#include <cstring>

#include "common/events/event.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "drivers/mtd/mtd_partitions.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "ubi_device.h"

namespace tarn {
namespace {

ubi_device *current;

// Detaches UBI when other code changes its partition. Its records would be outdated, and it would soon overwrite the
// new data.
int let_go(void *, event *event) {
  const event_flash_change &change = event->data.flash_change;
  if (UbiOwnChange::is_going_on || !current) return 0;
  const mtd_info *mtd = current->mtd;
  mtd_place own = mtd_place_of(mtd);
  if (own.flash != change.flash || change.offset >= own.offset + mtd->size) return 0;
  if (change.offset + change.length <= own.offset) return 0;
  printf("Detaching UBI from %s, which is being changed!\n", mtd->name);
  return ubi_detach();
}
EVENT_LISTENER(EVT_FLASH_CHANGES, let_go);

int attach(mtd_info *mtd, const char *parameter) {
  mtd_dev_param param;
  if (int err = ubi_mtd_param_parse(mtd->name, parameter, &param)) return err;
  int ubi_num = ubi_attach_mtd_dev(mtd, param.ubi_num, param.vid_hdr_offs, param.max_beb_per1024);
  if (ubi_num < 0) {
    log_err(LOGC_NONE, "UBI error: cannot attach mtd%d\n", mtd->index);
    log_err(LOGC_NONE, "UBI error: cannot initialize UBI, error %d\n", ubi_num);
    return ubi_num;
  }
  current = ubi_get_device(ubi_num);
  ubi_put_device(current);
  return 0;
}

int attach_or_complain(mtd_info *mtd, const char *vid_header_offset) {
  int err = attach(mtd, vid_header_offset);
  if (!err) return 0;
  put_mtd_device(mtd);
  printf("UBI init error %d\n", -err);
  printf("Please check, if the correct MTD partition is used (size big enough?)\n");
  return -err;
}

// Unmounts the file system if it uses the volume, which is about to change. Returns -EBUSY if the volume is still open.
int dismiss_clients(const ubi_volume *vol) {
  if (vol->ref_count && ubi_unmount) ubi_unmount();
  return vol->ref_count ? -EBUSY : 0;
}

int remove_volume(ubi_volume *vol) {
  ubi_device *ubi = vol->ubi;
  if (ubi->ro_mode) {
    printf("It's read-only mode\n");
    return EROFS;
  }
  if (int err = dismiss_clients(vol)) return -err;
  if (int err = ubi_change_vtbl_record(ubi, vol->vol_id, nullptr)) {
    printf("Error changing Vol tabel record err=%x\n", err);
    return -err;
  }
  for (int lnum = 0; lnum < vol->reserved_pebs; lnum++) {
    if (int err = ubi_eba_unmap_leb(ubi, vol, lnum)) return -err;
  }
  return 0;
}

}  // namespace

int (*ubi_unmount)();

ubi_device *ubi_current_device() { return current; }

int ubi_part(const char *part_name, const char *vid_header_offset) {
  if (current && !strcmp(current->mtd->name, part_name)) {
    printf("UBI partition '%s' already selected\n", part_name);
    return 0;
  }
  ubi_detach();
  mtd_probe_devices();
  mtd_info *mtd = get_mtd_device_nm(part_name);
  if (is_error(mtd)) {
    printf("Partition %s not found!\n", part_name);
    return 1;
  }
  return attach_or_complain(mtd, vid_header_offset);
}

int ubi_part_on(mtd_info *mtd, int vid_header_offset) {
  if (current && current->mtd == mtd) return 0;
  ubi_detach();
  mtd = get_mtd_device(mtd, -1);
  char offset[12];
  snprintf(offset, sizeof offset, "%d", vid_header_offset);
  return is_error(mtd) ? ENODEV : attach_or_complain(mtd, offset);
}

int ubi_detach() {
  if (ubi_unmount) ubi_unmount();
  if (current) (void)ubi_detach_mtd_dev(current->ubi_num, true);  // it is attached, so it can be detached
  current = nullptr;
  return 0;
}

ubi_volume *ubi_find_volume(const char *volume) {
  for (int id = 0; current && id < current->vtbl_slots; id++) {
    ubi_volume *vol = current->volumes[id];
    if (vol && !strcmp(vol->name, volume)) return vol;
  }
  printf("Volume %s not found!\n", volume);
  return nullptr;
}

int ubi_volume_read(const char *volume, void *buf, size_t size) {
  ubi_volume *vol = ubi_find_volume(volume);
  if (!vol) return ENODEV;
  if (vol->updating) {
    printf("updating");
    return EBUSY;
  }
  if (vol->upd_marker) {
    printf("damaged volume, update marker is set");
    return EBADF;
  }
  if (!vol->used_bytes && vol->corrupted) {
    printf("read from corrupted volume %d\n", vol->vol_id);
    return EIO;  // parts of it are missing, so its size is unknown
  }
  if (!vol->used_bytes) return 0;
  if (!size) {
    printf("No size specified -> Using max size (%lld)\n", vol->used_bytes);
    size = size_t(vol->used_bytes);
  }
  printf("Read %zu bytes from volume %s to %p\n", size, volume, buf);
  if (vol->corrupted) printf("read from corrupted volume %d", vol->vol_id);

  size = std::min(size, size_t(vol->used_bytes));
  auto *to = static_cast<u8 *>(buf);
  size_t left = size;
  u64 behind = u64(vol->used_bytes);  // bytes from this LEB to the end of the volume
  // Don't check a volume that is known to be damaged: partial data is still useful.
  bool check = !vol->corrupted && !vol->skip_check;
  for (int lnum = 0; left; lnum++, behind -= std::min(behind, u64(vol->usable_leb_size))) {
    schedule();
    size_t length = std::min(left, size_t(vol->usable_leb_size));
    bool whole = length == std::min(behind, u64(vol->usable_leb_size));  // the checksum covers all data of the LEB
    if (int err = ubi_eba_read_leb(vol->ubi, vol, lnum, to, 0, int(length), check && whole)) {
      printf("read err %x\n", err);
      return -err;
    }
    to += length;
    left -= length;
  }
  env_set_hex("filesize", size);
  return 0;
}

int ubi_volume_begin_write(const char *volume, const void *buf, size_t size, size_t full_size) {
  ubi_volume *vol = ubi_find_volume(volume);
  if (!vol) return ENODEV;
  u64 capacity = u64(vol->usable_leb_size) * u64(vol->reserved_pebs);
  if (size > capacity || full_size > capacity) {
    printf("size > volume size! Aborting!\n");
    return EINVAL;
  }
  int err = dismiss_clients(vol);
  if (!err) err = ubi_start_update(vol->ubi, vol, s64(full_size));
  if (err < 0) {
    printf("Cannot start volume update\n");
    return -err;
  }
  return full_size ? ubi_volume_continue_write(volume, buf, size) : 0;
}

int ubi_volume_continue_write(const char *volume, const void *buf, size_t size) {
  ubi_volume *vol = ubi_find_volume(volume);
  if (!vol) return ENODEV;
  s64 taken = ubi_more_update_data(vol->ubi, vol, buf, s64(size));
  if (taken < 0) {
    printf("Couldnt or partially wrote data\n");
    return int(-taken);
  }
  if (!taken) return 0;
  int err = ubi_check_volume(vol->ubi, vol->vol_id);
  if (err < 0) return -err;
  vol->checked = true;
  if (!err) return 0;
  vol->corrupted = true;
  printf("Couldnt or partially wrote data\n");
  return EIO;
}

int ubi_volume_write(const char *volume, const void *buf, size_t size) {
  return ubi_volume_begin_write(volume, buf, size, size);
}

int ubi_remove_vol(const char *volume) {
  ubi_volume *vol = ubi_find_volume(volume);
  if (!vol) return ENODEV;
  ubi_device *ubi = vol->ubi;
  printf("Remove UBI volume %s (id %d)\n", vol->name, vol->vol_id);
  if (int err = remove_volume(vol)) {
    ubi_err(ubi, "ubi_remove_vol", "cannot remove volume %s, error %d\n", vol->name, err);
    return err;
  }
  ubi->volumes[vol->vol_id] = nullptr;
  ubi->vol_count--;
  ubi->rsvd_pebs -= vol->reserved_pebs;
  ubi->avail_pebs += vol->reserved_pebs;
  ubi_free_volume(vol);
  if (int added = ubi_update_reserved(ubi)) printf("UBI: reserve more %d PEBs\n", added);
  return 0;
}

int ubi_set_skip_check(const char *volume, bool skip_check) {
  ubi_volume *vol = ubi_find_volume(volume);
  if (!vol) return ENODEV;
  printf("%sing skip_check on volume %s\n", skip_check ? "Sett" : "Clear", vol->name);
  ubi_vtbl_record record = vol->ubi->vtbl[vol->vol_id];
  if (skip_check) record.flags |= UBI_VTBL_SKIP_CRC_CHECK_FLG;
  else record.flags &= u8(~UBI_VTBL_SKIP_CRC_CHECK_FLG);
  vol->skip_check = skip_check;
  return ubi_change_vtbl_record(vol->ubi, vol->vol_id, &record);
}

}  // namespace tarn
