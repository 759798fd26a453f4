// Attaching by scanning: the headers of every physical eraseblock tell which LEB of which volume it holds, and which
// ones are free, stale, damaged or foreign.
#include "ubi_attach.h"

#include <algorithm>

#include "common/time/cyclic.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

class Scan {
 public:
  Scan(ubi_device *ubi, ubi_attach_info *ai) : ubi_{ubi}, ai_{ai}, ec_hdr_{ubi}, vid_hdr_{ubi} {}
  explicit operator bool() const { return ec_hdr_ && vid_hdr_; }

  int scan_peb(int pnum);

 private:
  enum class Next { goes_on, is_done, add_erase_counter };

  int read_ec_hdr(Next *next);
  int take_image_seq();
  int place_without_leb(int vid_result, Next *next);
  int check_corruption();
  int place_leb(Next *next);
  void add_to_list(list_head *list, bool to_head);

  ubi_device *ubi_;
  ubi_attach_info *ai_;
  UbiEcHeader ec_hdr_;
  UbiVidHeader vid_hdr_;

  // The current PEB.
  ubi_ainf_peb *aeb_ = nullptr;
  int ec_err_ = 0;
  bool bitflips_ = false;
};

void Scan::add_to_list(list_head *list, bool to_head) {
  if (to_head) list_add(&aeb_->link, list);
  else list_add_tail(&aeb_->link, list);
}

// The first image sequence number found is that of the whole device. PEBs with a different one are left over from
// another image, and make attaching fail.
int Scan::take_image_seq() {
  u32 image_seq = ec_hdr_->image_seq;
  if (!ubi_->image_seq) ubi_->image_seq = image_seq;
  if (!image_seq || ubi_->image_seq == image_seq) return 0;
  ubi_err(ubi_, "scan_peb", "bad image sequence number %d in PEB %d, expected %d\n", image_seq, aeb_->pnum,
          ubi_->image_seq);
  ubi_dump_ec_hdr(ec_hdr_.get());
  return -EINVAL;
}

int Scan::read_ec_hdr(Next *next) {
  int err = ubi_io_read_ec_hdr(ubi_, aeb_->pnum, ec_hdr_.get(), false);
  if (err < 0) return err;
  if (err == UBI_IO_FF || err == UBI_IO_FF_BITFLIPS) {
    ai_->empty_peb_count++;
    add_to_list(&ai_->erase, err == UBI_IO_FF_BITFLIPS);
    *next = Next::is_done;
    return 0;
  }
  bitflips_ = err;
  if (err == UBI_IO_BAD_HDR || err == UBI_IO_BAD_HDR_EBADMSG) {
    ec_err_ = err;
    if (ec_hdr_->magic == UBI_EC_HDR_MAGIC) ai_->header_seen = true;
    return 0;
  }
  ai_->header_seen = true;
  aeb_->ec = int(ec_hdr_->ec);
  return take_image_seq();
}

// Handles a PEB with a damaged VID header. If its data area is erased or has bit errors, an interrupted operation is
// the cause, and the PEB can be erased. Otherwise it may hold the only copy of some data, and is kept.
int Scan::check_corruption() {
  std::fill_n(ubi_->peb_buf, ubi_->leb_size, 0);
  int err = ubi_io_read_data(ubi_, ubi_->peb_buf, aeb_->pnum, 0, ubi_->leb_size);
  bool debris = err == UBI_IO_BITFLIPS || err == -EBADMSG;
  if (!debris && err) return err;
  if (debris || ubi_check_pattern(ubi_->peb_buf, 0xff, ubi_->leb_size)) {
    add_to_list(&ai_->erase, true);
    return 0;
  }
  ubi_err(ubi_, "check_corruption", "PEB %d contains corrupted VID header, and the data does not contain all 0xFF\n",
          aeb_->pnum);
  ubi_err(ubi_, "check_corruption",
          "this may be a non-UBI PEB or a severe VID header corruption which requires manual inspection\n");
  ubi_dump_vid_hdr(vid_hdr_.get());
  log_err(LOGC_NONE, "hexdump of PEB %d offset %d, length %d\n", aeb_->pnum, ubi_->leb_start, ubi_->leb_size);
  ubi_dump_bytes(ubi_->peb_buf, ubi_->leb_size);
  add_to_list(&ai_->corr, true);
  ai_->corr_peb_count++;
  return 0;
}

