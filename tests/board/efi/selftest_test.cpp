// The self-test finds no fault in this firmware, and notices faults that are put into it.

#include <algorithm>

#include "tests/board/session.h"

namespace tarn {
namespace {

// Removes escape sequences and carriage returns, so that tests can search for text that spans
// lines: "\33[0;37mok\r\n" becomes "ok\n". A sequence is taken to end with its first letter, and
// the outer loop's increment skips that letter. A sequence cut off by the end of the text is
// dropped.
std::string plain(std::string text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\33') {
      while (i < text.size() && !isalpha(text[i])) ++i;
    } else if (text[i] != '\r') {
      result += text[i];
    }
  }
  return result;
}

// Only for units that return to the prompt by themselves, because run_command waits for it. Units
// that wait for a key or reset the board are typed in by the tests instead. The quotes keep names
// with spaces together.
std::string run(Session &session, const std::string &unit) {
  return plain(session.run_command("setenv efi_selftest '" + unit + "'; bootefi selftest"));
}

TEST(SelfTest, AllUnitsPass) {
  Session session = Session::booted();
  // The variable efi_selftest isn't set here, so no single unit is selected.
  session.type("bootefi selftest\n");
  std::string output = plain(session.read_until("Press any key...", 300 * kSecond));
  EXPECT_NE(output.find("Number of tests to execute: 41\n"), std::string::npos);
  EXPECT_NE(output.find("Summary: 0 failures\n"), std::string::npos) << output;
  // Steps that do nothing are reported, too.
  const std::pair<const char *, int> steps[] = {{"\nSetting up '", 32}, {"\nTearing down '", 16}};
  for (auto [text, expected] : steps) {
    int count = 0;
    for (size_t at = 0; (at = output.find(text, at)) != output.npos; ++at) ++count;
    EXPECT_EQ(count, 2 * expected) << text;  // announced, then confirmed
  }
  session.type("x");
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
}

TEST(SelfTest, RunsOnlyTheSelectedUnits) {
  Session session = Session::booted();
  std::string list = run(session, "list");
  EXPECT_NE(list.find("\nAvailable tests:\n'block image transfer' - on request\n'block device'\n"), std::string::npos)
      << list;
  // The heading accounts for two newlines, one before and one after it. The others end one line
  // per unit.
  EXPECT_EQ(std::ranges::count(list, '\n'), 41 + 2) << list;
  EXPECT_NE(run(session, "blkdev").find("\nTest 'blkdev' not found\n\nAvailable tests:\n"), std::string::npos);

  // Units clean up after themselves: they leave no disk whose memory was freed, no watchdog, and no other date.
  session.run_ok("date 0102030426");
  // The block device unit runs twice, since the second run would stumble over a disk that the
  // first one left behind.
  for (const char *unit : {"block device", "watchdog timer", "real time clock", "esrt", "block device"})
    EXPECT_NE(run(session, unit).find("\nSummary: 0 failures\n"), std::string::npos) << unit;
  EXPECT_NE(session.run_command("ls efiloader 0:1").find("Bad device"), std::string::npos);
  EXPECT_NE(session.run_command("date").find("2026-01-02"), std::string::npos);
  // Longer than the five minutes that UEFI's watchdog usually has. If a unit had left it running,
  // the board would restart and the echo below would not be answered as expected.
  session.run_for(400 * kSecond);
  EXPECT_EQ(session.run_command("echo alive"), "alive\n");

  // This unit ends by waiting for a key, not at the prompt, so run() can't be used and it has to
  // come last in this session.
  session.type("setenv efi_selftest crc32; bootefi selftest\n");
  session.expect("Executing 'crc32' succeeded");
  session.expect("Press any key...");
}

TEST(SelfTest, InteractiveAndCrashingUnitsWork) {
  Session session = Session::booted();
  session.type("setenv efi_selftest 'text input'; bootefi selftest\n");
  session.expect("To terminate type 'x'");
  session.type("\t");
  session.expect("Unicode char 9 (TAB), scan code 0 (Null)");
  // Terminals differ in what they send, so some keys have several sequences, such as the two for
  // Home. "\33[1;5C" is Right with Ctrl held, which must still be recognized as Right.
  constexpr struct {
    const char *sequence, *name;
  } keys[] = {{"\33[A", "1 (Up)"},          {"\33[H", "5 (Home)"},    {"\33[1~", "5 (Home)"},
              {"\33OF", "6 (End)"},         {"\33[2~", "7 (Insert)"}, {"\33[3~", "8 (Delete)"},
              {"\33[6~", "10 (Page Down)"}, {"\33OP", "11 (FN 1)"},   {"\33[15~", "15 (FN 5)"},
              {"\33[17~", "16 (FN 6)"},     {"\33[20~", "19 (FN 9)"}, {"\33[24~", "22 (FN 12)"},
              {"\33[1;5C", "3 (Right)"},    {"\33", "23 (Escape)"}};
  for (const auto &key : keys) {
    // The report is awaited before the next key is sent. Otherwise the lone Escape at the end of
    // the table could be joined with what follows and read as the start of a sequence.
    session.type(key.sequence);
    session.expect("Unicode char 0 (Null), scan code " + std::string{key.name});
  }
  session.type("x");
  session.expect("Unicode char 120 ('x')");
  session.expect(Session::kPrompt);

  session.type("setenv efi_selftest 'extended text input'; bootefi selftest\n");
  session.expect("To terminate type 'CTRL+x'");
  // 0x18 is Ctrl+X.
  session.type("\x18");
  session.expect("scan code 0 (CTRL+Null)");
  session.expect("Summary: 0 failures");
  session.expect(Session::kPrompt);

  session.type("setenv efi_selftest exception; bootefi selftest\n");
  session.expect("EFI application triggers exception.");
  session.expect("Synchronous Abort");
  std::string images = session.read_until("bug.efi'");  // the self-test itself isn't listed, since it has no image
  // The first and the last match are at the same place if only one image is listed.
  EXPECT_EQ(images.find("UEFI image"), images.rfind("UEFI image")) << images;
}

