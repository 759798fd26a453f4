// The programming service on the USB port, used by a host tool.
#include "simboard/media/cards/sd_card.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/flash/ubi_image.h"
#include "tests/board/programming/product.h"
#include "tests/board/usb/dfu_host.h"

namespace tarn {
namespace {

using namespace std::string_literals;

// Drives the board's USB programming service from the host's side, and checks both what it reports
// and what ends up on the media. The fixture starts the service on the console, and tests then
// talk to it as a DFU host. The first connection takes the layout, a table of phases; after a
// detach, the second connection offers the prepared media. There a test selects a phase by its
// number, downloads the image and asks which phase is next, until 0xfe says that none is left.
// Another detach ends the service, and the console shows the outcome.
struct UsbProgramming : testing::Test, DfuHost {
  explicit UsbProgramming(BoardOptions options = {}, std::shared_ptr<simboard::Emmc> card = blank_emmc())
      : DfuHost(std::move(options)), emmc(std::move(card)) {
    session.board().emmc_slot().insert(emmc);
    session.run_ok("mmc dev 1 1");  // the service must not depend on the selected area
    // Typed without waiting for a prompt, because the command runs until the service ends. Tests
    // expect the prompt themselves, after the last leave().
    session.type("vexaprog usb 0\r");
  }

  // Reads a USB string descriptor: request 6 with type 3 in the high byte, so id 2 asks for 0x302,
  // in US English (0x409).
  std::string string(uint8_t id) {
    std::string wide = host.control(0x80, 6, uint16_t(0x300 | id), 0x409, 255).text(), text;
    // Skips the length and type bytes, then keeps the low byte of each UTF-16 unit, which is
    // enough for ASCII names.
    for (size_t i = 2; i < wide.size(); i += 2) text += wide[i];
    return text;
  }

  // Returns the number of a phase's alternate setting, or -1. Each setting's name contains its phase:
  // "@name/0xPHASE/size".
  int alternate(int phase) {
    constexpr uint8_t kInterface = 4;
    const std::string all = host.control(0x80, 6, 0x200, 0, 4096).text();
    // Each descriptor starts with its own length, which leads to the next one. A length of zero
    // would never advance, so it ends the walk, and the size check covers the nine bytes of an
    // interface descriptor. The casts keep lengths from 0x80 up from turning negative.
    for (size_t at = 0; at + 9 <= all.size() && all[at]; at += uint8_t(all[at])) {
      if (all[at + 1] != kInterface) continue;
      std::string name = string(uint8_t(all[at + 8]));
      size_t slash = name.find('/');
      // With "@name/0x04/size", stoi() reads "0x04" and stops at the next slash, giving 4. Byte 3
      // of the descriptor is the number of the alternate setting, byte 8 above the index of its
      // name.
      if (slash != name.npos && std::stoi(name.substr(slash + 1), nullptr, 16) == phase) return uint8_t(all[at + 3]);
    }
    return -1;
  }
  // Looks the setting up afresh on each call, because a phase number is not the number of its
  // alternate setting. A failed assertion returns from this method but not from its caller.
  void use(int phase) {
    int number = alternate(phase);
    ASSERT_GE(number, 0) << "no alternate for phase " << phase;
    select(number);
  }

  static constexpr int kCommands = 0xf1;
  // An upload from the command setting gives the state: the phase in byte 0 and, if something went
  // wrong, a message from byte 9 on. Reading it changes the selected setting, so a test must call
  // use() again before it downloads an image.
  std::string state_of_service() {
    use(kCommands);
    return upload();
  }
  // The cast makes the last phase compare as 0xfe; a signed char would give -2.
  int phase() { return uint8_t(state_of_service().at(0)); }

  // After this, the host detaches, the board prepares its media, and the host connects for the second time.
  void send_layout(const std::string &layout) {
    ASSERT_TRUE(host.enumerate()) << session.transcript();
    // The explicit length of 10 is needed because the state contains zero bytes, which would end a
    // plain literal.
    EXPECT_EQ(state_of_service(), std::string("\0\0\0\x80\x89\0\0\0\0\0", 10));
    use(0);
    // Idle here means only that the layout was received. An invalid one gives the same status and
    // shows up in the state instead.
    EXPECT_EQ(download(layout), (Status{0, kIdle}));
  }
  void leave() {
    EXPECT_TRUE(tell(kDetach).done());
    // The board leaves after a fixed number of loop iterations. They take a real board no time, but the simulated clock
    // may skip several milliseconds in each one.
    for (int i = 0; i < 6000 && host.has_device(); i++) session.run_for(100 * simboard::kMillisecond);
  }

