// The superblock: a file system's parameters and layout.
#include <algorithm>
#include <bit>

#include "lib/error_codes.h"
#include "mount.h"
#include "node_io.h"

namespace tarn {
namespace {

// Reads the superblock node, refuses parameters that this code can't work with, and derives the
// volume's areas and node sizes from the rest. The order in ubifs_read_superblock() matters: the
// I/O unit and the eraseblock counts are settled first, because validate_sb() compares against
// them. set_layout() then computes without checks of its own and relies on that validation.
// check_log_size() comes last, as it needs the log size that set_layout() stored. The results are
// kept in ubifs_info, which may be partly changed when an error is returned.
constexpr int UBIFS_FORMAT_VERSION = 4, UBIFS_RO_COMPAT_VERSION = 0, kOldestFormat = 3;
constexpr uint kHashes = 2, kCompressors = 3;

int check_version(const ubifs_info *c, const ubifs_sb_node &sup) {
  int version = int(sup.fmt_version), ro_compat = int(sup.ro_compat_version);
  // A newer format is refused only if its read-only compatibility version is newer, too: w5/r0 can
  // still be read, w5/r1 can't.
  if (version > UBIFS_FORMAT_VERSION && ro_compat > UBIFS_RO_COMPAT_VERSION) {
    ubifs_err(c, "ubifs_read_superblock",
              "on-flash format version is w%d/r%d, but software only supports up to version w%d/r%d", version,
              ro_compat, UBIFS_FORMAT_VERSION, UBIFS_RO_COMPAT_VERSION);
    return -EINVAL;
  }
  // This also catches numbers from 2^31 on, which have become negative as int.
  if (version < kOldestFormat) {
    ubifs_err(c, "ubifs_read_superblock", "on-flash format version %d is not supported", version);
    return -EINVAL;
  }
  if (sup.key_fmt) {
    ubifs_err(c, "ubifs_read_superblock", "unsupported key format");
    return -EINVAL;
  }
  return 0;
}

// Returns 0, or the number of the violated rule, which an error message shows. The sizes have 32 bits, their sums may
// need more.
int validate_sb(const ubifs_info *c, const ubifs_sb_node &sup) {
  // The conversion to int makes values such as 0xffffffff negative, so that they fail the minimum
  // checks below instead of looking like huge areas.
  s64 log = int(sup.log_lebs), lpt = int(sup.lpt_lebs), orph = int(sup.orph_lebs);
  // The main area gets what the others leave over. With 4 log, 2 LPT and 1 orphan eraseblocks, 3 +
  // 4 + 2 + 1 = 10 come before it, so 90 of 100 remain.
  s64 before_main = UBIFS_LOG_LNUM + log + lpt + orph, main = c->leb_cnt - before_main;
  s64 main_bytes = main * c->leb_size, max_bud_bytes = s64(sup.max_bud_bytes), rp_size = s64(sup.rp_size);
  // The stored number of journal heads leaves out two, which are added here. The sum must be
  // exactly kJournalHeads.
  s64 jheads = s64{int(sup.jhead_cnt)} + 2, fanout = int(sup.fanout), lsave = int(sup.lsave_cnt);
  s64 index_node = s64{sizeof(ubifs_idx_node)} + fanout * s64{sizeof(ubifs_branch)};

  if (sup.key_hash >= kHashes) return 2;
  if (int(sup.min_io_size) != c->min_io_size) {
    ubifs_err(c, "validate_sb", "min. I/O unit mismatch: %d in superblock, %d real", int(sup.min_io_size),
              c->min_io_size);
    // Rules with a message of their own share the number 1; the others are told apart by their
    // number alone.
    return 1;
  }
  if (int(sup.leb_size) != c->leb_size) {
    ubifs_err(c, "validate_sb", "LEB size mismatch: %d in superblock, %d real", int(sup.leb_size), c->leb_size);
    return 1;
  }
  bool has_room = log >= UBIFS_MIN_LOG_LEBS && lpt >= UBIFS_MIN_LPT_LEBS && orph >= UBIFS_MIN_ORPH_LEBS;
  if (!has_room || main < kJournalHeads + 6) return 4;
  // `leb_cnt` may already have been raised by the caller to use a larger volume. A count above the
  // volume's size means that the volume is too small for the file system.
  if (s64 least = before_main + jheads + 6; c->leb_cnt < least || c->leb_cnt > c->vi.size) {
    ubifs_err(c, "validate_sb", "bad LEB count: %d in superblock, %d on UBI volume, %d minimum required", c->leb_cnt,
              c->vi.size, int(least));
    return 1;
  }
  if (c->max_leb_cnt < c->leb_cnt) {
    ubifs_err(c, "validate_sb", "max. LEB count %d less than LEB count %d", c->max_leb_cnt, c->leb_cnt);
    return 1;
  }
  if (s64 least = s64{c->leb_size} * UBIFS_MIN_BUD_LEBS; max_bud_bytes < least) {
    ubifs_err(c, "validate_sb", "too small journal (%lld bytes), must be at least %lld bytes", max_bud_bytes, least);
    return 1;
  }
  if (max_bud_bytes > main_bytes) {
    ubifs_err(c, "validate_sb", "too large journal size (%lld bytes), only %lld bytes available in the main area",
              max_bud_bytes, main_bytes);
    return 1;
  }
  if (jheads != kJournalHeads) return 9;
  if (fanout < 3 || align_up(index_node, 8) >= c->leb_size)
    return 10;  // an index eraseblock must hold more than one node
  // Up to 256 entries are accepted for any size. A longer table must not exceed the main area at
  // its largest: with 10 eraseblocks before it and a maximum of 1000, the limit is 990.
  if (lsave < 0 || (lsave > 256 && lsave > c->max_leb_cnt - before_main)) return 11;
  if (uint compressor = sup.default_compr & 3; compressor >= kCompressors) {
    ubifs_err(c, "validate_sb", "unknown compression type %d",
              int(compressor));  // zstd, the default when Linux formats an empty volume
    return 13;
  }
  if (rp_size < 0 || rp_size > main_bytes) return 14;
  if (!sup.time_gran || sup.time_gran > 1'000'000'000) return 15;
  return 0;
}

void set_layout(ubifs_info *c, const ubifs_sb_node &sup) {
  // These sizes are rounded up to whole I/O units. With units of 2048 bytes, the master node's 512
  // bytes become 2048, and the largest inode node's 4256 become 6144.
  c->mst_node_alsz = align_up(int(sizeof(ubifs_mst_node)), c->min_io_size);
  c->dead_wm = align_up(int(sizeof(ubifs_dent_node)), c->min_io_size);
  c->dark_wm = align_up(UBIFS_MAX_INO_NODE_SZ, c->min_io_size);
  c->key_hash_type = sup.key_hash;
  c->big_lpt = sup.flags & UBIFS_FLG_BIGLPT;
  c->rp_size = s64(sup.rp_size);
  c->fanout = int(sup.fanout);
  c->lsave_cnt = int(sup.lsave_cnt);
  c->log_lebs = int(sup.log_lebs);
  c->lpt_lebs = int(sup.lpt_lebs);
  c->orph_lebs = int(sup.orph_lebs);
  // The areas follow each other without gaps. With 4 log, 2 LPT and 1 orphan eraseblocks, the log
  // is 3 to 6, the LPT 7 to 8, the orphan area 9, and the main area begins at 10.
  c->log_last = UBIFS_LOG_LNUM + c->log_lebs - 1;
  c->lpt_first = c->log_last + 1;
  c->lpt_last = c->lpt_first + c->lpt_lebs - 1;
  c->orph_first = c->lpt_last + 1;
  c->orph_last = c->orph_first + c->orph_lebs - 1;
  c->main_first = c->orph_last + 1;
  c->main_lebs = c->leb_cnt - c->main_first;
  c->main_bytes = s64{c->main_lebs} * c->leb_size;

  // The length of an index node depends on the fanout, so its range can't be known before the
  // superblock is read. A fanout of 8 gives 28 + 20 = 48 to 28 + 8 * 20 = 188 bytes, aligned 48
  // and 192.
  int smallest = int(sizeof(ubifs_idx_node) + sizeof(ubifs_branch));
  int largest = int(sizeof(ubifs_idx_node)) + c->fanout * int(sizeof(ubifs_branch));
  c->ranges[UBIFS_IDX_NODE] = {smallest, largest};
  c->min_idx_node_sz = align_up(smallest, 8);
  c->max_idx_node_sz = align_up(largest, 8);
  c->idx_leb_size = c->leb_size - c->max_idx_node_sz;
}

// The log must have enough space to refer to every eraseblock of the journal.
int check_log_size(const ubifs_info *c, const ubifs_sb_node &sup) {
  // A commit start node and one reference per journal head must fit into a single eraseblock,
  // rounded up to I/O units.
  int commit = align_up(int(sizeof(ubifs_cs_node) + kJournalHeads * sizeof(ubifs_ref_node)), c->min_io_size);
  if (commit > c->leb_size) {
    ubifs_err(c, "init_constants_sb", "too small LEB size %d, at least %d needed", c->leb_size, commit);
    return -EINVAL;
  }
  // Both divisions round up. A journal of 8 MiB with eraseblocks of 126976 bytes has 67 buds;
  // their references take 67 * 2048 = 137216 bytes with 2048-byte units, which is 2 eraseblocks,
  // and one more makes 3.
  s64 buds = (s64(sup.max_bud_bytes) + c->leb_size - 1) / c->leb_size;
  s64 references = buds * align_up(int(sizeof(ubifs_ref_node)), c->min_io_size);
  s64 least = (references + c->leb_size - 1) / c->leb_size + 1;
  if (c->log_lebs >= least) return 0;
  ubifs_err(c, "init_constants_sb", "too small log %d LEBs, required min. %d LEBs", c->log_lebs, int(least));
  return -EINVAL;
}

}  // namespace

int ubifs_read_superblock(ubifs_info *c) {
  auto sup = HeapPtr<ubifs_sb_node>::zeroed();
  if (!sup) return -ENOMEM;
  if (int err = ubifs_read_node(c, sup.get(), UBIFS_SB_NODE, sizeof *sup, UBIFS_SB_LNUM, 0)) return err;
  if (int err = check_version(c, *sup)) return err;

  // Linux writes at least 16 bytes to NOR chips that have an ECC. Up to the size of UBI's headers, nothing else depends
  // on this.
  constexpr u32 kHeaderSize = 64;
  // A unit of 16 is adopted if it is the larger one. Others, such as 24 or 128, leave
  // `min_io_size` as it was, and validate_sb() compares the two.
  if (u32 unit = sup->min_io_size; c->di.min_io_size == 1 && unit <= kHeaderSize && std::has_single_bit(unit)) {
    c->min_io_size = std::max(c->min_io_size, int(unit));
  }

  // If the volume has become larger, the file system uses the added eraseblocks, too.
  c->max_leb_cnt = int(sup->max_leb_cnt);
  c->leb_cnt = int(sup->leb_cnt);
  // With 100 eraseblocks in use and a maximum of 200, a volume of 150 gives 150 and one of 300
  // gives 200. With a volume of 90 the count stays 100, which validate_sb() refuses.
  if (c->leb_cnt < c->vi.size && c->leb_cnt < c->max_leb_cnt) c->leb_cnt = std::min(c->max_leb_cnt, c->vi.size);
  if (int broken = validate_sb(c, *sup)) {
    ubifs_err(c, "ubifs_read_superblock", "bad superblock, error %d", broken);
    return -EINVAL;
  }
  set_layout(c, *sup);
  return check_log_size(c, *sup);
}

}  // namespace tarn
