// What was written after the last commit: the log names the eraseblocks of the journal (buds), their nodes are applied
// to the index in memory. After a power cut the remains of the last writes are sorted out first, also in memory.
#pragma once

#include "fs/ubifs/scan.h"
#include "fs/ubifs/ubifs_info.h"

namespace tarn {

struct ubifs_bud {
  int lnum;
  int start;  // where its journal data begins
  int jhead;
  list_head list;
  rb_node rb;
  list_head replay_list;  // in the order of the log
  int free, dirty;        // as the replay has found them
};

ubifs_bud *ubifs_search_bud(const ubifs_info *c, int lnum);
void ubifs_add_bud(ubifs_info *c, ubifs_bud *bud);
void ubifs_free_buds(ubifs_info *c);

[[nodiscard]] int ubifs_replay_journal(ubifs_info *c);
// Removes the inodes that were deleted while somebody still had them open.
[[nodiscard]] int ubifs_mount_orphans(ubifs_info *c);

// 0 with the better of the two copies in `mst_node`, marked as needing recovery.
[[nodiscard]] int ubifs_recover_master_node(ubifs_info *c);
// Like ubifs_scan, for an eraseblock that may end in a write that was cut short. `jhead` is -1 outside the journal.
[[nodiscard]] ubifs_scan_result ubifs_recover_leb(const ubifs_info *c, int lnum, int offs, u8 *sbuf, int jhead);
// Only the end of the log can have been cut.
[[nodiscard]] ubifs_scan_result ubifs_recover_log_leb(const ubifs_info *c, int lnum, int offs, u8 *sbuf);

// Data can have reached the flash before the inode with the new size. The facts are collected during the replay.
[[nodiscard]] int ubifs_recover_size_accum(ubifs_info *c, const ubifs_key &key, bool deletion, s64 new_size);
[[nodiscard]] int ubifs_recover_size(ubifs_info *c);
// The size that the data of an inode prove; 0 when its own is right.
s64 ubifs_recovered_size(const ubifs_info *c, u32 inum);
void ubifs_destroy_size_tree(ubifs_info *c);

[[nodiscard]] int ubifs_validate_entry(const ubifs_info *c, const ubifs_dent_node *dent);

}  // namespace tarn
