// What the loader shows on the display: the simulated hardware computes the panel's picture from its registers and
// memory.
#include <filesystem>
#include <fstream>
#include <sstream>
#include <unistd.h>

#include "drivers/video/console/font.h"
#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::Display;
using simboard::Panel;
using simboard::Picture;
using simboard::Rgb;

// Compares the picture that a simulated panel shows with what the loader was told to draw. Text is
// read back by matching character cells with the loader's own font, and pictures are checked
// against a logo whose pixels are computed both for the BMP file and for the comparison. Most
// tests draw through console commands and then look at the display; others change the device tree
// or registers first, or stop at the handover to an operating system. Both helpers for reading
// assume a white background.
constexpr Rgb kBlack{0, 0, 0}, kWhite{255, 255, 255};

// Looking also checks that the panel is lit, so a test that expects darkness has to call look()
// itself.
Picture shown(Session &session) {
  Display::View view = session.board().display.look();
  EXPECT_EQ(view.dark_because, "");
  return view.picture;
}

// Returns the text in a picture, without trailing spaces.
std::vector<std::string> text_on(const Picture &picture) {
  const video_fontdata &font = fonts()[0];
  std::vector<std::string> lines;
  // Rows and columns that don't fit completely are left out, as a partial cell can't match a
  // glyph.
  for (unsigned top = 0; top + font.height <= picture.height; top += font.height) {
    std::string line;
    for (unsigned left = 0; left + font.width <= picture.width; left += font.width) {
      auto is = [&](int character) {
        for (unsigned y = 0; y < unsigned(font.height); y++)
          for (unsigned x = 0; x < unsigned(font.width); x++) {
            // Each glyph row is one byte with the leftmost pixel in the top bit: x = 0 tests 0x80
            // and x = 3 tests 0x10.
            bool ink = font.glyphs[character * font.height + int(y)] << x & 0x80;
            if ((picture.at(left + x, top + y) != kWhite) != ink) return false;
          }
        return true;
      };
      // Remains in the line when no glyph matches, so unreadable cells show up in the failure
      // message.
      char read = '?';
      for (int character = ' '; character < 127 && read == '?'; character++)
        if (is(character)) read = char(character);
      line += read;
    }
    // On a blank line the search returns npos, and adding 1 wraps to 0, so the whole line is
    // erased.
    line.erase(line.find_last_not_of(' ') + 1);
    lines.push_back(line);
  }
  return lines;
}

// A picture with colours that 16 bits a pixel can hold, as a BMP file.
constexpr unsigned kLogoWidth = 90, kLogoHeight = 50;
Rgb logo_pixel(unsigned x, unsigned y) {
  // Repeats the top bits below the value to reach the full range: 31 becomes 255 and 16 becomes
  // 132. Green does the same with six bits. Colours that use more bits would be rounded in the
  // frame buffer and could not be compared exactly.
  auto five = [](unsigned value) { return uint8_t((value & 31) << 3 | (value & 31) >> 2); };
  unsigned green = (x + y) & 63;
  return {five(x), uint8_t(green << 2 | green >> 4), five(y)};
}
std::string logo() {
  // Rows of a BMP file are padded to multiples of 4 bytes, so 90 pixels of 3 bytes take 272
  // instead of 270.
  constexpr unsigned kRow = (kLogoWidth * 3 + 3) / 4 * 4, kHeader = 54;
  std::string file = "BM";
  // Writes the low byte first, as the format requires.
  auto put = [&](unsigned bytes, uint32_t value) {
    for (; bytes--; value >>= 8) file += char(value);
  };
  // File size, a reserved word, the offset of the pixels, the size of the second header, then
  // width and height.
  for (uint32_t word : {kHeader + kRow * kLogoHeight, 0u, kHeader, 40u, kLogoWidth, kLogoHeight}) put(4, word);
  put(2, 1), put(2, 24);
  // The remaining header fields may be zero. They bring the length to 2 + 24 + 4 + 24 = 54 bytes,
  // which must equal kHeader.
  for (int i = 0; i < 6; i++) put(4, 0);
  // The bottom row comes first in the file. The test happens before the decrement, so the unsigned
  // counter still reaches row 0 and stops there.
  for (unsigned y = kLogoHeight; y-- > 0;) {
    for (unsigned x = 0; x < kLogoWidth; x++)
      for (int colour : {2, 1, 0}) file += char(logo_pixel(x, y)[size_t(colour)]);
    // Padding is counted from the end of the header, because 54 is not itself a multiple of 4.
    file.resize((file.size() - kHeader + 3) / 4 * 4 + kHeader);
  }
  return file;
}

