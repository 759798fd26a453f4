// Reads and decompresses the blocks of a file. Blocks that are adjacent on the flash are read in one go.
#include "files.h"
#include "fs/ubifs/index/tnc.h"
#include "lib/error_codes.h"
#include "node_io.h"

namespace tarn {

// Looks up a block and sets `at_` to its position. Returns 1 if it is found, 0 if not, or a negative error.
int ubifs_file_reader::find(u32 block) {
  const ubifs_key key{inum_, UBIFS_DATA_KEY, block};
  // Files are read from front to back, so this is mostly the block after the last one.
  if (at_.znode && at_.n + 1 < at_.znode->child_cnt && at_.znode->zbranch()[at_.n + 1].key == key) {
    ++at_.n;
    return 1;
  }
  return ubifs_lookup_level0(c_, key, &at_);
}

// Reads nodes that are adjacent both on the flash and in the file in one go: the flash is read in whole pages anyway.
int ubifs_file_reader::read_run() {
  const ubifs_zbranch &zbr = at_.branch();
  lnum_ = zbr.lnum;
  start_ = zbr.offs;
  end_ = start_ + zbr.len;
  for (ubifs_tnc_position at = at_; !ubifs_tnc_next(c_, &at);) {
    const ubifs_zbranch &next = at.branch();
    bool is_wanted = next.key < ubifs_key{inum_, UBIFS_DATA_KEY, last_};
    if (!is_wanted || next.lnum != lnum_ || next.offs != align_up(end_, 8)) break;
    end_ = next.offs + next.len;
  }
  int err = ubifs_leb_read(c_, lnum_, c_->sbuf.get(), start_, end_ - start_, false);
  damaged_ = err == -EBADMSG;
  if (!err || damaged_) return 0;
  end_ = 0;
  return err;
}

int ubifs_file_reader::read_block(u8 *addr, u32 block) {
  int found = find(block);
  if (found < 0) return found;
  if (!found) {
    memset(addr, 0, UBIFS_BLOCK_SIZE);
    return 0;
  }
  const ubifs_zbranch &zbr = at_.branch();
  if (zbr.lnum != lnum_ || zbr.offs < start_ || zbr.offs + zbr.len > end_) {
    if (int err = read_run()) return err;
  }
  auto *dn = reinterpret_cast<const ubifs_data_node *>(c_->sbuf.get() + zbr.offs - start_);
  if (int err = ubifs_tnc_check_node(c_, zbr, dn, damaged_)) return err;

  int size = int(dn->size), length = UBIFS_BLOCK_SIZE;
  bool good = size > 0 && size <= UBIFS_BLOCK_SIZE &&
              !ubifs_decompress(c_, reinterpret_cast<const u8 *>(dn + 1), zbr.len - int(sizeof *dn), addr, &length,
                                dn->compr_type) &&
              length == size;
  if (!good) {
    ubifs_err(c_, "read_block", "bad data node (block %u, inode %lu)", block, ulong{inum_});
    return -EINVAL;
  }
  memset(addr + size, 0, size_t(UBIFS_BLOCK_SIZE - size));
  return 0;
}

}  // namespace tarn
