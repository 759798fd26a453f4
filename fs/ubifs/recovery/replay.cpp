// Applying the journal to the index and to the properties of eraseblocks.
#include <algorithm>

#include "common/containers/list_sort.h"
#include "fs/ubifs/index/lprops.h"
#include "fs/ubifs/index/tnc.h"
#include "fs/ubifs/node_io.h"
#include "journal.h"
#include "lib/containers/rb_ordered.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// A node that is not in the index yet. The name of a directory entry or an extended attribute follows this struct.
struct replay_entry {
  // In the order of the buds at first, later by sequence number.
  list_head list;
  // Only used while revoke_deletions() runs.
  rb_node rb;
  ubifs_key key;
  int lnum, offs, len;
  bool deletion, revoked;
  u64 sqnum;
  s64 old_size, new_size;
  int nlen;

  // Only for entries that were allocated with `nlen` more bytes. The name has no terminating zero.
  char *name() { return reinterpret_cast<char *>(this + 1); }
  std::string_view name_view() { return {name(), size_t(nlen)}; }
};

int check_sqnum(const ubifs_info *c, u64 sqnum, const char *routine) {
  if (sqnum < SQNUM_WATERMARK) return 0;
  ubifs_err(c, routine, "file system's life ended");
  return -EINVAL;
}

// The log gives the buds, the buds give the entries, and these are applied to the index in the
// order in which they were written. The entries belong to this object. The buds belong to `c`:
// they are in its tree from add_replay_bud() on, also after an error, and ubifs_free_buds() frees
// them.
class Replay {
 public:
  explicit Replay(ubifs_info *c) : c_{c} {
    INIT_LIST_HEAD(&entries_);
    INIT_LIST_HEAD(&buds_);
    c->replaying = true;
  }
  Replay(const Replay &) = delete;
  ~Replay() {
    for (replay_entry &entry : list_range<&replay_entry::list>(&entries_)) free(&entry);
    c_->replaying = false;
  }

  int run() {
    if (int err = read_log()) return err;
    for (ubifs_bud &bud : list_range<&ubifs_bud::replay_list>(&buds_)) {
      if (int err = replay_bud(&bud)) return err;
    }
    // The journal heads are written in turns, so the order of the buds isn't that of the writes.
    // If one bud has the numbers 10 and 14 and another one 12, the entry of 12 must come between
    // the others, or an old node could replace a newer one.
    list_sort(nullptr, &entries_, [](void *, const list_head *a, const list_head *b) {
      return container_of<&replay_entry::list>(a)->sqnum > container_of<&replay_entry::list>(b)->sqnum ? 1 : -1;
    });
    revoke_deletions();
    for (replay_entry &entry : list_range<&replay_entry::list>(&entries_)) {
      if (entry.revoked) continue;
      if (int err = apply_replay_entry(&entry)) return err;
    }
    for (const ubifs_bud &bud : list_range<&ubifs_bud::replay_list>(&buds_)) {
      if (int err = set_bud_lprops(bud)) return err;
    }
    return 0;
  }

 private:
  int read_log();
  int replay_log_leb(int lnum, bool *is_end);
  int replay_log_node(const ubifs_scan_node &snod);
  int validate_ref(const ubifs_ref_node &ref, bool *is_known);
  int add_replay_bud(const ubifs_ref_node &ref);
  bool is_last_bud(const ubifs_bud *bud);
  int replay_bud(ubifs_bud *bud);
  int replay_bud_node(int lnum, const ubifs_scan_node &snod, int *used);
  void revoke_deletions();
  int apply_replay_entry(replay_entry *entry);
  int remove(const replay_entry &entry);
  int set_bud_lprops(const ubifs_bud &bud);

  ubifs_info *c_;
  list_head entries_, buds_;
};

// --- The log ---

