// Tests the line editor as a terminal sees it: its output is converted to the line that a screen would show.
#include <random>

#include <gtest/gtest.h>

#include "arch/global_data.h"
#include "common/time/cyclic.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "shell/cli.h"
#include "shell/command.h"
#include "shell/menu.h"
#include "storage/environment/environment.h"

namespace tarn {
namespace {

constexpr char kPrompt[] = "edit> ";

// Models a single screen line. Printing never inserts: a character replaces the one under the
// cursor, as on a real terminal, so the editor must redraw whatever it shifts.
struct Screen {
  std::string line;
  size_t cursor = 0;
  int bells = 0;

  void show(const std::string &output) {
    for (char c : output) {
      if (c == '\a') {
        ++bells;
      } else if (c == '\b') {
        ASSERT_GT(cursor, 0u);
        --cursor;
      } else if (c == '\n') {
        line.clear();
        cursor = 0;
      } else {
        if (cursor == line.size()) line += ' ';
        line[cursor++] = c;
      }
    }
  }
  // Erased characters remain as spaces, so spaces at the end can't be told from nothing and are
  // cut. For a blank line, npos + 1 is 0 and the result is empty.
  std::string text() const { return line.substr(0, line.find_last_not_of(' ') + 1); }
};

constexpr cmd_tbl kGroup[] = {{"first", 2}, {"second", 2}};

int do_group(const cmd_tbl *, int, int, char *const[]) { return 0; }

COMMAND(test_group) = {"group", 16, cmd_always_repeatable, do_group, "", "", complete_subcommand<kGroup>};

class LineEditor : public testing::Test {
 protected:
  LineEditor() {
    // This flag selects the full editor. Without it, cli_readline() uses a simpler reader, which
    // ReaderBeforeRelocation tests.
    gd->flags = GD_FLG_RELOC;
    env_set_default(nullptr, 0);
  }

  // Types the keys and Enter. Returns the line that was read; `screen` shows the state before Enter.
  std::string edit(const std::string &keys, const char *prompt = kPrompt) {
    console_output.clear();
    console_input = keys + "\r";
    length = cli_readline(prompt);
    std::string output = console_output;
    // The newline that Enter prints would make show() clear the line.
    if (output.ends_with('\n')) output.pop_back();
    screen = {};
    screen.show(output);
    return console_buffer;
  }

