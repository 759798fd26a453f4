// Raw NAND chips on the memory controller: stored data, bit errors, and power cuts.
#include "simboard/media/flash/raw_nand.h"

#include <random>

#include "tests/board/patient_watchdog.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::raw_nand_shape;
using simboard::RawNand;
using simboard::RawNandShape;

std::string chip_node(const std::string &properties) {
  return "soc@0 { memory-controller@48200000 { nand-controller@4,0 { nand@0 { " + properties + " }; }; }; };";
}

// The board gets its chip before the boot, and `prepare` runs right after that, so a test can add
// a second die or a watchdog that is there when the loader starts. Tests use `chip` to change
// stored bits without the loader.
struct NandSession : Session {
  std::shared_ptr<RawNand> chip;

  explicit NandSession(std::shared_ptr<RawNand> nand, const std::string &nodes = "",
                       const std::function<void(Board &)> &prepare = {})
      : Session({.tree = board_tree_with(nodes), .nand = true},
                [&](Board &board) {
                  board.connect(nand);
                  if (prepare) prepare(board);
                }),
        chip(nand) {
    boot_to_prompt();
  }
  // The address is the seed, so the same address gives the same bytes again. The lowest 8 bits of
  // each random number are dropped.
  Bytes put_random(uint64_t address, size_t size) {
    Bytes data(size);
    std::minstd_rand random{unsigned(address)};
    for (std::byte &byte : data) byte = std::byte(random() >> 8);
    write_memory(address, data);
    return data;
  }
  bool holds(uint64_t address, const Bytes &data) { return std::ranges::equal(memory(address, data.size()), data); }
};

RawNandShape small_chip(uint32_t blocks) {
  RawNandShape shape = raw_nand_shape("ONFI-1G-X8");
  shape.blocks = blocks;
  return shape;
}

TEST(RawNandOnBoard, ChipsOfAllKindsKeepTheirData) {
  constexpr const char *kStrength4 = "nand-ecc-strength = <4>; nand-ecc-step-size = <512>;";
  constexpr const char *kStrength1 = "nand-ecc-strength = <1>; nand-ecc-step-size = <512>;";
  // `strength` must agree with the properties (8 where they are empty), because the test flips
  // exactly that many bits and expects the read to succeed.
  struct {
    const char *name, *properties;
    unsigned strength;
    const char *size;
  } cases[] = {
      {"ONFI-1G-X8", "", 8, "128 MiB"},          {"ONFI-4G-X8", kStrength4, 4, "512 MiB"},
      {"ONFI-2G-X16", "", 8, "256 MiB"},         {"ONFI-2G-X16", kStrength1, 1, "256 MiB"},
      {"PLAIN-1G-X8", kStrength1, 1, "128 MiB"}, {"TC58NVG0S3E", kStrength4, 4, "128 MiB"},
      {"ONFI-1G-X8-ECC", "", 8, "128 MiB"},
  };
  for (auto &c : cases) {
    SCOPED_TRACE(std::string(c.name) + " " + c.properties);
    NandSession session{std::make_shared<RawNand>(raw_nand_shape(c.name)), chip_node(c.properties)};
    EXPECT_NE(session.transcript().find("NAND:  " + std::string(c.size)), std::string::npos);
    Bytes data = session.put_random(0x90000000, 0x3000);
    session.run_ok("mtd write nand0 90000000 1ff000 3000");
    session.run_ok("mtd read nand0 91000000 1ff000 3000");
    EXPECT_TRUE(session.holds(0x91000000, data));

    // Flip as many bits of an ECC step as can be corrected, then one more.
    const RawNandShape &shape = session.chip->shape();
    // The data crosses the block boundary at 0x200000. The flips go to the first page after it, in
    // block 16 if blocks have 128 KiB, and there to the last 512 bytes, which are one ECC step.
    uint32_t block_size = shape.page * shape.pages_per_block, block = 0x200000 / block_size, column = shape.page - 512;
    // With strength 8, bytes 3, 64, 125 and so on up to 430 get one flipped bit each, so the
    // errors are in different bytes of the same step.
    for (unsigned i = 0; i < c.strength; i++) session.chip->flip_bit(block, 0, column + 3 + 61 * i, i);
    session.run_ok("mtd read nand0 91000000 1ff000 3000");
    EXPECT_TRUE(session.holds(0x91000000, data));
    // Byte 511 is beyond the last one flipped above, so this adds an error and doesn't undo one.
    // Error -74 is EBADMSG: the data can't be corrected.
    session.chip->flip_bit(block, 0, column + 511, 7);
    EXPECT_NE(session.run_command("mtd read nand0 91000000 1ff000 3000").find("failed with error -74"),
              std::string::npos);

    // Erased pages may have flipped bits, too.
    session.chip->flip_bit(block + 1, 0, 5, 5);
    // Memory is filled with zeros first, so the 0xff bytes must come from the read. This block was
    // not written, as the data above ended at 0x202000.
    session.run_ok("mw.b 91000000 0 1000; mtd read nand0 91000000 " +
                   (std::ostringstream() << std::hex << (block + 1) * block_size).str() + " 1000");
    EXPECT_TRUE(session.holds(0x91000000, Bytes(0x1000, std::byte(0xff))));
  }
}

