// What was written after the last commit: the log lists the eraseblocks of the journal (buds), and their nodes are
// applied to the index in memory. After a power cut, incomplete writes are dropped first, also in memory only.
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
// Removes the inodes that were deleted while they were still open.
[[nodiscard]] int ubifs_mount_orphans(ubifs_info *c);

// Copies the better of the two master nodes to `mst_node`, marked as needing recovery. Returns 0 or a negative error.
[[nodiscard]] int ubifs_recover_master_node(ubifs_info *c);
// Like ubifs_scan(), for an eraseblock that may end in an incomplete write. `jhead` is -1 outside the journal.
[[nodiscard]] ubifs_scan_result ubifs_recover_leb(const ubifs_info *c, int lnum, int offs, u8 *sbuf, int jhead);
// The same for an eraseblock of the log. It must be the last one: the others can't be incomplete.
[[nodiscard]] ubifs_scan_result ubifs_recover_log_leb(const ubifs_info *c, int lnum, int offs, u8 *sbuf);

// After a power cut, data may be on the flash without the inode that has the new file size. The replay calls this
// function to collect the sizes that it finds.
[[nodiscard]] int ubifs_recover_size_accum(ubifs_info *c, const ubifs_key &key, bool deletion, s64 new_size);
[[nodiscard]] int ubifs_recover_size(ubifs_info *c);
// Returns the size of a file according to its data, or 0 if the size in its inode is right.
s64 ubifs_recovered_size(const ubifs_info *c, u32 inum);
void ubifs_destroy_size_tree(ubifs_info *c);

[[nodiscard]] int ubifs_validate_entry(const ubifs_info *c, const ubifs_dent_node *dent);

}  // namespace tarn