  Screen screen;
  int length;
};

TEST_F(LineEditor, Keys) {
  // Ctrl-O switches between inserting and overwriting: at the start of abcd, xy replaces ab, and
  // after the next Ctrl-O z is inserted, which gives xyzcd. Complete sequences of unsupported keys
  // vanish, as do reports of the terminal's size, but a sequence that isn't recognized stays in
  // the line.
  struct {
    const char *keys;
    const char *line;
    int bells = 0;
  } cases[] = {
      {"abc\x1b[D\x1b[Dx", "axbc"},
      {"abc\x1b[Hx\x1b[Fy", "xabcy"},
      {"abc\x1bOHx\x1bOFy", "xabcy"},
      {"abc\x1b[1~x\x1b[4~y", "xabcy"},
      {"abc\x1b[D\x1b[3~", "ab"},
      {"abc\x01\x04\x04\x04\x04", ""},
      {"abc\x02\x7f", "ac"},
      {"abc\x08\x08\x08\x08x", "x"},
      {"abc\x02\x02\x0b", "a"},
      {"abc\x15x", "x"},
      {"abc\x18x", "x"},
      {"abcd\x01\x0fxy\x0fz", "xyzcd"},
      {"ab\x0f"
       "cd",
       "abcd"},
      {"\x1b[200~pasted\x1b[201~", "pasted"},
      {"a\x1b[5~\x1b[2~\x1b[15~\x1b[3;5~\x1bOPb", "ab"},  // Page Up, Insert, F5, Ctrl-Delete, F1
      {"abc\x1b[1;5D\x1b[1;2Dx\x1b[1;5Hy", "yaxbc"},
      {"a\x1bOM", "a"},
      {"a\x1bxb", "a\x1bxb"},
      {"a\x1b[9xb", "a\x1b[9xb"},
      {"a\x1b[24;80Rb", "ab"},
      {"a\x1b[9999;9999Rb", "ab"},
      {"a\x1b[24;80xb", "a\x1b[24;80xb"},
      {"a\x1b[123456789012345xb", "a\x1b[123456789012345xb"},
      {"a\x1b[123456789;xb", "a\x1b[123456789;xb"},
      {"ab\x02\t", "ab", 1},
  };
  for (const auto &c : cases) {
    EXPECT_EQ(edit(c.keys), c.line) << c.keys;
    EXPECT_EQ(screen.bells, c.bells) << c.keys;
    EXPECT_EQ(length, int(strlen(c.line)));
  }
}

TEST_F(LineEditor, TheScreenShowsTheLine) {
  std::mt19937 random{7};
  const std::string keys[] = {"a",      "b",      "xyz",  " ",    "\x01", "\x02",    "\x04", "\x05",
                              "\x06",   "\x08",   "\x0b", "\x0f", "\x0e", "\x10",    "\x15", "\x1b[D",
                              "\x1b[C", "\x1b[A", "\x7f", "\t",   "c",    "\x1b[3~", "word"};
  for (int round = 0; round < 300; ++round) {
    std::string typed;
    for (int i = 0; i < 60; ++i) typed += keys[random() % std::size(keys)];
    std::string line = edit(typed);
    std::string expected = kPrompt + line;
    // The prompt itself ends in a space, so an empty line is expected to show as "edit>".
    expected.erase(expected.find_last_not_of(' ') + 1);
    ASSERT_EQ(screen.text(), expected) << testing::PrintToString(typed);
  }
}

TEST_F(LineEditor, History) {
  for (int i = 0; i <= 20; ++i) edit("line " + std::to_string(i));
  // Neither this line nor the empty one is kept, as the recalls below show.
  edit("!secret");
  edit("");
  const std::string up = "\x1b[A", down = "\x1b[B";
  EXPECT_EQ(edit(up + down + "x"), "x");
  EXPECT_EQ(edit(up + up), "line 20");  // the line before "x"
  std::string all;
  for (int i = 0; i < 25; ++i) all += up;
  EXPECT_EQ(edit(all), "line 3");  // the twentieth line back
  EXPECT_EQ(screen.bells, 5);
  edit(down);
  EXPECT_EQ(screen.bells, 1);
}

TEST_F(LineEditor, LongLinesCtrlCAndTimeouts) {
  // The line holds 1024 characters, and each of the other six rings the bell.
  EXPECT_EQ(edit(std::string(1030, 'a')), std::string(1024, 'a'));
  EXPECT_EQ(screen.bells, 6);
  EXPECT_EQ(edit("abc\3"), "");
  EXPECT_EQ(length, -1);

  char buffer[CLI_BUFFER_SIZE] = "old value";
  // The buffer's old text can be edited: five deletions leave "old ", and "song" makes it eight
  // characters.
  console_input = "\x7f\x7f\x7f\x7f\x7fsong\r";
  EXPECT_EQ(cli_readline_into_buffer(nullptr, buffer, 0), 8);
  EXPECT_STREQ(buffer, "old song");
  on_idle_console = [] { console_input = "\r"; };  // or a reader without a timeout would wait for ever
  // Nothing, a break on the line, and a terminal's late report of its size.
  for (const std::string &input : {std::string{}, std::string(2, '\0'), std::string{"\x1b[24;80R"}}) {
    console_input = input;
    u64 start = clock_us;
    // Input that isn't a key must not stop the timeout. The clock advances by 100 microseconds per
    // idle poll, so the three seconds pass without real waiting.
    EXPECT_EQ(cli_readline_into_buffer("", buffer, 3), -2) << input;
    EXPECT_NEAR(double(clock_us - start), 3e6, 1e4) << input;
  }
  for (const char *typed : {"x", "R", "\x1b", "\x1bx", "\x1b[A", "\x1b[5~", "x\x1b[24;80R"}) {
    console_input = typed;
    // A key press, even a lone ESC, stops the timeout. The idle hook then types Enter, so the
    // result is a length and not -2.
    EXPECT_GE(cli_readline_into_buffer("", buffer, 3), 0) << typed;
  }
}

TEST_F(LineEditor, ReaderBeforeRelocation) {
  gd->flags = 0;
  // Ctrl-W deletes the last word and Ctrl-U the line. In the last case, the first deletion takes b
  // and the second the whole tab, however many spaces it has shown.
  struct {
    const char *keys;
    const char *line;
  } cases[] = {
      {"abc\x7f\x08x", "ax"},
      {"one two\x17", "one "},
      {"one\x15two", "two"},
      {"a\tb\x7f\x7f"
       "c",
       "ac"},
  };
  for (const auto &c : cases) {
    console_output.clear();
    console_input = std::string{c.keys} + "\r";
    EXPECT_EQ(cli_readline(kPrompt), int(strlen(c.line)));
    EXPECT_STREQ(console_buffer, c.line);
    Screen now;
    now.show(console_output.substr(0, console_output.size() - 2));
    std::string shown = std::string{kPrompt} + c.line;
    EXPECT_EQ(now.text(), shown.substr(0, shown.find_last_not_of(' ') + 1)) << c.keys;
  }
}

TEST_F(LineEditor, Completion) {
  env_set("zebra_one", "1");
  env_set("zebra_two", "2");
  // A single match is completed and followed by a space. Several matches are completed as far as
  // they agree, and the bell rings: zeb becomes zebra_.
  struct {
    const char *keys;
    const char *line;
    int bells = 0;
  } cases[] = {
      {"setex\t", "setexpr "},
      {"se\t", "set", 1},
      {"zz\t", "zz", 1},
      {"echo ${zebra_o\t", "echo ${zebra_one} "},
      {"echo ${zeb\t", "echo ${zebra_", 1},
      {"run zebra_t\t", "run zebra_two "},
      {"setexpr.b\t", "setexpr.b "},
      {"group se\t", "group second "},
      {"echo a b c d e f g h i j k l m n o p q r s t\t", "echo a b c d e f g h i j k l m n o p q r s t"},
  };
  for (const auto &c : cases) {
    EXPECT_EQ(edit(c.keys, CLI_PROMPT), c.line) << c.keys;
    EXPECT_EQ(screen.bells, c.bells) << c.keys;
  }
  // All that the matches share is typed already, so they are listed, and the prompt and the line
  // are printed again.
  edit("run zebra_\t", CLI_PROMPT);
  EXPECT_NE(console_output.find("\n  zebra_one zebra_two\n" + std::string{CLI_PROMPT} + "run zebra_"),
            std::string::npos);
  edit("\t", CLI_PROMPT);
  EXPECT_NE(console_output.find(" ...\n"), std::string::npos) << "a long list of commands must be truncated";
  std::string almost_full = "run " + std::string(1008, ' ') + "zebra_o";
  EXPECT_EQ(edit(almost_full + "\t", CLI_PROMPT), almost_full);
  EXPECT_EQ(screen.bells, 1);
}

TEST_F(LineEditor, Macros) {
  env_set("x", "1");
  // The size includes the terminator: with 4, abcd is cut to abc, while ab$(x) gives ab1 and just
  // fits. Either kind of bracket closes a name, an unset variable gives nothing, and single quotes
  // or a backslash prevent the replacement.
  struct {
    const char *input;
    const char *output;
    int size = 100;
    int result = 0;
  } cases[] = {
      {"a$(x)b", "a1b"},
      {"a${x)$(unset)b", "a1b"},
      {"'a$(x)b'", "a$(x)b"},
      {"a\\$(x)\\'", "a$(x)'"},
      {"$x $", "$x $"},
      {"a\\", "", 100, -ENOSPC},
      {"$(x", "1"},
      {"abcd", "abc", 4, -ENOSPC},
      {"ab$(x)d", "ab1", 4, -ENOSPC},
      {"ab$(x)", "ab1", 4},
  };
  char output[100];
  for (const auto &c : cases) {
    EXPECT_EQ(cli_simple_process_macros(c.input, output, c.size), c.result) << c.input;
    EXPECT_STREQ(output, c.output) << c.input;
  }
  // An unset variable would give an empty text, so the error comes from the length of the name.
  // What precedes it is kept.
  std::string long_name = "ab$(" + std::string(2000, 'n') + ")";
  EXPECT_EQ(cli_simple_process_macros(long_name.c_str(), output, sizeof output), -ENOSPC);
  EXPECT_STREQ(output, "ab");
}

TEST_F(LineEditor, Menu) {
  int one = 1, two = 2;
  void *choice = nullptr;
  menu *m = menu_create("Boot what?", 3, 1, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(menu_get_choice(m, &choice), -ENOENT);
  (void)menu_item_add(m, "1", &one);
  (void)menu_item_add(m, "2", &one);
  (void)menu_item_add(m, "2", &two);
  EXPECT_EQ(menu_default_set(m, "3"), -ENOENT);
  (void)menu_default_set(m, "1");

  console_output.clear();
  console_input = "7\r2\r";
  EXPECT_EQ(menu_get_choice(m, &choice), 1);
  // Adding a second item with the key 2 has replaced the first one's data and not added a line to
  // the menu.
  EXPECT_EQ(choice, &two);
  EXPECT_EQ(console_output,
            "Boot what?\n1\n2\nEnter choice: 7\n7 not found\n"
            "Boot what?\n1\n2\nEnter choice: 2\n");
  // Enter alone selects the default. So does the timeout, if nothing was typed.
  for (const char *input : {"\r", ""}) {
    choice = nullptr;
    // Without a timeout, the empty input would keep the reader waiting, as no idle hook types
    // Enter in this test.
    m->timeout = 3;
    console_input = input;
    EXPECT_EQ(menu_get_choice(m, &choice), 1) << input;
    EXPECT_EQ(choice, &one) << input;
  }
  console_input = "1\3";
  EXPECT_EQ(menu_get_choice(m, &choice), -EINTR);
  m->timeout = 3;
  EXPECT_EQ(menu_get_choice(m, &choice), 1);
  EXPECT_EQ(choice, &one);
  menu_destroy(m);
}

TEST_F(LineEditor, MenuKeys) {
  cli_ch_state decoder;
  cli_ch_init(&decoder);
  console_input = "\x1b[A\x1b[B\r +-\x13z\x1b";
  std::vector<int> keys;
  // The z and unfinished sequences give BKEY_NONE, which is dropped. The ESC at the end counts as
  // BKEY_QUIT once nothing follows it.
  while (keys.empty() || keys.back() != BKEY_QUIT) {
    int key = bootmenu_loop(nullptr, &decoder);
    if (key != BKEY_NONE) keys.push_back(key);
  }
  EXPECT_EQ(keys, (std::vector<int>{BKEY_UP, BKEY_DOWN, BKEY_SELECT, BKEY_SPACE, BKEY_PLUS, BKEY_MINUS, BKEY_SAVE,
                                    BKEY_QUIT}));

  // The rest of a cursor key's sequence arrives while the menu waits to see whether ESC was pressed alone.
  console_input = "\x1b";
  EXPECT_EQ(bootmenu_loop(nullptr, &decoder), BKEY_NONE);
  cyclic_info *slow_line = cyclic_register([](void *) { console_input = "[A"; }, 0, "line", nullptr);
  EXPECT_EQ(bootmenu_loop(nullptr, &decoder), BKEY_NONE);
  cyclic_unregister(slow_line);
  // The decoder has kept the ESC across calls, so the two characters now complete the cursor key.
  EXPECT_EQ(bootmenu_loop(nullptr, &decoder), BKEY_UP);
}

}  // namespace
}  // namespace tarn