  // The board's slot uses the same card, so a test can examine its contents once the service has
  // ended.
  std::shared_ptr<simboard::Emmc> emmc;
};

TEST_F(UsbProgramming, ProgramsAnEmptyBoard) {
  send_layout(product().layout);
  constexpr uint8_t kProduct = 2;
  EXPECT_TRUE(string(kProduct).ends_with(',')) << "truncated: " << string(kProduct);
  // This byte was 0 before the layout was sent, as send_layout() checks.
  EXPECT_EQ(state_of_service().at(9), 1);
  leave();
  ASSERT_TRUE(host.enumerate(60 * kSecond)) << session.transcript();
  bool was_cut = false;
  for (auto &[number, image] : product().images) {
    // The service moves on to the next phase by itself after a complete download, so the images
    // must come in the order of the layout.
    ASSERT_EQ(phase(), number);
    use(number);
    if (number == 6) {
      // The cable is unplugged during the download.
      ASSERT_TRUE(tell(kDownload, 0, image.substr(0, kBlock)).done());
      // The first block was accepted and the service waits for more, so the cable is pulled in the
      // middle of a transfer.
      EXPECT_EQ(status(), (Status{0, kDownloadIdle}));
      host.unplug();
      session.run_for(kSecond);
      host.plug_in();
      ASSERT_TRUE(host.enumerate());
      // The setting must be selected again after reconnecting. The download below then repeats the
      // whole image from its first block.
      use(number);
      was_cut = true;
    }
    EXPECT_EQ(download(image), (Status{0, kIdle}));
  }
  // Without this check, a product that has no phase 6 would pass without ever testing the
  // interruption.
  EXPECT_TRUE(was_cut);
  EXPECT_EQ(phase(), 0xfe);
  leave();
  session.expect("Download done");
  session.expect(Session::kPrompt);
  expect_programmed(emmc);
}

// Phases have no medium before the host connects for the second time.
TEST_F(UsbProgramming, PhasesCanBeSelectedOnlyAfterReconnecting) {
  send_layout(product().layout);
  use(kCommands);
  // The s suffix keeps the zero bytes of the command, whose first byte is the wanted phase. DFU
  // stays in its error state until the host clears it, hence the next request.
  EXPECT_EQ(download("\x04\0\0\0\0"s), (Status{0x0e, kError}));
  EXPECT_TRUE(tell(kClearStatus).done());
  EXPECT_EQ(phase(), 0);
  leave();
  ASSERT_TRUE(host.enumerate(60 * kSecond)) << session.transcript();
  EXPECT_EQ(phase(), 4);
  use(kCommands);
  // After reconnecting, the same kind of command is accepted and jumps from phase 4 to 6.
  EXPECT_EQ(download("\x06\0\0\0\0"s), (Status{0, kIdle}));
  EXPECT_EQ(phase(), 6);
}

TEST_F(UsbProgramming, StartsAKernelFromMemory) {
  // 2415919104 is 0x90000000, an address in RAM. Leaving after this download starts the kernel
  // instead of returning to the prompt.
  send_layout("P\t1\tkernel\tSystem\tram0\t2415919104\n");
  leave();
  ASSERT_TRUE(host.enumerate(60 * kSecond)) << session.transcript();
  const Bytes kernel = simboard::read_file(GUEST_PROGRAMS "/kernel.bin");
  use(1);
  EXPECT_EQ(download({reinterpret_cast<const char *>(kernel.data()), kernel.size()}), (Status{0, kIdle}));
  leave();
  session.expect("Starting kernel ...");
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff);
}

struct OnEveryMedium : UsbProgramming {
  OnEveryMedium() : UsbProgramming({.hyperflash = true, .spi_nand = true, .spi_nor = true, .nand = true}) {}

