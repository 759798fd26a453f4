// The board as a USB device of a computer, on the simulated controller.
#include "simboard/media/cards/sd_card.h"
#include "tests/board/usb/usb_host.h"

namespace tarn {
namespace {

using simboard::kMillisecond;

// Like most ports for both roles, this one is marked "otg" in the device tree. Its connector has a supply for the host
// role.
constexpr char kBothRoles[] = R"(
    vbus: vbus { compatible = "regulator-fixed"; regulator-name = "vbus"; enable-active-high;
                 gpio = <&{/soc@0/pinctrl@44240000/gpio@44250000} 6 0>; };
    soc@0 { bus@42080000 { usb2-phy2 { connector { vbus-supply = <&vbus>; }; };
                           usb@48300000 { /delete-property/ dr_mode; usb@48300000 { dr_mode = "otg"; }; }; }; };)";

struct DevicePort : testing::Test {
  DevicePort() {
    simboard::Image image(4 << 20);
    const std::string text = "first block";
    image.write(0, std::as_bytes(std::span(text)));
    session.board().sd_slot().insert(std::make_shared<simboard::SdCard>(std::move(image)));
  }
  Session session = Session::booted({.tree = board_tree_with(kBothRoles)});
  UsbHost host{session};
};

TEST_F(DevicePort, UmsOffersACardAsADisk) {
  session.type("ums 0 mmc 0\r");
  ASSERT_TRUE(host.enumerate()) << session.transcript();
  EXPECT_FALSE(session.board().gpio('B').level(6)) << "the computer supplies the bus";
  EXPECT_EQ(host.control(0x80, 6, 0x100, 0, 64).data.size(), 18u);
  EXPECT_EQ(host.control(0x80, 6, 0x7700, 0, 64).result, UsbHost::Result::kStalled);
  using namespace std::string_literals;
  ASSERT_TRUE(host.out(command_block(1, 8192, true, "\x28\0\0\0\0\0\0\0\x10\0"s)).done());
  std::string blocks = host.in(8192).text();
  EXPECT_EQ(blocks.size(), 8192u);
  EXPECT_TRUE(blocks.starts_with("first block")) << blocks.substr(0, 11);
  EXPECT_EQ(host.in(13).text(), "USBS\1\0\0\0\0\0\0\0\0"s);
  // Some systems ask for the capacity with this command first. The answer is 8192 blocks of 512 bytes.
  host.sleep();
  ASSERT_TRUE(host.out(command_block(2, 12, true, "\x23\0\0\0\0\0\0\0\x0c\0"s)).done());
  host.sleep();
  EXPECT_EQ(host.in(12).text(), "\0\0\0\x08\0\0\x20\0\x02\0\x02\0"s);
  EXPECT_EQ(host.in(13).text(), "USBS\2\0\0\0\0\0\0\0\0"s);
  session.type("\x03");
  session.expect(Session::kPrompt);
  EXPECT_FALSE(host.has_device());
}

// The computer cancels a write and starts over. It must not get the answer to the cancelled command.
TEST_F(DevicePort, AWriteCancelledByAResetGetsNoAnswer) {
  using namespace std::string_literals;
  constexpr uint32_t kSize = 0x400 * 512;  // in several pieces
  session.type("ums 0 mmc 0\r");
  ASSERT_TRUE(host.enumerate()) << session.transcript();
  uint32_t tag = 0;
  for (int moment = 0; moment < 60; moment++) {
    SCOPED_TRACE(moment);
    ASSERT_TRUE(host.out(command_block(++tag, kSize, false, "\x2a\0\0\0\0\0\0\x04\0\0"s)).done());
    host.computer().submit({.endpoint = 2, .data = Bytes(kSize), .id = 1'000'000});
    session.run_for(moment * 50 * simboard::kMicrosecond);
    host.computer().cancel(1'000'000);
    ASSERT_TRUE(host.control(0x21, 0xff, 0, 0).done());
    ASSERT_TRUE(host.out(command_block(++tag, 0, false, std::string(6, '\0'))).done());
    ASSERT_EQ(host.in(13).text(), "USBS"s + char(tag) + std::string(8, '\0'));
  }
}

}  // namespace
}  // namespace tarn
