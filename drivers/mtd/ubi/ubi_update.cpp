// Rewriting a whole volume. During the update, a marker on flash says that the contents are damaged, so that they are
// not used after a power cut.
#include <algorithm>
#include <cstring>

#include "lib/error_codes.h"
#include "ubi_device.h"

namespace tarn {
namespace {

int set_update_marker(ubi_device *ubi, ubi_volume *vol) {
  if (vol->upd_marker) return 0;
  ubi_vtbl_record record = ubi->vtbl[vol->vol_id];
  record.upd_marker = 1;
  int err = ubi_change_vtbl_record(ubi, vol->vol_id, &record);
  vol->upd_marker = true;
  return err;
}

int clear_update_marker(ubi_device *ubi, ubi_volume *vol, s64 bytes) {
  ubi_vtbl_record record = ubi->vtbl[vol->vol_id];
  record.upd_marker = 0;
  if (vol->vol_type == UBI_STATIC_VOLUME) {
    vol->corrupted = false;
    ubi_set_used_bytes(vol, bytes);
  }
  int err = ubi_change_vtbl_record(ubi, vol->vol_id, &record);
  vol->upd_marker = false;
  return err;
}

// Writes the data collected for one LEB. It is padded in `buf`, which must have the size of a whole LEB.
int write_leb(ubi_device *ubi, ubi_volume *vol, int lnum, u8 *buf, int len) {
  if (vol->vol_type == UBI_STATIC_VOLUME) {
    memset(buf + len, 0, size_t(vol->usable_leb_size - len));
    return ubi_eba_write_leb_st(ubi, vol, lnum, buf, len, vol->upd_ebs);
  }
  int whole = align_up(len, ubi->min_io_size);
  memset(buf + len, 0xff, size_t(whole - len));
  // Leave out trailing 0xff bytes: their flash must stay erased, because file systems write there later.
  len = ubi_calc_data_len(ubi, buf, whole);
  return len ? ubi_eba_write_leb(ubi, vol, lnum, buf, 0, len) : 0;
}

// Completes an update. All old contents are erased before the marker is removed; otherwise they could reappear later.
int finish(ubi_device *ubi, ubi_volume *vol, s64 bytes) {
  if (int err = ubi_wl_flush(ubi, -1, -1)) return err;
  if (int err = clear_update_marker(ubi, vol, bytes)) return err;
  vol->updating = false;
  free(std::exchange(vol->upd_buf, nullptr));
  return 0;
}

}  // namespace

int ubi_start_update(ubi_device *ubi, ubi_volume *vol, s64 bytes) {
  if (ubi->ro_mode) return -EROFS;
  if (!vol->upd_buf) vol->upd_buf = dma_buffer(size_t(ubi->leb_size)).release();
  if (!vol->upd_buf) return -ENOMEM;
  vol->updating = false;
  if (int err = set_update_marker(ubi, vol)) return err;
  for (int lnum = 0; lnum < vol->reserved_pebs; lnum++) {
    if (int err = ubi_eba_unmap_leb(ubi, vol, lnum)) return err;
  }
  if (!bytes) return finish(ubi, vol, 0);
  // Erase the old LEBs before any new one is written: in a static volume, all headers must contain the same size, or it
  // can't be attached.
  if (int err = ubi_wl_flush(ubi, vol->vol_id, -1)) return err;
  vol->upd_bytes = bytes;
  vol->upd_received = 0;
  vol->upd_ebs = int((bytes + vol->usable_leb_size - 1) / vol->usable_leb_size);
  vol->updating = true;
  return 0;
}

s64 ubi_more_update_data(ubi_device *ubi, ubi_volume *vol, const void *buf, s64 count) {
  if (ubi->ro_mode) return -EROFS;
  if (!vol->updating) return -EINVAL;
  count = std::min(count, vol->upd_bytes - vol->upd_received);
  auto *from = static_cast<const u8 *>(buf);
  for (s64 left = count; left;) {
    int lnum = int(vol->upd_received / vol->usable_leb_size), offset = int(vol->upd_received % vol->usable_leb_size);
    int piece = int(std::min<s64>(left, vol->usable_leb_size - offset));
    memcpy(vol->upd_buf + offset, from, size_t(piece));
    bool complete = offset + piece == vol->usable_leb_size || vol->upd_received + piece == vol->upd_bytes;
    if (complete) {
      if (int err = write_leb(ubi, vol, lnum, vol->upd_buf, offset + piece)) return err;
    }
    vol->upd_received += piece;
    from += piece;
    left -= piece;
  }
  if (vol->upd_received < vol->upd_bytes) return 0;
  int err = finish(ubi, vol, vol->upd_bytes);
  return err ? err : count;
}

}  // namespace tarn
