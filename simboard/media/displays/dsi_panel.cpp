// See dsi_panel.h.
#include "simboard/media/displays/dsi_panel.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

namespace tarn::simboard {

using Addressing = DsiPanelShape::Addressing;

namespace {

// Records what a host sends to a panel and tells why the panel would stay dark. receive() sorts
// each message by the addressing of the panel's chip: page and shift selections are remembered,
// the maker's registers go to set_register() and the rest to standard_command(). Nothing is
// rejected on arrival; dark_because() later compares the collected values with the text table of
// the shape. A command that came too early leaves a mark that lasts until reset().
enum Command : uint8_t {
  kNop = 0x00,
  kExitSleep = 0x11,
  kDisplayOff = 0x28,
  kDisplayOn = 0x29,
  kColumns = 0x2a,
  kPages = 0x2b,
  kPixelFormat = 0x3a,
  kBrightness = 0x51,
  kLightControl = 0x53,
  kMaker = 0xb0,  // the chip's own registers start here
  kBank = 0xbd,
  kPage = 0xfe,
};

// Reads up to the first character that isn't a digit of the base; text without digits gives 0.
unsigned number(std::string_view text, int base) {
  unsigned value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value, base);
  return value;
}

// Returns the text before the separator and removes both from `text`: "B9:FF 83" cut at ':' gives
// "B9" and leaves "FF 83". Without a separator, everything is returned and `text` becomes empty;
// the min() keeps remove_prefix() within bounds.
std::string_view cut(std::string_view &text, char separator) {
  std::string_view part = text.substr(0, text.find(separator));
  text.remove_prefix(std::min(text.size(), part.size() + 1));
  return part;
}

// Counts are decimal and bytes hexadecimal: "00 5*04 9*00" gives 1 + 5 + 9 = 15 bytes.
DsiParameters parse_bytes(std::string_view text) {
  DsiParameters bytes;
  while (!text.empty()) {
    std::string_view item = cut(text, ' ');
    unsigned count = 1;
    if (item.contains('*')) count = number(cut(item, '*'), 10);
    bytes.insert(bytes.end(), count, uint8_t(number(item, 16)));
  }
  return bytes;
}

std::string complaint(uint16_t address) {
  char text[64];
  snprintf(text, sizeof text, "has a wrong value in register %x", address);
  return text;
}

}  // namespace

void DsiPanel::receive(std::span<const uint8_t> message, Nanoseconds now) {
  constexpr Nanoseconds kReadyAfterReset = 5 * kMillisecond;
  if (message.empty()) return;
  // The message is still carried out, but dark_because() reports the mistake first, whatever
  // follows.
  if (now - reset_at_ < kReadyAfterReset) too_early_ = true;
  uint8_t command = message[0];
  auto parameters = message.subspan(1);
  // The selections must be tested before the registers. Otherwise a panel of type kPages could
  // never leave a page other than 0, as all commands there are taken for registers.
  if (shape->addressing == Addressing::kPages && command == kPage && parameters.size() == 1) page_ = parameters[0];
  else if (shape->addressing == Addressing::kShifted && command == kNop && parameters.size() == 1)
    shift_ = parameters[0];
  else if (shape->addressing == Addressing::kPages ? page_ != 0 : command >= kMaker) set_register(command, parameters);
  else standard_command(command, parameters, now);
}

void DsiPanel::set_register(uint8_t command, std::span<const uint8_t> parameters) {
  if (shape->addressing == Addressing::kShifted) {
    // Each parameter goes to the next address: with shift 0x80, command 0xff and the parameters 80
    // 09 set ff80 to 80 and ff81 to 09.
    for (unsigned at = command << 8 | shift_; uint8_t value : parameters) registers_[uint16_t(at++)] = {value};
    return;
  }
  // The bank changes before the command is stored, so the selection itself is recorded in the new
  // bank. In bank 2, command 0xd8 gets the key 2d8. A later write replaces the earlier one.
  if (shape->addressing == Addressing::kBanks && command == kBank && parameters.size() == 1) page_ = parameters[0];
  registers_[uint16_t(page_ << 8 | command)] = {parameters.begin(), parameters.end()};
}

