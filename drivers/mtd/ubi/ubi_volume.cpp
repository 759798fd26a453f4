// Creating, resizing and checking volumes, and the accounting of physical eraseblocks that goes with it.
#include <algorithm>
#include <cstring>

#include "common/time/cyclic.h"
#include "lib/error_codes.h"
#include "ubi_device.h"

namespace tarn {
namespace {

constexpr char kCreate[] = "ubi_create_volume";

void reserve(ubi_device *ubi, int pebs) {
  ubi->avail_pebs -= pebs;
  ubi->rsvd_pebs += pebs;
}

void mention_corrupted_pebs(const ubi_device *ubi, const char *caller) {
  if (ubi->corr_peb_count) ubi_err(ubi, caller, "%d PEBs are corrupted and not used\n", ubi->corr_peb_count);
}

int first_free_id(const ubi_device *ubi) {
  auto *end = ubi->volumes + ubi->vtbl_slots;
  return int(std::find(ubi->volumes, end, nullptr) - ubi->volumes);
}

bool has_name(const ubi_volume *vol, const ubi_mkvol_req *req) {
  return vol && vol->name_len == req->name_len && !memcmp(vol->name, req->name, size_t(vol->name_len));
}

int write_new_record(ubi_device *ubi, const ubi_volume *vol) {
  ubi_vtbl_record record{};
  record.reserved_pebs = u32(vol->reserved_pebs);
  record.alignment = u32(vol->alignment);
  record.data_pad = u32(vol->data_pad);
  record.vol_type = vol->vol_type == UBI_DYNAMIC_VOLUME ? UBI_VID_DYNAMIC : UBI_VID_STATIC;
  record.name_len = u16(vol->name_len);
  memcpy(record.name, vol->name, size_t(vol->name_len));
  if (vol->skip_check) record.flags |= UBI_VTBL_SKIP_CRC_CHECK_FLG;
  return ubi_change_vtbl_record(ubi, vol->vol_id, &record);
}

int choose_id(ubi_device *ubi, ubi_mkvol_req *req) {
  if (req->vol_id == -1) {
    int id = first_free_id(ubi);
    if (id == ubi->vtbl_slots) {
      ubi_err(ubi, kCreate, "out of volume IDs\n");
      return -ENFILE;
    }
    req->vol_id = id;
  }
  if (ubi->volumes[req->vol_id]) {
    ubi_err(ubi, kCreate, "volume %d already exists\n", req->vol_id);
    return -EEXIST;
  }
  for (int id = 0; id < ubi->vtbl_slots; id++) {
    if (!has_name(ubi->volumes[id], req)) continue;
    ubi_err(ubi, kCreate, "volume \"%s\" exists (ID %d)\n", req->name, id);
    return -EEXIST;
  }
  return 0;
}

int grow(ubi_device *ubi, int pebs, const char *caller) {
  if (pebs <= ubi->avail_pebs) {
    reserve(ubi, pebs);
    return 0;
  }
  ubi_err(ubi, caller, "not enough PEBs: requested %d, available %d\n", pebs, ubi->avail_pebs);
  mention_corrupted_pebs(ubi, caller);
  return -ENOSPC;
}

int create(ubi_device *ubi, ubi_mkvol_req *req, ubi_volume *vol) {
  if (int err = choose_id(ubi, req)) return err;
  vol->ubi = ubi;
  vol->vol_id = req->vol_id;
  vol->skip_check = req->flags & UBI_VOL_SKIP_CRC_CHECK_FLG;
  vol->alignment = req->alignment;
  vol->data_pad = ubi->leb_size % req->alignment;
  vol->usable_leb_size = ubi->leb_size - vol->data_pad;
  vol->vol_type = req->vol_type;
  vol->name_len = req->name_len;
  memcpy(vol->name, req->name, size_t(req->name_len));

  s64 pebs = req->bytes / vol->usable_leb_size + (req->bytes % vol->usable_leb_size != 0);
  if (pebs > ubi->avail_pebs) {
    ubi_err(ubi, kCreate, "not enough PEBs, only %d available\n", ubi->avail_pebs);
    mention_corrupted_pebs(ubi, kCreate);
    return -ENOSPC;
  }
  vol->reserved_pebs = int(pebs);
  reserve(ubi, vol->reserved_pebs);
  ubi_set_used_bytes(vol);

  // Erase what is left of an earlier volume with this number: it would reappear in the new one.
  if (int err = ubi_wl_flush(ubi, vol->vol_id, -1)) return err;
  vol->eba_tbl = ubi_new_eba_table(vol->reserved_pebs);
  if (!vol->eba_tbl) return -ENOMEM;
  return write_new_record(ubi, vol);
}

}  // namespace

int *ubi_new_eba_table(int lebs) {
  auto *table = static_cast<int *>(malloc(size_t(lebs) * sizeof(int)));
  if (table) std::fill_n(table, lebs, -1);
  return table;
}

void ubi_set_used_bytes(ubi_volume *vol, s64 bytes) {
  if (vol->vol_type == UBI_DYNAMIC_VOLUME) bytes = s64(vol->reserved_pebs) * vol->usable_leb_size;
  vol->used_bytes = bytes;
  vol->used_ebs = int((bytes + vol->usable_leb_size - 1) / vol->usable_leb_size);
  s64 rest = bytes % vol->usable_leb_size;
  vol->last_eb_bytes = u32(rest ? rest : vol->usable_leb_size);
}

void ubi_free_volume(ubi_volume *vol) {
  if (!vol) return;
  free(vol->upd_buf);
  free(vol->eba_tbl);
  free(vol);
}

int ubi_create_volume(ubi_device *ubi, ubi_mkvol_req *req) {
  if (ubi->ro_mode) return -EROFS;
  auto *vol = HeapPtr<ubi_volume>::zeroed().release();
  if (!vol) return -ENOMEM;
  if (int err = create(ubi, req, vol)) {
    ubi_err(ubi, "ubi_create_volume", "cannot create volume %d, error %d\n", req->vol_id, err);
    reserve(ubi, -vol->reserved_pebs);
    ubi_free_volume(vol);
    return err;
  }
  ubi->volumes[vol->vol_id] = vol;
  ubi->vol_count++;
  return 0;
}

int ubi_resize_volume(ubi_volume_desc *desc, int reserved_pebs) {
  ubi_volume *vol = desc->vol;
  ubi_device *ubi = vol->ubi;
  if (ubi->ro_mode) return -EROFS;
  if (vol->vol_type == UBI_STATIC_VOLUME && reserved_pebs < vol->used_ebs) {
    ubi_err(ubi, "ubi_resize_volume", "too small size %d, %d LEBs contain data\n", reserved_pebs, vol->used_ebs);
    return -EINVAL;
  }
  int added = reserved_pebs - vol->reserved_pebs;
  if (!added) return 0;
  HeapPtr<int> table{ubi_new_eba_table(reserved_pebs)};
  if (!table) return -ENOMEM;
  if (vol->ref_count > 1) return -EBUSY;
  if (added > 0) {
    if (int err = grow(ubi, added, __func__)) return err;
  }

  ubi_vtbl_record record = ubi->vtbl[vol->vol_id];
  record.reserved_pebs = u32(reserved_pebs);
  if (int err = ubi_change_vtbl_record(ubi, vol->vol_id, &record)) {
    if (added > 0) reserve(ubi, -added);
    return err;
  }
  for (int lnum = reserved_pebs; lnum < vol->reserved_pebs; lnum++) {
    if (int err = ubi_eba_unmap_leb(ubi, vol, lnum)) return err;
  }
  if (added < 0) {
    reserve(ubi, added);
    ubi_update_reserved(ubi);
  }

  std::copy_n(vol->eba_tbl, std::min(reserved_pebs, vol->reserved_pebs), table.get());
  free(std::exchange(vol->eba_tbl, table.release()));
  vol->reserved_pebs = reserved_pebs;
  if (vol->vol_type == UBI_DYNAMIC_VOLUME) ubi_set_used_bytes(vol);
  return 0;
}

int ubi_check_volume(ubi_device *ubi, int vol_id) {
  ubi_volume *vol = ubi->volumes[vol_id];
  if (vol->vol_type != UBI_STATIC_VOLUME) return 0;
  auto buf = dma_buffer(size_t(vol->usable_leb_size));
  if (!buf) return -ENOMEM;
  for (int lnum = 0; lnum < vol->used_ebs; lnum++) {
    schedule();
    int size = lnum == vol->used_ebs - 1 ? int(vol->last_eb_bytes) : vol->usable_leb_size;
    int err = ubi_eba_read_leb(ubi, vol, lnum, buf.get(), 0, size, true);
    if (err) return err == -EBADMSG ? 1 : err;
  }
  return 0;
}

void ubi_calculate_reserved(ubi_device *ubi) {
  ubi->beb_rsvd_level = std::max(ubi->bad_peb_limit - ubi->bad_peb_count, 0);
}

int ubi_largest_volume(const ubi_device *ubi) {
  constexpr int kFastmaps = 2;  // the PEBs reserved for bad ones will do, but NOR flash has none
  return std::max(ubi->avail_pebs - std::max(kFastmaps - ubi->beb_rsvd_pebs, 0), 0);
}

int ubi_update_reserved(ubi_device *ubi) {
  int taken = std::min(ubi->beb_rsvd_level - ubi->beb_rsvd_pebs, ubi->avail_pebs);
  if (taken <= 0) return 0;
  reserve(ubi, taken);
  ubi->beb_rsvd_pebs += taken;
  return taken;
}

}  // namespace tarn
