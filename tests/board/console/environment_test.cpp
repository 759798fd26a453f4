// The commands that change, store and transfer the environment.
#include "tests/board/session.h"

namespace tarn {

namespace {

// Changes variables through the console of a simulated board, then reads them back with printenv,
// echo or test. Exported environments pass through the board's memory at 0x90000000, where the
// tests damage or replace them before importing. The steps within a test build on each other:
// later ones rely on variables and memory left by earlier ones. Sizes and addresses in the
// commands are hexadecimal.
TEST(EnvironmentTest, VariablesAreSetShownAndDeleted) {
  Session session = Session::booted();
  session.run_ok("setenv words one two  three");
  EXPECT_EQ(session.run_command("printenv words absent"), "words=one two three\n## Error: \"absent\" not defined\n");
  session.run_ok("setenv words");
  // Deleting an absent variable with setenv succeeds, whereas env delete reports it with status 1.
  session.run_ok("setenv words");
  EXPECT_EQ(session.run_command("env delete words; echo $?"), "1\n");
  EXPECT_EQ(session.run_command("setenv \"\" x"), "## Error inserting \"\" variable, errno=22\n");
  EXPECT_TRUE(session.run_command("setenv -f").starts_with("setenv - set environment variables\n"));
  EXPECT_TRUE(session.run_command("env ex words").starts_with("env - ")) << "ambiguous: export or exists";
  EXPECT_EQ(session.run_command("env info -d -q; echo $?"), "0\n");
}

TEST(EnvironmentTest, EditingKeepsLongValuesWhole) {
  Session session = Session::booted();
  session.run_ok("setenv part 0123456789abcdef0123456789abcdef0123456789abcdef0123456789abcdef");
  session.run_ok("setenv long $part $part $part $part $part $part $part $part");
  // Eight parts of 64 characters and seven spaces make 519, and doubling them with a space gives
  // 1039, too long for the editor.
  session.run_ok("setenv long \"$long $long\"");
  EXPECT_EQ(session.run_command("editenv long"), "## Error: value of \"long\" is too long to edit\n");
  session.type("editenv part\r");
  session.expect("edit: ");
  // The line editor starts with the old value; \x15 is Ctrl-U, which clears it before the new
  // text.
  session.type("\x15new\r");
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.run_command("echo $part"), "new\n");
}

TEST(EnvironmentTest, ExportAndImport) {
  Session session = Session::booted();
  session.run_ok("setenv a 1; setenv b 2");
  session.run_ok("env export -c -s 2000 90000000");
  EXPECT_EQ(session.run_command("echo $filesize"), "2000\n");
  session.run_ok("setenv a; setenv b 3");
  // Naming a restricts the import to it, so b keeps 3 although the exported area says 2.
  session.run_ok("env import -c 90000000 2000 a");
  EXPECT_EQ(session.run_command("printenv a b"), "a=1\nb=3\n");
  // One changed byte inside the 0x2000 bytes is enough to break the checksum.
  session.run_ok("mw.b 90000100 0");
  EXPECT_EQ(session.run_command("env import -c 90000000 2000"), "## Error: bad CRC, import failed\n");

  EXPECT_EQ(session.run_command("env export -c -s 4 90000000"), "## Error: Invalid size 0x4\n");
  // The fill covers twice the 0x100 bytes allowed below, so a write past the limit would replace a
  // 0x55.
  session.run_ok("mw.b 90000000 55 200");
  for (auto [format, room] : {std::pair{"-c", "251"}, {"-b", "256"}, {"-t", "256"}})
    EXPECT_TRUE(session.run_command(std::string("env export ") + format + " -s 100 90000000")
                    .starts_with(std::string("Env export buffer too small: ") + room + ", "));
  EXPECT_EQ(session.word(0x90000100), 0x55555555u) << "written past the end of the area";

  // The text is "b=3", a newline and the closing zero: 5 bytes.
  session.run_ok("env export -t 90000000 b");
  EXPECT_EQ(session.run_command("env import -t 90000000"), "## Info: input data size = 5 = 0x5\n");

  // Some editors add carriage returns and a byte order mark.
  session.write_memory(0x90000000, "\xef\xbb\xbfx=5\r\ny=6\r\n");
  // Size d is 13: three bytes of byte order mark and two lines of five.
  session.run_ok("env import -t 90000000 d; test \"$x/$y\" = 5/6");

  // Zero bytes also separate variables.
  session.run_ok("setenv x 7; env export -b 90000000 x y; setenv x; setenv y; env import 90000000 8");
  // The 8 bytes are "x=7" and "y=6", each with its zero. Both variables were deleted before the
  // import, so the values can't be leftovers.
  session.run_ok("test \"$x/$y\" = 7/6");
}

}  // namespace

}  // namespace tarn
