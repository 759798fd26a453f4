// Walks through the blocks of a file, which are listed in a tree of extents or in tables of block numbers.
#include "ext4_block_map.h"

#include <algorithm>

#include "common/console/console.h"
#include "common/text/format.h"
#include "lib/error_codes.h"

namespace tarn {

namespace {

constexpr u32 DEEPEST_EXTENT_TREE = 5;

// Merges contiguous runs, and clips them to the requested part of the file.
class RunCollector {
 public:
  RunCollector(u64 first, u64 end, RunVisitor &visitor) : position{first}, end{end}, visitor_{visitor} {}

  // Adds the next blocks of the file, except those that weren't requested.
  int add(BlockRun run) {
    u64 run_end = std::min(run.file_block + run.count, end);
    if (run_end <= position) return 0;
    u64 skipped = position - std::min(position, run.file_block);
    if (run.kind != BlockRun::HOLE) run.block += skipped;
    run.file_block += skipped;
    run.count = run_end - run.file_block;
    position = run_end;
    if (continues(run)) {
      pending_.count += run.count;
      return 0;
    }
    int result = flush();
    pending_ = run;
    return result;
  }
  int add_hole_up_to(u64 file_block) {
    return file_block <= position ? 0 : add({BlockRun::HOLE, position, 0, file_block - position});
  }
  int add_mapping(u64 block) { return visitor_.visit({BlockRun::MAPPING, 0, block, 1}); }

  int finish() {
    int result = add_hole_up_to(end);
    return result ? result : flush();
  }

  u64 position;  // the next requested block
  const u64 end;

 private:
  bool continues(const BlockRun &run) const {
    return pending_.count && run.kind == pending_.kind &&
           (run.kind == BlockRun::HOLE || run.block == pending_.block + pending_.count);
  }
  int flush() { return pending_.count ? visitor_.visit(pending_) : 0; }

  RunVisitor &visitor_;
  BlockRun pending_{};
};

int invalid_extents() {
  puts("invalid extent block\n");
  return -EINVAL;
}

// Walks through one node of an extent tree, which maps the file's blocks from `start` up to `end`. Each node must stay
// within its range: otherwise, a damaged tree could lead to the same nodes over and over.
int walk_extents(const ext_filesystem &fs, ByteView node, u32 depth, u64 start, u64 end, RunCollector &runs) {
  Reader in{node};
  auto header = in.take<ext4_extent_header>();
  u32 count = header->eh_entries;
  if (header->eh_magic != EXTENT_MAGIC || header->eh_depth != depth || count * sizeof(ext4_extent) > in.left() ||
      (depth && !count)) {
    return invalid_extents();
  }
  if (!depth) {
    while (count--) {
      auto extent = *in.take<ext4_extent>();
      u32 length = extent.ee_len;
      bool unwritten = length > LONGEST_EXTENT;
      if (unwritten) length -= LONGEST_EXTENT;
      if (extent.ee_block < start || extent.ee_block + u64(length) > end) return invalid_extents();
      start = extent.ee_block + u64(length);
      if (extent.ee_block >= runs.end) return 0;
      if (int result = runs.add_hole_up_to(extent.ee_block)) return result;
      u64 block = u64(extent.ee_start_hi) << 32 | extent.ee_start_lo;
      if (int result = runs.add({unwritten ? BlockRun::UNWRITTEN : BlockRun::DATA, extent.ee_block, block, length})) {
        return result;
      }
    }
    return 0;
  }

  BlockBuffer buffer{fs.blksz};
  if (!buffer) return -ENOMEM;
  auto index = *in.take<ext4_extent_idx>();
  while (count--) {
    auto next = count ? *in.take<ext4_extent_idx>() : ext4_extent_idx{};
    u64 child_end = count ? u64(next.ei_block) : end;
    if (index.ei_block < start || child_end <= index.ei_block || child_end > end) return invalid_extents();
    if (index.ei_block >= runs.end) return 0;
    if (child_end > runs.position) {
      u64 child = u64(index.ei_leaf_hi) << 32 | index.ei_leaf_lo;
      if (!fs.read_block(child, buffer.data)) return invalid_extents();
      if (int result = runs.add_mapping(child)) return result;
      if (int result = walk_extents(fs, {reinterpret_cast<std::byte *>(buffer.data), fs.blksz}, depth - 1,
                                    index.ei_block, child_end, runs)) {
        return result;
      }
    }
    start = child_end;
    index = next;
  }
  return 0;
}

// Walks through tables of block numbers. `levels` is the number of tables between the inode and the data.
struct TableWalk {
  const ext_filesystem &fs;
  RunCollector &runs;
  u32 levels;
  u32 per_table = fs.blksz / 4;