void DsiPanel::standard_command(uint8_t command, std::span<const uint8_t> parameters, Nanoseconds now) {
  constexpr Nanoseconds kWakingUp = 120 * kMillisecond;
  // Only the first wake-up sets the time; repeating the command doesn't restart the 120 ms that
  // kDisplayOn has to wait for.
  if (command == kExitSleep && !awake_) awake_ = true, woken_at_ = now;
  if (command == kDisplayOn) {
    if (!awake_ || now - woken_at_ < kWakingUp) too_early_ = true;
    on_ = true;
  }
  if (command == kDisplayOff) on_ = false;
  // Commands without parameters aren't stored, so an entry in standard_ has at least one byte.
  // dark_because() relies on this when it reads the first byte of kLightControl.
  if (!parameters.empty()) standard_[command] = {parameters.begin(), parameters.end()};
}

// Returns the first obstacle found, in the order of timing, registers, sleep and display state,
// then window, pixel format and light for panels with their own light.
std::string DsiPanel::dark_because() const {
  if (too_early_) return "got a command before it was ready";
  for (std::string_view rest = shape->registers; !rest.empty();) {
    std::string_view row = cut(rest, ';');
    uint16_t address = uint16_t(number(cut(row, ':'), 16));
    if (row.starts_with('?')) {
      // For a '?' row just the number of parameters counts, here in decimal.
      auto found = registers_.find(address);
      if (found == registers_.end() || found->second.size() != number(row.substr(1), 10)) return complaint(address);
      continue;
    }
    DsiParameters wanted = parse_bytes(row);
    bool bytewise = shape->addressing == Addressing::kShifted;
    // With kShifted, a row is checked byte by byte at rising addresses: "B3A6:00 01" wants 00 in
    // b3a6 and 01 in b3a7, and a complaint names the address of the wrong byte. Otherwise the
    // register must equal the whole row, so a missing or extra parameter is an error too.
    for (size_t i = 0; i < (bytewise ? wanted.size() : 1); i++, address++) {
      auto found = registers_.find(address);
      if (found == registers_.end() || found->second != (bytewise ? DsiParameters{wanted[i]} : wanted))
        return complaint(address);
    }
  }
  if (!awake_) return "sleeps";
  if (!on_) return "is switched off by command";
  if (!shape->own_light) return {};

  auto is = [this](uint8_t command, const DsiParameters &wanted) {
    auto found = standard_.find(command);
    return found != standard_.end() && found->second == wanted;
  };
  // First and last column or page, each with its high byte first: 480 columns end at 479, which
  // gives 00 00 01 df.
  auto range = [](unsigned size) { return DsiParameters{0, 0, uint8_t((size - 1) >> 8), uint8_t(size - 1)}; };
  if (!is(kColumns, range(shape->width)) || !is(kPages, range(shape->height)))
    return "shows another part of the picture";
  if (!is(kPixelFormat, {0x77})) return "expects another pixel format";
  constexpr uint8_t kLightOn = 0x24;
  auto control = standard_.find(kLightControl);
  // Brightness must have been set to something other than a single 0, and both bits of kLightOn
  // must be set.
  if (is(kBrightness, {0}) || !standard_.contains(kBrightness) || control == standard_.end() ||
      (control->second[0] & kLightOn) != kLightOn)
    return "has its light off";
  return {};
}

// Addresses join command and shift, so one row may cover several messages or a part of one. The
// order of rows only decides which complaint comes first.
const DsiPanelShape kOtm8009a = {
    "otm8009a",
    480,
    800,
    2,
    Addressing::kShifted,
    true,
    "FF80:80 09;C480:30;C48A:40;C5B1:A9;C591:34;C0B4:50;D900:4E;C181:66;C592:01;C595:34;C594:33;D800:79 79;"
    "C0A3:1B;C582:83;C481:83;C1A1:0E;B3A6:00 01;CE80:85 01 00 84 01 00;"
    "CEA0:18 04 03 39 00 00 00 18 03 03 3A 00 00 00;CEB0:18 02 03 3B 00 00 00 18 01 03 3C 00 00 00;"
    "CFC0:01 01 20 20 00 00 01 02 00 00;CFD0:00;CB80:10*00;CB90:15*00;CBA0:15*00;CBB0:10*00;CBC0:00 5*04 9*00;"
    "CBD0:6*00 5*04 4*00;CBE0:10*00;CBF0:10*FF;CC80:00 26 09 0B 01 25 00 00 00 00;CC90:11*00 26 0A 0C 02;"
    "CCA0:25 14*00;CCB0:00 25 0C 0A 02 26 00 00 00 00;CCC0:11*00 25 0B 09 01;CCD0:26 14*00;C581:66;F5B6:06;"
    "E100:00 09 0F 0E 07 10 0B 0A 04 07 0B 08 0F 10 0A 01;E200:00 09 0F 0E 07 10 0B 0A 04 07 0B 08 0F 10 0A 01;"
    "FF00:FF FF FF;"};