TEST(RawNandOnBoard, TwoDiesAreOneDevice) {
  auto second = std::make_shared<RawNand>(small_chip(64));
  // `reg` names two chip selects. Each die has 8 MiB, so offset 0x800000 is the first byte of the
  // second one.
  NandSession session{std::make_shared<RawNand>(small_chip(64)), chip_node("reg = <0 1>;"),
                      [&](Board &board) { board.fmc.connect(1, second); }};
  EXPECT_NE(session.transcript().find("NAND:  16 MiB"), std::string::npos);
  Bytes data = session.put_random(0x90000000, 0x40000);
  session.run_ok("mtd write nand0 90000000 800000 40000");
  session.run_ok("mtd read nand0 91000000 800000 40000");
  EXPECT_TRUE(session.holds(0x91000000, data));
  Bytes page(2048);
  // Reading back through the loader would also succeed if both directions used the wrong die. The
  // image shows where the data really is.
  second->image().read(0, page);
  EXPECT_TRUE(std::ranges::equal(page, std::span(data).first(2048)));
}

TEST(RawNandOnBoard, LongCommandsServiceTheWatchdog) {
  PatientWatchdog *watchdog = nullptr;
  NandSession session{std::make_shared<RawNand>(small_chip(128)), kPatientWatchdogNode,
                      [&](Board &board) { watchdog = PatientWatchdog::join(board); }};
  session.put_random(0x90000000, 0x400000);
  for (const char *command :
       {"mtd bad nand0", "mtd erase nand0", "mtd write nand0 90000000 0 400000", "nand erase.chip",
        "nand write 90000000 0 400000", "nand read 91000000 0 400000", "mtd read nand0 91000000 0 400000"}) {
    // The wait is measured for one command at a time. The order of the list matters: both writes
    // follow an erase.
    watchdog->longest_wait = 0;
    session.run_ok(command);
    EXPECT_LT(watchdog->longest_wait, 20 * simboard::kMillisecond) << command;
  }
  // An engine that does not answer costs 5 seconds for each step.
  session.board().fmc.stall_engine(true);
  watchdog->longest_wait = 0;
  // 6 seconds leave room for one step of 5, but not for two without service in between.
  EXPECT_NE(session.run_command("mtd read nand0 91000000 0 800", 100 * kSecond).find("Bch timeout"), std::string::npos);
  EXPECT_LT(watchdog->longest_wait, 6 * kSecond);
}

TEST(RawNandOnBoard, BadBlocksAreStillKnownAfterAPowerCut) {
  auto chip = std::make_shared<RawNand>(small_chip(64));
  chip->mark_factory_bad(5);
  NandSession session{chip};
  // Tables stay on the chip once they are written, so each round starts from this state, before
  // the first search.
  auto before = session.board().save();
  // The first search for bad blocks writes two tables. For each one, a block is erased in 8 steps and a page written in
  // 4.
  for (unsigned writes : {1, 8, 10, 12, 13, 20, 22, 24}) {
    session.board().restore(*before);
    // The first table takes steps 1 to 12, the second 13 to 24. So 1 and 8 are in the first erase,
    // 10 and 12 in the first page, 13 and 20 in the second erase, 22 and 24 in the second page.
    session.board().power.cut_after(writes);
    session.type("mtd bad nand0\r");
    ASSERT_EQ(session.run_to_end(), Session::End::kPowerOff) << writes;
    session.cycle_power();
    session.boot_to_prompt();
    std::string listing = session.run_ok("mtd bad nand0");
    // 0xa0000 is block 5, which was marked above. The last four blocks, 60 to 63, are reserved for
    // the tables and are listed, too.
    EXPECT_TRUE(
        listing.ends_with("bad blocks list:\n\t0x000a0000\n"
                          "\t0x00780000\n\t0x007a0000\n\t0x007c0000\n\t0x007e0000\n"))
        << writes << listing;
  }
}

}  // namespace
}  // namespace tarn
