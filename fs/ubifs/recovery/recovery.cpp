// Finds out which of the last writes before a power cut are valid. The flash is not changed, so this is repeated at
// each mount.
#include <algorithm>

#include "fs/ubifs/node_io.h"
#include "journal.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kMasterSize = sizeof(ubifs_mst_node);

// The last master node in one of the two eraseblocks for them.
struct MasterLeb {
  bool found = false;
  bool has_corruption = false;  // an incomplete write after the node
  int offs = 0;
  ubifs_mst_node node;
};

// Steps over the slots that start with the magic number, then goes back to the last one. If that
// isn't valid, the one before it is tried, but no other. With slots of 512 bytes and magic numbers
// at 0, 512 and 1024, `offs` gets to 1536, and the nodes at 1024 and 512 are candidates.
int get_master_node(const ubifs_info *c, int lnum, MasterLeb *leb) {
  const int size = c->mst_node_alsz;
  u8 *buf = c->sbuf.get();
  int err = ubifs_leb_read(c, lnum, buf, 0, c->leb_size, false);
  if (err && err != -EBADMSG) return err;

  int offs = 0;
  auto has_magic = [&] { return reinterpret_cast<const ubifs_ch *>(buf + offs)->magic == UBIFS_NODE_MAGIC; };
  while (offs + kMasterSize <= c->leb_size && has_magic()) offs += size;
  if (offs) {
    auto scan = [&] { return ubifs_scan_a_node(c, buf + offs, c->leb_size - offs, lnum, offs, true); };
    offs -= size;
    int code = scan();
    if (code != SCANNED_A_NODE && offs) {
      offs -= size;
      code = scan();
      if (code != SCANNED_A_NODE) return -EINVAL;
    }
    if (code == SCANNED_A_NODE) {
      auto *node = reinterpret_cast<const ubifs_mst_node *>(buf + offs);
      if (node->ch.node_type != UBIFS_MST_NODE) return -EINVAL;
      leb->found = true;
      leb->offs = offs;
      // Copied, since both eraseblocks are read into the same buffer.
      leb->node = *node;
      offs += size;
    }
  }
  if (offs >= c->leb_size) return 0;
  // `offs` is now behind the valid node, or still 0 if there is none. This slot may be damaged,
  // but what follows it must be erased.
  int end = std::min(offs + size, c->leb_size);
  leb->has_corruption = ubifs_end_of_erased(buf, offs, end) < end;
  return ubifs_end_of_erased(buf, end, c->leb_size) < c->leb_size ? -EINVAL : 0;
}

// Leaves out the common header, as its sequence number belongs to the single write.
bool same_contents(const ubifs_mst_node &a, const ubifs_mst_node &b) {
  return !memcmp(&a.highest_inum, &b.highest_inum, kMasterSize - sizeof(ubifs_ch));
}

// Each master node is written to the first eraseblock, then to the second one. Returns null if what they contain can't
// be explained by an interrupted write.
const MasterLeb *choose_master(const ubifs_info *c, const MasterLeb &first, const MasterLeb &second) {
  const int size = c->mst_node_alsz;
  // A first copy with this flag at offset 0 is taken whatever was found in the second eraseblock.
  if (first.found && first.node.flags & UBIFS_MST_RCVRY && !first.offs && !first.has_corruption) return &first;
  if (first.found && second.found) {
    if (first.offs == second.offs) return same_contents(first.node, second.node) ? &first : nullptr;
    // The cut came between the two writes. In an eraseblock of 2048 bytes with slots of 512, this
    // means offsets such as 1024 and 512, or 0 and 1536 if the first eraseblock was erased to
    // start again.
    bool one_ahead = second.offs + size == first.offs;
    bool begun_anew = !first.offs && c->leb_size - second.offs - size < size;
    return (one_ahead || begun_anew) && !first.has_corruption ? &first : nullptr;
  }
  // The second eraseblock has no node yet, so the first node must be at the start of its own.
  if (first.found) return !first.offs && !first.has_corruption ? &first : nullptr;
  // The first eraseblock was erased to start again, so the second one must be full: with the sizes
  // above, only offset 1536 passes.
  return second.found && second.offs + 2 * size > c->leb_size ? &second : nullptr;
}

// A power cut can only damage the last write: everything after it must be erased.
bool is_interrupted_write(const ubifs_info *c, const u8 *sbuf, int lnum, int offs, int code) {
  auto erased_behind = [&](s64 from) {
    // Writes are aligned on the physical eraseblock, in which the data begins at `leb_start`. If
    // that is 128 and the write size is 512, a write at 400 ends at 1024 - 128 = 896.
    s64 end_of_write = align_up(from + c->di.leb_start, c->max_write_size) - c->di.leb_start;
    int first = int(std::min<s64>(end_of_write, c->leb_size));
    return ubifs_end_of_erased(sbuf, first, c->leb_size) == c->leb_size;
  };
  // The 1 makes the write cover at least one byte: an aligned `offs` would otherwise be its own
  // end.
  if (code != SCANNED_A_CORRUPT_NODE) return erased_behind(offs + 1);
  if (erased_behind(offs + s64{sizeof(ubifs_ch)})) return true;
  // A longer write ends where the length in the node's header says, so that must be valid.
  int err = ubifs_check_node(c, sbuf + offs, c->leb_size - offs, lnum, offs, true, true);
  return err == -EUCLEAN && erased_behind(offs + s64{reinterpret_cast<const ubifs_ch *>(sbuf + offs)->len});
}