int Replay::read_log() {
  // Starts at the log head, which must hold the start of the last commit, and goes round the log:
  // after `log_last` comes UBIFS_LOG_LNUM. An eraseblock that is empty or older than the commit
  // ends the log, except at the head, where it is an error.
  int lnum = c_->lhead_lnum;
  do {
    bool is_end = false;
    if (int err = replay_log_leb(lnum, &is_end)) return err;
    if (is_end && lnum != c_->lhead_lnum) return 0;
    if (is_end) {
      ubifs_err(c_, "ubifs_replay_journal", "no UBIFS nodes found at the log head LEB %d:%d, possibly corrupted", lnum,
                0);
      return -EINVAL;
    }
    lnum = lnum == c_->log_last ? UBIFS_LOG_LNUM : lnum + 1;
  } while (lnum != c_->lhead_lnum);
  return 0;
}

int Replay::replay_log_leb(int lnum, bool *is_end) {
  ubifs_scan_result sleb = ubifs_scan(c_, lnum, 0, c_->sbuf.get(), c_->need_recovery);
  if (!sleb && sleb.error() == -EUCLEAN && c_->need_recovery) {
    sleb = ubifs_recover_log_leb(c_, lnum, 0, c_->sbuf.get());
  }
  if (!sleb) return sleb.error();
  *is_end = sleb->empty();
  if (*is_end) return 0;

  auto fail = [&](const ubifs_scan_node &snod) {
    ubifs_err(c_, "replay_log_leb", "log error detected while replaying the log at LEB %d:%d", lnum, snod.offs);
    return -EINVAL;
  };
  const ubifs_scan_node &first = sleb->nodes().front();
  if (!c_->cs_sqnum) {
    if (first.type != UBIFS_CS_NODE) {
      ubifs_err(c_, "replay_log_leb", "first log node at LEB %d:%d is not CS node", lnum, first.offs);
      return fail(first);
    }
    if (u64 cmt_no = first.as<ubifs_cs_node>().cmt_no; cmt_no != c_->cmt_no) {
      ubifs_err(c_, "replay_log_leb", "first CS node at LEB %d:%d has wrong commit number %llu expected %llu", lnum,
                first.offs, cmt_no, c_->cmt_no);
      return fail(first);
    }
    c_->cs_sqnum = first.sqnum;
  }
  if (first.sqnum < c_->cs_sqnum) {  // from before the last commit
    *is_end = true;
    return 0;
  }
  if (first.offs) {
    ubifs_err(c_, "replay_log_leb", "first node is not at zero offset");
    return fail(first);
  }
  for (const ubifs_scan_node &snod : sleb->nodes()) {
    int err = replay_log_node(snod);
    if (err == -ENOMEM) return err;
    if (err) return fail(snod);
  }
  return 0;
}

int Replay::replay_log_node(const ubifs_scan_node &snod) {
  if (int err = check_sqnum(c_, snod.sqnum, "replay_log_leb")) return err;
  if (snod.sqnum < c_->cs_sqnum) {
    ubifs_err(c_, "replay_log_leb", "bad sqnum %llu, commit sqnum %llu", snod.sqnum, c_->cs_sqnum);
    return -EINVAL;
  }
  if (snod.type == UBIFS_REF_NODE) {
    bool is_known = false;
    int err = validate_ref(snod.as<ubifs_ref_node>(), &is_known);
    return err || is_known ? err : add_replay_bud(snod.as<ubifs_ref_node>());
  }
  if (snod.type == UBIFS_CS_NODE && !snod.offs) return 0;
  ubifs_err(c_, "replay_log_leb", "unexpected node in log");
  return -EINVAL;
}

