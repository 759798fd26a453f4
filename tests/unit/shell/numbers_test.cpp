// Tests how commands read numbers in their operands.
#include "shell/numbers.h"

#include <gtest/gtest.h>

#include "platform.h"

namespace tarn {
namespace {

TEST(Operands, MistypedNumbersAreRefused) {
  char command[] = "command", hex[] = "0x1F", decimal[] = "12", half[] = "12g", large[] = "2147483648", empty[] = "";
  char *const words[] = {command, hex, decimal, half, large, empty};

  // The count of 3 hides the later words, so operand 3 counts as not given although the array goes
  // on, and the fallback -1 is returned.
  Numbers good{3, words};
  EXPECT_EQ(good.hex(1), 0x1fu);
  EXPECT_EQ(good.hex(2), 0x12u);
  EXPECT_EQ(good.decimal(2), 12);
  EXPECT_EQ(good.decimal(3, -1), -1) << "not given";
  console_output.clear();
  EXPECT_TRUE(good.valid() && !good.refused());
  EXPECT_EQ(console_output, "");

  char negative[] = "-1f";
  char *const distances[] = {negative, hex};
  EXPECT_EQ((Numbers{2, distances}.distance(0, 16)), -0x1f);
  EXPECT_EQ((Numbers{2, distances}.distance(1, 16)), 0x1f);

  // 12g has a character left over, 2147483648 is one more than an int holds, and the empty word
  // has no digit. Each reads as 0.
  for (int index : {3, 4, 5}) {
    Numbers bad{6, words};
    EXPECT_EQ(bad.decimal(index), 0);
    // The word at 0 is no number either, but as it is read later, it must not replace the one in
    // the message.
    bad.decimal(0);
    EXPECT_FALSE(bad.valid());
    console_output.clear();
    EXPECT_TRUE(bad.refused());
    EXPECT_EQ(console_output, std::string("'") + words[index] + "' is not a number\n")
        << "the message must show the first invalid number";
  }
}

TEST(Operands, SeveralNumbersInOne) {
  struct {
    const char *text;
    bool valid;
    u32 first, second;
  } cases[] = {{"12:34", true, 12, 34}, {"0x1f", true, 31, 0},      {"1:2\r\n", true, 1, 2}, {"3\r", true, 3, 0},
               {"", false, 0, 0},       {"0x:1", false, 0, 1},      {"1:", false, 1, 0},     {"1:2x", false, 1, 2},
               {"1\r:2", false, 1, 0},  {"4294967296", false, 0, 0}};
  for (auto &c : cases) {
    NumberParts in{c.text};
    // first has no initial value, so take() must store 0 even when it fails, as for 4294967296.
    u32 first, second = 0;
    bool valid = in.take(10, &first);
    // In 1\r:2, the \r isn't a colon, so second stays 0, and at_end() then refuses the rest.
    if (in.take(':') && !in.take(10, &second)) valid = false;
    EXPECT_EQ(valid && in.at_end(), c.valid) << c.text;
    EXPECT_EQ(first, c.first) << c.text;
    EXPECT_EQ(second, c.second) << c.text;
  }
}

}  // namespace
}  // namespace tarn