int get_cs_sqnum(const ubifs_info *c, int lnum, u64 *cs_sqnum) {
  ubifs_cs_node node;
  int err = ubifs_leb_read(c, lnum, &node, 0, sizeof node, false);
  if (err && err != -EBADMSG) return err;
  auto *bytes = reinterpret_cast<const u8 *>(&node);
  auto fail = [&] {
    ubifs_err(c, "get_cs_sqnum", "failed to get CS sqnum");
    return -EINVAL;
  };
  if (ubifs_scan_a_node(c, bytes, sizeof node, lnum, 0, false) != SCANNED_A_NODE) {
    ubifs_err(c, "get_cs_sqnum", "Not a valid node");
    return fail();
  }
  if (node.ch.node_type != UBIFS_CS_NODE) {
    ubifs_err(c, "get_cs_sqnum", "Node a CS node, type is %d", node.ch.node_type);
    return fail();
  }
  if (node.cmt_no != c->cmt_no) {
    ubifs_err(c, "get_cs_sqnum", "CS node cmt_no %llu != current cmt_no %llu", u64(node.cmt_no), c->cmt_no);
    return fail();
  }
  *cs_sqnum = node.ch.sqnum;
  return 0;
}

}  // namespace

int ubifs_recover_master_node(ubifs_info *c) {
  MasterLeb first, second;
  int err = get_master_node(c, UBIFS_MST_LNUM, &first);
  if (!err) err = get_master_node(c, UBIFS_MST_LNUM + 1, &second);
  const MasterLeb *chosen = err ? nullptr : choose_master(c, first, second);
  if (!chosen) {
    ubifs_err(c, "ubifs_recover_master_node", "failed to recover master node");
    if (first.found) ubifs_err(c, "ubifs_recover_master_node", "dumping first master node");
    if (second.found) ubifs_err(c, "ubifs_recover_master_node", "dumping second master node");
    return err ? err : -EINVAL;
  }
  c->mst_node = chosen->node;
  c->mst_node.flags = c->mst_node.flags | UBIFS_MST_DIRTY;
  return 0;
}

ubifs_scan_result ubifs_recover_leb(const ubifs_info *c, int lnum, int offs, u8 *sbuf, int jhead) {
  if (int err = ubifs_start_scan(c, lnum, offs, sbuf)) return std::unexpected(err);
  ubifs_scan_leb sleb;
  sleb.lnum = lnum;
  ubifs_scan_end end = ubifs_scan_nodes(c, &sleb, sbuf, &offs, true);
  if (end.error) return std::unexpected(end.error);

  bool ends_here = end.code == SCANNED_EMPTY_SPACE && ubifs_end_of_erased(sbuf, offs, c->leb_size) == c->leb_size;
  if (!ends_here && !is_interrupted_write(c, sbuf, lnum, offs, end.code)) {
    if (end.code == SCANNED_EMPTY_SPACE) {
      int first = ubifs_end_of_erased(sbuf, offs, c->leb_size);
      ubifs_err(c, "ubifs_recover_leb", "corrupt empty space LEB %d:%d, corruption starts at %d", lnum, offs,
                first - offs);
      offs = first;
    } else {
      ubifs_err(c, "ubifs_recover_leb", "corruption %d", end.code);
    }
    ubifs_scanned_corruption(c, lnum, offs, sbuf + offs);
    ubifs_err(c, "ubifs_recover_leb", "LEB %d scanning failed", lnum);
    return std::unexpected(-EUCLEAN);
  }

  // For the head of the garbage collection: if the unit is 2048 and the nodes end at 5000, this is
  // 4096. A node from 4000 to 5000 is dropped as a whole, which leaves `offs` at 4000 and `endpt`
  // at 4096.
  const int last_unit = align_down(offs, c->min_io_size);
  auto drop_last = [&] {
    offs = sleb.last().offs;
    sleb.drop_last();
  };
  // Drop groups of nodes that are incomplete.
  if (jhead > GCHD) {
    while (!sleb.empty() && sleb.last().as<ubifs_ch>().group_type == UBIFS_IN_NODE_GROUP) drop_last();
  }
  // Drop what the garbage collection has copied to the last I/O unit: the originals still exist.
  if (jhead == GCHD) {
    while (!sleb.empty() && offs > last_unit) drop_last();
  }
  sleb.endpt = align_up(offs, c->min_io_size);
  return sleb;
}

ubifs_scan_result ubifs_recover_log_leb(const ubifs_info *c, int lnum, int offs, u8 *sbuf) {
  int next = lnum == c->log_last ? UBIFS_LOG_LNUM : lnum + 1;
  // If the next eraseblock is the log head, the log has gone all the way round and nothing can
  // follow.
  if (next != c->lhead_lnum) {
    ubifs_scan_result sleb = ubifs_scan(c, next, 0, sbuf, false);
    if (!sleb) return sleb;
    if (!sleb->empty()) {
      u64 cs_sqnum = c->cs_sqnum, next_sqnum = sleb->nodes().front().sqnum;
      // Still 0 if the log head itself is being recovered, since the replay sets it after its
      // first scan.
      if (!cs_sqnum) {
        if (int err = get_cs_sqnum(c, lnum, &cs_sqnum)) return std::unexpected(err);
      }
      // The next eraseblock was written after the commit started, so `lnum` isn't the last one.
      // Lower numbers are left from earlier commits.
      if (next_sqnum > cs_sqnum) {
        ubifs_err(c, "ubifs_recover_log_leb", "unrecoverable log corruption in LEB %d", lnum);
        return std::unexpected(-EUCLEAN);
      }
    }
  }
  // This overwrites `sbuf`, so the nodes of the next eraseblock can't be used from here on.
  return ubifs_recover_leb(c, lnum, offs, sbuf, -1);
}

}  // namespace tarn