TEST(SelfTest, TheWatchdogRestartsTheBoard) {
  Session session = Session::booted();
  session.type("setenv efi_selftest 'watchdog reboot'; bootefi selftest\n");
  // Nothing is typed after the start, so the restart has to come from the watchdog.
  session.expect("EFI: Watchdog timeout");
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
}

// The unit draws a submarine and asks the user to check that it has three port holes. It makes the third one by copying
// another on the screen, and reads it back into the bitmap.
TEST(SelfTest, BlockTransfersDrawTheExpectedPicture) {
  Session session = Session::booted();
  session.type("setenv efi_selftest 'block image transfer'; bootefi selftest\n");
  session.expect("Press any key to continue");
  session.run_for(kSecond / 2);  // it sails off
  const auto [picture, dark_because] = session.board().display.look();
  // A dark display would make the search below meaningless, so the test stops here and shows the
  // reason.
  ASSERT_EQ(dark_because, "");
  std::vector<unsigned> holes;
  bool yellow = false;
  // Goes along row 129 and notes where yellow begins. std::exchange stores whether this pixel is
  // yellow and returns the same for the previous pixel, so a hole that covers columns 100 to 107
  // is counted once, as 100.
  for (unsigned x = 0; x < picture.width; ++x) {
    const auto [red, green, blue] = picture.at(x, 60 + 69);
    const bool before = std::exchange(yellow, red > 200 && green > 200 && blue < 50);
    if (yellow && !before) holes.push_back(x);
  }
  // Must be an ASSERT, as the lines below index the vector.
  ASSERT_EQ(holes.size(), 3);
  EXPECT_GT(holes[0], 84);
  EXPECT_EQ(holes[1] - holes[0], 40);
  EXPECT_EQ(holes[2] - holes[1], 40);
  // The last pixel in the bottom right corner must be medium blue, without red or green.
  const auto [red, green, blue] = picture.at(picture.width - 1, picture.height - 1);
  EXPECT_TRUE(!red && !green && blue > 100 && blue < 150) << "not the colour of water";
}

// Replaces one service of the firmware by a stub that only returns a value. The unit has to notice that.
struct Lie {
  const char *unit;
  char table;      // 'B': boot services, 'R': runtime services
  int service;     // index in the table, after the header
  uint16_t value;  // what it returns
  // The unit's own message about the fault. A failure for some other reason doesn't count.
  const char *report;
};
// Positions in the table of boot services as UEFI defines it, counted in pointers of 8 bytes. The
// constants after these are for the runtime services.
constexpr int kRaiseTpl = 0, kGetMemoryMap = 4, kCheckEvent = 12, kReinstall = 14, kLocateDevicePath = 20,
              kInstallTable = 21, kStartImage = 23, kUnloadImage = 25, kExitBootServices = 26, kSetWatchdog = 29,
              kConnect = 30, kOpenInformation = 34, kProtocolsPerHandle = 35, kLocateProtocol = 37,
              kInstallSeveral = 38, kUninstallSeveral = 39, kCalculateCrc = 40, kCopyMem = 41;
