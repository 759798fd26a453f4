// The tree of eraseblock properties. Its nodes are streams of bits.
#include <algorithm>
#include <bit>

#include "common/hash/checksum.h"
#include "fs/ubifs/node_io.h"
#include "lib/error_codes.h"
#include "lprops.h"

namespace tarn {
namespace {

// Loads the tree of eraseblock properties from flash node by node and keeps it in memory.
// ubifs_calc_lpt_geom must come first, as it sets the bit widths and sizes that ubifs_lpt_init and
// the unpacking use. ubifs_lpt_lookup_dirty then descends from the root and reads missing nodes on
// its way. They pass through the shared lpt_nod_buf and are linked to their parent only if they
// are valid. In ltab, mark_dirty keeps count of the space in the tree's own eraseblocks that is no
// longer needed.
constexpr int kCrcBits = 16, kTypeBits = 4, kBranchBits = 2;
enum : int { UBIFS_LPT_PNODE, UBIFS_LPT_NNODE, UBIFS_LPT_LTAB };

constexpr int bit_length(s64 value) { return int(std::bit_width(u64(value))); }
constexpr s64 divide_up(s64 value, s64 by) { return (value + by - 1) / by; }

// The least significant bits come first.
class BitReader {
 public:
  explicit BitReader(const u8 *data) : data_{data} {}
  // Collects a field of up to 32 bits byte by byte and remembers where the next one begins, so
  // fields must be taken in stored order. After the 20 bits of checksum and type, a 14-bit field
  // takes 4, 8 and 2 bits from the third, fourth and fifth bytes.
  u32 take(int bits) {
    u32 value = 0;
    for (int done = 0; done < bits;) {
      int from = position_ % 8, count = std::min(8 - from, bits - done);
      value |= u32(data_[position_ / 8] >> from & ((1 << count) - 1)) << done;
      done += count;
      position_ += count;
    }
    return value;
  }