int Scan::place_without_leb(int vid_result, Next *next) {
  *next = Next::add_erase_counter;
  switch (vid_result) {
    case UBI_IO_BAD_HDR_EBADMSG:
      if (ec_err_ == UBI_IO_BAD_HDR_EBADMSG) ai_->maybe_bad_peb_count++;
      [[fallthrough]];
    case UBI_IO_BAD_HDR:
      if (!ec_err_) return check_corruption();
      add_to_list(&ai_->erase, true);
      return 0;
    case UBI_IO_FF:
      if (!ec_err_ && !bitflips_) {
        add_to_list(&ai_->free, false);
        ai_->free_peb_count++;
        return 0;
      }
      [[fallthrough]];
    default: add_to_list(&ai_->erase, true); return 0;
  }
}

int Scan::place_leb(Next *next) {
  int vol_id = int(vid_hdr_->vol_id), lnum = int(vid_hdr_->lnum);
  *next = Next::is_done;
  if (vol_id > UBI_MAX_VOLUMES && vol_id != UBI_LAYOUT_VOLUME_ID) {
    aeb_->vol_id = vol_id;
    aeb_->lnum = lnum;
    switch (vid_hdr_->compat) {
      case UBI_COMPAT_DELETE: add_to_list(&ai_->erase, true); return 0;
      case UBI_COMPAT_RO: ubi_->ro_mode = true; break;
      case UBI_COMPAT_PRESERVE:
        add_to_list(&ai_->alien, false);
        ai_->alien_peb_count++;
        return 0;
      default: ubi_err(ubi_, "scan_peb", "incompatible internal volume %d:%d found\n", vol_id, lnum); return -EINVAL;
    }
  }
  *next = Next::add_erase_counter;
  return ubi_add_to_av(ubi_, ai_, aeb_->pnum, aeb_->ec, vid_hdr_.get(), bitflips_);
}

int Scan::scan_peb(int pnum) {
  aeb_ = &ai_->pebs[size_t(pnum)];
  *aeb_ = {.ec = UBI_UNKNOWN, .pnum = pnum, .vol_id = UBI_UNKNOWN, .lnum = UBI_UNKNOWN};
  ec_err_ = 0;
  bitflips_ = false;

  int bad = ubi_io_is_bad(ubi_, pnum);
  if (bad < 0) return bad;
  if (bad) {
    ai_->bad_peb_count++;
    return 0;
  }

  Next next = Next::goes_on;
  int err = read_ec_hdr(&next);
  if (err || next == Next::is_done) return err;

  err = ubi_io_read_vid_hdr(ubi_, pnum, vid_hdr_.get(), false);
  if (err < 0) return err;
  if (err == UBI_IO_BITFLIPS) bitflips_ = true;
  err = !err || err == UBI_IO_BITFLIPS ? place_leb(&next) : place_without_leb(err, &next);
  if (err || next == Next::is_done || ec_err_) return err;

  ai_->ec_sum += u64(aeb_->ec);
  ai_->ec_count++;
  ai_->max_ec = std::max(ai_->max_ec, aeb_->ec);
  return 0;
}

void list_corrupted_pebs(const ubi_device *ubi, const ubi_attach_info &ai) {
  ubi_err(ubi, "late_analysis", "%d PEBs are corrupted and preserved\n", ai.corr_peb_count);
  log_err(LOGC_NONE, "Corrupted PEBs are:");
  for (const ubi_ainf_peb &aeb : ubi_pebs_in(&ai.corr)) log_continue(" %d", aeb.pnum);
  log_continue("\n");
}

// Whether the very first attach was interrupted: nothing was ever stored, but some PEBs have their headers already. One
// may have been hit by the power cut.
bool formatting_was_interrupted(const ubi_attach_info &ai, int usable) {
  int untouched = ai.empty_peb_count + ai.free_peb_count;
  return !ai.vols_found && ai.header_seen && untouched >= usable - 1;
}