int Replay::validate_ref(const ubifs_ref_node &ref, bool *is_known) {
  // Unsigned, so that an offset or a head too large for an int fails the comparisons.
  u32 lnum = ref.lnum, offs = ref.offs, jhead = ref.jhead;
  if (jhead >= kJournalHeads || !c_->in_main_area(lnum) || offs > u32(c_->leb_size) || offs % u32(c_->min_io_size)) {
    return -EINVAL;
  }
  const ubifs_bud *bud = ubifs_search_bud(c_, int(lnum));
  if (!bud) return 0;
  *is_known = true;
  // The log may refer to a bud again, further on: if it starts at 4096, a reference to 8192 is
  // accepted and one to 2048 is an error.
  if (bud->jhead == int(jhead) && bud->start <= int(offs)) return 0;
  ubifs_err(c_, "validate_ref", "bud at LEB %d:%d was already referred", int(lnum), int(offs));
  return -EINVAL;
}

int Replay::add_replay_bud(const ubifs_ref_node &ref) {
  auto *bud = static_cast<ubifs_bud *>(calloc(1, sizeof(ubifs_bud)));
  if (!bud) return -ENOMEM;
  bud->lnum = int(ref.lnum);
  bud->start = int(ref.offs);
  bud->jhead = int(ref.jhead);
  // Appends to the list of the journal head, so that is in the order of the log, which
  // is_last_bud() relies on.
  ubifs_add_bud(c_, bud);
  list_add_tail(&bud->replay_list, &buds_);
  return 0;
}

// --- The journal ---

// Whether this is the last eraseblock that its journal head has written to: only there can a write be incomplete. The
// log may already refer to the next eraseblock while that is still empty.
bool Replay::is_last_bud(const ubifs_bud *bud) {
  const list_head *all = &c_->jheads[bud->jhead].buds_list;
  if (bud->list.next == all) return true;
  const ubifs_bud *next = container_of<&ubifs_bud::list>(bud->list.next);
  // Only the last bud of the head may still be empty, and it must have room for the 4 bytes that
  // are read.
  if (next->list.next != all || next->start > c_->leb_size - 4) return false;
  u32 data;
  return !ubifs_leb_read(c_, next->lnum, &data, next->start, sizeof data, true) && data == 0xffffffff;
}

int Replay::replay_bud(ubifs_bud *bud) {
  ubifs_scan_result sleb = c_->need_recovery && is_last_bud(bud)
                               ? ubifs_recover_leb(c_, bud->lnum, bud->start, c_->sbuf.get(), bud->jhead)
                               : ubifs_scan(c_, bud->lnum, bud->start, c_->sbuf.get(), false);
  if (!sleb) return sleb.error();
  int used = 0;
  for (const ubifs_scan_node &snod : sleb->nodes()) {
    int err = replay_bud_node(bud->lnum, snod, &used);
    if (err == -ENOMEM) return err;
    if (err) {
      ubifs_err(c_, "replay_bud", "bad node is at LEB %d:%d", bud->lnum, snod.offs);
      return -EINVAL;
    }
  }
  // What lies between `start` and `endpt` without being used is dirty. In an eraseblock of 131072
  // bytes, `start` 0, `endpt` 8192 and `used` 6000 give 2192 dirty and 122880 free bytes.
  bud->dirty = sleb->endpt - bud->start - used;
  bud->free = c_->leb_size - sleb->endpt;
  return 0;
}

