/*
 * Checks how text and numbers are formatted, cut to a buffer, dumped as hex and parsed back.
 * Common conversions are compared with the host's C library, and the project's own ones with fixed
 * strings. The helper formatted() returns what snprintf() stores, while printed() captures what an
 * action writes to the console. A test conversion, %pZ, gets its text from a callback that can be
 * told to run out of memory, so has_memory must be set before it is used.
 */
#include "common/text/format.h"

#include <climits>
#include <cstdio>

#include <gtest/gtest.h>

#include "common/text/bounded_text.h"
#include "common/text/net_address.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

char16_t described[] = u"a thing";
// When false, describe() returns null, which snprintf() must report as -ENOMEM.
bool has_memory;
char16_t *describe(void *) { return has_memory ? described : nullptr; }
// Checks that the formatter hands back the very pointer it got from describe().
void release(char16_t *text) { EXPECT_EQ(text, described); }
POINTER_FORMAT(test) = {'Z', describe, release};

template <class... Argument>
std::string formatted(const char *format, Argument... arguments) {
  char text[256];
  int length = tarn::snprintf(text, sizeof text, runtime_format(format), arguments...);
  // Holds only for results shorter than the buffer, because snprintf() returns the full length
  // even when it cuts the text.
  EXPECT_EQ(size_t(length), strlen(text)) << format;
  return text;
}

template <class Action>
std::string printed(Action action) {
  console_output.clear();
  action();
  return console_output;
}

// Where the C library has the same conversion, the results must be equal.
TEST(Format, NumbersAsTheCLibraryPrintsThem) {
  char theirs[256];
  for (const char *format :
       {"%d",  "%i",   "%5d|", "%-5d|",  "%05d",    "%+d", "% d", "%u", "%x",   "%X",    "%o",
        "%8x", "%08X", "%.4d", "%8.4d|", "%-8.4x|", "%hd", "%hu", "%c", "%3c|", "%-3c|", "100%%"}) {
    for (int value : {0, 1, -1, 65, 12345, -70000, INT_MAX, INT_MIN}) {
      ::snprintf(theirs, sizeof theirs, format, value);
      // As characters, the numbers would include a zero byte, which ends the string early. A plain
      // letter takes their place for both sides.
      if (strchr(format, 'c')) value = 'q', ::snprintf(theirs, sizeof theirs, format, value);
      EXPECT_EQ(formatted(format, value), theirs) << format;
    }
  }
  for (const char *format : {"%ld", "%lu", "%lx", "%#lx", "%llu", "%zu", "%20ld", "%-20ld|", "%020ld", "%lo"}) {
    // 4294967296 is 2^32, so a conversion that kept just 32 bits would print 0.
    for (long value : {1l, -1l, 100000l, 99999l, 4294967296l, LONG_MAX, LONG_MIN}) {
      ::snprintf(theirs, sizeof theirs, format, value);
      EXPECT_EQ(formatted(format, value), theirs) << format;
    }
  }
}

