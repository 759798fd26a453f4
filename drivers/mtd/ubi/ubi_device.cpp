// UBI devices: attaching and detaching a flash partition.
#include "ubi_device.h"

#include <algorithm>
#include <bit>

#include "common/text/format.h"
#include "drivers/mtd/mtd_partitions.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Turns an MTD partition into a numbered UBI device and takes it down again. ubi_attach_mtd_dev
// chooses a number, then attach() derives the layout from the flash geometry, scans the flash,
// lets a marked volume grow and starts the queued work. Each of these steps uses what the one
// before has stored in the zeroed device record. The device enters the table only when all have
// succeeded; otherwise release() frees what exists so far. Users count their references with
// ubi_get_device and ubi_put_device, and ubi_detach_mtd_dev refuses to remove a device in use
// unless forced.
constexpr int kDefaultBadPer1024 = 20, kMostBadPer1024 = 768;
constexpr int kHeaderSize = 64;

// The index is the device number, and null marks a free one.
ubi_device *ubi_devices[UBI_MAX_DEVICES];

// The sign is tested first because the lowest negative int, seen as unsigned, also has a single
// bit.
bool is_power_of_two(int value) { return value > 0 && std::has_single_bit(u32(value)); }

// Counts the PEBs of the whole chip instead of the partition, as all bad ones might lie in this
// partition. Rounds up: 1000 PEBs at 20 per 1024 give 21023 / 1024 = 20, not 19.
int expected_bad_pebs(const mtd_info *mtd, int max_beb_per1024) {
  u64 device_pebs = mtd_div_by_eb(mtd_get_device_size(mtd), mtd);
  return int((device_pebs * u32(max_beb_per1024) + 1023) / 1024);
}

// Calculates where the headers and the data are in a PEB.
int place_headers(ubi_device *ubi, int vid_hdr_offset, const char *caller) {
  int unit = ubi->hdrs_min_io_size;
  // Without a given offset, the VID header follows in the next unit. For units of 512 bytes and
  // pages of 2048, it is at 512, and the data start at 576 rounded up, 2048. If the unit is 2048
  // too, they are at 2048 and 4096.
  ubi->ec_hdr_alsize = ubi->vid_hdr_alsize = align_up(kHeaderSize, unit);
  ubi->vid_hdr_offset = vid_hdr_offset ? vid_hdr_offset : ubi->ec_hdr_alsize;
  // I/O starts at a unit boundary, so a header at 2112 with units of 2048 is accessed at 2048,
  // with a shift of 64 in the buffer.
  ubi->vid_hdr_aloffset = align_down(ubi->vid_hdr_offset, unit);
  ubi->vid_hdr_shift = ubi->vid_hdr_offset - ubi->vid_hdr_aloffset;
  s64 leb_start = align_up(s64(ubi->vid_hdr_offset) + kHeaderSize, s64(ubi->min_io_size));
  if (ubi->vid_hdr_shift % 4) {
    ubi_err(ubi, caller, "unaligned VID header shift %d\n", ubi->vid_hdr_shift);
    return -EINVAL;
  }
  // The VID header must not overlap the EC header before it, nor cross the end of its unit,
  // because the buffer holds just one. With units of 512, a shift of 448 is the last that fits.
  bool header_fits = ubi->vid_hdr_offset >= kHeaderSize && ubi->vid_hdr_shift + kHeaderSize <= ubi->vid_hdr_alsize;
  if (!header_fits || leb_start > ubi->peb_size - kHeaderSize) {
    ubi_err(ubi, caller, "bad VID header (%d) or data offsets (%d)\n", ubi->vid_hdr_offset, int(leb_start));
    return -EINVAL;
  }
  ubi->leb_start = int(leb_start);
  ubi->leb_size = ubi->peb_size - ubi->leb_start;
  return 0;
}

