// A mounted file system: the contents of its superblock and master node, and what the other parts keep in memory about
// it.
#pragma once

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/mtd/ubi/ubi.h"
#include "lib/containers/list.h"
#include "lib/containers/rbtree.h"
#include "ubifs_format.h"

namespace tarn {

struct ubifs_znode;
struct ubifs_nnode;
struct ubifs_lprops;

// The location of an index node or a file's node. `lnum`, `offs` and `len` are 0 if the node was never written.
struct ubifs_zbranch {
  ubifs_key key;
  union {
    ubifs_znode *znode;  // the index node in memory, above level 0
    u8 *leaf;            // a copy of the entry node, at level 0
  };
  int lnum, offs, len;
};

constexpr int kJournalHeads = 3;  // garbage collection, base, data
constexpr int GCHD = 0;

struct ubifs_jhead {
  list_head buds_list;  // in the order in which they were begun
};

constexpr int LPROPS_HEAP_CNT = 3, LPT_HEAP_SZ = 256;

struct ubifs_lpt_heap {
  HeapPtr<ubifs_lprops *> arr;
  int cnt;
};

struct ubifs_lp_stats {
  int empty_lebs, taken_empty_lebs, idx_lebs;
  s64 total_free, total_dirty, total_used, total_dead, total_dark;
};

// Free and dirty bytes of an eraseblock in the area of the properties tree itself.
struct ubifs_lpt_lprops {
  int free, dirty;
};

struct ubifs_budget_info {
  s64 old_idx_sz, uncommitted_idx;
  int min_idx_lebs;
  s64 reserved;  // for the superuser, in bytes of file contents
};

// Lengths that a type of node may have.
struct ubifs_node_range {
  int min_len, max_len;
  bool holds(s64 length) const { return length >= min_len && length <= max_len; }
};

struct ubifs_info {
  ubi_volume_desc *ubi;
  ubi_volume_info vi;
  ubi_device_info di;

  bool mounting;       // the checksums of file data are verified, too
  bool need_recovery;  // it was not unmounted properly
  bool replaying;      // the index may lead to nodes that are gone

  // Geometry
  int leb_size, leb_cnt, max_leb_cnt;
  int min_io_size, max_write_size;
  int dead_wm, dark_wm;  // no node fits into less space than dead_wm, and not every node into less than dark_wm
  ubifs_node_range ranges[UBIFS_NODE_TYPES_CNT];

  // Superblock
  bool big_lpt;
  uint key_hash_type;
  s64 rp_size;
  int log_lebs, lpt_lebs, orph_lebs, main_lebs;
  int fanout, lsave_cnt;
  int log_last, lpt_first, lpt_last, orph_first, orph_last, main_first;
  int min_idx_node_sz, max_idx_node_sz, idx_leb_size;
  s64 main_bytes;

  // Master node
  ubifs_mst_node mst_node;
  int mst_node_alsz, mst_offs;
  u64 cmt_no;
  bool no_orphs;
  int gc_lnum, ihead_lnum, ihead_offs;
  ubifs_budget_info bi;
  ubifs_lp_stats lst;

  // Log and journal
  int lhead_lnum;
  u64 cs_sqnum;  // of the commit start node, with which the log begins
  rb_root buds;
  ubifs_jhead jheads[kJournalHeads];
  rb_root size_tree;
  HeapPtr<u8> sbuf;  // one eraseblock, for scanning

  // Index
  ubifs_zbranch zroot;
  int dirty_zn_cnt;
  s64 idx_bytes_read;
  rb_root old_idx;

  // Properties of eraseblocks
  int lpt_hght;
  int space_bits, lpt_lnum_bits, lpt_offs_bits, lpt_spc_bits, pcnt_bits;
  int nnode_sz, pnode_sz, ltab_sz, lsave_sz;
  int lpt_lnum, lpt_offs, ltab_lnum, ltab_offs;
  HeapPtr<ubifs_lpt_lprops> ltab;
  HeapPtr<u8> lpt_nod_buf;
  ubifs_nnode *nroot;
  ubifs_lpt_heap lpt_heap[LPROPS_HEAP_CNT];
  list_head uncat_list, empty_list, freeable_list, frdi_idx_list;

  bool in_main_area(s64 lnum) const { return lnum >= main_first && lnum < leb_cnt; }
  bool in_lpt_area(s64 lnum) const { return lnum >= lpt_first && lnum <= lpt_last; }
};

// `routine` is the name that the message shows. There need not be a function of that name.
#define ubifs_err(c, routine, format, ...)                                                                        \
  log_err(::tarn::LOGC_FS, "UBIFS error (ubi%d:%d pid %d): %s: " format "\n", (c)->vi.ubi_num, (c)->vi.vol_id, 0, \
          routine __VA_OPT__(, ) __VA_ARGS__)

}  // namespace tarn
