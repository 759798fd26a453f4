// While UBI is attached, other commands erase and write its flash memory. A new image must be written intact, and UBI
// must not damage it afterwards.
#include "simboard/soc/system/tamp.h"
#include "tests/board/flash/ubi_image.h"
#include "tests/board/usb/dfu_host.h"

namespace tarn {
namespace {

// Values for the boot context register. They matter wherever a test runs saveenv, because the
// settings go to the medium that the board started from.
constexpr uint32_t kFromNand = 0x3100, kFromSpiNand = 0x7100;
constexpr char kDetached[] = "Detaching UBI from UBI, which is being changed!\n";

// The pointer to member selects the one memory to fit, so the same function serves every kind of
// flash. Other options keep their defaults.
BoardOptions started_from(uint32_t context, bool BoardOptions::*fitted) {
  BoardOptions options{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, context}}};
  options.*fitted = true;
  return options;
}

bool contains(const std::string &text, const std::string &part) { return text.find(part) != text.npos; }

// One kind of flash memory together with the commands that change it without UBI's knowledge.
// `block` and `page` give the image its layout and must match the chip: NAND has 2048-byte pages,
// while NOR entries use 1.
struct Way {
  const char *name;
  bool BoardOptions::*fitted;
  uint32_t context;
  const char *partitions;  // "UBI" is among them; null: the board's own
  unsigned block, page;
  const char *erase, *write;  // the image is at 90000000 and has $size bytes
};

class ForeignChanges : public testing::TestWithParam<Way> {
 protected:
  // Must run again after each power cycle: the partition variables are set but never saved, so a
  // restart loses them as well as the attachment.
  void attach() {
    if (GetParam().partitions) session.run_ok(GetParam().partitions);
    session.run_ok("ubi part UBI");
  }
  // UBI must be attached. The volume is read to 98000000, away from the image at 90000000, so that
  // data left in RAM by the test can't pass for flash content.
  void expect_kernel() {
    session.run_ok("ubi read 98000000 kernel");
    EXPECT_TRUE(std::ranges::equal(session.memory(0x98000000, kernel.size()), std::as_bytes(std::span(kernel))));
  }

