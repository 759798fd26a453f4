// The board as a USB device, including its controller: it must keep working, whatever the computer does.
#include <random>

#include "simboard/media/cards/emmc.h"
#include "simboard/media/cards/sd_card.h"
#include "tests/board/usb/usb_host.h"

namespace tarn {
namespace {

using namespace std::string_literals;
using simboard::kMillisecond;
using Result = UsbHost::Result;

// Tests the USB device side of the board through its fastboot and dfu commands, with valid,
// unusual and random requests, ums included. start() types such a command and enumerates the
// device; interrupt() ends it with Ctrl-C and waits for the prompt, which must be back before the
// next console command. In between, control() sends control requests, out() and in() move bulk
// data, and say() exchanges a fastboot command for its answer. A stall is a proper refusal, but no
// answer at all is a failure. After a disturbance, an ordinary request or the returning prompt
// shows that the controller still works.
constexpr uint8_t kIn = 0x80, kToEndpoint = 2;
// These are standard requests. The type sent with them combines the direction, kIn, with the
// recipient: 0 for the device, 1 for an interface, 2 for an endpoint. Asking for the status of an
// endpoint is thus type 0x82.
enum Request : uint8_t { kGetStatus = 0, kClearFeature = 1, kSetFeature = 3, kSetAddress = 5, kSetConfiguration = 9 };

struct Gadget : testing::Test {
  void start(const std::string &command) {
    session.type(command + "\r");
    ASSERT_TRUE(host.enumerate()) << session.transcript();
  }
  void interrupt() {
    session.type("\x03");
    session.expect(Session::kPrompt);
  }
  std::string say(const std::string &line) { return host.say(line); }
  Session session = Session::booted();
  UsbHost host{session};
};

TEST_F(Gadget, StandardRequests) {
  start("fastboot usb 0");
  struct Case {
    uint8_t type, request;
    uint16_t value, index, length;
    const char *answer;  // null: stalled
  };
  // The order of the rows matters: endpoint 0x81 is halted, reports that in its status, is
  // released and then reports 0 again.
  const Case cases[] = {
      {kIn, kGetStatus, 0, 0, 2, "\x01"},                    // self-powered
      {kIn | 1, kGetStatus, 0, 0, 2, "\0"},                  //
      {kIn | kToEndpoint, kGetStatus, 0, 0x81, 2, "\0"},     //
      {kIn | kToEndpoint, kGetStatus, 0, 0x83, 2, nullptr},  // not in use
      {kIn | kToEndpoint, kGetStatus, 0, 0x8f, 2, nullptr},  // the controller has none
      {kIn | 3, kGetStatus, 0, 0, 2, nullptr},
      {0, kSetAddress, 8, 0, 0, nullptr},  // not while it is configured
      {kToEndpoint, kSetFeature, 0, 0x81, 0, ""},
      {kIn | kToEndpoint, kGetStatus, 0, 0x81, 2, "\x01"},
      {kToEndpoint, kClearFeature, 0, 0x81, 0, ""},
      {kIn | kToEndpoint, kGetStatus, 0, 0x81, 2, "\0"},
      {kToEndpoint, kSetFeature, 0, 0x0e, 0, nullptr},
      {0, kSetFeature, 2, 0x0900, 0, ""},  // a test signal that does not exist
      {0, kSetFeature, 2, 0x0101, 0, nullptr},
      {0, kSetFeature, 48, 0, 0, nullptr},  // belongs to super speed
      {0, 48, 0, 0, 7, nullptr},            // exit latencies are six bytes
      {0, 49, 40, 0, 0, ""},
  };
  for (const Case &c : cases) {
    SCOPED_TRACE(testing::Message() << int(c.type) << " " << int(c.request) << " " << c.value << " " << c.index);
    UsbHost::Reply reply = host.control(c.type, c.request, c.value, c.index, c.length);
    ASSERT_EQ(reply.result, c.answer ? Result::kDone : Result::kStalled);
    // A status has two bytes, and the table holds only the first. The length 1 is given explicitly
    // because "\0" would otherwise count as an empty string.
    if (c.answer && c.length) {
      EXPECT_EQ(reply.text(), std::string(c.answer, 1) + '\0');
    }
  }
  EXPECT_TRUE(host.control(0, 48, 0, 0, 6, "\1\2\3\0\4\0"s).done()) << "exit latencies of six bytes are valid";
  EXPECT_EQ(host.control(1, kGetStatus, 0, 0, 79, std::string(79, 0)).result, Result::kStalled)
      << "too long for the buffer";
  EXPECT_EQ(host.control(0, kSetConfiguration, 1, 0, 5, "12345").result, Result::kStalled)
      << "this request has no data";
  EXPECT_EQ(say("getvar:version"), "OKAY0.4");
  // Without a configuration an address may be set, so the next request is refused for its value
  // alone: addresses end at 127. Configuration 1 then has to bring fastboot's endpoints back.
  EXPECT_TRUE(host.control(0, kSetConfiguration, 0, 0).done());
  EXPECT_EQ(host.control(0, kSetAddress, 128, 0).result, Result::kStalled);
  EXPECT_TRUE(host.control(0, kSetConfiguration, 1, 0).done());
  EXPECT_EQ(say("getvar:version"), "OKAY0.4");
  interrupt();
}

// Some tools end data with an empty packet, or select the only setting of the interface.
TEST_F(Gadget, FastbootAcceptsWhatUnusualToolsSend) {
  constexpr uint8_t kSetInterface = 11;
  start("fastboot usb 0");
  // 0x200 bytes fill exactly one packet of 512, the case in which a sender may add an empty
  // packet.
  EXPECT_EQ(say("download:00000200"), "DATA00000200");
  EXPECT_TRUE(host.out(std::string(512, 'x')).done());
  EXPECT_EQ(host.in(64).text(), "OKAY");
  // The board has already answered and waits for a command now. It must not take the empty packet
  // for one.
  EXPECT_TRUE(host.out("").done());
  EXPECT_EQ(say("getvar:version"), "OKAY0.4");
  // Selecting the setting again must leave the endpoints usable each time, not just the first.
  for (int i = 0; i < 20; i++) {
    EXPECT_TRUE(host.control(1, kSetInterface, 0, 0).done());
    EXPECT_EQ(say("getvar:version"), "OKAY0.4") << i;
  }
  interrupt();
}

// The boot ROM reads the loader from the boot areas, so data must be written there completely, and nowhere else.
TEST_F(Gadget, FlashesTheBootAreasOfAnEmmc) {
  using simboard::Emmc;
  // This is a size in bytes. The number of the area is Emmc::kUser.
  constexpr size_t kUser = 64 << 20;
  auto card = std::make_shared<Emmc>(simboard::Image(kUser));
  session.board().emmc_slot().insert(card);
  // The term i * 13 repeats every 256 bytes; i / 4096 shifts it from one 4 KiB block to the next,
  // so data that lands a block too far doesn't match.
  auto pattern = [](size_t size, char seed) {
    std::string text(size, 0);
    for (size_t i = 0; i < size; i++) text[i] = char(seed + i * 13 + i / 4096);
    return text;
  };
  auto stored = [&](size_t area, size_t size) {
    std::string text(size, 0);
    card->image(area).read(0, std::as_writable_bytes(std::span(text)));
    return text;
  };
  // The image below has 195 * 512 + 1 = 99841 bytes. These 511 zeros are what must follow it in
  // its last block.
  const std::string user = pattern(kUser, 5), rest_of_block(512 - 1, 0);
  card->image().write(0, std::as_bytes(std::span(user)));
  const size_t boot_size = card->image(Emmc::kBoot1).size();
  // What the boot areas should contain. It is updated after each successful flash and compared
  // with the card at the end.
  std::string boot[] = {pattern(boot_size, 1), pattern(boot_size, 2)};
  for (int i : {0, 1}) card->image(Emmc::kBoot1 + size_t(i)).write(0, std::as_bytes(std::span(boot[i])));

  auto flash = [&](const std::string &image, const std::string &place) {
    // Eight hexadecimal digits and the terminating null: 99841 becomes "00018601". The board
    // repeats them in its answer.
    char size[9];
    snprintf(size, sizeof size, "%08zx", image.size());
    EXPECT_EQ(say(std::string("download:") + size), std::string("DATA") + size);
    EXPECT_TRUE(host.out(image).done());
    EXPECT_EQ(host.in(64).text(), "OKAY");
    return say("flash:" + place);
  };
  // Boot area 2 is selected beforehand, so flashing mmc1boot0 must switch to the other one by
  // itself. The loader has 0x800 blocks of 512 bytes, the 0x100000 that partition-size reports
  // below.
  session.run_ok("setenv fastboot_raw_partition_loader 0x100 0x800 mmcpart 2; mmc dev 1 2");
  session.run_ok("setenv fastboot_raw_partition_odd 1000 3000");  // shares erase groups with its neighbours
  start("fastboot usb 0");
  const std::string image = pattern(100'001 / 512 * 512 + 1, 3);
  EXPECT_EQ(flash(image, "mmc1boot0"), "OKAY");
  boot[0].replace(0, image.size() + rest_of_block.size(), image + rest_of_block);
  EXPECT_EQ(flash(image, "loader"), "OKAY");
  boot[1].replace(0x100 * 512, image.size() + rest_of_block.size(), image + rest_of_block);
  EXPECT_EQ(flash(pattern(boot_size + 1, 4), "mmc1boot1"), "FAILImage size too large");
  // The failing download has the same image as the successful one before, so the expected contents
  // stay valid even if some of it gets through.
  card->faults().damaged_transfers = simboard::CardFaults::kAlways;
  EXPECT_EQ(flash(image, "mmc1boot0"), "FAILFailed to write EMMC_BOOT part");
  card->faults() = {};
  EXPECT_EQ(say("getvar:partition-size:loader"), "OKAY0x0000000000100000");
  // The areas are compared inside EXPECT_TRUE, as EXPECT_EQ would print megabytes on a failure.
  for (size_t i : {0, 1}) EXPECT_TRUE(stored(Emmc::kBoot1 + i, boot_size) == boot[i]) << i;

  EXPECT_EQ(say("erase:mmc1boot0"), "OKAY");
  const std::string erased = stored(Emmc::kBoot1, boot_size);
  // The value of erased bytes is left open; they only have to be all equal.
  EXPECT_EQ(erased.find_first_not_of(erased[0]), erased.npos);
  EXPECT_TRUE(stored(Emmc::kBoot2, boot_size) == boot[1]);
  EXPECT_TRUE(stored(Emmc::kUser, kUser) == user);
  EXPECT_EQ(say("erase:odd"), "OKAY");
  // Exactly blocks 1000 to 3999 may be cleared, although erase groups at both ends also hold data
  // of the neighbours.
  EXPECT_TRUE(stored(Emmc::kUser, kUser) == std::string(user).replace(1000 * 512, 3000 * 512, 3000 * 512, '\0'));
  // A name without an area means the user area, whatever was written last.
  EXPECT_EQ(flash(image, "mmc1"), "OKAY");
  EXPECT_TRUE(stored(Emmc::kUser, image.size()) == image);
  EXPECT_TRUE(stored(Emmc::kBoot1, boot_size) == erased);
  interrupt();
}

// An answer that fills its last packet must be followed by an empty packet, unless it has the requested length.
TEST_F(Gadget, FullLastPacketsAreFollowedByAnEmptyOne) {
  // With 31 characters of two bytes and a header of two, the string descriptor has 64 bytes, one
  // full packet. Requests for 65 or 255 bytes therefore need the empty packet, while one for 64
  // must end without it.
  session.run_ok("env set -f serial# 1234567890123456789012345678901");
  start("fastboot usb 0");
  for (uint16_t length : {8, 63, 64, 65, 255})
    EXPECT_EQ(host.control(kIn, 6, 0x0303, 0x0409, length).data.size(), std::min<size_t>(length, 64)) << length;
  interrupt();
}

TEST_F(Gadget, DownloadsReachMemory) {
  std::string image(300'001, 0);
  for (size_t i = 0; i < image.size(); i++) image[i] = char(i * 13 + i / 4096);
  start("fastboot -l 0x90000000 usb 0");
  EXPECT_EQ(say("download:000493e1"), "DATA000493e1");
  // Rounded down to 149504, a multiple of the packet size, so the first half doesn't end in a
  // short packet, which would end the transfer early.
  const size_t half = 150'000 / 512 * 512;
  EXPECT_TRUE(host.out(image.substr(0, half)).done());
  host.sleep();  // a computer whose lid was closed
  EXPECT_TRUE(host.out(image.substr(half)).done());
  EXPECT_EQ(host.in(64).text(), "OKAY");
  // This command ends fastboot, so the prompt returns without Ctrl-C.
  EXPECT_EQ(say("continue"), "OKAY");
  session.expect(Session::kPrompt);
  auto memory = session.memory(0x90000000, image.size());
  EXPECT_EQ(memcmp(memory.data(), image.data(), image.size()), 0);
  EXPECT_FALSE(host.has_device());
}

TEST_F(Gadget, StopsTheControllerBeforeBooting) {
  session.run_ok("setenv fastboot_bootcmd 'echo started'");
  start("fastboot usb 0");
  EXPECT_EQ(say("boot"), "OKAY");
  // The line break before the word makes sure that this is the output of the command, at the start
  // of a line.
  session.expect("\r\nstarted");
  session.expect(Session::kPrompt);
  EXPECT_FALSE(host.has_device());
  session.run_ok("setenv fastboot_bootcmd");
  start("fastboot usb 0");
  EXPECT_EQ(say("reboot"), "OKAY");
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
}

// An unplugged cable, a bus reset or Ctrl-C may interrupt a transfer at any moment.
TEST_F(Gadget, TransfersCanBeInterruptedAtAnyTime) {
  // The remainder of when / 3 chooses the disturbance: 0 unplugs the cable, 1 resets the bus, 2
  // leaves only Ctrl-C. The delay grows in steps of 37 microseconds, up to 851.
  for (int when = 0; when < 24; when++) {
    SCOPED_TRACE(when);
    start("fastboot usb 0");
    // Nobody waits for this descriptor, so the request may still be open when the fastboot command
    // follows.
    host.computer().submit(
        {.setup = simboard::UsbSetup{std::byte(kIn), std::byte(6), {}, std::byte(2), {}, {}, std::byte(64)},
         .length = 64});
    std::vector<std::byte> data(100'000);
    // The board expects 0x100000 bytes but gets only 100000, so the download is unfinished
    // whenever the interruption comes.
    EXPECT_EQ(say("download:00100000"), "DATA00100000");
    host.computer().submit({.endpoint = 2, .data = data});
    session.run_for(when * 37 * simboard::kMicrosecond);
    if (when % 3 == 0) {
      host.unplug();
      session.run_for(5 * kMillisecond);
      host.plug_in();
    }
    if (when % 3 == 1) host.computer().reset_bus();
    if (when % 3 != 2) {
      ASSERT_TRUE(host.enumerate());
      EXPECT_EQ(say("getvar:version"), "OKAY0.4");
    }
    interrupt();
  }
}

// A computer may cancel a control transfer, or reset the bus, before the data has been transferred.
TEST_F(Gadget, ControlTransfersCanBeCancelledAtAnyTime) {
  constexpr uint8_t kDfuDownload = 1;
  session.run_ok("setenv dfu_alt_info 'ram 0=memory ram 90000000 1000000'");
  start("dfu 0");
  // Odd numbers send data to the board, even ones read from it, and every third also resets the
  // bus. The delay before the cancellation runs from 5 to 200 microseconds.
  for (int when = 0; when < 120; when++) {
    SCOPED_TRACE(when);
    const bool to_board = when % 2;
    host.computer().submit({.setup = to_board ? simboard::setup_packet(0x21, kDfuDownload, 0, 0, 4096)
                                              : simboard::setup_packet(kIn, 6, 0x200, 0, 255),
                            .data = Bytes(to_board ? 4096 : 0),
                            .length = to_board ? 0u : 255u,
                            .id = 1'000'000});
    session.run_for((when / 3 + 1) * 5 * simboard::kMicrosecond);
    host.computer().cancel(1'000'000);
    if (when % 3 == 0) {
      host.computer().reset_bus();
      ASSERT_TRUE(host.enumerate());
    }
    // The device descriptor has 18 bytes. Any other length could be an answer left over from the
    // cancelled request.
    ASSERT_EQ(host.control(kIn, 6, 0x100, 0, 18).data.size(), 18u);
  }
}

TEST_F(Gadget, HostileRequests) {
  session.board().sd_slot().insert(std::make_shared<simboard::SdCard>(simboard::Image(4 << 20)));
  // The fixed seed repeats the same requests in every run, so a failure can be reproduced.
  std::mt19937 random{1};
  for (const char *command : {"ums 0 mmc 0", "fastboot usb 0"}) {
    start(command);
    for (int i = 0; i < 1000; i++) {
      // The mask keeps the direction, both bits of the request type and the two lowest bits of the
      // recipient.
      uint8_t type = random() & 0xe3, request = random() % 50;
      if (type == 0 && request == kSetFeature) continue;  // test signals end all communication
      // Two of three lengths are below 80, the others go up to 4999. Value and index are likewise
      // small or zero in three of four cases, which gets more requests past the first checks.
      uint16_t length = random() % 3 ? random() % 80 : random() % 5000;
      std::string data(type & kIn ? 0 : length, char(i));
      UsbHost::Reply reply = host.control(type, request, random() % 4 ? random() % 0x400 : random(),
                                          random() % 4 ? 0 : random(), length, data);
      // A stall is accepted here, as is a completed request.
      ASSERT_NE(reply.result, Result::kFailed) << "no answer to " << int(type) << " " << int(request) << " " << length;
    }
    EXPECT_EQ(host.control(kIn, 6, 0x100, 0, 18).data.size(), 18u);
    interrupt();
  }
  EXPECT_EQ(session.run_command("echo alive"), "alive\n");
}

}  // namespace
}  // namespace tarn
