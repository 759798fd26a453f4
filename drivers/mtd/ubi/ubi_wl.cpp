// Wear levelling: hands out erased physical eraseblocks, takes back and erases those that are no longer needed, and
// retires the ones that went bad.
//
// Every tracked PEB is in one state: free, used, waiting to be scrubbed, erroneous, just handed out (protected from
// being moved until ten more have been erased), or queued for erasure.
#include "ubi_wl.h"

#include <algorithm>

#include "common/time/cyclic.h"
#include "lib/containers/rb_ordered.h"
#include "lib/error_codes.h"
#include "ubi_attach.h"

namespace tarn {
namespace {

constexpr int kWlReserve = 1;

rb_root *tree_of(ubi_device *ubi, WlPlace place) {
  switch (place) {
    case WlPlace::free: return &ubi->free;
    case WlPlace::used: return &ubi->used;
    case WlPlace::scrub: return &ubi->scrub;
    case WlPlace::erroneous: return &ubi->erroneous;
    default: return nullptr;
  }
}

bool less_worn(const ubi_wl_entry &a, const ubi_wl_entry &b) { return a.ec != b.ec ? a.ec < b.ec : a.pnum < b.pnum; }

int read_only_after(ubi_device *ubi, int err) {
  ubi->ro_mode = true;
  return err;
}

void release_protected(ubi_device *ubi) {
  for (ubi_wl_entry &e : list_range<&ubi_wl_entry::link>(&ubi->pq[ubi->pq_head])) ubi_wl_place(ubi, &e, WlPlace::used);
  ubi->pq_head = (ubi->pq_head + 1) % UBI_PROT_QUEUE_LEN;
}

int sync_erase(ubi_device *ubi, ubi_wl_entry *e, bool torture) {
  UbiEcHeader ec_hdr{ubi};
  if (!ec_hdr) return -ENOMEM;
  int erasures = ubi_io_sync_erase(ubi, e->pnum, torture);
  if (erasures < 0) return erasures;
  u64 ec = u64(e->ec) + u64(erasures);
  if (ec > UBI_MAX_ERASECOUNTER) {
    ubi_err(ubi, "sync_erase", "erase counter overflow at PEB %d, EC %llu\n", e->pnum, ec);
    return -EINVAL;
  }
  ec_hdr->ec = ec;
  if (int err = ubi_io_write_ec_hdr(ubi, e->pnum, ec_hdr.get())) return err;
  e->ec = int(ec);
  ubi->max_ec = std::max(ubi->max_ec, e->ec);
  return 0;
}

bool is_temporary(int err) { return err == -EINTR || err == -ENOMEM || err == -EAGAIN || err == -EBUSY; }

// Marks a PEB as bad. It is replaced by one from the reserve, or by an available one if the reserve is empty.
int retire(ubi_device *ubi, int pnum) {
  if (!ubi->bad_allowed) {
    ubi_err(ubi, "erase_worker", "bad physical eraseblock %d detected\n", pnum);
    return -EIO;
  }
  if (!ubi->beb_rsvd_pebs && !ubi->avail_pebs) {
    ubi_err(ubi, "erase_worker", "no reserved/available physical eraseblocks\n");
    return -EIO;
  }
  if (int err = ubi_io_mark_bad(ubi, pnum)) return err;
  if (ubi->beb_rsvd_pebs) ubi->beb_rsvd_pebs--;
  else ubi->avail_pebs--;
  ubi->bad_peb_count++;
  ubi->good_peb_count--;
  ubi_calculate_reserved(ubi);
  return 0;
}

struct Work {
  ubi_wl_entry *e;  // to be erased; null: a move
  explicit operator bool() const { return e || move; }
  bool move;
};

// Returns the next piece of work, optionally only an erasure for one volume or LEB. Erasures come first, because a move
// needs a free PEB.
Work next_work(ubi_device *ubi, int vol_id = UBI_UNKNOWN, int lnum = UBI_UNKNOWN) {
  for (ubi_wl_entry &e : list_range<&ubi_wl_entry::link>(&ubi->erase_queue)) {
    if ((vol_id == UBI_UNKNOWN || e.vol_id == vol_id) && (lnum == UBI_UNKNOWN || e.lnum == lnum)) return {.e = &e};
  }
  return {.move = ubi->move_wanted && vol_id == UBI_UNKNOWN && lnum == UBI_UNKNOWN};
}

int do_work(ubi_device *ubi, Work work) {
  schedule();
  int err = work.e ? ubi_erase_worker(ubi, work.e) : ubi_wear_leveling_worker(ubi);
  if (err) ubi_err(ubi, "do_work", "work failed with error code %d\n", err);
  return err;
}

// A run through the queued work. Work that has failed isn't tried again before the next run: the destructor puts it
// back into the queue.
class Run {
 public:
  explicit Run(ubi_device *ubi) : ubi_{ubi} {}
  Run(const Run &) = delete;
  ~Run() {
    for (ubi_wl_entry &e : list_range<&ubi_wl_entry::link>(&ubi_->erase_later)) {
      list_del(&e.link);
      list_add_tail(&e.link, &ubi_->erase_queue);
    }
    ubi_->move_failed = false;
  }

