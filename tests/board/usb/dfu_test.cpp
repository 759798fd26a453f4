// Firmware download by DFU, with a computer that knows the protocol's rules and breaks some of them.
#include <filesystem>

#include "simboard/media/cards/emmc.h"
#include "simboard/media/cards/sd_card.h"
#include "tests/board/usb/dfu_host.h"

namespace tarn {
namespace {

using simboard::Emmc;
using simboard::Image;
using simboard::SdCard;

// Runs the board's dfu command against a simulated computer and compares what lands on each medium
// with what was sent. serve() stores a list of alternates and leaves the command running on the
// console; select() then picks an alternate by its place in the list, and download() and upload()
// move the data. The console takes other commands again only after the prompt is back, which
// Ctrl-C, a detach request or the end of the command brings about. Many checks read the card's
// image directly, so an error in the board's own reading can't hide one in its writing.
struct Dfu : testing::Test, DfuHost {
  Dfu() : DfuHost({.nand = true}) {}

  // The list is put in single quotes, so it can't contain one itself. The dfu command is typed,
  // not run to its end, because it keeps the console while it serves the host. A failed assertion
  // leaves only this method, not the test that called it.
  void serve(const std::string &list) {
    session.run_ok("setenv dfu_alt_info '" + list + "'");
    session.type("dfu 0\r");
    ASSERT_TRUE(host.enumerate()) << session.transcript();
  }
  // Only writes are counted for this fault, so the reads of a download don't use it up. Call it
  // just before the download that has to fail.
  static void refuse_a_write(simboard::MemoryCard &card) {
    card.planned_faults() = {.at = 1, .faults = {.write_protected = true}, .among = simboard::kWrites};
  }
};

TEST_F(Dfu, DownloadsAndUploadsWorkOnEveryMedium) {
  auto card = std::make_shared<SdCard>(Image(32 << 20));
  session.board().sd_slot().insert(card);
  session.run_ok("setenv mtdids nand0=nand0; setenv mtdparts 'mtdparts=nand0:1m(first),1m(second)'");
  // The image of 100001 bytes is larger than this buffer of 65536, so it can't reach the medium in
  // one piece.
  session.run_ok("setenv dfu_bufsiz 0x10000");
  // Alternates are numbered through the whole list, across the media that "&" separates: area is
  // 0, small 1, memory 2, flash 3, chip 4 and OTP 5.
  serve(
      "mmc 0=area raw 0x100 0x200;small raw 0x400 0x8&ram 0=memory ram 90000000 30000&"
      "mtd nand0=flash part 2;chip raw 400000 100000&virt 0=OTP");
  const std::string image = pattern(100001, 1);
  for (int alternate : {0, 2, 3, 4}) {
    SCOPED_TRACE(alternate);
    select(alternate);
    // Blocks of 1000 bytes don't divide the buffer evenly: after 65 of them it holds 65000 bytes,
    // and the next one doesn't fit in the remaining 536.
    EXPECT_EQ(download(image, alternate == 2 ? 1000 : kBlock), (Status{0, kIdle}));
    std::string read = upload();
    // An upload returns the whole alternate, not just the image: area has 0x200 blocks of 512
    // bytes, which is 0x40000. The entry for alternate 1 is a placeholder, as the loop skips it.
    const size_t sizes[] = {0x40000, 0, 0x30000, 0x100000, 0x100000};
    EXPECT_EQ(read.size(), sizes[alternate]);
    EXPECT_EQ(read.substr(0, image.size()), image);
  }
  refuse_a_write(*card);
  session.board().fmc.chip(0)->planned_faults() = {
      .at = 1, .faults = {.program_fails = true}, .among = simboard::kWrites};
  // The card and the flash chip have a planned fault each, so both downloads fail on their own
  // medium.
  for (int alternate : {0, 3}) {
    select(alternate);
    EXPECT_EQ(download(image), (Status{0x0e, kError})) << "a part of " << alternate << " is missing";
    EXPECT_TRUE(tell(kClearStatus).done());
  }
  select(1);  // too small: nothing but its own blocks may change
  EXPECT_EQ(download(pattern(8192, 2)), (Status{0x0e, kError}));
  EXPECT_TRUE(tell(kClearStatus).done());
  EXPECT_EQ(status(), (Status{0, kIdle}));
  // The small alternate ends with block 0x407, and area ends with 0x2ff, so block 0x408 must still
  // be as empty as in the new image.
  Bytes behind(512);
  card->image().read(0x408 * 512, behind);
  EXPECT_EQ(behind, Bytes(512));
  select(5);
  EXPECT_EQ(upload().size(), 1024u);
  EXPECT_EQ(download("burn"), (Status{0x0e, kError}));
}

// A boot area of the eMMC was selected last. Plain blocks are in that area, partitions in the user area.
TEST_F(Dfu, PartitionsAreFoundWhateverAreaIsSelected) {
  auto card = std::make_shared<Emmc>(Image(64 << 20));
  session.board().emmc_slot().insert(card);
  // The boot area is selected last, so it is the current one when dfu looks for the partitions.
  session.run_ok("gpt write mmc 1 'name=first,start=1M,size=8M;name=second,size=-'; mmc dev 1 1");
  std::string list = session.run_ok("dfu 0 list");
  EXPECT_NE(list.find("name: mmc1_second "), list.npos) << list;

  // Expected places: plain in the selected boot area 1, first at 1 MiB in the user area, loader in
  // boot area 2.
  serve("mmc 1=plain raw 0 8;first part 1 1;loader raw 0 8 mmcpart 2");
  auto begins = [&](uint64_t offset, size_t area, const std::string &text) {
    Bytes stored(text.size());
    card->image(area).read(offset, stored);
    return std::ranges::equal(stored, std::as_bytes(std::span(text)));
  };
  // The plain alternate comes last, after writes to boot area 2 and the user area. It must still
  // reach boot area 1, not the area that the previous download used.
  for (int alternate : {2, 1, 0}) {
    select(alternate);
    EXPECT_EQ(download(pattern(4096, unsigned(alternate))), (Status{0, kIdle}));
  }
  EXPECT_TRUE(begins(1 << 20, Emmc::kUser, pattern(4096, 1)));
  EXPECT_TRUE(begins(0, Emmc::kBoot1, pattern(4096, 0)));
  EXPECT_TRUE(begins(0, Emmc::kBoot2, pattern(4096, 2)));
}

// Scripts select the area with one command and download with a later one. Commands in between keep the area, unless
// they select one themselves, as those that look for files do.
TEST_F(Dfu, RawBlocksAreWrittenToTheLastSelectedArea) {
  // The rows share one session, so a selection lasts into the next row. All but the last begin
  // with their own "mmc dev"; the last one changes the area by partconf.
  struct {
    const char *commands;
    size_t area;
  } cases[] = {
      {"mmc dev 1", Emmc::kUser},
      {"mmc dev 1 2", Emmc::kBoot2},
      {"mmc dev 1 2; mmc read 90000000 0 1; mmc info; dfu 0 list", Emmc::kBoot2},
      {"mmc dev 1 2; mmc rescan", Emmc::kUser},
      {"mmc dev 1 2; ls mmc 1:1", Emmc::kUser},
      {"mmc dev 1 2; part list mmc 1.1", Emmc::kBoot1},
      {"mmc dev 1 2; bootflow scan", Emmc::kUser},
      {"mmc partconf 1 1 1 1", Emmc::kBoot1},
  };
  auto card = std::make_shared<Emmc>(Image(64 << 20));
  session.board().emmc_slot().insert(card);
  session.run_ok("gpt write mmc 1 'name=first,start=1M,size=8M;name=second,size=-'");
  unsigned seed = 0;
  for (auto &row : cases) {
    SCOPED_TRACE(row.commands);
    session.run_ok("setenv dfu_alt_info 'mmc 1=first part 1 1;plain raw 22 8'");
    // A command may fail here, such as ls on a partition without a file system; only the area that
    // it leaves selected matters.
    session.run_command(row.commands);
    session.type("dfu 0\r");
    ASSERT_TRUE(host.enumerate());
    select(1);
    // Each row has its own seed, so data that an earlier row left in the same blocks can't pass
    // for this image.
    const std::string image = pattern(4096, ++seed);
    EXPECT_EQ(download(image), (Status{0, kIdle}));
    // The image must be in the expected area and in neither of the others.
    for (size_t area : {Emmc::kUser, Emmc::kBoot1, Emmc::kBoot2}) {
      Bytes stored(image.size());
      card->image(area).read(22 * 512, stored);
      EXPECT_EQ(std::ranges::equal(stored, std::as_bytes(std::span(image))), area == row.area) << area;
    }
    session.type("\x03");
    session.expect(Session::kPrompt);
  }
}

TEST_F(Dfu, FilesAreCompleteWhenSuccessIsReported) {
  // mkdtemp() replaces the X characters in place, so the name must be a writable array.
  char name[] = "/tmp/dfuXXXXXX";
  const std::string folder = mkdtemp(name);
  // The FAT file system is made in a file of its own and copied to sector 2048, where partition 10
  // begins. Without conv=notrunc, dd would cut the card off behind it.
  output_of("cd " + folder +
            " && truncate -s 48M card && PATH=$PATH:/usr/sbin sgdisk --new=10:2048:+40M card &&"
            " truncate -s 40M part && mkfs.vfat -F 16 part && : > empty && mcopy -i part empty :: && dd if=part "
            "of=card seek=2048 conv=notrunc status=none");
  auto card = std::make_shared<SdCard>(Image(folder + "/card", Image::Changes::kKeptInMemory));
  session.board().sd_slot().insert(card);
  // Two pieces make 6 MiB; the third reaches the limit after 2 of its 3 MiB.
  session.run_ok("setenv dfu_bufsiz 0x300000");  // one piece is split where the file's buffer of 8 MiB is full
  serve("mmc 0=kernel fat 0 10;run script 0 1;nothing skip 0 1;empty fat 0 10;missing fat 0 10");
  const std::string kernel = pattern(9 << 20, 3);  // longer than that buffer
  EXPECT_EQ(download(kernel), (Status{0, kIdle}));
  // The snapshot is taken as soon as the host has seen success, so anything the board still held
  // back would be missing from the file.
  card->image().save_as(folder + "/now");  // without waiting
  output_of("cd " + folder + " && mcopy -n -i now@@1M ::/kernel got");
  Image got(folder + "/got", Image::Changes::kKeptInMemory);
  Bytes stored(kernel.size());
  got.read(0, stored);
  EXPECT_TRUE(std::ranges::equal(stored, std::as_bytes(std::span(kernel))));
  EXPECT_EQ(upload(), kernel);
  refuse_a_write(*card);
  EXPECT_EQ(download(kernel), (Status{0x0e, kError})) << "the buffered part is missing";
  EXPECT_TRUE(tell(kClearStatus).done());
  // An empty file is a successful upload of no bytes, while a missing one fails at its first
  // block. The two results must differ.
  select(3);
  EXPECT_EQ(upload(), "");
  select(4);
  EXPECT_EQ(upload(), "failed after 0");
  std::filesystem::remove_all(folder);

  // A script may give the host a new list.
  select(1);
  // The script runs when its download is complete. The status is ignored because the device leaves
  // the bus to come back with the new list, so the host has to enumerate it again.
  download("setenv dfu_alt_info 'ram 0=only ram 90000000 1000'");
  ASSERT_TRUE(host.enumerate());
  EXPECT_EQ(upload().size(), 4096u);
  session.type("\x03");
  session.expect(Session::kPrompt);
  serve("mmc 0=kernel fat 0 10");
  // These 5000 bytes are far less than a buffer, so the failure can only show at the end of the
  // download.
  refuse_a_write(*card);
  EXPECT_NE(download(kernel.substr(0, 5000)), (Status{0, kIdle})) << "its only part is missing";
}

// The script's commands may use the port themselves, or a list of their own.
TEST_F(Dfu, AScriptMayRunAnyCommand) {
  session.board().sd_slot().insert(std::make_shared<SdCard>(Image(32 << 20)));
  serve("mmc 0=run script 0 1;area raw 0x100 0x8");
  // The last command sets a variable, which proves later that the script got past all the commands
  // that wanted the port. Afterwards the first dfu command must offer its own list again.
  download("dfu 0 mmc 0 list; dfu 0; ums 0 mmc 0; fastboot 0; setenv end reached");
  ASSERT_TRUE(host.enumerate()) << session.transcript();
  select(1);
  EXPECT_EQ(download("alive"), (Status{0, kIdle}));
  EXPECT_EQ(upload().substr(0, 5), "alive");
  session.type("\x03");
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.run_command("printenv end"), "end=reached\n");