void expect_logo(const Picture &picture, unsigned left, unsigned top) {
  // Counting gives one failure for a wrong picture instead of up to 4500.
  unsigned wrong = 0;
  for (unsigned y = 0; y < kLogoHeight; y++)
    for (unsigned x = 0; x < kLogoWidth; x++) wrong += picture.at(left + x, top + y) != logo_pixel(x, y);
  EXPECT_EQ(wrong, 0u);
}

// The parameters are the panel and the width and height that its picture must have.
class EachPanel : public testing::TestWithParam<std::tuple<Panel, unsigned, unsigned>> {};

TEST_P(EachPanel, ShowsTextAndPictures) {
  auto [panel, width, height] = GetParam();
  Session session = Session::booted({.panel = panel});
  session.run_command("setenv stdout serial,vidconsole");
  session.run_command("cls");
  session.run_command("echo On the screen: 0123456789");
  session.run_for(simboard::kMillisecond);  // the text goes to the serial port first
  Picture picture = shown(session);
  ASSERT_EQ(std::pair(picture.width, picture.height), std::pair(width, height));
  std::vector<std::string> text = text_on(picture);
  // Keeps the four top lines, enough to show that nothing follows the new prompt directly.
  text.resize(4);
  EXPECT_EQ(text, (std::vector<std::string>{"VEXOR> echo On the screen: 0123456789", "On the screen: 0123456789",
                                            "VEXOR>", ""}));

  session.write_memory(0x90000000, logo());
  // The letter m centres the picture on that axis: on 800 x 480 it starts at 355, 215. The second
  // one at 8, 200 overlaps it on none of the panels.
  session.run_ok("bmp display 90000000 m m");
  session.run_ok("bmp display 90000000 8 200");
  picture = shown(session);
  expect_logo(picture, (width - kLogoWidth) / 2, (height - kLogoHeight) / 2);
  expect_logo(picture, 8, 200);
  // The pixels just left and right of the logo must still be background, which a picture drawn too
  // wide would change.
  EXPECT_EQ(picture.at(7, 200), kWhite);
  EXPECT_EQ(picture.at(8 + kLogoWidth, 200), kWhite);
  EXPECT_TRUE(session.run_ok("bmp info 90000000")
                  .starts_with("Image size    : " + std::to_string(kLogoWidth) + " x " + std::to_string(kLogoHeight)));
}

INSTANTIATE_TEST_SUITE_P(Display, EachPanel,
                         testing::Values(std::tuple(Panel::kLvds, 800, 480), std::tuple(Panel::kOtm8009a, 480, 800),
                                         std::tuple(Panel::kRm68200, 720, 1280),
                                         std::tuple(Panel::kHx8394, 720, 1280)));

// Panels described as in the device trees of operating systems. The arrays contain sync length, back porch and front
// porch.
TEST(Display, WorksWithPanelsOfManySizes) {
  using Order = simboard::Lvds::BitOrder;
  const struct {
    unsigned width, height, clock;
    std::array<unsigned, 3> beside, above;
    const char *mapping;
    Order order;
  } panels[] = {
      {640, 480, 25'175'000, {96, 48, 16}, {2, 33, 10}, "vesa-24", Order::kVesa},
      {1024, 600, 51'200'000, {20, 140, 160}, {3, 20, 12}, "jeida-24", Order::kJeida},
      {1366, 768, 72'300'000, {60, 40, 40}, {12, 10, 10}, "jeida-18", Order::kJeida},
      {1920, 1200, 154'000'000, {32, 80, 48}, {6, 26, 3}, "vesa-24", Order::kVesa},
  };
  for (auto &panel : panels) {
    SCOPED_TRACE(panel.width);
    std::ostringstream node;
    auto add = [&](const std::string &name, unsigned typical) {
      // Writes minimum, typical and maximum. The three differ, so taking the wrong one gives a
      // wrong timing: a pause of 20 becomes <19 20 29>.
      node << name << " = <" << typical - 1 << " " << typical << " " << typical + 9 << ">; ";
    };
    auto add_direction = [&](const std::string &way, unsigned active, const std::array<unsigned, 3> &pauses) {
      add(way + "active", active), add(way + "sync-len", pauses[0]);
      add(way + "back-porch", pauses[1]), add(way + "front-porch", pauses[2]);
    };
    // The board's own display-timings are removed, so that the panel-timing node describes the
    // panel.
    node << "panel-lvds { data-mapping = \"" << panel.mapping << "\"; /delete-node/ display-timings; panel-timing { ";
    add("clock-frequency", panel.clock);
    add_direction("h", panel.width, panel.beside);
    add_direction("v", panel.height, panel.above);
    node << "}; };";

    Session session{{.tree = board_tree_with(node.str())}};
    // The simulated panel gets its size and bit order directly, not from the tree, so a misread
    // tree shows up in the picture.
    session.board().display.lvds_panel = {panel.width, panel.height, panel.order};
    session.boot_to_prompt();
    session.run_ok("lcdputs hello");
    session.write_memory(0x90000000, logo());
    session.run_ok("bmp display 90000000 m m");
    Picture picture = shown(session);
    EXPECT_EQ(text_on(picture)[0], "hello");
    expect_logo(picture, (panel.width - kLogoWidth) / 2, (panel.height - kLogoHeight) / 2);
  }
}

