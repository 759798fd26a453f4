// Assembles volumes from the physical eraseblocks that the scan finds, and chooses between two that claim to hold the
// same LEB.
#include <cstring>

#include "lib/error_codes.h"
#include "ubi_attach.h"

namespace tarn {
namespace {

// Builds one record for each volume and gives each physical eraseblock a place: in the tree of its
// volume, or in the erase list of the attach info. ubi_add_to_av is the entry for a scanned VID
// header. It finds or creates the volume, fills the PEB's record and, if the LEB is already taken,
// lets ubi_compare_lebs read the flash to choose one. The loser goes to the erase list. Volumes
// are sorted by ID and their PEBs by LEB number, and the lookups rely on this order. Later steps
// can take back what was added with ubi_discard_leb and ubi_remove_av.
int volume_type(const ubi_vid_hdr *vid_hdr) {
  return vid_hdr->vol_type == UBI_VID_DYNAMIC ? UBI_DYNAMIC_VOLUME : UBI_STATIC_VOLUME;
}

// Checks that the VID header agrees with those of the volume's other LEBs.
int validate_vid_hdr(const ubi_device *ubi, const ubi_vid_hdr *vid_hdr, const ubi_ainf_volume *av, int pnum) {
  // A volume without LEBs offers nothing to compare with. If ubi_add_to_av has just created it,
  // its fields come from this very header.
  if (!av->leb_count) return 0;
  if (volume_type(vid_hdr) != av->vol_type) ubi_err(ubi, "validate_vid_hdr", "inconsistent vol_type\n");
  else if (int(vid_hdr->used_ebs) != av->used_ebs) ubi_err(ubi, "validate_vid_hdr", "inconsistent used_ebs\n");
  else if (int(vid_hdr->data_pad) != av->data_pad) ubi_err(ubi, "validate_vid_hdr", "inconsistent data_pad\n");
  else return 0;
  ubi_err(ubi, "validate_vid_hdr", "inconsistent VID header at PEB %d\n", pnum);
  ubi_dump_vid_hdr(vid_hdr);
  ubi_dump_av(av);
  return -EINVAL;
}

// The record starts zeroed, so leb_count and highest_lnum are 0 until ubi_add_to_av counts the
// first LEB. The tree keeps the record until ubi_remove_av frees it.
ubi_ainf_volume *add_volume(ubi_attach_info *ai, const ubi_vid_hdr *vid_hdr) {
  auto *av = HeapPtr<ubi_ainf_volume>::zeroed().release();
  if (!av) return nullptr;
  av->vol_id = int(vid_hdr->vol_id);
  av->vol_type = volume_type(vid_hdr);
  av->used_ebs = int(vid_hdr->used_ebs);
  av->data_pad = int(vid_hdr->data_pad);
  av->compat = vid_hdr->compat;
  // Internal volumes have IDs from UBI_INTERNAL_VOL_START on. They count in vols_found but must
  // not raise the highest ID of the ordinary volumes.
  if (av->vol_id < UBI_INTERNAL_VOL_START && av->vol_id > ai->highest_vol_id) ai->highest_vol_id = av->vol_id;
  ai->vols_found++;
  rb_add<&ubi_ainf_volume::rb>(&ai->volumes, av, [](auto &a, auto &b) { return a.vol_id < b.vol_id; });
  return av;
}

void insert(ubi_ainf_volume *av, ubi_ainf_peb *aeb) {
  rb_add<&ubi_ainf_peb::rb>(&av->root, aeb, [](auto &a, auto &b) { return a.lnum < b.lnum; });
}

struct Choice {
  int error;
  bool second;    // the second PEB holds the valid data
  bool bitflips;  // the valid data has bit-flips and should be moved
  bool torn;      // the other one is an unfinished copy
};

// Chooses between two PEBs with the same LEB. The newer one is valid, unless it is an incomplete copy: then the
// original still exists.
Choice ubi_compare_lebs(ubi_device *ubi, const ubi_ainf_peb *first, int pnum, const ubi_vid_hdr *vid_hdr) {
  // ubi_add_to_av has already rejected equal numbers other than 0, so this catches two LEBs that
  // both have 0 and can't be ordered.
  if (first->sqnum == vid_hdr->sqnum) {
    ubi_err(ubi, "ubi_compare_lebs", "unsupported on-flash UBI format\n");
    return {.error = -EINVAL};
  }
  bool second_is_newer = vid_hdr->sqnum > first->sqnum;
  // Only a copy can be incomplete in this sense. With numbers 5 and 7 and no copy_flag on 7, the
  // PEB with 7 wins without any read of its data.
  if (!(second_is_newer ? vid_hdr->copy_flag : first->copy_flag)) return {.second = second_is_newer};

  bool bitflips = false;
  UbiVidHeader first_hdr{ubi};
  if (!first_hdr) return {.error = -ENOMEM};
  // ubi_add_to_av keeps neither data size nor checksum in the record of a PEB, so the first header
  // must be read again. Afterwards, pnum and vid_hdr describe the newer PEB in both cases.
  if (!second_is_newer) {
    pnum = first->pnum;
    int err = ubi_io_read_vid_hdr(ubi, pnum, first_hdr.get(), false);
    if (err && err != UBI_IO_BITFLIPS) {
      ubi_err(ubi, "ubi_compare_lebs", "VID of PEB %d header is bad, but it was OK earlier, err %d\n", pnum, err);
      // Positive results such as UBI_IO_FF become -EIO, so that callers only see negative error
      // numbers.
      return {.error = err < 0 ? err : -EIO};
    }
    bitflips = err;
    vid_hdr = first_hdr.get();
  }

  int size = int(vid_hdr->data_size);
  // This overwrites the device's shared peb_buf, which attach() must have allocated before the
  // scan.
  int err = ubi_io_read_data(ubi, ubi->peb_buf, pnum, 0, size);
  if (err && err != UBI_IO_BITFLIPS && err != -EBADMSG) return {.error = err};
  // After an uncorrectable ECC error the bytes may still be right, but later reads of them would fail.
  bool whole = err != -EBADMSG && crc32_le(UBI_CRC32_INIT, ubi->peb_buf, size_t(size)) == vid_hdr->data_crc;
  // The older PEB wins here. If the second is newer but torn, `second` is false and the first one
  // stays.
  if (!whole) return {.second = !second_is_newer, .torn = true};
  return {.second = second_is_newer, .bitflips = bitflips || err};
}

}  // namespace

ubi_ainf_volume *ubi_find_av(ubi_attach_info *ai, int vol_id) {
  return rb_find<&ubi_ainf_volume::rb>(&ai->volumes, [=](auto &av) { return vol_id - av.vol_id; });
}

int ubi_add_to_av(ubi_device *ubi, ubi_attach_info *ai, int pnum, int ec, const ubi_vid_hdr *vid_hdr, bool bitflips) {
  int lnum = int(vid_hdr->lnum), data_size = int(vid_hdr->data_size);
  u64 sqnum = vid_hdr->sqnum;
  ubi_ainf_volume *av = ubi_find_av(ai, int(vid_hdr->vol_id));
  if (!av) av = add_volume(ai, vid_hdr);
  if (!av) return -ENOMEM;
  // This happens before the choice, so the number of a PEB that loses counts too.
  if (sqnum > ai->max_sqnum) ai->max_sqnum = sqnum;

  ubi_ainf_peb *aeb = &ai->pebs[size_t(pnum)];
  *aeb = {.ec = ec,
          .pnum = pnum,
          .vol_id = av->vol_id,
          .lnum = lnum,
          .scrub = bitflips,
          .copy_flag = bool(vid_hdr->copy_flag),
          .sqnum = sqnum};

  auto *old = rb_find<&ubi_ainf_peb::rb>(&av->root, [=](auto &other) { return lnum - other.lnum; });
  if (!old) {
    if (int err = validate_vid_hdr(ubi, vid_hdr, av, pnum)) return err;
    // With >=, LEB 0 also sets last_data_size when it comes first, as highest_lnum is then still
    // 0.
    if (lnum >= av->highest_lnum) {
      av->highest_lnum = lnum;
      av->last_data_size = data_size;
    }
    av->leb_count++;
    insert(av, aeb);
    return 0;
  }

  if (old->sqnum == sqnum && sqnum) {
    ubi_err(ubi, "ubi_add_to_av", "two LEBs with same sequence number %llu\n", sqnum);
    ubi_dump_aeb(old, 0);
    ubi_dump_vid_hdr(vid_hdr);
    return -EINVAL;
  }
  Choice choice = ubi_compare_lebs(ubi, old, pnum, vid_hdr);
  if (choice.error) return choice.error;
  ubi_ainf_peb *loser = aeb;
  if (choice.second) {
    if (int err = validate_vid_hdr(ubi, vid_hdr, av, pnum)) return err;
    aeb->scrub |= choice.bitflips;
    // The old record must leave the tree before the new one enters, because both have the same
    // lnum. The volume still has as many LEBs as before, so leb_count stays.
    rb_erase(&old->rb, &av->root);
    insert(av, aeb);
    if (lnum == av->highest_lnum) av->last_data_size = data_size;
    loser = old;
  }
  // Torn copies go to the head of the erase list, ahead of PEBs that are merely outdated.
  if (choice.torn) list_add(&loser->link, &ai->erase);
  else list_add_tail(&loser->link, &ai->erase);
  return 0;
}

// The record itself belongs to the `pebs` array and is only relinked. highest_lnum and
// last_data_size keep their values.
void ubi_discard_leb(ubi_attach_info *ai, ubi_ainf_volume *av, ubi_ainf_peb *aeb) {
  rb_erase(&aeb->rb, &av->root);
  list_add_tail(&aeb->link, &ai->erase);
  av->leb_count--;
}

// The PEBs go to the erase list first, since the volume's tree disappears with it. `av` is invalid
// afterwards.
void ubi_remove_av(ubi_attach_info *ai, ubi_ainf_volume *av) {
  for (ubi_ainf_peb &aeb : ubi_pebs_of(av)) ubi_discard_leb(ai, av, &aeb);
  rb_erase(&av->rb, &ai->volumes);
  tarn::free(av);
  ai->vols_found--;
}

}  // namespace tarn