  session.run_ok("setenv dfu_bufsiz 1000");
  serve("mmc 0=run script 0 1");
  // The script has 5031 bytes, more than the buffer and more than one block of 4096. The second
  // variable stands at its end, so a script that was cut off would not set it.
  download("setenv whole " + std::string(5000, 'x') + "; setenv size 1234");
  ASSERT_TRUE(host.enumerate());
  session.type("\x03");
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.run_command("echo $whole $size"), std::string(5000, 'x') + " 1234\n");

  // If a system doesn't start, the host gets an error. If it starts, the controller must have been stopped.
  session.write_memory(0x90000000, simboard::read_file(GUEST_PROGRAMS "/kernel.bin"));
  serve("mmc 0=run script 0 1");
  // The ramdisk of 200000 bytes exceeds the 100000 of bootm_mapsize, so booti returns with an
  // error instead of starting the kernel.
  EXPECT_EQ(
      download("setenv bootm_mapsize 100000; setenv fdt_high 0; booti 90000000 94000000:200000 ${fdtcontroladdr}"),
      (Status{0x0e, kError}));
  EXPECT_TRUE(tell(kClearStatus).done());
  // The steps of download() are done singly here, as it would go on asking for the status after
  // the final empty block, when the started system no longer answers.
  ASSERT_TRUE(tell(kDownload, 0, "booti 90000000 - ${fdtcontroladdr}").done());
  status();
  ASSERT_TRUE(tell(kDownload, 1).done());
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff) << session.transcript();
}