TEST(Format, OwnConversions) {
  const u8 mac[] = {0x00, 0x11, 0x22, 0xaa, 0xbb, 0xcc};
  // The first three fields of a GUID are stored with the low byte first: 28 73 2a c1 becomes
  // c12a7328 with %pUl. %pUB prints the bytes in the order they are stored.
  const u8 uuid[] = {0x28, 0x73, 0x2a, 0xc1, 0x1f, 0xf8, 0xd2, 0x11, 0xba, 0x4b, 0x00, 0xa0, 0xc9, 0x3e, 0xc9, 0x3b};
  in_addr ip = string_to_ip("192.168.1.10");
  phys_addr_t address = 0x89800000;
  EXPECT_EQ(formatted("%pM:%pm", mac, mac), "00:11:22:aa:bb:cc:001122aabbcc");
  EXPECT_EQ(formatted("%pI4.%20pi4", &ip, &ip), "192.168.1.10.        192.168.1.10");
  EXPECT_EQ(formatted("%pUl", uuid), "c12a7328-f81f-11d2-ba4b-00a0c93ec93b");
  EXPECT_EQ(formatted("%pUB", uuid), "28732AC1-1FF8-D211-BA4B-00A0C93EC93B");
  EXPECT_EQ(formatted("%pUs", uuid), "system");
  // %pa takes a pointer to the address, not the address itself.
  EXPECT_EQ(formatted("%pa", &address), "0x0000000089800000");
  EXPECT_EQ(formatted("%p", nullptr), "0000000000000000");
  EXPECT_EQ(formatted("%pabc:", nullptr), "<NULL>:") << "letters after %p are part of the conversion";
  EXPECT_EQ(formatted("%8p", reinterpret_cast<void *>(0xabc)), "     abc");
  EXPECT_EQ(formatted("%dE", -ENOENT), "-2: No such file or directory");
  // Numbers without a message still print. INT_MIN is the hard case, as its negation does not fit
  // in an int.
  EXPECT_EQ(formatted("%dE %dE", -41, INT_MIN), "-41: Unknown error -2147483648: Unknown error");
  // Width and precision count characters, not bytes: "é" takes two bytes in UTF-8 but still gets
  // four spaces in a field of 5. The emoji is a surrogate pair in UTF-16 and must come out as one
  // character.
  EXPECT_EQ(formatted("%ls|%5ls|%.1ls", u"\u20ac\U0001f600", u"\u00e9", u"\u00e9x"), "€😀|    é|é");
  EXPECT_EQ(formatted("%s %ls %pM %pZ", nullptr, nullptr, nullptr, nullptr), "<NULL> <NULL> <NULL> <NULL>");
  EXPECT_EQ(formatted("%5.2s|%-3s|", "abc", "x"), "   ab|x  |");
  // The C library would print "    -005" here, so this case can't be part of the comparison above.
  EXPECT_EQ(formatted("%08.3d", -5), "-0000005") << "a precision does not cancel zero padding";
  // A negative width argument means left alignment: -4 prints 7 and three spaces.
  EXPECT_EQ(formatted("%*d %-*d|%.*s", -4, 7, 3, 8, 1, "yz"), "7    8  |y");
  // Unknown conversions are printed without their width, and a lone percent sign at the end stays.
  EXPECT_EQ(formatted("%y %5q %"), "%y %q %");
}

TEST(Format, CutsAtTheBuffersEnd) {
  char text[4];
  // vscnprintf() needs a va_list, hence the variadic lambda. It returns the number of characters
  // stored, where snprintf() returns the number needed.
  auto stored = [](char *buffer, size_t size, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int length = vscnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
  };
  EXPECT_EQ(tarn::snprintf(text, sizeof text, "%s", "hello"), 5);
  EXPECT_STREQ(text, "hel");
  EXPECT_EQ(stored(text, sizeof text, "%s", "hello"), 3);
  EXPECT_EQ(stored(text, 0, "%s", "hello"), 0);
  // With a size of 0 nothing is written, so a null buffer may be used to measure a text.
  EXPECT_EQ(tarn::snprintf(nullptr, 0, "%100d", 1), 100);
  // Removes the zeros of the earlier results, so that a missing terminator would show.
  memset(text, 'x', sizeof text);
  // The euro sign takes three bytes, and only two are left after "a" and the terminator. It is
  // dropped as a whole, but still counts in the result of 4.
  EXPECT_EQ(tarn::snprintf(text, sizeof text, "a%ls", u"\u20ac"), 4);
  EXPECT_STREQ(text, "a") << "characters must not be cut in half";
  has_memory = true;
  EXPECT_EQ(formatted("<%pZ>", text), "<a thing>");
  has_memory = false;
  // A failed conversion also discards the "a" that came before it.
  EXPECT_EQ(tarn::snprintf(text, sizeof text, "a%pZ", text), -ENOMEM);
  EXPECT_STREQ(text, "");
  EXPECT_EQ(stored(text, sizeof text, "a%pZ", text), 0);
  std::string long_text(2000, 'z');
  // Console output has a length limit too, and printf() returns what was printed, not the 2000
  // characters requested.
  EXPECT_EQ(printed([&] { EXPECT_EQ(tarn::printf("%s", long_text.c_str()), 1043); }).size(), 1043u);
}

