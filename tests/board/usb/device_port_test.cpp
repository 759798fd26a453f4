// The board as a device at a computer, on the controller of the simulated board.
#include "simboard/media/cards/sd_card.h"
#include "tests/board/usb/usb_host.h"

namespace tarn {
namespace {

using simboard::kMillisecond;

std::string command_block(uint32_t tag, uint32_t length, bool in, std::string_view command) {
  std::string block = "USBC";
  for (uint32_t number : {tag, length})
    for (int shift = 0; shift < 32; shift += 8) block += char(number >> shift);
  block += char(in ? 0x80 : 0), block += char(0), block += char(command.size());
  return (block += command).append(31 - block.size(), '\0');
}

struct DevicePort : testing::Test {
  DevicePort() {
    simboard::Image image(4 << 20);
    const std::string text = "first block";
    image.write(0, std::as_bytes(std::span(text)));
    session.board().sd_slot().insert(std::make_shared<simboard::SdCard>(std::move(image)));
  }
  Session session = Session::booted();
  UsbHost host{session};
};

TEST_F(DevicePort, IsADisk) {
  session.type("ums 0 mmc 0\r");
  ASSERT_TRUE(host.enumerate()) << session.transcript();
  EXPECT_EQ(host.control(0x80, 6, 0x100, 0, 64).data.size(), 18u);
  EXPECT_EQ(host.control(0x80, 6, 0x7700, 0, 64).result, UsbHost::Result::kStalled);
  using namespace std::string_literals;
  ASSERT_TRUE(host.out(command_block(1, 8192, true, "\x28\0\0\0\0\0\0\0\x10\0"s)).done());
  std::string blocks = host.in(8192).text();
  EXPECT_EQ(blocks.size(), 8192u);
  EXPECT_TRUE(blocks.starts_with("first block")) << blocks.substr(0, 11);
  EXPECT_EQ(host.in(13).text(), "USBS\1\0\0\0\0\0\0\0\0"s);
  session.type("\x03");
  session.expect(Session::kPrompt);
  EXPECT_FALSE(host.has_device());
}

}  // namespace
}  // namespace tarn