TEST_F(Dfu, AbortedTransfersStartOver) {
  serve("ram 0=one ram 90000000 10000;two ram 91000000 10000");
  const std::string image = pattern(20000, 4);
  ASSERT_TRUE(tell(kDownload, 0, image.substr(0, kBlock)).done());
  EXPECT_EQ(status(), (Status{0, kDownloadIdle}));
  EXPECT_TRUE(tell(kAbort).done());
  EXPECT_EQ(download(image), (Status{0, kIdle}));
  // One block is read and the rest given up; the next upload must begin at the start of the
  // alternate again.
  ASSERT_EQ(ask(kUpload, 0, kBlock).data.size(), kBlock);
  EXPECT_TRUE(tell(kAbort).done());
  EXPECT_EQ(upload().substr(0, image.size()), image);

  // An incomplete download must not get into the alternate that is selected next.
  ASSERT_TRUE(tell(kDownload, 0, image.substr(0, kBlock)).done());
  select(1);
  EXPECT_EQ(download(pattern(5000, 5)), (Status{0, kIdle}));
  EXPECT_EQ(upload().substr(0, 5000), pattern(5000, 5));
}

TEST_F(Dfu, InvalidRequestsAreRejected) {
  serve("ram 0=one ram 90000000 10000");
  EXPECT_EQ(host.control(0x81, 6, 0x2100, 0, 4).data.size(), 4u);
  EXPECT_EQ(host.control(1, 11, 7, 0).result, UsbHost::Result::kStalled) << "there is no such alternate";
  EXPECT_EQ(tell(kDownload).result, UsbHost::Result::kStalled) << "nothing to download";
  EXPECT_EQ(status().state, kError);
  // In the error state an upload is refused, but the state can still be read, and reading it
  // doesn't clear it.
  EXPECT_EQ(ask(kUpload, 0, kBlock).result, UsbHost::Result::kStalled);
  EXPECT_EQ(ask(kGetState, 0, 1).text(), std::string(1, char(kError)));
  EXPECT_TRUE(tell(kClearStatus).done());
  ASSERT_TRUE(tell(kDownload, 0, "abc").done());
  status();
  // Block 7 follows block 0. The transfer itself succeeds, and the gap is only reported by the
  // next status request.
  ASSERT_TRUE(tell(kDownload, 7, "lost some").done());
  EXPECT_EQ(status(), (Status{0x0e, kError}));
  EXPECT_TRUE(tell(kClearStatus).done());
  EXPECT_EQ(download("abc"), (Status{0, kIdle}));

  host.unplug();
  session.run_for(simboard::kSecond);
  host.plug_in();
  ASSERT_TRUE(host.enumerate());
  EXPECT_EQ(upload().substr(0, 3), "abc");
  EXPECT_EQ(ask(kUpload, 0, 5000).data.size(), kBlock) << "its buffer holds no more";
  EXPECT_TRUE(tell(kAbort).done());
  // Detaching ends the command without Ctrl-C, and as a success.
  EXPECT_TRUE(tell(kDetach).done());
  session.expect(Session::kPrompt, 600 * simboard::kSecond);
  EXPECT_EQ(session.run_command("echo $?"), "0\n");
}