constexpr int kSetTime = 1, kSetVirtualMap = 4, kGetVariable = 6, kGetNextName = 7, kReset = 10;
// A value of 0 mostly claims success for work that wasn't done. Others, such as 1, make a call
// fail that the unit needs: they lack the top bit that marks UEFI errors, but still differ from
// success. RaiseTPL returns the previous level instead, so 8 claims that the unit was started at
// TPL_CALLBACK rather than TPL_APPLICATION, which is 4.
constexpr Lie kLies[] = {
    {"event services", 'B', kCheckEvent, 0, "Signaled state was not cleared."},
    {"event groups", 'B', kCheckEvent, 0, "Signaled state not cleared"},
    {"task priority levels", 'B', kRaiseTpl, 8, "Initial TPL level was not TPL_APPLICATION"},
    {"watchdog timer", 'B', kSetWatchdog, 3, "Setting watchdog timer failed"},
    {"manage protocols", 'B', kUninstallSeveral, 0, "UninstallMultipleProtocolInterfaces did not catch error"},
    {"open protocol", 'B', kOpenInformation, 1, "OpenProtocolInformation failed"},
    {"register protocol notify", 'B', kReinstall, 0, "reinstall was not notified"},
    {"controllers", 'B', kConnect, 0, "Number of children 0 != 4"},
    {"load image from file", 'B', kStartImage, 0, "Wrong return value from application"},
    {"load file protocol", 'B', kUnloadImage, 1, "Failed to unload image"},
    {"loaded image", 'B', kProtocolsPerHandle, 0, "ProtocolsPerHandle returned no protocol"},
    {"start image return", 'B', kStartImage, 0, "Wrong return value from application"},
    {"start image exit", 'B', kStartImage, 3, "Wrong return value from application"},
    {"memory", 'B', kGetMemoryMap, 0, "GetMemoryMap did not return EFI_BUFFER_TOO_SMALL"},
    {"mem", 'B', kCopyMem, 0, "CopyMem forward copy failed: abcdefghijklmnop"},
    {"configuration tables", 'B', kInstallTable, 0, "Failed to detect missing table"},
    {"device path", 'B', kLocateDevicePath, 0, "LocateDevicePath returned wrong handle"},
    {"device path utilities protocol", 'B', kLocateProtocol, 1, "Device path utilities protocol is not available."},
    {"unicode collation", 'B', kLocateProtocol, 1, "Unicode collation protocol is not available."},
    {"HII database protocols", 'B', kLocateProtocol, 1, "HII database protocol is not available."},
    {"random number generator", 'B', kLocateProtocol, 1, "Random number generator protocol not available"},
    {"simple network protocol", 'B', kLocateProtocol, 1, "Failed to locate simple network protocol"},
    {"block device", 'B', kConnect, 0, "Partition handle not found"},
    {"variables", 'R', kGetVariable, 0, "GetVariable returned wrong value"},
    {"variables", 'R', kGetNextName, 14, "GetNextVariableName missing parameter check"},
    {"real time clock", 'R', kSetTime, 0, "Could not set real time clock"},
    {"esrt", 'B', kInstallSeveral, 0, "ESRT mismatch in new entry count (0), expected (255)."},
    {"crc32", 'B', kCalculateCrc, 0, "Incorrect CRC32"},
    {"ExitBootServices", 'B', kExitBootServices, 0, "Incorrect event count 0"},
    {"virtual address map", 'R', kSetVirtualMap, 0, "EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE triggered 0 times"},
    {"reset system", 'R', kReset, 0, "Reset failed."},
};

// Returns the address of a table of services in the board's memory.
uint64_t find_table(Session &session, char kind) {
  // UEFI tables begin with a signature of eight characters, so the place where it is found is also
  // the start of the table. The firmware must have set up the table before the search.
  const std::string signature = kind == 'B' ? "BOOTSERV" : "RUNTSERV";
  const uint64_t start = 0x80000000, size = 1 << 30;
  // Copies 1 GiB of the board's memory. The view below points into this copy, which therefore has
  // to live until the search is done.
  auto memory = session.memory(start, size);
  std::string_view text{reinterpret_cast<const char *>(memory.data()), memory.size()};
  // The relocated loader's table is the one with the highest address.
  return start + text.rfind(signature);
}

TEST(SelfTest, UnitsDetectFaultyServices) {
  constexpr uint64_t stub = 0x90000000;
  // Each lie needs a newly booted board, because the changed table stays in memory and would
  // disturb the next unit.
  for (const Lie &lie : kLies) {
    SCOPED_TRACE(std::string{lie.unit} + ": " + lie.report);
    Session session = Session::booted();
    session.run_ok("setenv efi_selftest list; bootefi selftest");  // brings UEFI up
    // mov x0, #value; ret
    const uint32_t code[] = {0xd2800000 | uint32_t(lie.value) << 5, 0xd65f03c0};
    // The value goes into bits 5 to 20 of the first instruction: 8 gives 0xd2800100.
    session.write_memory(stub, std::as_bytes(std::span{code}));
    // Replaces one pointer in the table by the stub's address. The header takes 24 bytes, so
    // CopyMem, number 41, is at 24 + 8 * 41 = 352.
    session.write_memory(find_table(session, lie.table) + 24 + 8 * lie.service, std::as_bytes(std::span{&stub, 1}));
    session.type("setenv efi_selftest '" + std::string{lie.unit} + "'; bootefi selftest\n");
    // Stops at the summary, as a unit with a broken service may not get back to the prompt. The
    // number of failures comes before this word, so it is part of the output and can be checked
    // below.
    std::string output = plain(session.read_until(" failures"));
    EXPECT_NE(output.find(lie.report), std::string::npos) << output;
    EXPECT_EQ(output.find("Summary: 0 "), std::string::npos) << output;
  }
}

}  // namespace
}  // namespace tarn
