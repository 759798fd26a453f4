// The volume table: one record for each volume, stored twice in the layout volume, so that a power cut leaves at least
// one whole copy. Attaching repairs the other.
#include <algorithm>
#include <cstring>

#include "lib/error_codes.h"
#include "ubi_attach.h"

namespace tarn {
namespace {

constexpr int kWriteAttempts = 6;

using Table = HeapPtr<ubi_vtbl_record>;

u32 record_crc(const ubi_vtbl_record &record) {
  return crc32_le(UBI_CRC32_INIT, &record, offsetof(ubi_vtbl_record, crc));
}

ubi_vtbl_record empty_record() {
  ubi_vtbl_record record{};
  record.crc = record_crc(record);
  return record;
}

Table new_table(const ubi_device *ubi) {
  Table table{reinterpret_cast<ubi_vtbl_record *>(dma_buffer(size_t(ubi->vtbl_size)).release())};
  if (table) memset(static_cast<void *>(table.get()), 0, size_t(ubi->vtbl_size));
  return table;
}

// Returns the number of the first check that the record fails, or 0 if it is valid.
int fault_of(const ubi_device *ubi, const ubi_vtbl_record &record) {
  int reserved_pebs = int(record.reserved_pebs), alignment = int(record.alignment), data_pad = int(record.data_pad);
  int name_len = record.name_len;
  if (!reserved_pebs) {
    ubi_vtbl_record empty = empty_record();
    return memcmp(&record, &empty, sizeof(empty)) ? 2 : 0;
  }
  if (reserved_pebs < 0 || alignment < 0 || data_pad < 0) return 3;
  if (alignment > ubi->leb_size || !alignment) return 4;
  if (alignment != 1 && alignment % ubi->min_io_size) return 5;
  if (data_pad != ubi->leb_size % alignment) {
    ubi_err(ubi, "vtbl_check", "bad data_pad, has to be %d\n", ubi->leb_size % alignment);
    return 6;
  }
  if (record.vol_type != UBI_VID_DYNAMIC && record.vol_type != UBI_VID_STATIC) return 7;
  if (record.upd_marker > 1) return 8;
  if (reserved_pebs > ubi->good_peb_count) {
    ubi_err(ubi, "vtbl_check", "too large reserved_pebs %d, good PEBs %d\n", reserved_pebs, ubi->good_peb_count);
    return 9;
  }
  if (name_len > UBI_VOL_NAME_MAX) return 10;
  if (!record.name[0]) return 11;
  return int(strnlen(record.name, size_t(name_len) + 1)) == name_len ? 0 : 12;
}

bool same_name(const ubi_vtbl_record &a, const ubi_vtbl_record &b) {
  return a.name_len && a.name_len == b.name_len && !memcmp(a.name, b.name, a.name_len);
}

int check_names(const ubi_device *ubi, const ubi_vtbl_record *vtbl) {
  for (int i = 0; i < ubi->vtbl_slots; i++) {
    for (int j = i + 1; j < ubi->vtbl_slots; j++) {
      if (!same_name(vtbl[i], vtbl[j])) continue;
      ubi_err(ubi, "vtbl_check", "volumes %d and %d have the same name \"%s\"\n", i, j, vtbl[i].name);
      ubi_dump_vtbl_record(&vtbl[i], i);
      ubi_dump_vtbl_record(&vtbl[j], j);
      return -EINVAL;
    }
  }
  return 0;
}

// Returns 0 if the table is valid, 1 if it is damaged, or -EINVAL if the checksums are right, but not the contents.
int vtbl_check(const ubi_device *ubi, const ubi_vtbl_record *vtbl) {
  for (int i = 0; i < ubi->vtbl_slots; i++) {
    u32 crc = record_crc(vtbl[i]);
    if (crc != vtbl[i].crc) {
      ubi_err(ubi, "vtbl_check", "bad CRC at record %u: %#08x, not %#08x\n", i, crc, u32(vtbl[i].crc));
      ubi_dump_vtbl_record(&vtbl[i], i);
      return 1;
    }
    if (int fault = fault_of(ubi, vtbl[i])) {
      ubi_err(ubi, "vtbl_check", "volume table check failed: record %d, error %d\n", i, fault);
      ubi_dump_vtbl_record(&vtbl[i], i);
      return -EINVAL;
    }
  }
  return check_names(ubi, vtbl);
}

// Writes one copy of the table before wear levelling is initialised.
int create_vtbl(ubi_device *ubi, ubi_attach_info *ai, int copy, const ubi_vtbl_record *vtbl) {
  UbiVidHeader vid_hdr{ubi};
  if (!vid_hdr) return -ENOMEM;
  vid_hdr->vol_type = UBI_VID_DYNAMIC;
  vid_hdr->vol_id = UBI_LAYOUT_VOLUME_ID;
  vid_hdr->compat = UBI_COMPAT_REJECT;
  vid_hdr->lnum = u32(copy);
  for (int attempt = 1;; attempt++) {
    ubi_ainf_peb *aeb = ubi_early_get_peb(ubi, ai);
    if (!aeb) return -ENOSPC;
    vid_hdr->sqnum = ++ai->max_sqnum;
    int err = ubi_io_write_vid_hdr(ubi, aeb->pnum, vid_hdr.get());
    if (!err) err = ubi_io_write_data(ubi, vtbl, aeb->pnum, 0, ubi->vtbl_size);
    if (!err) return ubi_add_to_av(ubi, ai, aeb->pnum, aeb->ec, vid_hdr.get(), false);
    list_add(&aeb->link, &ai->erase);
    if (err != -EIO || attempt == kWriteAttempts) return err;
  }
}

int create_empty_table(ubi_device *ubi, ubi_attach_info *ai) {
  Table table = new_table(ubi);
  if (!table) return -ENOMEM;
  std::fill_n(table.get(), ubi->vtbl_slots, empty_record());
  for (int copy = 0; copy < UBI_LAYOUT_VOLUME_EBS; copy++) {
    if (int err = create_vtbl(ubi, ai, copy, table.get())) return err;
  }
  ubi->vtbl = table.release();
  return 0;
}

int read_copies(ubi_device *ubi, ubi_attach_info *ai, ubi_ainf_volume *av, Table (&copies)[UBI_LAYOUT_VOLUME_EBS]) {
  for (ubi_ainf_peb &aeb : ubi_pebs_of(av)) {
    if (aeb.lnum >= UBI_LAYOUT_VOLUME_EBS) {
      ubi_discard_leb(ai, av, &aeb);
      continue;
    }
    Table &copy = copies[aeb.lnum] = new_table(ubi);
    if (!copy) return -ENOMEM;
    int err = ubi_io_read_data(ubi, copy.get(), aeb.pnum, 0, ubi->vtbl_size);
    if (err && err != UBI_IO_BITFLIPS && err != -EBADMSG) return err;
    if (err) aeb.scrub = true;  // the checksums tell whether the data is usable
  }
  return 0;
}

int process_lvol(ubi_device *ubi, ubi_attach_info *ai, ubi_ainf_volume *av) {
  Table copies[UBI_LAYOUT_VOLUME_EBS];
  if (int err = read_copies(ubi, ai, av, copies)) return err;

  int good = 0;
  for (; good < UBI_LAYOUT_VOLUME_EBS; good++) {
    int fault = copies[good] ? vtbl_check(ubi, copies[good].get()) : 1;
    if (fault < 0) return fault;
    if (!fault) break;
  }
  if (good == UBI_LAYOUT_VOLUME_EBS) {
    // If there is no second copy and no other volume, the power failed while the flash was being formatted. The table
    // was never in use, so a new one can be created.
    if (!copies[1] && ai->vols_found == 1 && !ai->corr_peb_count) return create_empty_table(ubi, ai);
    ubi_err(ubi, "process_lvol", "both volume tables are corrupted\n");
    return -EINVAL;
  }

  const Table &table = copies[good], &other = copies[!good];
  if (good || !other || memcmp(table.get(), other.get(), size_t(ubi->vtbl_size))) {
    if (int err = create_vtbl(ubi, ai, !good, table.get())) return err;
  }
  ubi->vtbl = copies[good].release();
  return 0;
}

void set_static_size(ubi_volume *vol, const ubi_ainf_volume *av) {
  if (!av || !av->leb_count) return;
  if (av->leb_count != av->used_ebs) {
    vol->corrupted = true;
    return;
  }
  vol->used_ebs = av->used_ebs;
  vol->used_bytes = s64(vol->used_ebs - 1) * vol->usable_leb_size + av->last_data_size;
  vol->last_eb_bytes = u32(av->last_data_size);
}

int init_volume(ubi_device *ubi, ubi_attach_info *ai, int id) {
  const ubi_vtbl_record &record = ubi->vtbl[id];
  auto vol = HeapPtr<ubi_volume>::zeroed();
  if (!vol) return -ENOMEM;
  vol->ubi = ubi;
  vol->vol_id = id;
  vol->reserved_pebs = int(record.reserved_pebs);
  vol->alignment = int(record.alignment);
  vol->data_pad = int(record.data_pad);
  vol->vol_type = record.vol_type == UBI_VID_DYNAMIC ? UBI_DYNAMIC_VOLUME : UBI_STATIC_VOLUME;
  vol->name_len = record.name_len;
  memcpy(vol->name, record.name, size_t(vol->name_len));
  vol->usable_leb_size = ubi->leb_size - vol->data_pad;
  vol->upd_marker = record.upd_marker;
  vol->skip_check = record.flags & UBI_VTBL_SKIP_CRC_CHECK_FLG;
  if (record.flags & UBI_VTBL_AUTORESIZE_FLG) {
    if (ubi->autoresize_vol_id != -1) {
      ubi_err(ubi, "init_volumes", "more than one auto-resize volume (%d and %d)\n", ubi->autoresize_vol_id, id);
      return -EINVAL;
    }
    ubi->autoresize_vol_id = id;
  }
  if (vol->vol_type == UBI_DYNAMIC_VOLUME) ubi_set_used_bytes(vol.get(), 0);
  else set_static_size(vol.get(), ubi_find_av(ai, id));
  ubi->volumes[id] = vol.release();
  ubi->vol_count++;
  return 0;
}

int init_layout_volume(ubi_device *ubi) {
  constexpr char kName[] = "layout volume";
  auto *vol = HeapPtr<ubi_volume>::zeroed().release();
  if (!vol) return -ENOMEM;
  vol->ubi = ubi;
  vol->vol_id = UBI_LAYOUT_VOLUME_ID;
  vol->reserved_pebs = UBI_LAYOUT_VOLUME_EBS;
  vol->alignment = 1;
  vol->vol_type = UBI_DYNAMIC_VOLUME;
  vol->name_len = sizeof(kName) - 1;
  memcpy(vol->name, kName, sizeof(kName));
  vol->usable_leb_size = ubi->leb_size;
  vol->ref_count = 1;
  ubi_set_used_bytes(vol, 0);
  ubi->volumes[ubi->vtbl_slots] = vol;
  ubi->vol_count++;
  return 0;
}

int init_volumes(ubi_device *ubi, ubi_attach_info *ai) {
  for (int id = 0; id < ubi->vtbl_slots; id++) {
    if (!ubi->vtbl[id].reserved_pebs) continue;
    if (int err = init_volume(ubi, ai, id)) return err;
  }
  if (int err = init_layout_volume(ubi)) return err;

  int required = 0;
  for (int i = 0; i <= ubi->vtbl_slots; i++) required += ubi->volumes[i] ? ubi->volumes[i]->reserved_pebs : 0;
  if (required > ubi->avail_pebs) {
    ubi_err(ubi, "init_volumes", "not enough PEBs, required %d, available %d\n", required, ubi->avail_pebs);
    if (ubi->corr_peb_count) ubi_err(ubi, "init_volumes", "%d PEBs are corrupted and not used\n", ubi->corr_peb_count);
  }
  ubi->rsvd_pebs += required;
  ubi->avail_pebs -= required;
  return 0;
}

// Checks that the results of the scan match the volume table.
int check_av(const ubi_volume *vol, const ubi_ainf_volume *av) {
  int fault = av->highest_lnum >= vol->reserved_pebs ? 1
              : av->leb_count > vol->reserved_pebs   ? 2
              : av->vol_type != vol->vol_type        ? 3
              : av->used_ebs > vol->reserved_pebs    ? 4
              : av->data_pad != vol->data_pad        ? 5
                                                     : 0;
  if (!fault) return 0;
  ubi_err(vol->ubi, "check_av", "bad attaching information, error %d\n", fault);
  ubi_dump_av(av);
  ubi_dump_vol_info(vol);
  return -EINVAL;
}

int check_attaching_info(ubi_device *ubi, ubi_attach_info *ai) {
  if (ai->vols_found > ubi->vtbl_slots + 1) {
    ubi_err(ubi, "check_attaching_info", "found %d volumes while attaching, maximum is %d + %d\n", ai->vols_found, 1,
            ubi->vtbl_slots);
    return -EINVAL;
  }
  if (ai->highest_vol_id >= ubi->vtbl_slots) {
    ubi_err(ubi, "check_attaching_info", "too large volume ID %d found\n", ai->highest_vol_id);
    return -EINVAL;
  }
  for (int id = 0; id < ubi->vtbl_slots; id++) {
    ubi_ainf_volume *av = ubi_find_av(ai, id);
    if (!av) continue;
    if (!ubi->volumes[id]) ubi_remove_av(ai, av);  // the rest of an interrupted removal
    else if (int err = check_av(ubi->volumes[id], av)) return err;
  }
  return 0;
}

}  // namespace

int ubi_read_volume_table(ubi_device *ubi, ubi_attach_info *ai) {
  ubi->vtbl_slots = std::min(ubi->leb_size / int(sizeof(ubi_vtbl_record)), UBI_MAX_VOLUMES);
  ubi->vtbl_size = align_up(ubi->vtbl_slots * int(sizeof(ubi_vtbl_record)), ubi->min_io_size);

  int err;
  ubi_ainf_volume *av = ubi_find_av(ai, UBI_LAYOUT_VOLUME_ID);
  if (!av && ai->is_empty) {
    err = create_empty_table(ubi, ai);
  } else if (!av) {
    ubi_err(ubi, "ubi_read_volume_table", "the layout volume was not found\n");
    err = -EINVAL;
  } else if (av->leb_count > UBI_LAYOUT_VOLUME_EBS) {
    ubi_err(ubi, "ubi_read_volume_table", "too many LEBs (%d) in layout volume\n", av->leb_count);
    err = -EINVAL;
  } else {
    err = process_lvol(ubi, ai, av);
  }
  if (err) return err;

  ubi->avail_pebs = ubi->good_peb_count - ubi->corr_peb_count;
  if ((err = init_volumes(ubi, ai))) return err;
  return check_attaching_info(ubi, ai);
}

int ubi_change_vtbl_record(ubi_device *ubi, int idx, ubi_vtbl_record *vtbl_rec) {
  ubi_vtbl_record empty = empty_record();
  if (vtbl_rec) vtbl_rec->crc = record_crc(*vtbl_rec);
  ubi->vtbl[idx] = vtbl_rec ? *vtbl_rec : empty;
  ubi_volume *layout = ubi->volumes[ubi->vtbl_slots];
  for (int copy = 0; copy < UBI_LAYOUT_VOLUME_EBS; copy++) {
    if (int err = ubi_eba_atomic_leb_change(ubi, layout, copy, ubi->vtbl, ubi->vtbl_size)) return err;
  }
  return 0;
}

}  // namespace tarn