int Replay::replay_bud_node(int lnum, const ubifs_scan_node &snod, int *used) {
  if (int err = check_sqnum(c_, snod.sqnum, "replay_bud")) return err;
  replay_entry entry{.key = snod.key, .lnum = lnum, .offs = snod.offs, .len = snod.len, .sqnum = snod.sqnum};
  const char *name = nullptr;
  switch (snod.type) {
    case UBIFS_INO_NODE:
      entry.deletion = !snod.as<ubifs_ino_node>().nlink;
      entry.new_size = s64(snod.as<ubifs_ino_node>().size);
      break;
    case UBIFS_DATA_NODE:
      // The end of this data in the file: 100 bytes in block 3 give 3 * 4096 + 100 = 12388.
      entry.new_size = s64{snod.key.value()} * UBIFS_BLOCK_SIZE + snod.as<ubifs_data_node>().size;
      break;
    case UBIFS_DENT_NODE:
    case UBIFS_XENT_NODE: {
      auto &dent = snod.as<ubifs_dent_node>();
      // Must come first: the name is copied by `nlen` below.
      if (int err = ubifs_validate_entry(c_, &dent)) return err;
      entry.deletion = !dent.inum;
      entry.nlen = dent.nlen;
      name = dent.name();
      break;
    }
    case UBIFS_TRUN_NODE: {
      auto &trun = snod.as<ubifs_trun_node>();
      // This key is never added to the index. It makes remove() delete the blocks that were cut
      // off.
      entry.key = {trun.inum, UBIFS_TRUN_KEY};
      entry.deletion = true;
      entry.old_size = s64(trun.old_size);
      entry.new_size = s64(trun.new_size);
      // remove() needs `old_size` to be at least 1, which follows from these checks.
      if (entry.new_size < 0 || entry.old_size > kLargestFile || entry.old_size <= entry.new_size) {
        ubifs_err(c_, "replay_bud", "bad truncation node");
        return -EINVAL;
      }
      break;
    }
    default:
      ubifs_err(c_, "replay_bud", "unexpected node type %d in bud LEB %d:%d", snod.type, lnum, snod.offs);
      return -EINVAL;
  }
  // The key must have the type of the node: otherwise, the node would later be taken for one of another type.
  if (snod.type <= UBIFS_XENT_NODE && int(snod.key.type()) != snod.type) return -EINVAL;

  auto *kept = static_cast<replay_entry *>(malloc(sizeof entry + size_t(entry.nlen)));
  if (!kept) return -ENOMEM;
  *kept = entry;
  if (name) memcpy(kept->name(), name, size_t(entry.nlen));
  // The index won't refer to a deletion, so its node counts as dirty. Nodes take up multiples of 8
  // bytes: 163 becomes 168.
  if (!entry.deletion) *used += align_up(snod.len, 8);
  list_add_tail(&kept->list, &entries_);
  return 0;
}

// A file that is written before it gets its name (O_TMPFILE) looks deleted until then, but keeps its data.
void Replay::revoke_deletions() {
  // Goes backwards through the sorted list, so the first entry found for an inode is its last one,
  // which is never revoked. If inode 70 has a node without links and the number 10, and one with a
  // link and the number 20, the former is revoked. If both are without links, both are applied. An
  // earlier node that is no deletion may be revoked as well, as the later one replaces it.
  rb_root last{};  // the last entry of each inode
  for (const list_head *at = entries_.prev; at != &entries_; at = at->prev) {
    auto *entry = container_of<&replay_entry::list>(at);
    if (entry->key.type() != UBIFS_INO_KEY) continue;
    // The difference needs 64 bits: two 32-bit inode numbers can be further apart than an int can
    // tell.
    auto place = [&](const replay_entry &other) { return s64{entry->key.inum} - other.key.inum; };
    if (const replay_entry *later = rb_find<&replay_entry::rb>(&last, place)) entry->revoked = !later->deletion;
    else rb_add<&replay_entry::rb>(&last, entry, [&](auto &, auto &other) { return place(other) < 0; });
  }
}

int Replay::remove(const replay_entry &entry) {
  u32 inum = entry.key.inum;
  if (entry.key.type() == UBIFS_INO_KEY) return ubifs_tnc_remove_ino(c_, inum);
  if (entry.key.type() != UBIFS_TRUN_KEY) return ubifs_tnc_remove(c_, entry.key);
  // The block that contains the new end is kept. From 10000 to 5000 bytes, `first` is 9095 / 4096
  // = 2 and `last` is 9999 / 4096 = 2, so block 2 goes. From 8000 to 5000, `last` is 1 and there
  // is nothing to remove.
  u32 first = u32((entry.new_size + UBIFS_BLOCK_SIZE - 1) / UBIFS_BLOCK_SIZE);
  u32 last = u32((entry.old_size - 1) / UBIFS_BLOCK_SIZE);
  if (first > last) return 0;
  return ubifs_tnc_remove_range(c_, {inum, UBIFS_DATA_KEY, first}, {inum, UBIFS_DATA_KEY, last});
}

