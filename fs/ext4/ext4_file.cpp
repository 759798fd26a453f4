// Reads a part of a file, holes included.
#include "ext4_file.h"

#include "ext4_block_map.h"
#include "lib/error_codes.h"

namespace tarn {

// Walks the runs of blocks that cover the range and fills the buffer piece by piece, with zeros
// where a run is neither DATA nor MAPPING. With 1 KiB blocks, 1000 bytes from position 1500 take
// blocks 1 and 2, skipping 476 bytes first.
int ext4fs_read_file(const ext_filesystem &fs, const ext2_inode &inode, u64 position, u64 length, void *buffer) {
  u64 size = fs.blksz, end = position + length;
  u8 *out = static_cast<u8 *>(buffer);
  return for_each_run(fs, inode, position / size, (end + size - 1) / size, [&](const BlockRun &run) {
    if (run.kind == BlockRun::MAPPING) return 0;
    u64 skip = position - run.file_block * size;
    u64 wanted = std::min((run.file_block + run.count) * size, end) - position;
    if (run.kind != BlockRun::DATA) memset(out, 0, wanted);
    else if (!fs.read_blocks(run.block, skip, wanted, out)) return -EIO;
    out += wanted;
    position += wanted;
    return 0;
  });
}

}  // namespace tarn
