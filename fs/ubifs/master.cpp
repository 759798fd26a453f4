// The master node, which tells where everything was at the last commit. Two eraseblocks hold the same sequence of
// master nodes.
#include "fs/ubifs/recovery/journal.h"
#include "lib/error_codes.h"
#include "mount.h"

namespace tarn {
namespace {

struct LastMaster {
  int count = 0;  // of nodes in the eraseblock
  int offs = 0;
  ubifs_mst_node node;
};

int scan_for_master(ubifs_info *c, int lnum, LastMaster *last) {
  ubifs_scan_result sleb = ubifs_scan(c, lnum, 0, c->sbuf.get(), true);
  if (!sleb) return sleb.error();
  last->count = int(sleb->nodes().size());
  if (sleb->empty()) return 0;
  const ubifs_scan_node &snod = sleb->last();
  if (snod.type != UBIFS_MST_NODE) {
    ubifs_err(c, "scan_for_master", "unexpected node type %d master LEB %d:%d", snod.type, lnum, snod.offs);
    return -EINVAL;
  }
  last->offs = snod.offs;
  last->node = snod.as<ubifs_mst_node>();
  return 0;
}

// Reads the newest master node. Returns 0 only if both copies are intact and equal.
int scan_both_copies(ubifs_info *c) {
  LastMaster first, second;
  if (int err = scan_for_master(c, UBIFS_MST_LNUM, &first)) return err;
  if (int err = scan_for_master(c, UBIFS_MST_LNUM + 1, &second)) return err;
  constexpr size_t kContents = sizeof(ubifs_mst_node) - sizeof(ubifs_ch);
  if (!first.count || first.count != second.count || first.offs != second.offs ||
      memcmp(&first.node.highest_inum, &second.node.highest_inum, kContents)) {
    return -EUCLEAN;
  }
  c->mst_node = first.node;
  c->mst_offs = first.offs;
  return 0;
}

void copy_fields(ubifs_info *c) {
  const ubifs_mst_node &mst = c->mst_node;
  c->cmt_no = mst.cmt_no;
  c->need_recovery = mst.flags & UBIFS_MST_DIRTY;
  c->no_orphs = mst.flags & UBIFS_MST_NO_ORPHS;
  c->lhead_lnum = int(mst.log_lnum);
  c->gc_lnum = int(mst.gc_lnum);
  c->ihead_lnum = int(mst.ihead_lnum);
  c->ihead_offs = int(mst.ihead_offs);
  c->zroot = {
      .key = {}, .znode = nullptr, .lnum = int(mst.root_lnum), .offs = int(mst.root_offs), .len = int(mst.root_len)};
  c->lpt_lnum = int(mst.lpt_lnum);
  c->lpt_offs = int(mst.lpt_offs);
  c->ltab_lnum = int(mst.ltab_lnum);
  c->ltab_offs = int(mst.ltab_offs);
  c->bi.old_idx_sz = s64(mst.index_size);
  c->lst = {
      .empty_lebs = int(mst.empty_lebs),
      .taken_empty_lebs = 0,
      .idx_lebs = int(mst.idx_lebs),
      .total_free = s64(mst.total_free),
      .total_dirty = s64(mst.total_dirty),
      .total_used = s64(mst.total_used),
      .total_dead = s64(mst.total_dead),
      .total_dark = s64(mst.total_dark),
  };
}

// Eraseblocks that were added to the file system since the last commit are empty.
int grow(ubifs_info *c) {
  int old_leb_cnt = int(c->mst_node.leb_cnt), added = c->leb_cnt - old_leb_cnt;
  if (!added) return 0;
  if (added < 0 || c->leb_cnt < UBIFS_MIN_LEB_CNT) {
    ubifs_err(c, "ubifs_read_master", "bad leb_cnt on master node");
    return -EINVAL;
  }
  c->lst.empty_lebs += added;
  c->lst.total_free += s64{added} * c->leb_size;
  c->lst.total_dark += s64{added} * c->dark_wm;
  return 0;
}

// Returns 0, or the number of the violated rule, which an error message shows.
int validate_master(const ubifs_info *c) {
  const ubifs_mst_node &mst = c->mst_node;
  const ubifs_lp_stats &lst = c->lst;
  auto in_leb = [&](u32 offs, s64 size) { return int(offs) >= 0 && int(offs) + size <= c->leb_size; };
  auto is_sum = [&](s64 bytes) { return bytes >= 0 && bytes <= c->main_bytes && bytes % 8 == 0; };
  const int unit = c->min_io_size;

  if (mst.ch.sqnum >= SQNUM_WATERMARK) return 1;
  if (c->cmt_no >= mst.ch.sqnum) return 2;
  if (mst.highest_inum >= INUM_WATERMARK) return 3;
  if (c->lhead_lnum < UBIFS_LOG_LNUM || c->lhead_lnum > c->log_last) return 4;
  if (!c->in_main_area(c->zroot.lnum) || !in_leb(mst.root_offs, 1) || mst.root_offs % 8) return 5;
  if (!c->ranges[UBIFS_IDX_NODE].holds(c->zroot.len)) return 6;
  if (!c->in_main_area(c->gc_lnum)) return 7;
  if (!c->in_main_area(c->ihead_lnum) || !in_leb(mst.ihead_offs, 0) || c->ihead_offs % unit) return 8;
  if (!is_sum(c->bi.old_idx_sz) || c->bi.old_idx_sz == c->main_bytes) return 9;
  if (!c->in_lpt_area(c->lpt_lnum) || !in_leb(mst.lpt_offs, c->nnode_sz)) return 10;
  if (!c->in_lpt_area(int(mst.nhead_lnum)) || !in_leb(mst.nhead_offs, 0) || int(mst.nhead_offs) % unit) return 11;
  if (!c->in_lpt_area(c->ltab_lnum) || !in_leb(mst.ltab_offs, c->ltab_sz)) return 12;
  if (c->big_lpt && (!c->in_lpt_area(int(mst.lsave_lnum)) || !in_leb(mst.lsave_offs, c->lsave_sz))) return 13;
  if (!c->in_main_area(int(mst.lscan_lnum))) return 14;
  if (lst.empty_lebs < 0 || lst.empty_lebs > c->main_lebs - 2) return 15;
  if (lst.idx_lebs < 0 || lst.idx_lebs > c->main_lebs - 1) return 16;
  if (!is_sum(lst.total_free)) return 17;
  if (!is_sum(lst.total_dirty)) return 18;
  if (!is_sum(lst.total_used)) return 19;
  if (lst.total_free + lst.total_dirty + lst.total_used > c->main_bytes) return 20;
  if (!is_sum(lst.total_dead) || lst.total_dead > lst.total_free + lst.total_dirty) return 22;
  if (!is_sum(lst.total_dark) || lst.total_dark > lst.total_free + lst.total_dirty) return 23;
  if (lst.total_dead + lst.total_dark + lst.total_used + c->bi.old_idx_sz > c->main_bytes) return 21;
  return 0;
}

}  // namespace

int ubifs_read_master(ubifs_info *c) {
  int err = scan_both_copies(c);
  if (err == -EUCLEAN) err = ubifs_recover_master_node(c);
  if (err) return err;
  copy_fields(c);
  if ((err = grow(c))) return err;
  int broken = validate_master(c);
  if (!broken) return 0;
  ubifs_err(c, "validate_master", "bad master node at offset %d error %d", c->mst_offs, broken);
  return -EINVAL;
}

}  // namespace tarn