TEST(Display, ScrollsWithOneCopy) {
  Session session = Session::booted({.panel = Panel::kHx8394});
  session.run_command("setcurs 0 200; lcdputs last");
  uint64_t before = session.board().clock.state.instructions;
  session.run_command("setcurs 0 200");
  // The cost of a command that doesn't scroll. It is subtracted below, as the line with lcdputs
  // also includes typing and parsing.
  uint64_t plain = session.board().clock.state.instructions - before;
  before += plain;
  session.run_command("lcdputs \"\n\"");
  uint64_t scrolling = session.board().clock.state.instructions - before - plain;
  constexpr uint64_t kBytes = 720 * 1280 * 2;
  // The frame buffer has 1,843,200 bytes, so the limit is 460,800 instructions. A copy that moves
  // 4 bytes or fewer with each instruction would exceed it.
  EXPECT_LT(scrolling, kBytes / 4);
  std::vector<std::string> text = text_on(shown(session));
  // Scrolling moves the text up by exactly one line and clears the last.
  EXPECT_EQ(text[78], "last");
  EXPECT_EQ(text[79], "");
}

// The layer's registers take effect at the next reload, the backlight's pin at once.
TEST(Display, RegisterChangesTakeEffect) {
  Session session = Session::booted();
  session.run_ok("lcdputs X");
  EXPECT_EQ(text_on(shown(session))[0], "X");
  // The text must still be there after this write and vanish with the next one, which requests the
  // reload.
  session.run_command("mw.l 4801010c 0");
  EXPECT_EQ(text_on(shown(session))[0], "X");
  session.run_command("mw.l 48010024 1");
  EXPECT_EQ(text_on(shown(session))[0], "");
  session.run_command("gpio clear GPIOK2");
  EXPECT_EQ(session.board().display.look().dark_because, "the backlight is off");
  // look() is used directly, since the panel is meant to be dark here.
  EXPECT_EQ(session.board().display.look().picture.at(0, 0), kBlack);
}

TEST(Display, FailuresAreReportedAndDontStopTheBoot) {
  const std::string timing = "/panel-lvds/display-timings/timing ", dsi = "/soc@0/bus@42080000/dsi@48000000/";
  // Each row spoils one property or node and names the message it must cause. The first asks for
  // 2000 x 1400 pixels of 2 bytes, 5,600,000 bytes, more than can be allocated, while the
  // 4,608,000 of the 1920 x 1200 panel above fit.
  struct {
    Bytes tree;
    Panel panel;
    const char *message;
  } cases[] = {
      {changed_board_tree({"-t i " + timing + "hactive 2000", "-t i " + timing + "vactive 1400"}), Panel::kLvds,
       "cannot allocate frame buffer memory"},
      {changed_board_tree({"-t i " + timing + "hsync-len 0"}), Panel::kLvds, "decode display timing error"},
      {changed_board_tree({"-t i " + timing + "clock-frequency 30000"}), Panel::kLvds,
       "failed to start the LVDS links for a pixel clock of 30000"},
      {changed_board_tree({"-r /panel-lvds"}), Panel::kLvds, "panel device error"},
      {changed_board_tree({"-t s /panel-light compatible pwm-backlight"}), Panel::kLvds,
       "panel-lvds: Cannot get backlight"},
      {changed_board_tree({"-r " + dsi + "panel-rm68200@0"}), Panel::kRm68200,
       "Could not find remote-endpoint property"},
      {changed_board_tree({"-d " + dsi + "panel-hx8394@0 power-supply"}), Panel::kHx8394, "cannot get power supply"},
      {changed_board_tree({"-t s " + dsi + "panel-hx8394@0 compatible maker,unknown"}), Panel::kHx8394,
       "No panel found"},
      {changed_board_tree({"-d " + dsi + "panel-rm68200@0 backlight"}), Panel::kRm68200, "Cannot get backlight"},
  };
  for (auto &c : cases) {
    SCOPED_TRACE(c.message);
    Session session{{.tree = c.tree, .panel = c.panel}};
    session.boot_to_prompt();
    // Choosing the video console tries to start the display again, so the output covers the start
    // of the board and a second attempt.
    std::string output = session.transcript() + session.run_command("setenv stdout serial,vidconsole");
    EXPECT_NE(output.find(c.message), output.npos) << output;
    // -16 is EBUSY: the second attempt would report it if the first had kept a pin, clock or other
    // resource.
    EXPECT_EQ(output.find("-16"), output.npos) << "the first attempt didn't release everything\n" << output;
    EXPECT_EQ(session.run_command("lcdputs x; echo $?"), "No display is on\n1\n");
  }
}

