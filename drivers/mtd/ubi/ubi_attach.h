// The results of scanning a flash, from which the other layers are initialised. They only exist while a device is being
// attached.
#pragma once

#include "lib/containers/rb_ordered.h"
#include "ubi_device.h"

namespace tarn {

constexpr int UBI_UNKNOWN = -1;  // as an erase counter, volume or LEB

struct ubi_ainf_peb {
  union {
    rb_node rb;      // in its volume
    list_head link;  // or in one of the lists
  };
  int ec, pnum;
  int vol_id, lnum;
  bool scrub;  // has bit-flips, so its data should be moved
  bool copy_flag;
  u64 sqnum;
};

struct ubi_ainf_volume {
  rb_node rb;
  rb_root root;  // PEBs by LEB number
  int vol_id;
  int highest_lnum, leb_count;
  int vol_type;  // a ubi_volume_type
  int used_ebs, data_pad;
  int last_data_size;  // of the LEB with the highest number
  int compat;
};

struct ubi_attach_info {
  explicit ubi_attach_info(int peb_count);
  ~ubi_attach_info();
  ubi_attach_info(const ubi_attach_info &) = delete;

  HeapPtr<ubi_ainf_peb> pebs;  // one for each PEB; null if out of memory
  rb_root volumes{};
  list_head corr, free, erase, alien;
  int corr_peb_count = 0, empty_peb_count = 0, alien_peb_count = 0;
  int bad_peb_count = 0, maybe_bad_peb_count = 0;
  int free_peb_count = 0;    // erased, with a header
  bool header_seen = false;  // a UBI header, even if damaged
  int vols_found = 0;
  int highest_vol_id = -1;  // of the user's volumes
  bool is_empty = false;    // to be formatted
  int max_ec = 0, mean_ec = 0;
  u64 max_sqnum = 0;
  u64 ec_sum = 0;
  int ec_count = 0;
};

// Adds a PEB to its volume. If two PEBs hold the same LEB, the outdated or incomplete one goes to the erase list.
[[nodiscard]] int ubi_add_to_av(ubi_device *ubi, ubi_attach_info *ai, int pnum, int ec, const ubi_vid_hdr *vid_hdr,
                                bool bitflips);
ubi_ainf_volume *ubi_find_av(ubi_attach_info *ai, int vol_id);
// Removes a volume. Its PEBs will be erased.
void ubi_remove_av(ubi_attach_info *ai, ubi_ainf_volume *av);
// Takes an erased PEB out of its list, for use before wear levelling is initialised. Returns null if there is none.
ubi_ainf_peb *ubi_early_get_peb(ubi_device *ubi, ubi_attach_info *ai);

inline auto ubi_pebs_of(const ubi_ainf_volume *av) { return rb_range<&ubi_ainf_peb::rb>(&av->root); }
inline auto ubi_pebs_in(const list_head *list) { return list_range<&ubi_ainf_peb::link>(list); }
// Removes a PEB from its volume. It will be erased.
void ubi_discard_leb(ubi_attach_info *ai, ubi_ainf_volume *av, ubi_ainf_peb *aeb);

}  // namespace tarn
