// Volumes as their clients see them: opened in one of four modes, read LEB by LEB.
#include <cstring>

#include "lib/error_codes.h"
#include "ubi_device.h"

namespace tarn {
namespace {

// Registers a new client. Returns false if the volume's present clients exclude it.
bool admit(ubi_volume *vol, int mode) {
  // An exclusive client shuts out all others, whatever their mode.
  if (vol->exclusive) return false;
  switch (mode) {
    case UBI_READONLY: vol->readers++; return true;
    case UBI_READWRITE:
      // There may be one writer at a time, next to any number of readers and a metadata-only
      // client.
      if (vol->writers) return false;
      vol->writers++;
      return true;
    case UBI_EXCLUSIVE:
      if (vol->readers || vol->writers || vol->metaonly) return false;
      vol->exclusive = 1;
      return true;
    default:
      // ubi_open_volume has checked the range of the mode, so this is UBI_METAONLY. It tolerates
      // readers and a writer, but no second client of its kind.
      if (vol->metaonly) return false;
      vol->metaonly = 1;
      return true;
  }
}

// Exact reverse of admit(), so `mode` must be the one that the client was admitted with.
void dismiss(ubi_volume *vol, int mode) {
  switch (mode) {
    case UBI_READONLY: vol->readers--; break;
    case UBI_READWRITE: vol->writers--; break;
    case UBI_EXCLUSIVE: vol->exclusive = 0; break;
    default: vol->metaonly = 0;
  }
}

// Checks the content at the first successful opening. A corrupted volume can still be opened and
// is only marked. If the check itself fails, `checked` stays false and the next opening tries
// again.
int check_once(ubi_device *ubi, ubi_volume *vol) {
  if (vol->skip_check || vol->checked) return 0;
  int err = ubi_check_volume(ubi, vol->vol_id);
  if (err < 0) return err;
  if (err) vol->corrupted = true;
  vol->checked = true;
  return 0;
}

int open_volume(ubi_device *ubi, int vol_id, ubi_volume_desc *desc) {
  if (vol_id < 0 || vol_id >= ubi->vtbl_slots) return -EINVAL;
  // The caller passes on the result of its allocation unchecked, so that running out of memory
  // takes the same error path as the rest.
  if (!desc) return -ENOMEM;
  ubi_volume *vol = ubi->volumes[vol_id];
  if (!vol) return -ENODEV;
  // Nothing after this can fail, so an error never leaves a client registered.
  if (!admit(vol, desc->mode)) return -EBUSY;
  vol->ref_count++;
  desc->vol = vol;
  return 0;
}

// Internal volumes have IDs beyond the slots of the volume table.
bool is_users(const ubi_volume *vol) { return vol->vol_id >= 0 && vol->vol_id < vol->ubi->vtbl_slots; }

// The limit is the reserved size, while ubi_leb_read stops at used_ebs.
int check_leb(const ubi_volume *vol, int lnum) {
  if (lnum < 0 || lnum >= vol->reserved_pebs) return -EINVAL;
  return vol->upd_marker ? -EBADF : 0;
}

}  // namespace

int ubi_get_device_info(int ubi_num, ubi_device_info *di) {
  if (ubi_num < 0 || ubi_num >= UBI_MAX_DEVICES) return -EINVAL;
  ubi_device *ubi = ubi_get_device(ubi_num);
  if (!ubi) return -ENODEV;
  *di = {.ubi_num = ubi->ubi_num,
         .leb_size = ubi->leb_size,
         .leb_start = ubi->leb_start,
         .min_io_size = ubi->min_io_size,
         .max_write_size = ubi->max_write_size,
         .ro_mode = ubi->ro_mode};
  ubi_put_device(ubi);
  return 0;
}

void ubi_get_volume_info(const ubi_volume_desc *desc, ubi_volume_info *vi) {
  const ubi_volume *vol = desc->vol;
  *vi = {.ubi_num = vol->ubi->ubi_num,
         .vol_id = vol->vol_id,
         .size = vol->reserved_pebs,
         .used_bytes = vol->used_bytes,
         .used_ebs = vi->used_ebs,
         .vol_type = vol->vol_type,
         .corrupted = vol->corrupted,
         .upd_marker = vol->upd_marker,
         .alignment = vol->alignment,
         .usable_leb_size = vol->usable_leb_size,
         .name_len = vol->name_len,
         .name = vol->name};
}

// Returns an error pointer on failure, never null. On success, the descriptor holds a reference to
// the device until ubi_close_volume.
ubi_volume_desc *ubi_open_volume(int ubi_num, int vol_id, int mode) {
  if (ubi_num < 0 || ubi_num >= UBI_MAX_DEVICES) return error_pointer<ubi_volume_desc>(-EINVAL);
  if (mode < UBI_READONLY || mode > UBI_METAONLY) return error_pointer<ubi_volume_desc>(-EINVAL);
  ubi_device *ubi = ubi_get_device(ubi_num);
  if (!ubi) return error_pointer<ubi_volume_desc>(-ENODEV);
  auto desc = HeapPtr<ubi_volume_desc>::zeroed();
  if (desc) desc->mode = mode;
  // On failure no client is registered, so only the device reference has to be returned. The
  // HeapPtr frees the descriptor.
  if (int err = open_volume(ubi, vol_id, desc.get())) {
    ubi_err(ubi, "ubi_open_volume", "cannot open device %d, volume %d, error %d\n", ubi_num, vol_id, err);
    ubi_put_device(ubi);
    return error_pointer<ubi_volume_desc>(err);
  }
  if (int err = check_once(ubi, desc->vol)) {
    // By now the client is counted, so it takes a full close, which also frees the descriptor and
    // returns the device reference. Hence the release().
    ubi_close_volume(desc.release());
    return error_pointer<ubi_volume_desc>(err);
  }
  return desc.release();
}

ubi_volume_desc *ubi_open_volume_nm(int ubi_num, const char *name, int mode) {
  // Looking one character past the limit tells a name of exactly UBI_VOL_NAME_MAX characters from
  // one that is too long.
  size_t length = name ? strnlen(name, UBI_VOL_NAME_MAX + 1) : 0;
  if (!name || length > UBI_VOL_NAME_MAX || ubi_num < 0 || ubi_num >= UBI_MAX_DEVICES) {
    return error_pointer<ubi_volume_desc>(-EINVAL);
  }
  ubi_device *ubi = ubi_get_device(ubi_num);
  if (!ubi) return error_pointer<ubi_volume_desc>(-ENODEV);
  ubi_volume_desc *desc = error_pointer<ubi_volume_desc>(-ENODEV);
  for (int id = 0; id < ubi->vtbl_slots; id++) {
    if (!ubi->volumes[id] || strcmp(ubi->volumes[id]->name, name) != 0) continue;
    desc = ubi_open_volume(ubi_num, id, mode);
    break;
  }
  // ubi_open_volume has taken its own reference, so the one for the search is returned whether or
  // not a volume was found.
  ubi_put_device(ubi);
  return desc;
}

// The descriptor is freed, but the volume outlives it, so vol->ubi can still be read in the last
// step.
void ubi_close_volume(ubi_volume_desc *desc) {
  ubi_volume *vol = desc->vol;
  dismiss(vol, desc->mode);
  vol->ref_count--;
  free(desc);
  ubi_put_device(vol->ubi);
}

int ubi_leb_read(ubi_volume_desc *desc, int lnum, void *buf, int offset, int len, int check) {
  ubi_volume *vol = desc->vol;
  // The sum is 64 bits wide, since an offset of 2147483647 plus a length of 1 would overflow an
  // int.
  s64 end = s64(offset) + len;
  if (!is_users(vol) || lnum < 0 || lnum >= vol->used_ebs || offset < 0 || len < 0) return -EINVAL;
  if (end > vol->usable_leb_size) return -EINVAL;
  // The last LEB of a static volume may be partly filled. If last_eb_bytes is 100, reading 20
  // bytes at offset 90 ends at 110 and is refused.
  if (vol->vol_type == UBI_STATIC_VOLUME && lnum == vol->used_ebs - 1 && end > vol->last_eb_bytes) return -EINVAL;
  if (vol->upd_marker) return -EBADF;
  // An empty read succeeds only after the checks, so wrong arguments are still reported.
  if (!len) return 0;
  int err = ubi_eba_read_leb(vol->ubi, vol, lnum, buf, offset, len, check);
  // Static volumes carry a checksum of their data, so an unreadable LEB damages the volume as a
  // whole. For dynamic volumes, the error is only passed on.
  if (err == -EBADMSG && vol->vol_type == UBI_STATIC_VOLUME) vol->corrupted = true;
  return err;
}

int ubi_leb_unmap(ubi_volume_desc *desc, int lnum) {
  ubi_volume *vol = desc->vol;
  if (desc->mode == UBI_READONLY || vol->vol_type == UBI_STATIC_VOLUME) return -EROFS;
  int err = check_leb(vol, lnum);
  return err ? err : ubi_eba_unmap_leb(vol->ubi, vol, lnum);
}

// Returns 1 if the LEB has a PEB, 0 if not, or a negative error number.
int ubi_is_mapped(ubi_volume_desc *desc, int lnum) {
  int err = check_leb(desc->vol, lnum);
  return err ? err : desc->vol->eba_tbl[lnum] >= 0;
}

}  // namespace tarn
