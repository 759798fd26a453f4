// NAND chips on any bus: positions, the table of block states, and how bad blocks are handled.
#include "drivers/mtd/nand/nand_device.h"

#include <set>

#include <gtest/gtest.h>

#include "lib/error_codes.h"

namespace tarn {
namespace {

// Stands in for the hardware. Blocks are named by their entry number in the table of block states.
// `marker_result` and `marker_takes` are independent, so a mark can be stored although an error is
// reported, and the reverse.
struct Chip : nand_device {
  std::set<u32> marked, worn;
  std::vector<u32> erased;
  int marker_result = 0;
  bool marker_takes = true, silent = false;
};

// The cast is unchecked: it holds because the devices passed to these operations are `Chip`
// objects.
Chip &of(nand_device *nand) { return *static_cast<Chip *>(nand); }

int erase(nand_device *nand, const nand_pos *pos) {
  // The block is recorded before the result is decided, so failed attempts appear in the list,
  // too.
  of(nand).erased.push_back(nanddev_bbt_pos_to_entry(nand, pos));
  return of(nand).worn.contains(of(nand).erased.back()) ? -EIO : 0;
}
int markbad(nand_device *nand, const nand_pos *pos) {
  // The mark belongs in the first page of a block, even if the caller's position names a later
  // page, such as page 12 of block 7 below.
  EXPECT_EQ(pos->page, 0u);
  if (of(nand).marker_takes) of(nand).marked.insert(nanddev_bbt_pos_to_entry(nand, pos));
  return of(nand).marker_result;
}
int isbad(nand_device *nand, const nand_pos *pos) {
  if (of(nand).silent) return -ETIMEDOUT;
  return of(nand).marked.contains(nanddev_bbt_pos_to_entry(nand, pos));
}
constexpr nand_ops kOps = {.erase = erase, .markbad = markbad, .isbad = isbad};

class NandDeviceTest : public testing::Test {
 protected:
  NandDeviceTest() {
    nand.mtd = &mtd;
    // Each of the two targets has 1024 blocks of 64 pages, alternating between two planes. That
    // makes 2048 blocks of 128 KiB, and block 1024 is the first of the second target.
    nand.memorg = {1, 2048, 64, 64, 1024, 2, 1, 2};
    mtd.priv = static_cast<nand_device *>(&nand);
    mtd.oobavail = 24;
    EXPECT_EQ(nanddev_init(&nand, &kOps, nullptr), 0);
  }
  ~NandDeviceTest() { nanddev_cleanup(&nand); }

  nand_pos block(u32 number, u32 page = 0) {
    nand_pos pos;
    nanddev_offs_to_pos(&nand, number * nanddev_eraseblock_size(&nand) + page * 2048, &pos);
    return pos;
  }

