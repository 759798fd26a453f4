// The eraseblocks of the journal (buds), and the inodes that were deleted while they were still open (orphans).
#include "fs/ubifs/index/tnc.h"
#include "journal.h"
#include "lib/error_codes.h"

namespace tarn {

ubifs_bud *ubifs_search_bud(const ubifs_info *c, int lnum) {
  for (rb_node *node = c->buds.node; node;) {
    auto *bud = container_of<&ubifs_bud::rb>(node);
    if (bud->lnum == lnum) return bud;
    node = lnum < bud->lnum ? node->rb_left : node->rb_right;
  }
  return nullptr;
}

void ubifs_add_bud(ubifs_info *c, ubifs_bud *bud) {
  rb_node **link = &c->buds.node, *parent = nullptr;
  while (*link) {
    parent = *link;
    link = bud->lnum < container_of<&ubifs_bud::rb>(parent)->lnum ? &parent->rb_left : &parent->rb_right;
  }
  rb_link_node(&bud->rb, parent, link);
  rb_insert_color(&bud->rb, &c->buds);
  list_add_tail(&bud->list, &c->jheads[bud->jhead].buds_list);
}

void ubifs_free_buds(ubifs_info *c) {
  for (rb_node *node = rb_first_postorder(&c->buds); node;) {
    rb_node *next = rb_next_postorder(node);
    free(container_of<&ubifs_bud::rb>(node));
    node = next;
  }
  c->buds = {};
}

namespace {

// State of the scan through the orphan nodes, which are in the order of their commits.
struct OrphanScan {
  u64 last_cmt_no = 0;
  bool last_flagged = false;
  bool out_of_date = false;  // the remaining nodes are from older commits
};

// Removes an inode, unless it has a name now: one that was created without a name may have got one later.
int kill_orphan(ubifs_info *c, u32 inum, ubifs_ino_node *ino) {
  int err = ubifs_tnc_locate(c, {inum, UBIFS_INO_KEY}, ino);
  if (err && err != -ENOENT) return err;
  return !err && ino->nlink ? 0 : ubifs_tnc_remove_ino(c, inum);
}

int do_kill_orphans(ubifs_info *c, const ubifs_scan_leb &sleb, OrphanScan *scan) {
  HeapPtr<ubifs_ino_node> ino{static_cast<ubifs_ino_node *>(malloc(UBIFS_MAX_INO_NODE_SZ))};
  if (!ino) return -ENOMEM;
  bool first = true;
  for (const ubifs_scan_node &snod : sleb.nodes()) {
    if (snod.type != UBIFS_ORPH_NODE) {
      ubifs_err(c, "do_kill_orphans", "invalid node type %d in orphan area at %d:%d", snod.type, sleb.lnum, snod.offs);
      return -EINVAL;
    }
    auto &orph = snod.as<ubifs_orph_node>();
    u64 cmt_no = orph.cmt_no & ~UBIFS_ORPH_LAST;
    if (cmt_no < scan->last_cmt_no && scan->last_flagged) {
      if (!first) {
        ubifs_err(c, "do_kill_orphans", "out of order commit number %llu in orphan node at %d:%d", cmt_no, sleb.lnum,
                  snod.offs);
        return -EINVAL;
      }
      scan->out_of_date = true;
      return 0;
    }
    auto *inos = reinterpret_cast<const le64 *>(&orph + 1);
    for (size_t i = 0; i < (size_t(snod.len) - sizeof orph) / sizeof *inos; ++i) {
      if (int err = kill_orphan(c, u32(inos[i]), ino.get())) return err;
    }
    scan->last_cmt_no = cmt_no;
    scan->last_flagged = orph.cmt_no & UBIFS_ORPH_LAST;
    first = false;
  }
  return 0;
}

}  // namespace

int ubifs_mount_orphans(ubifs_info *c) {
  if (!c->need_recovery || c->no_orphs) return 0;
  OrphanScan scan;
  for (int lnum = c->orph_first; lnum <= c->orph_last && !scan.out_of_date; ++lnum) {
    ubifs_scan_result sleb = ubifs_scan(c, lnum, 0, c->sbuf.get(), true);
    if (!sleb && sleb.error() == -EUCLEAN) sleb = ubifs_recover_leb(c, lnum, 0, c->sbuf.get(), -1);
    if (!sleb) return sleb.error();
    if (int err = do_kill_orphans(c, *sleb, &scan)) return err;
  }
  return 0;
}

}  // namespace tarn