 private:
  const u8 *data_;
  int position_ = 0;
};

// The checksum comes first, then the type.
int check_lpt_type(const ubifs_info *c, BitReader *in, int type) {
  in->take(kCrcBits);
  int found = int(in->take(kTypeBits));
  if (found == type) return 0;
  ubifs_err(c, "check_lpt_type", "invalid type (%d) in LPT node type %d", found, type);
  return -EINVAL;
}

int check_lpt_crc(const ubifs_info *c, const u8 *node, int size) {
  u16 stored = u16(BitReader{node}.take(kCrcBits));
  u16 crc = crc16(0xffff, node + kCrcBits / 8, size_t(size - kCrcBits / 8));
  if (crc == stored) return 0;
  ubifs_err(c, "check_lpt_crc", "invalid crc in LPT node: crc %hx calc %hx", stored, crc);
  return -EINVAL;
}

int read_ltab(ubifs_info *c) {
  HeapPtr<u8> node{static_cast<u8 *>(malloc(size_t(c->ltab_sz)))};
  if (!node) return -ENOMEM;
  if (int err = ubifs_leb_read(c, c->ltab_lnum, node.get(), c->ltab_offs, c->ltab_sz, true)) return err;
  BitReader in{node.get()};
  if (int err = check_lpt_type(c, &in, UBIFS_LPT_LTAB)) return err;
  for (int i = 0; i < c->lpt_lebs; ++i) {
    s64 free = in.take(c->lpt_spc_bits), dirty = in.take(c->lpt_spc_bits);
    if (free + dirty > c->leb_size) return -EINVAL;
    c->ltab[size_t(i)] = {int(free), int(dirty)};
  }
  // The table is filled before its checksum is known, so its contents count only if this returns
  // 0.
  return check_lpt_crc(c, node.get(), c->ltab_sz);
}

// The number of an nnode has two bits for each branch on the path from the root, the first one lowest, and a leading 1.
int calc_nnode_num(const ubifs_info *c, const ubifs_nnode *parent, int iip) {
  if (!parent) return 1;
  // The root is number 1. At height 3, its branch 2 has number (1 ^ 1) | 6 = 6, and branch 3 of
  // that one (6 ^ 4) | 7 << 2 = 30: the leading 1 moves up by two bits.
  int shift = (c->lpt_hght - parent->level) * kBranchBits;
  return (parent->num ^ (1 << shift)) | (UBIFS_LPT_FANOUT + iip) << shift;
}

// Pnodes are numbered from left to right, starting with 0.
int calc_pnode_num(const ubifs_info *c, const ubifs_nnode *parent, int iip) {
  int num = 0;
  // This reverses the path, so that the root's branch counts most. For parent 30 at height 3, the
  // rounds take 2 and 3, which gives 11, and branch 1 leads to pnode 11 * 4 + 1 = 45.
  for (int i = 0, way = parent->num; i < c->lpt_hght - 1; ++i, way >>= kBranchBits) {
    num = num << kBranchBits | (way & (UBIFS_LPT_FANOUT - 1));
  }
  return num << kBranchBits | iip;
}

int unpack_nnode(const ubifs_info *c, ubifs_nnode *nnode) {
  BitReader in{c->lpt_nod_buf.get()};
  if (int err = check_lpt_type(c, &in, UBIFS_LPT_NNODE)) return err;
  if (c->big_lpt && int(in.take(c->pcnt_bits)) != nnode->num) return -EINVAL;
  for (ubifs_nbranch &branch : nnode->nbranch) {
    s64 lnum = s64{in.take(c->lpt_lnum_bits)} + c->lpt_first;
    // The stored number is relative to lpt_first, and one past the last eraseblock stands for a
    // child that was never written.
    branch.lnum = lnum == c->lpt_last + 1 ? 0 : int(lnum);
    branch.offs = int(in.take(c->lpt_offs_bits));
    int last = c->leb_size - (nnode->level == 1 ? c->pnode_sz : c->nnode_sz);
    bool valid = branch.lnum ? c->in_lpt_area(branch.lnum) && branch.offs <= last : !branch.offs;
    if (!valid) return -EINVAL;
  }
  return check_lpt_crc(c, c->lpt_nod_buf.get(), c->nnode_sz);
}

int fill_nnode(const ubifs_info *c, ubifs_nnode *nnode, int lnum, int offs) {
  if (!lnum) return 0;  // never written, and neither was anything below it
  int err = ubifs_leb_read(c, lnum, c->lpt_nod_buf.get(), offs, c->nnode_sz, true);
  return err ? err : unpack_nnode(c, nnode);
}

int ubifs_read_nnode(ubifs_info *c, ubifs_nnode *parent, int iip) {
  int lnum = parent ? parent->nbranch[iip].lnum : c->lpt_lnum, offs = parent ? parent->nbranch[iip].offs : c->lpt_offs;
  auto nnode = HeapPtr<ubifs_nnode>::zeroed();
  int err = -ENOMEM;
  if (nnode) {
    nnode->parent = parent;
    nnode->iip = iip;
    nnode->level = parent ? parent->level - 1 : c->lpt_hght;
    nnode->num = calc_nnode_num(c, parent, iip);
    err = fill_nnode(c, nnode.get(), lnum, offs);
  }
  // On failure the node is freed and its branch stays null, so a later lookup tries again.
  if (err) {
    ubifs_err(c, "ubifs_read_nnode", "error %d reading nnode at %d:%d", err, lnum, offs);
    return err;
  }
  (parent ? parent->nbranch[iip].nnode : c->nroot) = nnode.release();
  return 0;
}

int unpack_pnode(const ubifs_info *c, ubifs_pnode *pnode) {
  BitReader in{c->lpt_nod_buf.get()};
  if (int err = check_lpt_type(c, &in, UBIFS_LPT_PNODE)) return err;
  if (c->big_lpt && int(in.take(c->pcnt_bits)) != pnode->num) return -EINVAL;
  for (ubifs_lprops &lprops : pnode->lprops) {
    // Space is stored in units of 8 bytes; 64-bit sums keep damaged values from overflowing before
    // the check.
    s64 free = s64{in.take(c->space_bits)} * 8, dirty = s64{in.take(c->space_bits)} * 8;
    if (free + dirty > c->leb_size || free % c->min_io_size) return -EINVAL;
    lprops.free = int(free);
    lprops.dirty = int(dirty);
    lprops.flags = in.take(1) ? LPROPS_INDEX : 0;
  }
  return check_lpt_crc(c, c->lpt_nod_buf.get(), c->pnode_sz);
}

int fill_pnode(const ubifs_info *c, ubifs_pnode *pnode, const ubifs_nbranch &branch) {
  if (!branch.lnum) {
    for (ubifs_lprops &lprops : pnode->lprops) lprops.free = c->leb_size;
    return 0;
  }
  int err = ubifs_leb_read(c, branch.lnum, c->lpt_nod_buf.get(), branch.offs, c->pnode_sz, true);
  return err ? err : unpack_pnode(c, pnode);
}

int read_pnode(ubifs_info *c, ubifs_nnode *parent, int iip) {
  ubifs_nbranch &branch = parent->nbranch[iip];
  int num = calc_pnode_num(c, parent, iip);
  auto pnode = HeapPtr<ubifs_pnode>::zeroed();
  int err = -ENOMEM;
  if (pnode) {
    pnode->parent = parent;
    pnode->iip = iip;
    pnode->num = num;
    err = fill_pnode(c, pnode.get(), branch);
  }
  if (err) {
    ubifs_err(c, "read_pnode", "error %d reading pnode at %d:%d", err, branch.lnum, branch.offs);
    ubifs_err(c, "read_pnode", "calc num: %d", num);
    return err;
  }
  int lnum = c->main_first + num * UBIFS_LPT_FANOUT;
  for (ubifs_lprops &lprops : pnode->lprops) {
    // The last pnode may reach past the end of the volume; its surplus entries keep lnum 0 and get
    // no category.
    if (lnum >= c->leb_cnt) break;
    lprops.lnum = lnum++;
    ubifs_add_to_cat(c, &lprops, ubifs_categorize_lprops(c, &lprops));
  }
  branch.pnode = pnode.release();
  return 0;
}

// Marks a node as changed, and counts its copy on the flash as dirty space.
void mark_dirty(ubifs_info *c, ubifs_cnode *node, int size) {
  // The copy on flash becomes obsolete only once, however often the node changes.
  if (node->dirty) return;
  node->dirty = true;
  auto add_dirt = [&](int lnum, int dirty) {
    if (lnum) c->ltab[size_t(lnum - c->lpt_first)].dirty += dirty;
  };
  if (node->parent) return add_dirt(node->parent->nbranch[node->iip].lnum, size);
  add_dirt(c->lpt_lnum, size);
  // Each lookup marks the root first, so the flash copy of ltab is counted once, together with
  // that of the root.
  add_dirt(c->ltab_lnum, c->ltab_sz);
}

void free_subtree(ubifs_nnode *nnode) {
  for (ubifs_nbranch &branch : nnode->nbranch) {
    if (nnode->level == 1) free(branch.pnode);
    else if (branch.nnode) free_subtree(branch.nnode);
  }
  free(nnode);
}

}  // namespace

int ubifs_calc_lpt_geom(ubifs_info *c) {
  // The height suits the main area at its largest, when the volume has grown to max_leb_cnt. For
  // 1000 eraseblocks there are 250 pnodes, n goes from 4 to 256, and the height is 4.
  s64 most_lebs = s64{c->main_lebs} + c->max_leb_cnt - c->leb_cnt;
  c->lpt_hght = 1;
  for (s64 n = UBIFS_LPT_FANOUT; n < divide_up(most_lebs, UBIFS_LPT_FANOUT); n *= UBIFS_LPT_FANOUT) c->lpt_hght++;
  s64 pnode_cnt = divide_up(c->main_lebs, UBIFS_LPT_FANOUT), nnode_cnt = 0;
  for (s64 i = 0, n = pnode_cnt; i < c->lpt_hght; ++i) nnode_cnt += n = divide_up(n, UBIFS_LPT_FANOUT);

  // In units of 8 bytes, three bits fewer are enough: 126976 bytes need 17 bits, and 15872 units
  // need 14.
  c->space_bits = bit_length(c->leb_size) - 3;
  c->lpt_lnum_bits = bit_length(c->lpt_lebs);
  c->lpt_offs_bits = bit_length(c->leb_size - 1);
  c->lpt_spc_bits = bit_length(c->leb_size);
  c->pcnt_bits = bit_length(divide_up(c->max_leb_cnt, UBIFS_LPT_FANOUT) - 1);
  int lnum_bits = bit_length(c->max_leb_cnt - 1);

  const int common = kCrcBits + kTypeBits, head = common + (c->big_lpt ? c->pcnt_bits : 0);
  s64 ltab_sz = divide_up(common + 2 * s64{c->lpt_lebs} * c->lpt_spc_bits, 8);
  s64 lsave_sz = divide_up(common + s64{c->lsave_cnt} * lnum_bits, 8);
  c->pnode_sz = int(divide_up(head + UBIFS_LPT_FANOUT * (2 * c->space_bits + 1), 8));
  c->nnode_sz = int(divide_up(head + UBIFS_LPT_FANOUT * (c->lpt_lnum_bits + c->lpt_offs_bits), 8));

  // At the end of each eraseblock, some space is wasted because no node fits there.
  s64 size = pnode_cnt * c->pnode_sz + nnode_cnt * c->nnode_sz + ltab_sz + (c->big_lpt ? lsave_sz : 0);
  s64 wasted = std::max(c->pnode_sz, c->nnode_sz), last = size + wasted;
  // Each eraseblock but the last holds leb_size - wasted bytes here. With leb_size 4096,
  // min_io_size 512, 9000 bytes of nodes and 20 wasted, `last` falls from 9020 to 868 after two
  // full eraseblocks, and the size becomes 9000 + 60 + 156 = 9216.
  s64 full_lebs = last > c->leb_size ? divide_up(last - c->leb_size, c->leb_size - wasted) : 0;
  last -= full_lebs * (c->leb_size - wasted);
  size += wasted * (1 + full_lebs) + align_up(last, c->min_io_size) - last;
  // The area must have room for two trees of this size: 9216 bytes take 5 eraseblocks of 4096.
  if (divide_up(2 * size, c->leb_size) > c->lpt_lebs) {
    ubifs_err(c, "ubifs_calc_lpt_geom", "too few LPT LEBs");
    return -EINVAL;
  }
  if (ltab_sz > c->leb_size) {
    ubifs_err(c, "ubifs_calc_lpt_geom", "LPT ltab too big");
    return -EINVAL;
  }
  c->ltab_sz = int(ltab_sz);
  c->lsave_sz = int(std::min<s64>(lsave_sz, c->leb_size + 1));  // sizes above leb_size are rejected later
  return 0;
}

int ubifs_lpt_init(ubifs_info *c) {
  c->ltab = HeapPtr<ubifs_lpt_lprops>::zeroed(size_t(c->lpt_lebs));
  c->lpt_nod_buf = HeapPtr<u8>::zeroed(size_t(std::max(c->nnode_sz, c->pnode_sz)));
  if (!c->ltab || !c->lpt_nod_buf) return -ENOMEM;
  for (ubifs_lpt_heap &heap : c->lpt_heap) {
    heap.arr = HeapPtr<ubifs_lprops *>::zeroed(LPT_HEAP_SZ);
    if (!heap.arr) return -ENOMEM;
  }
  return read_ltab(c);
}

void ubifs_lpt_free(ubifs_info *c) {
  if (c->nroot) free_subtree(c->nroot);
  c->nroot = nullptr;
  for (ubifs_lpt_heap &heap : c->lpt_heap) heap.arr.reset();
  c->ltab.reset();
  c->lpt_nod_buf.reset();
}

// `lnum` must lie in the main area. The result points into the pnode, so it is valid until
// ubifs_lpt_free. If a read fails, the nodes above stay marked as changed.
ubifs_lprops *ubifs_lpt_lookup_dirty(ubifs_info *c, int lnum) {
  if (!c->nroot) {
    if (int err = ubifs_read_nnode(c, nullptr, 0)) return error_pointer<ubifs_lprops>(err);
  }
  // Two bits of the index choose the branch at each level, the highest at the root. At height 3,
  // index 181 takes branches 2, 3 and 1 to pnode 45, and its lowest bits choose entry 1.
  int index = lnum - c->main_first, shift = c->lpt_hght * kBranchBits;
  auto branch = [&] { return index >> shift & (UBIFS_LPT_FANOUT - 1); };
  ubifs_nnode *nnode = c->nroot;
  mark_dirty(c, nnode, c->nnode_sz);
  for (; nnode->level > 1; shift -= kBranchBits) {
    ubifs_nnode *parent = nnode;
    if (!parent->nbranch[branch()].nnode) {
      if (int err = ubifs_read_nnode(c, parent, branch())) return error_pointer<ubifs_lprops>(err);
    }
    nnode = parent->nbranch[branch()].nnode;
    mark_dirty(c, nnode, c->nnode_sz);
  }
  if (!nnode->nbranch[branch()].pnode) {
    if (int err = read_pnode(c, nnode, branch())) return error_pointer<ubifs_lprops>(err);
  }
  ubifs_pnode *pnode = nnode->nbranch[branch()].pnode;
  mark_dirty(c, pnode, c->pnode_sz);
  return &pnode->lprops[index & (UBIFS_LPT_FANOUT - 1)];
}

}  // namespace tarn