int Replay::apply_replay_entry(replay_entry *entry) {
  const ubifs_key &key = entry->key;
  // Different names can have the same hash, so the name has to go with the key.
  if (key.is_hashed()) {
    return entry->deletion ? ubifs_tnc_remove_nm(c_, key, entry->name_view())
                           : ubifs_tnc_add_nm(c_, key, entry->lnum, entry->offs, entry->len, entry->name_view());
  }
  int err = entry->deletion ? remove(*entry) : ubifs_tnc_add(c_, key, entry->lnum, entry->offs, entry->len);
  if (err || !c_->need_recovery) return err;
  return ubifs_recover_size_accum(c_, key, entry->deletion, entry->new_size);
}

int Replay::set_bud_lprops(const ubifs_bud &bud) {
  ubifs_lprops *lp = ubifs_lpt_lookup_dirty(c_, bud.lnum);
  if (is_error(lp)) return pointer_error(lp);
  // A bud that is used from offset 0 was empty then, so what the stored properties count as not
  // free is subtracted. With 131072 bytes, 31072 free and 100000 dirty, this gives 100000 - 100000
  // = 0.
  int dirty = lp->dirty;
  // The stored properties may be from before the garbage collection emptied the eraseblock.
  if (!bud.start && (lp->free != c_->leb_size || dirty)) dirty -= c_->leb_size - lp->free;
  ubifs_change_lp(c_, lp, bud.free, dirty + bud.dirty, lp->flags | LPROPS_TAKEN);
  return 0;
}

int take_index_head(ubifs_info *c) {
  ubifs_lprops *lp = ubifs_lpt_lookup_dirty(c, c->ihead_lnum);
  if (is_error(lp)) return pointer_error(lp);
  ubifs_change_lp(c, lp, LPROPS_NC, LPROPS_NC, lp->flags | LPROPS_TAKEN);
  // The index is written up to the head: with 131072 bytes of which 122880 are free, the head must
  // be at 8192.
  if (c->ihead_offs == c->leb_size - lp->free) return 0;
  ubifs_err(c, "ubifs_replay_journal", "bad index head LEB %d:%d", c->ihead_lnum, c->ihead_offs);
  return -EINVAL;
}

}  // namespace

int ubifs_replay_journal(ubifs_info *c) {
  if (int err = take_index_head(c)) return err;
  if (int err = Replay{c}.run()) return err;
  // An upper limit: each dirty index node is counted with the largest size.
  c->bi.uncommitted_idx = s64{c->dirty_zn_cnt} * c->max_idx_node_sz;
  return 0;
}

// The order of the checks matters: the byte behind the name is read only when the length of the
// node has confirmed `nlen`. A name of 5 bytes needs the size of the struct plus 6. Inode numbers
// must fit into 32 bits, as code such as ubifs_finddir() casts them to u32.
int ubifs_validate_entry(const ubifs_info *c, const ubifs_dent_node *dent) {
  uint type = dent->key.value().type();
  int nlen = dent->nlen;
  // The name may contain zero bytes: Linux encrypts the names in some directories.
  bool valid = int(dent->ch.len) == nlen + int(sizeof *dent) + 1 && dent->type < UBIFS_ITYPES_CNT &&
               nlen <= UBIFS_MAX_NLEN && !dent->name()[nlen] && dent->inum <= 0xffffffff;
  if (!valid) {
    ubifs_err(c, "ubifs_validate_entry", "bad %s node",
              type == UBIFS_DENT_KEY ? "directory entry" : "extended attribute entry");
    return -EINVAL;
  }
  if (type == UBIFS_DENT_KEY || type == UBIFS_XENT_KEY) return 0;
  ubifs_err(c, "ubifs_validate_entry", "bad key type %d", int(type));
  return -EINVAL;
}

}  // namespace tarn
