// The "nand" and "nboot" commands on raw NAND flash with bad blocks.
#include <algorithm>

#include "tests/board/session.h"

namespace tarn {
namespace {

// Each test boots its own board, so bad blocks and wear don't carry over. The session is a member
// and therefore at the prompt before the constructor's body sends the partition settings.
class NandCommand : public testing::Test {
 protected:
  NandCommand() {
    session.run_ok("setenv mtdids nand0=nand0");
    // With blocks of 128 KiB, "first" has the blocks 0 to 7, "kernel" 8 to 11, and "rest" starts
    // at block 12.
    session.run_ok("setenv mtdparts 'mtdparts=nand0:1m(first),512k(kernel),-(rest)'");
  }
  simboard::RawNand &chip() { return *session.board().fmc.chip(0); }
  Bytes page(uint32_t block, uint32_t number = 0) {
    // A page has 2048 bytes of data and 64 spare bytes, which hold the ECC and the bad block mark.
    Bytes bytes(2112);
    chip().image().read(chip().page_offset(block, number), bytes);
    return bytes;
  }
  // The spare bytes count too, so a block that only carries a bad block mark isn't empty.
  bool is_empty(uint32_t block, uint32_t number = 0) { return page(block, number) == Bytes(2112, std::byte(0xff)); }
  // Blocks whose first page isn't empty.
  std::string used_blocks(uint32_t first, uint32_t end) {
    // A space follows every number, also the last one, so expected strings must end with a space.
    std::string text;
    for (uint32_t block = first; block < end; block++)
      if (!is_empty(block)) text += std::to_string(block) + " ";
    return text;
  }
  bool contains(const std::string &text, const char *part) { return text.find(part) != text.npos; }