  // How many blocks of the file are covered by a table entry with `level` more tables between it and the data.
  u64 below(u32 level) const { return level ? per_table * below(level - 1) : 1; }

  int failed(u32 depth, const char *what) const {
    static constexpr const char *path[] = {"SI", "DI", "TI"};
    const char *place = levels == 1 ? "1" : depth == 1 ? "2 1" : "2 2";
    printf("** %s ext2fs read block (indir %s)%sfailed. **\n", path[levels - 1], place, what);
    return -EIO;
  }

  // Walks through the table in `block`. At level 0, `block` is data.
  int walk(u32 block, u32 level, u64 file_block) {
    if (!level) return runs.add({BlockRun::DATA, file_block, block, 1});
    u32 depth = levels - level + 1;
    BlockBuffer table{fs.blksz};
    if (!table) return failed(depth, "malloc ");
    if (!fs.read_block(block, table.data)) return failed(depth, "");
    if (int result = runs.add_mapping(block)) return result;
    u64 step = below(level - 1);
    u64 skipped = runs.position > file_block ? (runs.position - file_block) / step : 0;
    return walk_entries(reinterpret_cast<const le32 *>(table.data) + skipped, per_table - skipped, level - 1,
                        file_block + skipped * step);
  }

  int walk_entries(const le32 *entry, u64 count, u32 level, u64 file_block) {
    u64 step = below(level);
    while (count && file_block < runs.end) {
      // Data blocks are mostly contiguous: add them in one go.
      u64 length = 1;
      if (!level) {
        while (length < count && *entry && entry[length] == *entry + length) length++;
      }
      int result = !*entry  ? runs.add_hole_up_to(std::min(file_block + step, runs.end))
                   : !level ? runs.add({BlockRun::DATA, file_block, *entry, length})
                            : walk(*entry, level, file_block);
      if (result) return result;
      entry += length;
      count -= length;
      file_block += length * step;
    }
    return 0;
  }
};

int walk_tables(const ext_filesystem &fs, const datablocks &blocks, RunCollector &runs) {
  if (int result = TableWalk{fs, runs, 0}.walk_entries(blocks.dir_blocks, DIRECT_BLOCKS, 0, 0)) return result;
  u64 file_block = DIRECT_BLOCKS;
  for (u32 levels = 1; const le32 &table : {blocks.indir_block, blocks.double_indir_block, blocks.triple_indir_block}) {
    TableWalk walk{fs, runs, levels};
    u64 next = file_block + walk.below(levels);
    if (file_block >= runs.end) return 0;
    if (next > runs.position) {
      if (int result = walk.walk_entries(&table, 1, levels, file_block)) return result;
    }
    file_block = next;
    levels++;
  }
  return 0;
}

}  // namespace

int walk_blocks(const ext_filesystem &fs, const ext2_inode &inode, u64 first, u64 end, RunVisitor &visitor) {
  RunCollector runs{first, end, visitor};
  int result;
  if (inode.flags & (INODE_INLINE_DATA | INODE_ENCRYPTED)) {
    puts("** Inline or encrypted files are not supported **\n");
    return -EINVAL;
  }
  if (inode.flags & INODE_EXTENTS) {
    u32 depth = reinterpret_cast<const ext4_extent_header *>(inode.b.extents)->eh_depth;
    result =
        depth > DEEPEST_EXTENT_TREE ? invalid_extents() : walk_extents(fs, inode.b.extents, depth, 0, ALL_BLOCKS, runs);
  } else {
    result = walk_tables(fs, inode.b.blocks, runs);
  }
  return result ? result : runs.finish();
}

s64 read_allocated_block(const ext_filesystem &fs, const ext2_inode &inode, u64 fileblock) {
  s64 block = 0;
  int result = for_each_run(fs, inode, fileblock, fileblock + 1, [&](const BlockRun &run) {
    if (run.kind == BlockRun::DATA) block = s64(run.block);
    return 0;
  });
  return result < 0 ? result : block;
}

}  // namespace tarn
