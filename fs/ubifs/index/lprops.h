// The properties of each eraseblock in the main area: its free and dirty bytes, and its category. On flash, they form a
// tree with four branches in each node, of which only the paths that are needed are read.
#pragma once

#include "fs/ubifs/ubifs_info.h"

namespace tarn {

enum : int {
  LPROPS_UNCAT,
  LPROPS_DIRTY,  // these three are on heaps, the best ones first
  LPROPS_DIRTY_IDX,
  LPROPS_FREE,
  LPROPS_EMPTY,
  LPROPS_FREEABLE,  // nothing in them is needed any more
  LPROPS_FRDI_IDX,  // the same with index nodes
  LPROPS_CAT_MASK = 15,
  LPROPS_TAKEN = 16,  // the journal, the index or the garbage collection writes there
  LPROPS_INDEX = 32,
};
constexpr int LPROPS_NC = int(0x80000001);  // this property stays as it is

struct ubifs_lprops {
  int free, dirty, flags;
  int lnum;  // 0: past the last eraseblock
  union {
    list_head list;
    int hpos;
  };
};

constexpr int UBIFS_LPT_FANOUT = 4;

// What the two kinds of nodes have in common.
struct ubifs_cnode {
  ubifs_nnode *parent;
  bool dirty;
  int iip;  // which branch of its parent
  int level;
  int num;
};

struct ubifs_pnode : ubifs_cnode {
  ubifs_lprops lprops[UBIFS_LPT_FANOUT];
};

struct ubifs_nbranch {
  int lnum, offs;  // 0: the child was never written
  union {          // null until it is read
    ubifs_nnode *nnode;
    ubifs_pnode *pnode;
  };
};

struct ubifs_nnode : ubifs_cnode {
  ubifs_nbranch nbranch[UBIFS_LPT_FANOUT];
};

// --- The tree (lpt.cpp) ---

[[nodiscard]] int ubifs_calc_lpt_geom(ubifs_info *c);
[[nodiscard]] int ubifs_lpt_init(ubifs_info *c);
void ubifs_lpt_free(ubifs_info *c);
// Finds the properties of an eraseblock, and marks the path to them in the tree as changed. Returns an error pointer if
// they can't be read.
ubifs_lprops *ubifs_lpt_lookup_dirty(ubifs_info *c, int lnum);

// --- Categories and totals (lprops.cpp) ---

int ubifs_categorize_lprops(const ubifs_info *c, const ubifs_lprops *lprops);
void ubifs_add_to_cat(ubifs_info *c, ubifs_lprops *lprops, int cat);
int ubifs_calc_dark(const ubifs_info *c, int spc);
void ubifs_change_lp(ubifs_info *c, ubifs_lprops *lp, int free, int dirty, int flags);
[[nodiscard]] int ubifs_change_one_lp(ubifs_info *c, int lnum, int free, int dirty, int flags_set, int flags_clean);
// The same, but adds `dirty` to the dirty bytes.
[[nodiscard]] int ubifs_update_one_lp(ubifs_info *c, int lnum, int free, int dirty, int flags_set, int flags_clean);
// The smallest number of eraseblocks that the index needs, and how many bytes of files fit into this much free space.
int ubifs_calc_min_idx_lebs(const ubifs_info *c);
s64 ubifs_reported_space(const ubifs_info *c, s64 free);

}  // namespace tarn