  // Returns an image for the boot ROM, which looks for several copies of it.
  static std::string boot_image() {
    // A header of 256 bytes precedes the payload. Bytes 76 to 79 hold the payload's size, lowest
    // byte first: 200,000 is 0x30d40, stored as 40 0d 03 00.
    std::string header = "VXA2", payload = pattern(200'000, 7);
    header.resize(256);
    header[74] = 1;  // the version
    for (int i = 0; i < 4; i++) header[size_t(76 + i)] = char(payload.size() >> 8 * i);
    return header + payload;
  }
  std::string on_flash(const std::string &device, uint32_t offset, size_t length) {
    char command[80];
    // Rounds the length up to 2048 bytes, since NAND is read in whole pages: 200,256 becomes
    // 200,704. Only the requested length is returned. The buffer at 0x91000000 is overwritten by
    // each call and lies clear of the image that a test puts at 0x90000000.
    snprintf(command, sizeof command, "mtd read %s 91000000 %x %zx", device.c_str(), offset, (length + 2047) & ~2047ul);
    session.run_ok(command);
    auto bytes = session.memory(0x91000000, length);
    return {reinterpret_cast<const char *>(bytes.data()), length};
  }
};

TEST_F(OnEveryMedium, ImagesArriveIntact) {
  auto card = std::make_shared<simboard::SdCard>(simboard::Image(16 << 20));
  card->faults().erases_sectors = true;
  session.board().sd_slot().insert(card);
  send_layout(
      "P\t0x04\tfsbl1\tBinary(2)\tnand0\t0\n"
      "PE\t0x20\tubi\tSystem\tnand0\t4194304\n"
      "P\t0x05\tdata\tFileSystem\tmmc0\t17408\n"
      "PD\t0x06\tchip\tRawImage\tnor1\t0\n"
      "P\t0x07\tnand\tRawImage\tspi-nand0\t0\n"
      "P\t0x08\tmemory\tBinary\tram0\t2415919104\n");
  leave();
  ASSERT_TRUE(host.enumerate(60 * kSecond)) << session.transcript();
  // The map sorts by phase, which is the order in which the service asks. Phase 0x20, marked PE in
  // the layout, gets no image and is never asked for.
  const std::map<int, std::string> images = {
      {4, boot_image()}, {5, pattern(7000, 5)}, {6, pattern(70'000, 6)}, {7, pattern(140'000, 8)}, {8, pattern(9, 9)}};
  for (auto &[number, image] : images) {
    ASSERT_EQ(phase(), number) << state_of_service();
    use(number);
    ASSERT_EQ(download(image), (Status{0, kIdle})) << number;
  }
  EXPECT_EQ(phase(), 0xfe) << state_of_service();
  leave();
  session.expect("Download done");
  session.expect(Session::kPrompt);

  constexpr uint32_t kCopy = 0x40000;  // copies start at block boundaries
  // Binary(2) asks for two copies. One takes 200,256 bytes, so the second starts at the next
  // multiple of 0x40000. Comparing inside EXPECT_TRUE keeps a failure from printing whole images.
  for (uint32_t offset : {0u, kCopy}) EXPECT_TRUE(on_flash("nand0", offset, images.at(4).size()) == images.at(4));
  EXPECT_TRUE(on_flash("nor1", 0, images.at(6).size()) == images.at(6));
  EXPECT_TRUE(on_flash("spi-nand0", 0, images.at(7).size()) == images.at(7));
  Bytes data(images.at(5).size());
  // Reads the card directly, without the board, at the byte offset from the layout: 17408 is
  // sector 34.
  card->image().read(17408, data);
  EXPECT_TRUE(std::ranges::equal(data, std::as_bytes(std::span(images.at(5)))));
  EXPECT_TRUE(std::ranges::equal(session.memory(0x90000000, 9), std::as_bytes(std::span(images.at(8)))));
}

TEST_F(OnEveryMedium, AMissingCopyIsAnError) {
  send_layout("P\t0x04\tfsbl1\tBinary(2)\tnand0\t0\nPE\t0x20\tubi\tSystem\tnand0\t4194304\n");
  leave();
  ASSERT_TRUE(host.enumerate(60 * kSecond)) << session.transcript();
  use(4);
  // The text has no boot header. The status is not checked here, because the test is about the
  // message in the state.
  download("nothing that the boot ROM could start");
  EXPECT_TRUE(state_of_service().ends_with("copy of fsbl failed")) << state_of_service();
}

// A separate test, because a layout can't have more devices than the one above.
TEST_F(OnEveryMedium, ImagesForHyperFlashArriveIntact) {
  send_layout("P\t0x04\tchip\tRawImage\tnor0\t0\n");
  leave();
  ASSERT_TRUE(host.enumerate(60 * kSecond)) << session.transcript();
  // The odd length leaves a last byte that does not fill one of HyperFlash's 16-bit words.
  const std::string image = pattern(300'001, 10);
  use(4);
  ASSERT_EQ(download(image), (Status{0, kIdle})) << state_of_service();
  leave();
  session.expect("Download done");
  session.expect(Session::kPrompt);
  EXPECT_TRUE(on_flash("nor0", 0, image.size()) == image);
}

// The board's settings are in UBI, which is therefore attached from the start.
struct UsbProgrammingOfNandBoard : UsbProgramming {
  UsbProgrammingOfNandBoard()
      : UsbProgramming({.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, 0x3100}}, .nand = true}) {}
};

TEST_F(UsbProgrammingOfNandBoard, SavingSettingsKeepsTheNewSystemIntact) {
  send_layout("-\t0x04\tboot\tBinary\tnand0\t0\nP\t0x20\tUBI\tSystem\tnand0\t4194304\n");
  leave();
  ASSERT_TRUE(host.enumerate(60 * kSecond)) << session.transcript();
  const std::string kernel = pattern(700'000, 3);
  // Selects 0x20 directly; the layout's line for phase 4 is marked "-" and gets no image.
  use(0x20);
  ASSERT_EQ(download(ubi_image(kernel)), (Status{0, kIdle}));
  leave();
  session.expect("Download done");
  session.expect(Session::kPrompt);
  // Saving writes to the same UBI area that was just replaced, so it must work with the new
  // contents and not with what was attached at the start.
  session.run_ok("setenv greeting hello; saveenv");
  // Cutting the power forces the board to read everything back from flash, where both the setting
  // and the kernel must have survived.
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_command("echo $greeting"), "hello\n");
  session.run_ok("ubi read 98000000 kernel");
  EXPECT_TRUE(std::ranges::equal(session.memory(0x98000000, kernel.size()), std::as_bytes(std::span(kernel))));
}

TEST_F(UsbProgramming, ReportsAMissingMediumAndResets) {
  send_layout("P\t1\ta\tBinary\tmmc0\t1048576\n");
  leave();
  ASSERT_TRUE(host.enumerate());
  // The service still connects a second time to deliver the error: phase 0xff, with the message
  // from byte 9. Leaving then resets the board.
  EXPECT_EQ(state_of_service(), std::string("\xff\xff\xff\xff\xff\0\0\0\0", 9) + "mmc device 0 not found");
  leave();
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
}

struct OnEmmcOf2GB : UsbProgramming {
  // 1792 MiB is 1,879,048,192 bytes, which still fits an int; 2048 << 20 would not.
  OnEmmcOf2GB() : UsbProgramming({}, std::make_shared<simboard::Emmc>(simboard::Image(1792 << 20))) {}
};

// Its blocks of 1 KiB also double its erase groups, but partitions may still start at every 512 KiB.
TEST_F(OnEmmcOf2GB, PartitionsMayStartWithinEraseGroups) {
  send_layout("P\t1\ta\tSystem\tmmc1\t524288\n");
  leave();
  session.expect("partitions on mmc1: done");
}

TEST_F(UsbProgramming, ReportsAnInvalidLayoutAndResets) {
  send_layout("P\t1\ta\n");
  // The line has three columns. Unlike a missing medium, this is reported in the first connection,
  // before the host detaches.
  EXPECT_EQ(state_of_service().substr(9), "Layout line 1: no enought column");
  leave();
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
}

}  // namespace
}  // namespace tarn