  Session session = Session::booted({.nand = true});
};

// The partition "kernel" has the blocks 8 to 11.
TEST_F(NandCommand, SkipsBadBlocksAndStaysInsideThePartition) {
  // Block 9 is at 9 * 0x20000 = 0x120000, the first address in the list below. The four reserved
  // blocks are the last ones of the chip.
  chip().mark_factory_bad(9);
  EXPECT_EQ(session.run_ok("nand bad"),
            "\nDevice 0 bad blocks:\n  0x00120000\n  0x07f80000\t (bbt reserved)\n  0x07fa0000\t (bbt reserved)\n"
            "  0x07fc0000\t (bbt reserved)\n  0x07fe0000\t (bbt reserved)\n");
  session.run_ok("random 90000000 80000 1");
  // Kept for the comparison at the end, which shows that no write or erase has touched the bad
  // block.
  Bytes marked = page(9);

  // 0x80000 bytes need four good blocks, but the partition has only three. The command must refuse
  // before it writes anything, so only the mark in block 9 is visible afterwards.
  EXPECT_TRUE(contains(session.run_command("nand write 90000000 kernel 80000"),
                       "Size of write exceeds partition or device limit\n 0 bytes written: ERROR"));
  EXPECT_EQ(used_blocks(0, 20), "9 ");
  EXPECT_TRUE(contains(session.run_ok("nand write 90000000 kernel 60000"), "Skip bad block 0x00120000"));
  EXPECT_EQ(used_blocks(0, 20), "8 9 10 11 ");
  // Without a size the command takes the whole partition, less its bad block: 0x80000 - 0x20000 =
  // 0x60000.
  EXPECT_TRUE(contains(session.run_ok("nand read 91000000 kernel"), "size adjusted to 0x60000 (1 bad blocks)"));
  session.run_ok("cmp.b 90000000 91000000 60000");

  // This fills block 12, the first one behind the partition, where an erase that makes up for the
  // bad block would end.
  session.run_ok("nand write 90000000 180000 20000");  // after the partition
  // The erase looks for four good blocks, clears 8, 10 and 11, and has to stop at the end of the
  // partition with an error.
  EXPECT_TRUE(contains(session.run_command("nand erase.spread kernel 80000"), "Size of erase exceeds limit\nERROR"));
  EXPECT_EQ(used_blocks(0, 20), "9 12 ");
  EXPECT_EQ(page(9), marked);
}

TEST_F(NandCommand, EraseCommandsSkipBadBlocks) {
  chip().mark_factory_bad(1);
  session.run_ok("mw.b 90000000 5a 80000");
  // Four blocks of data skip block 1 and land in 0, 2, 3 and 4.
  session.run_ok("nand write 90000000 0 80000");
  EXPECT_EQ(used_blocks(0, 8), "0 1 2 3 4 ");
  // A plain erase counts the bad block as part of the size, so 0x40000 covers blocks 0 and 1 and
  // clears only block 0.
  session.run_ok("nand erase 0 40000");
  EXPECT_EQ(used_blocks(0, 8), "1 2 3 4 ");
  // With .spread the size counts good blocks only, so this clears 0 and 2.
  session.run_ok("nand erase.spread 0 40000");
  EXPECT_EQ(used_blocks(0, 8), "1 3 4 ");
  EXPECT_TRUE(contains(session.run_command("nand erase.part 0"), "'0' is not a partition"));
  EXPECT_EQ(used_blocks(0, 8), "1 3 4 ");
  session.run_ok("setenv quiet 1");
  EXPECT_FALSE(contains(session.run_ok("nand erase.part clean first"), "complete"));
  // The spare bytes start at 2048. JFFS2's magic number 0x1985 is stored with the low byte first,
  // hence 0x85.
  EXPECT_EQ(page(0)[2048 + 54], std::byte(0x85)) << "JFFS2's mark must be in bytes that the ECC doesn't use";
  session.run_ok("nand markbad 60000");
  // The range has blocks 1 to 3. Block 1 fails with -5 (EIO), but 2 and 3 are erased, including
  // the mark just set in block 3. Blocks 0 and 4 to 7 aren't empty because of the JFFS2 marks.
  EXPECT_TRUE(contains(session.run_command("nand scrub -y 20000 60000"), "MTD Erase failure: -5"));
  EXPECT_EQ(used_blocks(0, 8), "0 1 4 5 6 7 ") << "a block that is really bad can't be erased";
  EXPECT_TRUE(contains(session.run_ok("nand bad"), "0x00060000")) << "the table on the flash must still list it";
  session.type("nand scrub.chip\r");
  session.expect("Really scrub this NAND flash? <y/N>");
  session.type("n\r");
  session.expect("scrub aborted");
  session.expect(Session::kPrompt);
  session.run_command("nand scrub.chip -y");
  // Nothing is listed between the two addresses, so scrubbing the whole chip has also dropped
  // block 3 from the table. Block 1 is still there.
  EXPECT_TRUE(session.run_ok("nand bad").starts_with("\nDevice 0 bad blocks:\n  0x00020000\n  0x07f80000"));
}

TEST_F(NandCommand, PartitionNamesReferToItsOwnChip) {
  Session both = Session::booted({.spi_nand = true, .nand = true});
  // Both chips have a partition "data", at 0x100000 on the SPI NAND and at 0x200000 on this one,
  // so the offset in the output tells which was chosen.
  both.run_ok("setenv mtdparts 'spi-nand0:1m(a),1m(data);nand0:2m(b),1m(data)'");
  EXPECT_TRUE(contains(both.run_ok("nand erase.part data"), "device 0 offset 0x200000, size 0x100000"));
  both.run_ok("nand write 90000000 data 800");
  EXPECT_FALSE(contains(both.run_command("nand write 90000000 a 800"), "OK"));
}

// A name must not be taken for offset 0.
TEST_F(NandCommand, NamesInPlaceOfNumbersAreRefused) {
  // Block 0 gets data first, so that a command which takes the name for offset 0 and erases there
  // is noticed at the end.
  session.run_ok("nand write 90000000 0 20000");
  for (const char *command : {"mtd erase nand0 kernel", "mtd erase nand0 0 kernel",
                              "mtd write nand0 90000000 kernel 800", "nand markbad kernel", "nand biterr kernel 0",
                              "mtd write nand0 kernel 0 800", "nand write kernel 0 800", "nand biterr 0 kernel"})
    EXPECT_TRUE(contains(session.run_command(command), "'kernel' is not a number")) << command;
  EXPECT_TRUE(contains(session.run_command("nand erase.part other"), "'other' is neither a number nor a partition"));
  EXPECT_EQ(used_blocks(0, 20), "0 ");
}

TEST_F(NandCommand, ErrorsOfWornAndProtectedFlashAreReported) {
  chip().wear_out(2);
  // Block 2 is worn, but an erase of eight blocks goes on past it and succeeds. Only the erase of
  // that block alone reports an error.
  session.run_ok("nand erase 0 100000");
  EXPECT_TRUE(contains(session.run_command("nand erase 40000 20000"), "ERROR"));
  // The address is inside block 2, and the mark still goes into the first spare byte of the
  // block's first page. Marking the block again is no error.
  session.run_ok("nand markbad 40123");
  EXPECT_EQ(page(2)[2048], std::byte(0));
  session.run_ok("nand markbad 40000");
  // 0x8000000 is the first address after the 128 MiB of the chip, and -22 is EINVAL.
  EXPECT_TRUE(contains(session.run_command("nand markbad 8000000"), "NOT marked as bad! ERROR -22"));
  chip().set_write_protect(true);
  EXPECT_TRUE(contains(session.run_command("nand erase 0 20000"), "ERROR"));
  EXPECT_TRUE(contains(session.run_command("nand write 90000000 0 800"), "ERROR"));
}

TEST_F(NandCommand, DumpAndRawAccessCorrectNothing) {
  session.run_ok("mw.b 90000000 5a 1000");
  session.run_ok("nand write 90000000 0 1000");
  // 0x12 is rounded down to the start of its page. The empty line repeats the command, which
  // continues with the page at 0x800.
  std::string first = session.run_command("nand dump 12"), next = session.run_command("");
  EXPECT_TRUE(first.starts_with("Page 00000000 dump:\n\t5a 5a 5a 5a 5a 5a 5a 5a  5a 5a 5a 5a 5a 5a 5a 5a\n"));
  EXPECT_TRUE(next.starts_with("Page 00000800 dump:\n\t5a"));
  EXPECT_EQ(session.run_ok("nand dump.oob 0"), "Page 00000000 dump:\n" + first.substr(first.find("OOB:")));

  // Flipping bit 0 of byte 3 turns 0x5a into 0x5b. A raw read must show that, with its two pages
  // of 2112 bytes making 4224.
  chip().flip_bit(0, 0, 3, 0);
  EXPECT_TRUE(contains(session.run_ok("nand read.raw 91000000 0 2"), " 4224 bytes read: OK"));
  EXPECT_EQ(session.memory(0x91000000, 4)[3], std::byte(0x5b)) << "nothing is corrected";
  // The raw copy takes the wrong bit and the old ECC along to block 1, so the normal read below
  // has to correct it.
  session.run_ok("nand write.raw 91000000 20000 2");
  EXPECT_EQ(page(1, 1), page(0, 1));
  session.run_ok("nand read 92000000 20000 1000");
  session.run_ok("cmp.b 90000000 92000000 1000");

  // 0x20805 is byte 5 of page 1 in block 1, and 0x5a with bit 7 flipped is 0xda.
  EXPECT_EQ(session.run_ok("nand biterr 20805 7"), "Flip data at 0x20805 with xor 0x80 (bit=7) to value=0xda\n");
  EXPECT_EQ(page(1, 1)[5], std::byte(0xda));
  session.run_ok("nand read 92000000 20000 1000");
  session.run_ok("cmp.b 90000000 92000000 1000");
  // The partition has 4 * 64 = 0x100 pages, so 0x101 is one too many.
  EXPECT_TRUE(contains(session.run_command("nand read.raw 91000000 kernel 101"), "Size exceeds partition"));
}

TEST_F(NandCommand, UbiRetiresWornBlocks) {
  session.run_ok("ubi part rest");
  session.run_ok("ubi create data 200000");
  session.run_ok("random 90000000 200000 1");
  session.run_ok("ubi write 90000000 data 200000");
  uint32_t worn = 0;
  // UBI puts headers into the first pages even of blocks that it doesn't use. Data in page 2 shows
  // that a block belongs to the volume.
  for (uint32_t block = 12; block < 1020 && worn < 3; block++)
    if (!is_empty(block, 2)) chip().wear_out(block), worn++;
  EXPECT_EQ(worn, 3u);
  // Rewriting the volume makes UBI erase the blocks that it used before, and there it meets the
  // worn ones.
  for (int i = 0; i < 2; i++) session.run_ok("ubi write 90000000 data 200000");
  session.run_ok("ubi read 92000000 data 200000");
  session.run_ok("cmp.b 90000000 92000000 200000");
  session.run_ok("ubi detach");
  std::string bad = session.run_ok("nand bad");
  // The list has an empty line and a heading, the four blocks of the table, and the three retired
  // blocks.
  EXPECT_EQ(std::ranges::count(bad, '\n'), 2 + 4 + 3) << bad;
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_ok("nand bad"), bad) << "the table on the flash must list them";
}

TEST_F(NandCommand, BootsImages) {
  session.run_ok("setenv autostart no");
  Bytes image = simboard::read_file(BUILD_DIRECTORY "/q-tarn.bin");
  // Stores 0x60000 bytes whatever `size` says. The size only goes into the header, so a test can
  // announce far more data than there is.
  auto store = [&](uint32_t size) {
    // The header of a legacy image: the magic number and the size of its data.
    Bytes header(64);
    auto put = [&](size_t offset, uint32_t value) {
      // The header's fields are big-endian: the first byte gets the top eight bits.
      for (int i = 0; i < 4; i++) header[offset + i] = std::byte(value >> (24 - 8 * i));
    };
    put(0, 0x27051956);
    put(12, size);
    std::ranges::copy(header, image.begin());
    session.write_memory(0x90000000, std::span(image).first(0x60000));
    session.run_ok("nand erase.part kernel");
    session.run_ok("nand write 90000000 kernel 60000");
  };
  // The partition's first block is bad, so the image really starts in block 9, and nboot has to
  // skip block 8 just as the write did.
  chip().mark_factory_bad(8);
  // The data and the header of 64 bytes make exactly the 0x60000 bytes stored, so the comparisons
  // cover the whole image.
  store(0x60000 - 64);
  EXPECT_TRUE(contains(session.run_ok("nboot kernel"), "Loading from nand0, offset 0x100000"));
  // nboot had no address, so the image is at the default one, 89800000.
  session.run_ok("cmp.b 90000000 89800000 60000");
  session.run_ok("nboot 98000000 0 100000");
  session.run_ok("cmp.b 90000000 98000000 60000");
  // The image would overwrite the running loader.
  store(0x7000000);
  EXPECT_TRUE(contains(session.run_command("nboot b8000000 kernel"), "** Read error"));
  // The loader still answers, so the refused load hasn't overwritten it.
  session.run_ok("version");
  // This offset was never written, so there is no magic number to recognise.
  EXPECT_TRUE(contains(session.run_command("nboot 98000000 0 7000000"), "** Unknown image type"));
  EXPECT_TRUE(contains(session.run_command("nboot 98000000 2"), "** Device 2 not available"));
}

}  // namespace
}  // namespace tarn