  mtd_info mtd{};
  Chip nand{};
};

TEST_F(NandDeviceTest, PositionsAreConvertedToRowsAndOffsets) {
  EXPECT_EQ(nand.rowconv.eraseblock_addr_shift, 6u);
  EXPECT_EQ(nand.rowconv.lun_addr_shift, 16u);
  nand_pos pos = block(5, 3);
  // The row is the block shifted by 6 bits plus the page: 5 * 64 + 3 = 0x143. It doesn't contain
  // the target, so block 1024 + 5 has the same row below.
  EXPECT_EQ(nanddev_pos_to_row(&nand, &pos), 0x143u);
  EXPECT_EQ(pos.plane, 1u);
  pos = block(1024 + 5, 3);
  EXPECT_EQ(pos.target, 1u);
  EXPECT_EQ(nanddev_pos_to_row(&nand, &pos), 0x143u);
  EXPECT_EQ(nanddev_pos_to_offs(&nand, &pos), (1029 * 64 + 3) * 2048u);
  // This is the last page of the first target, so the next one must carry over into the second.
  pos = block(1023, 63);
  nanddev_pos_next_page(&nand, &pos);
  EXPECT_EQ(nanddev_pos_to_offs(&nand, &pos), 1024 * 64 * 2048u);
}

TEST_F(NandDeviceTest, TableEntriesDoNotOverlap) {
  for (u32 entry = 0; entry < 2048; entry++)
    EXPECT_EQ(nanddev_bbt_set_block_status(&nand, entry, nand_bbt_block_status(entry % 5)), 0);
  // An entry has 3 bits, so entry 21 occupies bits 63 to 65 and crosses from the first 64-bit word
  // into the second. Of the value 4, the low bit stays in word 0 and the upper two, binary 10, go
  // into word 1.
  EXPECT_EQ(nanddev_bbt_set_block_status(&nand, 21, NAND_BBT_BLOCK_FACTORY_BAD), 0);
  EXPECT_EQ(nand.bbt.cache[1] & 3, 2u) << "the upper two bits of entry 21";
  EXPECT_EQ(nanddev_bbt_set_block_status(&nand, 21, nand_bbt_block_status(21 % 5)), 0);
  for (u32 entry = 0; entry < 2048; entry++) EXPECT_EQ(nanddev_bbt_get_block_status(&nand, entry), int(entry % 5));
  EXPECT_EQ(nanddev_bbt_get_block_status(&nand, 2048), -ERANGE);
}

TEST_F(NandDeviceTest, MarkingSucceedsOnlyIfTheMarkIsStored) {
  nand_pos pos = block(7, 12);
  EXPECT_EQ(nanddev_markbad(&nand, &pos), 0);
  EXPECT_TRUE(nand.marked.contains(7));
  // The mark is set behind the driver's back, so it must be found by reading. Such a block is not
  // counted as newly bad.
  nand.marked.insert(8);
  pos = block(8);
  EXPECT_EQ(nanddev_markbad(&nand, &pos), 0) << "already bad";
  EXPECT_EQ(mtd.ecc_stats.badblocks, 1u);

  nand.marker_result = -EIO;  // as from worn blocks, although the mark was written
  pos = block(9);
  EXPECT_EQ(nanddev_markbad(&nand, &pos), 0);
  nand.marker_takes = false;
  pos = block(10);
  EXPECT_EQ(nanddev_markbad(&nand, &pos), -EIO);
  EXPECT_TRUE(nanddev_isbad(&nand, &pos)) << "at least until the next start";
  // Blocks 7 and 9 were counted. Block 10 is remembered as bad, but its mark failed.
  EXPECT_EQ(mtd.ecc_stats.badblocks, 2u);
  pos = block(2048);
  EXPECT_LT(nanddev_markbad(&nand, &pos), 0);
}

TEST_F(NandDeviceTest, AnUnreadableBlockMarkIsAnError) {
  nand_pos pos = block(3);
  nand.silent = true;
  EXPECT_EQ(nanddev_isbad(&nand, &pos), -ETIMEDOUT);
  EXPECT_EQ(nanddev_markbad(&nand, &pos), -ETIMEDOUT);
  erase_info request{.addr = 3 * mtd.erasesize, .len = mtd.erasesize};
  EXPECT_EQ(nanddev_mtd_erase(&mtd, &request), -ETIMEDOUT);
  EXPECT_TRUE(nand.erased.empty());
  nand.silent = false;
  // The failed read must not have been cached as a state, or the block would still seem bad here.
  EXPECT_EQ(nanddev_isbad(&nand, &pos), 0);
}

TEST_F(NandDeviceTest, EraseStopsWhereItFails) {
  u32 size = mtd.erasesize;
  erase_info request{.addr = 3 * size, .len = 3 * size};
  nand.marked.insert(4);
  nand_pos pos = block(4);
  EXPECT_TRUE(nanddev_isbad(&nand, &pos));
  EXPECT_EQ(nanddev_mtd_erase(&mtd, &request), 0);
  // A block that is marked bad is erased like its neighbours. Its cached state is dropped, which
  // the check below relies on.
  EXPECT_EQ(nand.erased, (std::vector<u32>{3, 4, 5}));
  nand.marked.clear();
  EXPECT_FALSE(nanddev_isbad(&nand, &pos)) << "its mark is read again after an erase";

  nand.worn.insert(4);
  EXPECT_EQ(nanddev_mtd_erase(&mtd, &request), -EIO);
  EXPECT_EQ(request.fail_addr, 4 * size);
  nand.erased.clear();
  request = {.addr = size + 2048, .len = size};
  EXPECT_EQ(nanddev_mtd_erase(&mtd, &request), -EINVAL);
  EXPECT_TRUE(nand.erased.empty());
}

TEST_F(NandDeviceTest, RequestsAreSplitIntoPages) {
  u8 data[5000], spare[30];
  mtd_oob_ops ops{.mode = MTD_OPS_AUTO_OOB, .len = 3000, .ooblen = 30, .ooboffs = 4, .datbuf = data, .oobbuf = spare};
  std::string pages;
  nand_io_iter iter;
  // The request starts at 3048, which is byte 1000 of page 1. 1048 bytes fit there and 1952 remain
  // for page 2. Of the 24 usable spare bytes, 20 follow offset 4, and the remaining 10 start at
  // offset 0 of the next page.
  for (nanddev_io_iter_init(&nand, 2048 + 1000, &ops, &iter); !nanddev_io_iter_end(&iter);
       nanddev_io_iter_next_page(&nand, &iter)) {
    auto &req = iter.req;
    char text[100];
    snprintf(text, sizeof text, "%u: %u+%u@%td, %u+%u@%td\n", req.pos.page, req.dataoffs, req.datalen,
             req.databuf - data, req.ooboffs, req.ooblen, req.oobbuf - spare);
    pages += text;
  }
  EXPECT_EQ(pages, "1: 1000+1048@0, 4+20@0\n2: 0+1952@1048, 0+10@20\n");
}

}  // namespace
}  // namespace tarn