// The high byte of an address is the page and the low byte the command: 0124 is command 0x24 on
// page 1. Page 0 can't appear here, since its commands are kept in standard_.
const DsiPanelShape kRm68200 = {
    "rm68200",
    720,
    1280,
    2,
    Addressing::kPages,
    false,
    "0124:C0;0125:53;0126:00;012B:E5;0127:0A;0129:0A;0116:52;012F:53;0134:5A;011B:00;0112:0A;011A:06;0146:56;"
    "0152:A0 00;0154:A0 00;015F:11;0300:05;0302:0B;0303:0F;0304:7D 00 50;0307:05;0308:16;0309:0D;030A:11;030B:7D;"
    "030C:00;030D:50;030E:07;030F:08;0310:01;0311:02;0312:00;0313:7D;0314:00;0315:85;0316:08;0317:03;0318:04;"
    "0319:05;031A:06;031B:00;031C:7D;031D:00;031E:85;031F:08;0320:10*00;032A:07;032B:08;032D:01;"
    "032F:02 00 40 05 08 54 7D 00;0337:03;0338:04;0339:05;033A:06;033B:00;033D:40;033F:05 08 54 7D 00;0344:11*00;"
    "034F:8*00;0358:00 00 00;035B:5*00;0360:13*00;036D:00 00 00 00;0371:00 20 00;0374:08 08 08 08 08 08 00 00;"
    "037C:00 00;037E:BF;037F:02;0380:06;0381:14;0382:10;0383:16;0384:12;0385:08;0386:3F;0387:3F;0388:3F;0389:3F;"
    "038A:3F;038B:0C;038C:0A;038D:0E;038E:3F;038F:3F;0390:00;0391:04;0392:3F;0393:3F;0394:3F;0395:3F;0396:05;"
    "0397:01;0398:3F;0399:3F;039A:0F;039B:0B;039C:0D;039D:3F;039E:3F;039F:3F;03A0:3F;03A2:3F;03A3:09;03A4:13;"
    "03A5:17;03A6:11;03A7:15;03A9:07;03AA:03;03AB:3F;03AC:3F;03AD:05;03AE:01;03AF:17;03B0:13;03B1:15;03B2:11;"
    "03B3:0F;03B4:3F;03B5:3F;03B6:3F;03B7:3F;03B8:3F;03B9:0B;03BA:0D;03BB:09;03BC:3F;03BD:3F;03BE:07;03BF:03;"
    "03C0:3F;03C1:3F;03C2:3F;03C3:3F;03C4:02;03C5:06;03C6:3F;03C7:3F;03C8:08;03C9:0C;03CA:0A;03CB:3F;03CC:3F;"
    "03CD:3F;03CE:3F;03CF:3F;03D0:0E;03D1:10;03D2:14;03D3:12;03D4:16;03D5:00;03D6:04;03D7:3F;03DC:02;03DE:12;"
    "0E01:75;0460:00;0461:0C;0462:12;0463:0E;0464:06;0465:12;0466:0E;0467:0B;0468:15;0469:0B;046A:10;046B:07;"
    "046C:0F;046D:12;046E:0C;046F:00;0470:00;0471:0C;0472:12;0473:0E;0474:06;0475:12;0476:0E;0477:0B;0478:15;"
    "0479:0B;047A:10;047B:07;047C:0F;047D:12;047E:0C;047F:00;"};

// Digits before the last two are the bank: 2D8 is command 0xd8 in bank 2. Rows such as BF belong
// to bank 0, so a host that sends them while another bank is selected gets a complaint.
const DsiPanelShape kHx8394 = {
    "hx8394",
    720,
    1280,
    2,
    Addressing::kBanks,
    false,
    "B9:FF 83 94;BA:61 03 68 6B B2 C0;B1:48 12 72 09 32 54 71 71 57 47;B2:00 80 64 0C 0D 2F;B4:?21;D3:?33;D5:?44;"
    "D6:?44;B6:92 92;E0:?58;C0:1F 31;CC:03;D4:02;2D8:12*FF;1B1:00;BF:40 81 50 00 1A FC 01;C6:ED;"};

}  // namespace tarn::simboard