TEST(DfuToHyperFlash, LeavesProtectionAsItWas) {
  DfuHost board{{.hyperflash = true}};
  // The first download covers offsets 0 to 0x493df and so includes this protected range. It has to
  // be written all the same, and be protected again afterwards.
  board.session.run_ok("protect on 60001000 60001fff");
  board.session.type("setenv dfu_alt_info 'mtd nor0=all raw 0 a00000;settings raw 900000 80000'; dfu 0\r");
  ASSERT_TRUE(board.host.enumerate()) << board.session.transcript();
  const std::string image = pattern(300'000, 6);
  for (int alternate : {0, 1}) {
    board.select(alternate);
    EXPECT_EQ(board.download(image), (DfuHost::Status{0, DfuHost::kIdle}));
    EXPECT_EQ(board.upload().substr(0, image.size()), image);
  }
  board.session.type("\x03");
  board.session.expect(Session::kPrompt);
  // This address is 16 bytes before the end of the settings alternate, the next one at its
  // beginning. The test never protects them itself, so this protection must date from before the
  // downloads.
  EXPECT_EQ(board.session.run_command("cp.b 90000000 6097fff0 1"),
            "Copy to Flash... Can't write to protected Flash sectors\n");
  EXPECT_EQ(board.session.run_command("cp.b 90000000 60900000 1"),
            "Copy to Flash... Can't write to protected Flash sectors\n");
  board.session.run_ok("cp.b 90000000 6007fff0 1");
  // One of the small sectors at the beginning, and its neighbours.
  EXPECT_EQ(board.session.run_command("cp.b 60001000 60001000 1"),
            "Copy to Flash... Can't write to protected Flash sectors\n");
  board.session.run_ok("cp.b 60000000 60000000 1; cp.b 60002000 60002000 1");
}

TEST(DfuToSpiFlash, FindsAFlashThatWasNotProbedYet) {
  Session session = Session::booted({.spi_nor = true});
  std::string list = session.run_ok("setenv dfu_alt_info 'mtd nor1=all raw 0 100000'; dfu 0 list");
  EXPECT_NE(list.find("dev: MTD alt: 0 name: all layout: RAW_ADDR"), std::string::npos) << list;
}

TEST_F(Dfu, AllMediaAreOfferedByDefault) {
  char name[] = "/tmp/dfuXXXXXX";
  const std::string folder = mkdtemp(name);
  // The second name contains the characters that separate entries in a list. They must become
  // underscores, or the name would break the list that is built from it.
  output_of("cd " + folder +
            " && truncate -s 32M card && PATH=$PATH:/usr/sbin sgdisk --new=1:2048:+4M"
            " --change-name=1:'Linux filesystem' --new=2:0:0 --change-name=2:'a;b&c=d' card");
  session.board().sd_slot().insert(std::make_shared<SdCard>(Image(folder + "/card", Image::Changes::kKeptInMemory)));
  std::string list = session.run_ok("dfu 0 list");
  EXPECT_TRUE(list.ends_with(session.run_ok("dfu list")));
  for (const char *line : {"name: qImage layout: RAM_ADDR", "name: mmc0_Linux_filesystem layout: RAW_ADDR",
                           "name: mmc0_a_b_c_d layout: RAW_ADDR", "dev: MTD", "dev: VIRT"})
    EXPECT_NE(list.find(line), std::string::npos) << line << "\n" << list;

  const struct {
    const char *list, *message;
  } wrong[] = {
      {"mmc 0=a raw 1 2 3 4 5 6", "Too many arguments for a"},
      {"mmc 0=a raw 1", "The number of parameters are not enough."},
      {"mmc 7=a raw 1 2", "Couldn't find MMC device no. 7."},
      {"mmc 0=a part 0 9", "Couldn't find part #9 on mmc device #0"},
      {"mtd nand0=a raw 0 123", "Size not aligned with a block"},
      {"mtd nand0=a part 99", "No partition 99 in nand0"},
      {"tape 0=a", "Device tape not (yet) supported!"},
      {"nonsense", "DFU entities configuration failed!"},
  };
  // A bad list is only noticed when it is used: setenv succeeds, and the dfu command prints the
  // message.
  for (const auto &[text, message] : wrong) {
    session.run_ok(std::string("setenv dfu_alt_info '") + text + "'");
    EXPECT_NE(session.run_command("dfu 0 list").find(message), std::string::npos) << text;
  }

  // The list has a limited length: if there are too many partitions, the last ones are omitted.
  output_of("cd " + folder +
            " && rm card && truncate -s 32M card && PATH=$PATH:/usr/sbin && "
            "sgdisk $(for i in $(seq 40); do echo --new=$i:0:+64K --change-name=$i:partition_number_$i; done) card");
  session.board().sd_slot().insert(std::make_shared<SdCard>(Image(folder + "/card", Image::Changes::kKeptInMemory)));
  std::filesystem::remove_all(folder);
  // The rescan makes the board see the new card. Then setenv without a value removes the last
  // wrong list, so that the default one is built again.
  list = session.run_ok("mmc rescan; setenv dfu_alt_info; dfu 0 list");
  for (const char *line : {"name: mmc0_partition_number_1 ", "dev: VIRT"})
    EXPECT_NE(list.find(line), std::string::npos) << line << "\n" << list;
  EXPECT_EQ(list.find("number_40"), std::string::npos) << list;
}

}  // namespace
}  // namespace tarn