  // The kernel needs two blocks of 128 KiB or three of 64 KiB, but fits into a single one of 256
  // KiB.
  const std::string kernel = pattern(150'000, 1);
  Session session = Session::booted(started_from(GetParam().context, GetParam().fitted));
};

TEST_P(ForeignChanges, DetachUbiAndLeaveTheNewImageIntact) {
  attach();
  // Gives UBI a volume with real content, whose blocks would show up again later if any of them
  // survived the erase. The random data at 90000000 is overwritten by the image afterwards.
  session.run_ok("ubi create old 10000; random 90000000 10000 1; ubi write 90000000 old 10000");
  const std::string image = ubi_image(kernel, GetParam().block, GetParam().page);
  session.write_memory(0x90000000, image);
  // The loader's commands read numbers as hexadecimal without a prefix, so a size of 262144 bytes
  // has to be passed as 40000.
  session.run_ok("setenv size " + (std::ostringstream{} << std::hex << image.size()).str());

  // The erase is the first foreign change, so it has to detach UBI. The write that follows finds
  // nothing attached and must not print the message again.
  std::string output = session.run_ok(GetParam().erase);
  EXPECT_TRUE(contains(output, kDetached)) << output;
  EXPECT_EQ(session.run_command("ubi info"), "Error, no UBI device selected!\n");
  EXPECT_FALSE(contains(session.run_ok(GetParam().write), "Detaching"));

  // The partition variables are still set here, so attaching alone is enough.
  session.run_ok("ubi part UBI");
  expect_kernel();
  // UBI's own changes must not damage the image, either.
  session.run_ok("ubi create new 10000; ubi write 90000000 new 10000; ubi remove new");
  // A restart discards all that UBI keeps in RAM. The second check therefore depends only on what
  // the flash memory contains.
  session.cycle_power();
  session.boot_to_prompt();
  attach();
  expect_kernel();
  EXPECT_FALSE(contains(session.run_ok("ubi list"), "old"));
}

// The erase and write commands below rely on these sizes. In kMappedParts, UBI starts 16 MiB
// (1000000) into the flash memory, which is address 61000000, and its 4 MiB end at 613fffff.
constexpr char kNorParts[] = "setenv mtdids nor1=nor1; setenv mtdparts nor1:1m(first),4m(UBI)";
constexpr char kMappedParts[] = "setenv mtdids nor0=nor0; setenv mtdparts nor0:16m(first),4m(UBI)";
// NandViaMtd erases the whole chip instead of UBI's partition, so UBI must also notice a change of
// the device that contains its partition.
INSTANTIATE_TEST_SUITE_P(, ForeignChanges,
                         testing::Values(Way{"Nand", &BoardOptions::nand, kFromNand, nullptr, 128 << 10, 2048,
                                             "nand erase.part UBI", "nand write 90000000 UBI $size"},
                                         Way{"NandViaMtd", &BoardOptions::nand, kFromNand, nullptr, 128 << 10, 2048,
                                             "mtd erase nand0", "mtd write.dontskipff UBI 90000000 0 $size"},
                                         Way{"SpiNand", &BoardOptions::spi_nand, kFromSpiNand, nullptr, 128 << 10, 2048,
                                             "mtd erase UBI", "mtd write UBI 90000000 0 $size"},
                                         Way{"SpiNor", &BoardOptions::spi_nor, 0, kNorParts, 64 << 10, 1,
                                             "sf probe; sf erase UBI 400000", "sf write 90000000 UBI $size"},
                                         Way{"HyperFlash", &BoardOptions::hyperflash, 0, kMappedParts, 256 << 10, 1,
                                             "erase 61000000 613fffff", "cp.b 90000000 61000000 $size"}),
                         [](auto &info) { return std::string(info.param.name); });

// The board starts from NAND, so saveenv writes to volumes in the same UBI partition that the
// tests replace. `size` is computed from `image` and has to be declared after it.
struct SettingsInUbi : testing::Test {
  Session session = Session::booted(started_from(kFromNand, &BoardOptions::nand));
  const std::string image = ubi_image(pattern(700'000, 2));
  const std::string size = (std::ostringstream{} << std::hex << image.size()).str();
};

TEST_F(SettingsInUbi, AreSavedInTheNewImageOrReportAnError) {
  session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000; setenv greeting hello; saveenv");
  session.run_ok("nand erase.part UBI");
  // The partition is now blank and has no volumes for the settings. The command must fail here, so
  // its result is printed instead of using run_ok.
  std::string output = session.run_command("saveenv; echo result $?");
  EXPECT_TRUE(contains(output, "Unable to write env to UBI:")) << output;
  EXPECT_TRUE(contains(output, "result 1\n")) << output;

  session.write_memory(0x90000000, image);
  session.run_ok("nand erase.part UBI; nand write 90000000 UBI " + size);
  // Neither "ubi part" nor "ubi create" runs first: saveenv itself must attach the new image. The
  // greeting is still in RAM, although its saved copy was erased.
  session.run_ok("saveenv");
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_command("echo $greeting"), "hello\n");
  session.run_ok("ubi read 98000000 kernel");
}

// Changes outside UBI's partition must not detach UBI, although marking a bad block there also writes to the table of
// bad blocks, at the end of UBI's partition.
TEST_F(SettingsInUbi, ChangesOutsideThePartitionDontDetachUbi) {
  // UBI's partition begins at 400000. The erase stops exactly there, and the write fills the last
  // block before it (3e0000 + 20000 = 400000). The final "ubi write" works only if UBI is still
  // attached.
  std::string output = session.run_ok(
      "ubi create data 20000; nand erase 0 400000; nand write 90000000 3e0000 20000; nand markbad 20000; "
      "mtd erase nand0 0 400000; ubi write 90000000 data 20000");
  EXPECT_FALSE(contains(output, "Detaching")) << output;
  EXPECT_TRUE(contains(session.run_ok("nand markbad 400000"), kDetached));
}

TEST_F(SettingsInUbi, CanBeSavedAfterRepeatingAnInterruptedUpdate) {
  session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000; setenv greeting hello; saveenv");
  session.write_memory(0x90000000, image);
  session.run_ok("nand erase.part UBI");
  // The kernel alone takes 342 pages of 2048 bytes. The cut has to come before the command ends,
  // which leaves an incomplete image in the partition.
  session.board().power.cut_after(300);
  session.type("nand write 90000000 UBI " + size + "\r");
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff);
  session.cycle_power();
  session.boot_to_prompt();