// Sets the geometry before place_headers, which calculates with the PEB size and both I/O units.
int io_init(ubi_device *ubi, int vid_hdr_offset, int max_beb_per1024) {
  const mtd_info *mtd = ubi->mtd;
  if (mtd->numeraseregions) {
    ubi_err(ubi, "io_init", "multiple regions, not implemented\n");
    return -EINVAL;
  }
  if (vid_hdr_offset < 0) return -EINVAL;
  ubi->peb_size = int(mtd->erasesize);
  ubi->peb_count = int(mtd_div_by_eb(mtd->size, mtd));
  ubi->flash_size = s64(mtd->size);
  if (mtd_has_bad_blocks(mtd)) {
    ubi->bad_allowed = true;
    ubi->bad_peb_limit = expected_bad_pebs(mtd, max_beb_per1024);
  }
  ubi->nor_flash = mtd->type == MTD_NORFLASH;
  ubi->min_io_size = int(mtd->writesize);
  ubi->hdrs_min_io_size = int(mtd->writesize >> mtd->subpage_sft);
  if (!is_power_of_two(ubi->min_io_size)) {
    ubi_err(ubi, "io_init", "min. I/O unit (%d) is not power of 2\n", ubi->min_io_size);
    return -EINVAL;
  }
  ubi->max_write_size = int(mtd->writebufsize);
  if (ubi->max_write_size < ubi->min_io_size || !is_power_of_two(ubi->max_write_size)) {
    ubi_err(ubi, "io_init", "bad write buffer size %d for %d min. I/O unit\n", ubi->max_write_size, ubi->min_io_size);
    return -EINVAL;
  }
  if (int err = place_headers(ubi, vid_hdr_offset, __func__)) return err;
  // A tenth of the PEBs, but at least 16: 1000 PEBs allow 100, and 100 PEBs allow 16.
  ubi->max_erroneous = std::max(ubi->peb_count / 10, 16);
  // If both headers share an I/O unit, they can't be written one after the other.
  bool shared_unit = ubi->vid_hdr_offset + kHeaderSize <= ubi->hdrs_min_io_size;
  ubi->ro_mode = shared_unit || !(mtd->flags & MTDF_WRITABLE);
  return 0;
}

// Extends the volume that is marked for this in the image, so that it fills the flash.
int autoresize(ubi_device *ubi) {
  int id = ubi->autoresize_vol_id;
  if (id == -1 || ubi->ro_mode) return 0;
  // Cleared in memory first, so that the copy of the record below already lacks the flag.
  ubi->vtbl[id].flags &= u8(~UBI_VTBL_AUTORESIZE_FLG);
  int rest = ubi_largest_volume(ubi);
  // There is no room to grow, but the cleared flag must still reach the flash, or the next attach
  // would find it again. ubi_change_vtbl_record stores a checksum in its argument, hence the copy.
  if (!rest) {
    ubi_vtbl_record record = ubi->vtbl[id];
    int err = ubi_change_vtbl_record(ubi, id, &record);
    if (err) ubi_err(ubi, "autoresize", "cannot clean auto-resize flag for volume %d\n", id);
    return err;
  }
  // The device is not in the table yet, so ubi_open_volume could not find it. This descriptor is
  // not counted as a client.
  ubi_volume_desc desc{.vol = ubi->volumes[id]};
  int err = ubi_resize_volume(&desc, desc.vol->reserved_pebs + rest);
  if (err) ubi_err(ubi, "autoresize", "cannot auto-resize volume %d\n", id);
  return err;
}

// Also runs after a failed attach, when pointers that were not reached are still null. It leaves
// the MTD device alone, so its reference stays with the caller in that case.
void release(ubi_device *ubi) {
  for (ubi_volume *vol : ubi->volumes) ubi_free_volume(vol);
  free(ubi->vtbl);
  free(ubi->wl_entries);
  free(ubi->peb_buf);
  free(ubi);
}

int attach(ubi_device *ubi, int vid_hdr_offset, int max_beb_per1024) {
  if (int err = io_init(ubi, vid_hdr_offset, max_beb_per1024)) return err;
  // ubi_attach needs this buffer to compare two PEBs with the same LEB.
  ubi->peb_buf = dma_buffer(size_t(ubi->peb_size)).release();
  if (!ubi->peb_buf) return -ENOMEM;
  if (int err = ubi_attach(ubi)) {
    ubi_err(ubi, "ubi_attach_mtd_dev", "failed to attach mtd%d, error %d\n", ubi->mtd->index, err);
    return err;
  }
  if (int err = autoresize(ubi)) return err;
  // Work that was queued during the attach waits for this flag and then runs at once.
  ubi->thread_enabled = true;
  ubi_do_worker(ubi);
  return 0;
}