 private:
  ubi_device *ubi_;
};

// Returns the entry of a PEB that holds data, or null after an error message. The PEBs of a failed move are no longer
// tracked.
ubi_wl_entry *holder(ubi_device *ubi, int pnum, const char *caller) {
  ubi_wl_entry *e = &ubi->wl_entries[pnum];
  if (e->place == WlPlace::used || e->place == WlPlace::scrub || e->place == WlPlace::erroneous ||
      e->place == WlPlace::protection) {
    return e;
  }
  ubi_err(ubi, caller, "PEB %d not found\n", pnum);
  return nullptr;
}

}  // namespace

void ubi_wl_place(ubi_device *ubi, ubi_wl_entry *e, WlPlace place) {
  if (rb_root *tree = tree_of(ubi, e->place)) rb_erase(&e->rb, tree);
  else if (e->place == WlPlace::protection || e->place == WlPlace::erase_queue) list_del(&e->link);
  if (e->place == WlPlace::erroneous) ubi->erroneous_peb_count--;

  e->place = place;
  if (rb_root *tree = tree_of(ubi, place)) rb_add<&ubi_wl_entry::rb>(tree, e, less_worn);
  if (place == WlPlace::erroneous) ubi->erroneous_peb_count++;
  if (place == WlPlace::protection) {
    int youngest = (ubi->pq_head + UBI_PROT_QUEUE_LEN - 1) % UBI_PROT_QUEUE_LEN;
    list_add_tail(&e->link, &ubi->pq[youngest]);
  }
  if (place == WlPlace::erase_queue) list_add_tail(&e->link, &ubi->erase_queue);
}

ubi_wl_entry *ubi_wl_first(const rb_root *root) {
  rb_node *first = rb_first(root);
  return first ? container_of<&ubi_wl_entry::rb>(first) : nullptr;
}

ubi_wl_entry *ubi_wl_find(const rb_root *root, int diff) {
  ubi_wl_entry *found = ubi_wl_first(root);
  if (!found) return nullptr;
  s64 limit = s64(found->ec) + diff;
  for (rb_node *node = root->node; node;) {
    auto *e = container_of<&ubi_wl_entry::rb>(node);
    bool below = e->ec < limit;
    if (below) found = e;
    node = below ? node->rb_right : node->rb_left;
  }
  return found;
}

int ubi_erase_worker(ubi_device *ubi, ubi_wl_entry *e) {
  bool torture = e->torture;
  ubi_wl_place(ubi, e, WlPlace::moving);
  int err = sync_erase(ubi, e, torture);
  if (!err) {
    ubi_wl_place(ubi, e, WlPlace::free);
    release_protected(ubi);
    ubi_ensure_wear_leveling(ubi);
    return 0;
  }
  ubi_err(ubi, "erase_worker", "failed to erase PEB %d, error %d\n", e->pnum, err);
  if (is_temporary(err)) {
    e->torture = false;
    e->place = WlPlace::erase_queue;
    list_add_tail(&e->link, &ubi->erase_later);
    return err;
  }
  ubi_wl_place(ubi, e, WlPlace::untracked);
  if (err == -EIO) err = retire(ubi, e->pnum);
  return err ? read_only_after(ubi, err) : 0;
}

void ubi_do_worker(ubi_device *ubi) {
  Run run{ubi};
  while (ubi->thread_enabled && !ubi->ro_mode) {
    Work work = next_work(ubi);
    if (!work) return;
    if (int err = do_work(ubi, work)) {
      ubi_err(ubi, "ubi_do_worker", "ubi_bgt%dd: work failed with error code %d\n", ubi->ubi_num, err);
    }
  }
}

int ubi_wl_get_peb(ubi_device *ubi) {
  if (RB_EMPTY_ROOT(&ubi->free)) {
    Run run{ubi};
    while (RB_EMPTY_ROOT(&ubi->free)) {
      Work work = next_work(ubi);
      if (!work) {
        ubi_err(ubi, "ubi_wl_get_peb", "no free eraseblocks\n");
        return -ENOSPC;
      }
      if (int err = do_work(ubi, work)) return err;
    }
  }
  // Take a PEB with average wear, but none that is much more worn than the least worn one.
  int least = ubi_wl_first(&ubi->free)->ec, most = container_of<&ubi_wl_entry::rb>(rb_last(&ubi->free))->ec;
  ubi_wl_entry *e = most - least < 2 * UBI_WL_THRESHOLD ? container_of<&ubi_wl_entry::rb>(ubi->free.node)
                                                        : ubi_wl_find(&ubi->free, UBI_WL_THRESHOLD);
  ubi_wl_place(ubi, e, WlPlace::protection);
  return e->pnum;
}

int ubi_wl_put_peb(ubi_device *ubi, int vol_id, int lnum, int pnum, bool torture) {
  ubi_wl_entry *e = holder(ubi, pnum, __func__);
  if (!e) return read_only_after(ubi, -ENODEV);
  e->vol_id = vol_id;
  e->lnum = lnum;
  e->torture = torture || e->place == WlPlace::erroneous;
  ubi_wl_place(ubi, e, WlPlace::erase_queue);
  ubi_do_worker(ubi);
  return 0;
}

int ubi_wl_scrub_peb(ubi_device *ubi, int pnum) {
  if (ubi->ro_mode) return 0;
  ubi_wl_entry *e = holder(ubi, pnum, __func__);
  if (!e) return read_only_after(ubi, -ENODEV);
  if (e->place == WlPlace::scrub || e->place == WlPlace::erroneous) return 0;
  ubi_wl_place(ubi, e, WlPlace::scrub);
  ubi_ensure_wear_leveling(ubi);
  ubi_do_worker(ubi);
  return 0;
}

int ubi_wl_flush(ubi_device *ubi, int vol_id, int lnum) {
  Run run{ubi};
  while (Work work = next_work(ubi, vol_id, lnum)) {
    if (int err = do_work(ubi, work)) return err;
  }
  return 0;
}

int ubi_wl_init(ubi_device *ubi, ubi_attach_info *ai) {
  INIT_LIST_HEAD(&ubi->erase_queue);
  INIT_LIST_HEAD(&ubi->erase_later);
  for (list_head &slot : ubi->pq) INIT_LIST_HEAD(&slot);
  ubi->wl_entries = HeapPtr<ubi_wl_entry>::zeroed(size_t(ubi->peb_count)).release();
  if (!ubi->wl_entries) return -ENOMEM;

  auto enter = [=](const ubi_ainf_peb &aeb, WlPlace place) {
    ubi_wl_entry *e = &ubi->wl_entries[aeb.pnum];
    e->ec = aeb.ec;
    e->pnum = aeb.pnum;
    e->vol_id = aeb.vol_id;
    e->lnum = aeb.lnum;
    ubi_wl_place(ubi, e, place);
  };
  for (const ubi_ainf_peb &aeb : ubi_pebs_in(&ai->erase)) enter(aeb, WlPlace::erase_queue);
  for (const ubi_ainf_peb &aeb : ubi_pebs_in(&ai->free)) enter(aeb, WlPlace::free);
  for (const ubi_ainf_volume &av : rb_range<&ubi_ainf_volume::rb>(&ai->volumes)) {
    for (const ubi_ainf_peb &aeb : ubi_pebs_of(&av)) enter(aeb, aeb.scrub ? WlPlace::scrub : WlPlace::used);
  }

  if (ubi->avail_pebs < kWlReserve) {
    ubi_err(ubi, "ubi_wl_init", "no enough physical eraseblocks (%d, need %d)\n", ubi->avail_pebs, kWlReserve);
    if (ubi->corr_peb_count) ubi_err(ubi, "ubi_wl_init", "%d PEBs are corrupted and not used\n", ubi->corr_peb_count);
    return -ENOMEM;
  }
  ubi->avail_pebs -= kWlReserve;
  ubi->rsvd_pebs += kWlReserve;
  ubi_ensure_wear_leveling(ubi);
  return 0;
}

}  // namespace tarn