  // The power cut also cleared RAM, so the image must be loaded again before the update is
  // repeated.
  session.write_memory(0x90000000, image);
  session.run_ok("nand erase.part UBI; nand write 90000000 UBI " + size);
  session.run_ok("setenv greeting again; saveenv; ubi read 98000000 kernel");
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_command("echo $greeting"), "again\n");
}

// The volume is only partly written when its flash memory is erased.
TEST_F(SettingsInUbi, ErasingTheFlashAbortsAVolumeUpdate) {
  // Only 30000 of the announced 80000 bytes arrive, so the update stays open. The later part must
  // be refused, not written to blocks that UBI no longer owns.
  session.run_ok("ubi create data 200000; ubi write.part 90000000 data 30000 80000");
  EXPECT_TRUE(contains(session.run_ok("mtd erase UBI 0 20000"), kDetached));
  EXPECT_EQ(session.run_command("ubi write.part 90000000 data 50000"), "Error, no UBI device selected!\n");
}

TEST(DfuOverUbi, TheImageArrivesWhole) {
  DfuHost board{started_from(kFromNand, &BoardOptions::nand)};
  const std::string kernel = pattern(700'000, 3);
  board.session.run_ok("ubi create qtarn_config 2000; setenv greeting hello; saveenv; ubi create old 100000");
  // "dfu" keeps running until Ctrl-C (\x03), so the command is typed without waiting for a prompt.
  board.session.type("setenv dfu_alt_info 'mtd nand0=system partubi 2'; dfu 0\r");
  ASSERT_TRUE(board.host.enumerate()) << board.session.transcript();
  EXPECT_EQ(board.download(ubi_image(kernel)), (DfuHost::Status{0, DfuHost::kIdle}));
  board.session.type("\x03");
  board.session.expect(Session::kPrompt);
  // The old settings volume was replaced by the download, so this must store the greeting from RAM
  // in the new image.
  board.session.run_ok("saveenv");
  board.session.cycle_power();
  board.session.boot_to_prompt();
  EXPECT_EQ(board.session.run_command("echo $greeting"), "hello\n");
  EXPECT_FALSE(contains(board.session.run_ok("ubi list"), "old"));
  board.session.run_ok("ubi read 98000000 kernel");
  auto read = board.session.memory(0x98000000, kernel.size());
  EXPECT_TRUE(std::ranges::equal(read, std::as_bytes(std::span(kernel))));
}

// After the image is written, the loader still erases old blocks. Meanwhile, the host starts another download or is
// unplugged.
TEST(DfuOverUbi, TheHostCannotInterruptTheFinalErase) {
  // The image occupies only a few of the 32 blocks of 64 KiB in the 2 MiB partition, which leaves
  // many for the final erase.
  const std::string kernel = pattern(150'000, 3), image = ubi_image(kernel, 64 << 10, 1);
  for (bool stays : {true, false}) {
    DfuHost board{started_from(0, &BoardOptions::spi_nor)};
    board.session.run_ok("setenv mtdids nor1=nor1; setenv mtdparts nor1:1m(first),2m(UBI)");
    board.session.type("setenv dfu_alt_info 'mtd nor1=system partubi 2;other part 1'; dfu 0\r");
    ASSERT_TRUE(board.host.enumerate()) << board.session.transcript();
    uint16_t number = 0;
    for (size_t at = 0; at < image.size(); at += DfuHost::kBlock) {
      ASSERT_TRUE(board.tell(DfuHost::kDownload, number++, image.substr(at, DfuHost::kBlock)).done());
      ASSERT_EQ(board.status(), (DfuHost::Status{0, DfuHost::kDownloadIdle}));
    }
    // An empty block ends a DFU download. Its number continues the sequence of the data blocks.
    ASSERT_TRUE(board.tell(DfuHost::kDownload, number).done());
    ASSERT_EQ(board.status().state, DfuHost::kManifest);
    // The second request shows that the erase is still in progress after a status was already
    // answered, so what follows really happens during it.
    ASSERT_EQ(board.status().state, DfuHost::kManifest);
    if (stays) {
      board.select(1);
      // A refused download leaves the device in the error state, which must be cleared before each
      // new attempt. The loop below repeats this until the erase is over and the other partition
      // accepts its data.
      EXPECT_EQ(board.download("too early").state, DfuHost::kError);
      EXPECT_TRUE(board.tell(DfuHost::kClearStatus).done());
      while (board.download(kernel).state == DfuHost::kError) board.tell(DfuHost::kClearStatus);
      board.select(0);
      EXPECT_EQ(board.download(image), (DfuHost::Status{0, DfuHost::kIdle})) << "the repeated download";
    } else {
      // The loader must finish the erase without a host, or the volume could not be read below.
      board.host.unplug();
    }
    board.session.type("\x03");
    board.session.expect(Session::kPrompt);
    // The second command checks the raw copy in the other partition. That was written only if the
    // host stayed, so the loop ends early otherwise.
    for (const char *read : {"ubi part UBI; ubi read 98000000 kernel", "mtd read first 98000000 0 30000"}) {
      board.session.run_ok(read);
      auto found = board.session.memory(0x98000000, kernel.size());
      EXPECT_TRUE(std::ranges::equal(found, std::as_bytes(std::span(kernel)))) << read;
      if (!stays) break;
    }
  }
}

// NOR flash, which takes seconds to erase a few blocks. The host waits only five seconds for each answer.
TEST(DfuOverUbi, TheHostDoesntTimeOutOnSlowMemories) {
  constexpr struct {
    bool BoardOptions::*fitted;
    const char *partitions, *flash;
    unsigned block;
  } kCases[] = {{&BoardOptions::spi_nor, kNorParts, "nor1", 64 << 10},
                {&BoardOptions::hyperflash, kMappedParts, "nor0", 256 << 10}};
  for (const auto &c : kCases) {
    SCOPED_TRACE(c.flash);
    DfuHost board{started_from(0, c.fitted)};
    board.session.run_ok(c.partitions);
    const std::string kernel = pattern(150'000, 3);
    board.session.type(std::string{"setenv dfu_alt_info 'mtd "} + c.flash + "=system partubi 2'; dfu 0\r");
    ASSERT_TRUE(board.host.enumerate()) << board.session.transcript();
    // The download must end in the idle state without an error, which includes the slow erase of
    // the remaining blocks, for example in a partition of 16 blocks of 256 KiB.
    EXPECT_EQ(board.download(ubi_image(kernel, c.block, 1)), (DfuHost::Status{0, DfuHost::kIdle}));
    board.session.type("\x03");
    board.session.expect(Session::kPrompt);
    board.session.run_ok("ubi part UBI; ubi read 98000000 kernel");
    auto read = board.session.memory(0x98000000, kernel.size());
    EXPECT_TRUE(std::ranges::equal(read, std::as_bytes(std::span(kernel))));
  }
}

}  // namespace
}  // namespace tarn