TEST(Display, ABootMenuHasItsBackground) {
  // The process number keeps test programs that run at the same time out of each other's folder.
  const std::string folder = testing::TempDir() + "display-card-" + std::to_string(getpid());
  std::filesystem::create_directories(folder + "/root/extlinux");
  std::ofstream(folder + "/root/extlinux/extlinux.conf")
      << "menu title Systems\nmenu background /logo.bmp\ntimeout 100\nlabel one\n  linux /none\n";
  // The stream is a temporary, closed at the end of the statement, so the file is complete when
  // mke2fs copies the folder.
  std::ofstream(folder + "/root/logo.bmp", std::ios::binary) << logo();
  output_of("cd " + folder + " && truncate -s 16M card && /usr/sbin/mke2fs -q -t ext4 -d root card");
  Session session = Session::booted();
  session.board().sd_slot().insert(std::make_shared<simboard::SdCard>(
      simboard::Image(folder + "/card", simboard::Image::Changes::kKeptInMemory), 1));
  std::filesystem::remove_all(folder);
  // The command stays in its menu, so the test waits for the menu's question instead of the
  // prompt.
  session.type("sysboot mmc 0 any 95900000 /extlinux/extlinux.conf\r");
  session.expect("Enter choice: ");
  expect_logo(shown(session), (800 - kLogoWidth) / 2, (480 - kLogoHeight) / 2);
}

// An operating system without a driver for this hardware continues to use the loader's picture; one with a driver
// starts without flicker.
TEST(Display, TheOperatingSystemGetsTheFrameBuffer) {
  // The display layers are shared with other processors, which wait until the loader releases them.
  constexpr uint32_t kFirewall = 0x42080000, kRules = 0x100 + 8 * 119, kShared = 1 << 17 | 1 << 1 | 1;
  // The rule is preset before the board starts, so the loader already finds the layers shared when
  // it sets up the display.
  Session session = Session::booted({.presets = {{kFirewall + kRules, kShared}}});
  // Bit 0 of the word after the rule is set while the layers are held.
  auto layers_are_taken = [&] { return bool(session.board().rifsc.read(kRules + 4, 4) & 1); };
  Bytes tree = board_tree_with("screen@0 { compatible = \"simple-framebuffer\"; status = \"disabled\"; };");
  session.write_memory(0x90000000, simboard::read_file(GUEST_PROGRAMS "/kernel.bin"));
  session.write_memory(0x95800000, tree);
  session.run_ok("lcdputs stays");
  EXPECT_TRUE(layers_are_taken());
  // Has to be set before booti, so that the simulation stops at the handover and memory and
  // registers can still be inspected.
  session.board().cpu.stop_at_handover(true);
  session.type("booti 90000000 - 95800000\r");
  ASSERT_EQ(session.run_to_end(), Session::End::kHandover) << session.transcript();
  // The picture must survive the handover, although the loader has released the layers by then.
  EXPECT_EQ(text_on(shown(session))[0], "stays");
  EXPECT_FALSE(layers_are_taken());

  const std::string file = testing::TempDir() + "handed-over-" + std::to_string(getpid()) + ".dtb";
  // On entry to an arm64 kernel, x0 holds the address of the device tree. The 1 MiB read may be
  // more than the tree needs; its header tells fdtget where it ends.
  auto bytes = session.memory(session.board().cpu.x(0), 1 << 20);
  std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char *>(bytes.data()), long(bytes.size()));
  auto property = [&](const std::string &path) { return output_of("fdtget -t x " + file + " " + path); };
  // The size bb800 is 768,000 bytes, 800 x 480 pixels of 2 bytes. The stride of 640 is hexadecimal
  // as well: 1600 bytes a line.
  EXPECT_EQ(property("/framebuffer@bfa00000 reg"), "0 bfa00000 0 bb800\n");
  EXPECT_EQ(property("/framebuffer@bfa00000 stride"), "640\n");
  EXPECT_EQ(output_of("fdtget " + file + " /framebuffer@bfa00000 format /framebuffer@bfa00000 status"),
            "r5g6b5\nokay\n");
  std::string reserved = output_of("fdtget -l " + file + " /reserved-memory");
  // Without this reservation the operating system could use the memory for other data while it is
  // still being displayed.
  EXPECT_NE(reserved.find("framebuffer@bfa00000\n"), reserved.npos) << reserved;
  std::filesystem::remove(file);
}

}  // namespace
}  // namespace tarn