int late_analysis(ubi_device *ubi, ubi_attach_info *ai) {
  int usable = ubi->peb_count - ai->bad_peb_count - ai->alien_peb_count;
  int max_corr = usable / 20 ? usable / 20 : 8;
  if (ai->corr_peb_count) {
    list_corrupted_pebs(ubi, *ai);
    if (ai->corr_peb_count >= max_corr) {
      ubi_err(ubi, "late_analysis", "too many corrupted PEBs, refusing\n");
      return -EINVAL;
    }
  }
  if (ai->empty_peb_count + ai->maybe_bad_peb_count == usable) {
    if (ai->maybe_bad_peb_count > 2) {
      ubi_err(ubi, "late_analysis",
              "MTD device is not UBI-formatted and possibly contains non-UBI data - refusing it\n");
      return -EINVAL;
    }
    ai->is_empty = true;
  } else if (!ai->corr_peb_count) {
    ai->is_empty = formatting_was_interrupted(*ai, usable);
  }
  return 0;
}

void guess_unknown_counters(ubi_device *ubi, ubi_attach_info *ai) {
  for (int pnum = 0; pnum < ubi->peb_count; pnum++) {
    if (ai->pebs[size_t(pnum)].ec == UBI_UNKNOWN) ai->pebs[size_t(pnum)].ec = ai->mean_ec;
  }
}

int scan_all(ubi_device *ubi, ubi_attach_info *ai) {
  Scan scan{ubi, ai};
  if (!scan) return -ENOMEM;
  for (int pnum = 0; pnum < ubi->peb_count; pnum++) {
    schedule();
    if (int err = scan.scan_peb(pnum)) return err;
  }
  if (ai->ec_count) ai->mean_ec = int(ai->ec_sum / u64(ai->ec_count));
  if (int err = late_analysis(ubi, ai)) return err;
  guess_unknown_counters(ubi, ai);
  return 0;
}

int early_erase_peb(ubi_device *ubi, ubi_ainf_peb *aeb) {
  if (aeb->ec >= UBI_MAX_ERASECOUNTER - 1) {
    ubi_err(ubi, "early_erase_peb", "erase counter overflow at PEB %d, EC %d\n", aeb->pnum, aeb->ec);
    return -EINVAL;
  }
  UbiEcHeader ec_hdr{ubi};
  if (!ec_hdr) return -ENOMEM;
  ec_hdr->ec = u64(aeb->ec) + 1;
  int erasures = ubi_io_sync_erase(ubi, aeb->pnum, false);
  return erasures < 0 ? erasures : ubi_io_write_ec_hdr(ubi, aeb->pnum, ec_hdr.get());
}

}  // namespace

ubi_attach_info::ubi_attach_info(int peb_count) : pebs{HeapPtr<ubi_ainf_peb>::zeroed(size_t(peb_count))} {
  for (list_head *list : {&corr, &free, &erase, &alien}) INIT_LIST_HEAD(list);
}

ubi_attach_info::~ubi_attach_info() {
  for (rb_node *node = rb_first_postorder(&volumes); node;) {
    auto *av = container_of<&ubi_ainf_volume::rb>(node);
    node = rb_next_postorder(node);
    tarn::free(av);
  }
}

ubi_ainf_peb *ubi_early_get_peb(ubi_device *ubi, ubi_attach_info *ai) {
  for (ubi_ainf_peb &aeb : ubi_pebs_in(&ai->free)) {
    list_del(&aeb.link);
    return &aeb;
  }
  for (ubi_ainf_peb &aeb : ubi_pebs_in(&ai->erase)) {
    if (early_erase_peb(ubi, &aeb)) continue;
    aeb.ec++;
    list_del(&aeb.link);
    return &aeb;
  }
  ubi_err(ubi, "ubi_early_get_peb", "no free eraseblocks\n");
  return nullptr;
}

int ubi_attach(ubi_device *ubi) {
  ubi_attach_info ai{ubi->peb_count};
  if (!ai.pebs) return -ENOMEM;
  if (int err = scan_all(ubi, &ai)) return err;
  ubi->bad_peb_count = ai.bad_peb_count;
  ubi->good_peb_count = ubi->peb_count - ai.bad_peb_count;
  ubi->corr_peb_count = ai.corr_peb_count;
  ubi->max_ec = ai.max_ec;
  ubi->mean_ec = ai.mean_ec;
  if (int err = ubi_read_volume_table(ubi, &ai)) return err;
  if (int err = ubi_wl_init(ubi, &ai)) return err;
  return ubi_eba_init(ubi, &ai);
}

}  // namespace tarn