// Returns the first free device number, or -1.
int free_number() {
  auto *slot = std::find(std::begin(ubi_devices), std::end(ubi_devices), nullptr);
  return slot == std::end(ubi_devices) ? -1 : int(slot - ubi_devices);
}

// Returns a free number or a negative error. An MTD device can be attached only once, and one that
// is itself emulated on a UBI volume is refused, since UBI would then run on top of UBI.
int choose_number(const ubi_device *candidate, int ubi_num) {
  constexpr char kCaller[] = "ubi_attach_mtd_dev";
  const mtd_info *mtd = candidate->mtd;
  for (const ubi_device *ubi : ubi_devices) {
    if (!ubi || ubi->mtd->index != mtd->index) continue;
    ubi_err(ubi, kCaller, "mtd%d is already attached to ubi%d\n", mtd->index, ubi->ubi_num);
    return -EEXIST;
  }
  if (mtd->type == MTD_UBIVOLUME) {
    ubi_err(candidate, kCaller, "refuse attaching mtd%d - it is already emulated on top of UBI\n", mtd->index);
    return -EINVAL;
  }
  if (ubi_num == -1) {
    ubi_num = free_number();
    if (ubi_num >= 0) return ubi_num;
    ubi_err(candidate, kCaller, "only %d UBI devices may be created\n", UBI_MAX_DEVICES);
    return -ENFILE;
  }
  if (ubi_num < 0 || ubi_num >= UBI_MAX_DEVICES) return -EINVAL;
  if (!ubi_devices[ubi_num]) return ubi_num;
  ubi_err(candidate, kCaller, "already exists\n");
  return -EEXIST;
}

}  // namespace

int ubi_attach_mtd_dev(mtd_info *mtd, int ubi_num, int vid_hdr_offset, int max_beb_per1024) {
  if (max_beb_per1024 < 0 || max_beb_per1024 > kMostBadPer1024) return -EINVAL;
  if (!max_beb_per1024) max_beb_per1024 = kDefaultBadPer1024;
  auto *ubi = HeapPtr<ubi_device>::zeroed().release();
  if (!ubi) return -ENOMEM;
  ubi->mtd = mtd;
  // Zero would be a valid volume ID, so "none" must be set explicitly.
  ubi->autoresize_vol_id = -1;
  ubi_num = choose_number(ubi, ubi_num);
  int err = ubi_num;
  if (ubi_num >= 0) {
    ubi->ubi_num = ubi_num;
    snprintf(ubi->ubi_name, sizeof(ubi->ubi_name), "ubi%d", ubi_num);
    err = attach(ubi, vid_hdr_offset, max_beb_per1024);
  }
  if (err < 0) {
    release(ubi);
    return err;
  }
  ubi_devices[ubi_num] = ubi;
  return ubi_num;
}

int ubi_detach_mtd_dev(int ubi_num, bool anyway) {
  if (ubi_num < 0 || ubi_num >= UBI_MAX_DEVICES || !ubi_devices[ubi_num]) return -EINVAL;
  ubi_device *ubi = ubi_devices[ubi_num];
  if (ubi->ref_count) {
    if (!anyway) return -EBUSY;
    ubi_err(ubi, "ubi_detach_mtd_dev", "%s reference count %d, destroy anyway\n", ubi->ubi_name, ubi->ref_count);
  }
  // Emptying the slot first keeps ubi_get_device from handing out the device while it is taken
  // down. The MTD device is put before release() frees the record that points to it.
  ubi_devices[ubi_num] = nullptr;
  put_mtd_device(ubi->mtd);
  release(ubi);
  return 0;
}

// Returns null for an unused or invalid number. Otherwise the caller must return the reference
// with ubi_put_device.
ubi_device *ubi_get_device(int ubi_num) {
  ubi_device *ubi = ubi_num >= 0 && ubi_num < UBI_MAX_DEVICES ? ubi_devices[ubi_num] : nullptr;
  if (ubi) ubi->ref_count++;
  return ubi;
}

// The last reference frees nothing; that is left to ubi_detach_mtd_dev.
void ubi_put_device(ubi_device *ubi) { ubi->ref_count--; }

}  // namespace tarn