TEST(Format, GrowingTextIsCutBetweenCharacters) {
  const std::string text = "a\u00e4\u20ac\U0001f600z";  // of 1, 2, 3, 4 and 1 bytes
  // The bytes stored for each amount of room. With room for 2, "a" fits but the two bytes of "ä"
  // would end at 3, so 1 byte is stored.
  const size_t whole[] = {0, 1, 1, 3, 3, 3, 6, 6, 6, 6, 10, 11};
  for (size_t room = 0; room < std::size(whole); ++room) {
    char buffer[16];
    // One byte more than the room, for the terminating zero.
    BoundedText cut{{buffer, room + 1}};
    cut.add("%s", text.c_str());
    EXPECT_EQ(cut.view(), text.substr(0, whole[room]));
    EXPECT_EQ(cut.is_cut(), room < text.size());
    // With room for 2 there is still a free byte after "a", so the mark would fit if a cut did not
    // end the text for good.
    cut.add("!");
    EXPECT_EQ(buffer, text.substr(0, whole[room])) << "nothing may be added after a cut";
  }
}

TEST(Format, SizesAndGroupedNumbers) {
  struct {
    u64 size;
    const char *text;
  } sizes[] = {{0, "0 Bytes"},     {1023, "1023 Bytes"}, {1536, "1.5 KiB"},     {1073741823, "1 GiB"},
               {1 << 20, "1 MiB"}, {~0ull, "16 EiB"},    {5ull << 30, "5 GiB"}, {1048575, "1 MiB"}};
  // Rounding can reach the next unit: 1048575 bytes would be 1024 KiB to one decimal and must be
  // shown as 1 MiB. For ~0 the rounding must not overflow.
  for (auto [size, text] : sizes) EXPECT_EQ(printed([&] { print_size(size, ";"); }), std::string(text) + ";");
  // The width counts digits, and the separators are added to it: 9 digits and two commas make 11
  // columns.
  EXPECT_EQ(printed([] { print_grouped_ull(1234567, 9); }), "  1,234,567");
  EXPECT_EQ(printed([] { print_grouped_ull(0, 9); }), "          0");
  EXPECT_EQ(printed([] { print_grouped_ull(1234567890, 9); }), "  1,234,567,890") << "longer than its field";
  EXPECT_EQ(printed([] { print_grouped_ull(~0ull, 9); }), " 18,446,744,073,709,551,615");
}

TEST(Format, Banner) {
  char text[80];
  std::string banner = display_options_get_banner(true, text, sizeof text);
  EXPECT_EQ(banner.substr(0, 9), "\n\nQ-Tarn ");
  EXPECT_EQ(banner.substr(banner.size() - 9), " +0000)\n\n");
  // Ten bytes hold nine characters and the terminator. The version is cut, but both line ends are
  // kept.
  EXPECT_STREQ(display_options_get_banner(false, text, 10), "Q-Tarn \n\n");
}

TEST(HexDump, Lines) {
  alignas(8) const u8 data[24] = "0123456789abcdef\x01\xff";
  // Units are read as little-endian numbers, so the bytes 30 31 32 33 appear as 33323130. Five
  // units are 20 bytes, which leaves one unit for the second line.
  EXPECT_EQ(printed([&] { print_buffer(0x80000000, data, 4, 5, 0); }),
            "80000000: 33323130 37363534 62613938 66656463  0123456789abcdef\n"
            "80000010: 0000ff01                             ....\n");
  // Just enough for an address of 8 digits: 10 characters with the colon and space, 47 of hex, 2
  // spaces, 16 of text and the terminator. The address below has 10 digits, so two characters of
  // text are lost.
  char line[76];
  EXPECT_EQ(hexdump_line(0x17fffffff0, data, 1, 16, 16, line, sizeof line), 16);
  EXPECT_TRUE(std::string_view{line}.starts_with("17fffffff0: 30 31")) << line;
  EXPECT_EQ(strlen(line), sizeof line - 1) << "a longer address shortens the text, and must not overflow the buffer";
  EXPECT_EQ(hexdump_line(0, data, 1, 16, 16, line, sizeof line - 1), -ENOSPC);
  EXPECT_EQ(printed([&] { print_hex_dump("> ", DUMP_PREFIX_OFFSET, 16, 2, data, 18, true); }),
            "> 00000000: 3130 3332 3534 3736 3938 6261 6463 6665  0123456789abcdef\n"
            "> 00000010: ff01                                     ..\n");
  char small[8];
  // The result is the length needed, 11 for four bytes, although only seven characters fit.
  EXPECT_EQ(hex_dump_to_buffer(data, 4, 16, 1, small, sizeof small, false), 11);
  EXPECT_STREQ(small, "30 31 3");
  EXPECT_EQ(hex_dump_to_buffer(data, 0, 16, 1, small, sizeof small, true), 0);
  // This is Ctrl-C. The dump must stop after the line it has printed and leave the rest.
  console_input = "\3";
  EXPECT_EQ(printed([&] { EXPECT_EQ(print_buffer(0, data, 1, 18, 4), -EINTR); }), "00000000: 30 31 32 33  0123\n");
}

TEST(Numbers, BaseRules) {
  struct {
    const char *text;
    uint base;
    ulong value;
    // A 0x prefix wins even over base 10. With base 0, a leading 0 means octal, so "09" ends
    // before the 9.
    const char *rest;
  } cases[] = {{"0x1g", 10, 1, "g"},
               {"010", 0, 8, ""},
               {"09", 0, 0, "9"},
               {"12ab", 10, 12, "ab"},
               {"DeadBeef", 16, 0xdeadbeef, ""},
               {"0X10", 0, 16, ""},
               {" 1", 0, 0, " 1"},
               {"", 0, 0, ""}};
  for (auto &c : cases) {
    char *end;
    EXPECT_EQ(simple_strtoul(c.text, &end, c.base), c.value) << c.text;
    EXPECT_STREQ(end, c.rest);
  }
  EXPECT_EQ(simple_strtol("-0x10", nullptr, 10), -16);
  // The suffix multiplies by a power of 1024 and is consumed together with "B" or "iB": 0x800K is
  // 2048 * 1024.
  for (const char *text : {"2MiB", "2m", "2MB", "0x800K"}) {
    char *end;
    EXPECT_EQ(ustrtoul(text, &end, 0), 2097152u) << text;
    EXPECT_EQ(*end, 0);
  }
}

TEST(Numbers, StrictParsingRejectsTrailingCharacters) {
  ulong value;
  for (const char *text : {"42", "42\n", "42\r", "42\r\n"}) {  // one line end is ignored
    EXPECT_EQ(strict_strtoul(text, 10, &value), 0);
    EXPECT_EQ(value, 42u);
  }
  // The last number is 2^64, one more than a ulong can hold. Each failure must also set the value
  // to 0, not leave the 42 from above.
  for (const char *text : {"", "\n", "\r", "0x", "4 2", "4\r2", "42\n\n", "x", "18446744073709551616"}) {
    EXPECT_EQ(strict_strtoul(text, 10, &value), -EINVAL) << text;
    EXPECT_EQ(value, 0u);
  }
  EXPECT_EQ(strict_strtoul("1f", 16, &value), 0);
  EXPECT_EQ(value, 0x1fu);
  EXPECT_EQ(strict_strtoul("1g", 16, &value), -EINVAL);
}

TEST(Numbers, TrailingNumber) {
  struct {
    const char *text;
    long number;
  } cases[] = {{"abc", -1}, {"a1b2", 2}, {"eth12", 12}, {"mmc0", 0}, {"12", -1}, {"7", -1}, {"", -1}};
  for (auto [text, number] : cases) EXPECT_EQ(trailing_strtol(text), number) << text;
  const char *name = "serial12345", *digits;
  // The end is name + 8, so only "serial12" is looked at and the digits after it are ignored.
  EXPECT_EQ(trailing_strtoln_end(name, name + 8, &digits), 12);
  EXPECT_EQ(digits, name + 6);
}

TEST(Lists, SplitAtEverySpace) {
  // Two spaces in a row enclose an empty string. Empty text, however, gives a list with nothing
  // but the final null.
  const char **list = str_to_list("a  b");
  EXPECT_STREQ(list[0], "a");
  EXPECT_STREQ(list[1], "");
  EXPECT_STREQ(list[2], "b");
  EXPECT_EQ(list[3], nullptr);
  str_free_list(list);
  list = str_to_list("");
  EXPECT_EQ(list[0], nullptr);
  str_free_list(list);
}

}  // namespace
}  // namespace tarn
