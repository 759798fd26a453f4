// Tests the parser of flash layouts with valid and invalid files.
#include "download/vexaprog/flash_layout.h"

#include <cstdarg>
#include <cstring>
#include <string>

#include <gtest/gtest.h>

#include "common/text/format.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Global because report() is passed as a plain function and has no other place for its text.
std::string reported;

void report(const char *format, ...) {
  char text[255];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  // Keeps only the first message of a parse, so later messages cannot hide the one that names the
  // cause.
  if (reported.empty()) reported = text;
}

// Forgets the message of the previous call, so `reported` belongs to the latest parse.
int parse(std::string_view text, FlashLayout *layout) {
  reported.clear();
  std::vector<char> exact(text.begin(), text.end());  // so that the sanitizer detects reads beyond its end
  return parse_flash_layout(bytes_at(static_cast<const void *>(exact.data()), exact.size()), layout, {report});
}

TEST(FlashLayoutText, ValidLayoutsAreParsed) {
  FlashLayout layout;
  // The rows cover what the format tolerates: both kinds of line ends, remarks, empty lines,
  // repeated tabs, ids in decimal or hexadecimal, a name of the greatest length, surplus columns
  // and a last line without an end. A # only starts a remark at the beginning of a line, so
  // "#boot" is a name.
  ASSERT_EQ(parse("#Opt\tId\tName\tType\tIP\tOffset\r\n\n"
                  "P\t0x04\tfsbl1\tBinary(2)\tnand0\t0\r\n"
                  "-\t5\t#boot\tFIP\tmmc1\tboot2\n"
                  "# a remark\n"
                  "PED\t240\t\tsixteen letters.\tRawImage\tram0\t4294967296\tand more\n"
                  "DP\t0x10\tsystem\tSystem\tspi-nand3\t512",
                  &layout),
            0)
      << reported;
  // "Binary(2)" sets the number of copies to 2, while types without a number leave it at 0.
  // "boot2" selects a hardware partition and leaves the address at 0. The offset 4294967296 needs
  // more than 32 bits and must not be cut.
  const struct {
    uint option;
    int id;
    const char *name;
    vexaprog_part_type type;
    vexaprog_target target;
    int device;
    u64 address;
    int copies;
    s16 part;
  } expected[] = {
      {OPT_SELECT, 4, "fsbl1", PART_BINARY, VEXAPROG_NAND, 0, 0, 2, 0},
      {0, 5, "#boot", PART_FIP, VEXAPROG_MMC, 1, 0, 0, kBoot2},
      {OPT_SELECT | OPT_EMPTY | OPT_DELETE, 240, "sixteen letters.", RAW_IMAGE, VEXAPROG_RAM, 0, 1ull << 32, 0, 0},
      {OPT_SELECT | OPT_DELETE, 16, "system", PART_SYSTEM, VEXAPROG_SPI_NAND, 3, 512, 0, 0},
  };
  ASSERT_EQ(layout.count, int(std::size(expected)));
  for (size_t i = 0; i < std::size(expected); i++) {
    const vexaprog_part_t &part = layout.parts[i];
    const auto &wanted = expected[i];
    SCOPED_TRACE(wanted.name);
    EXPECT_EQ(part.option, wanted.option);
    EXPECT_EQ(part.id, wanted.id);
    EXPECT_STREQ(part.name, wanted.name);
    EXPECT_EQ(part.part_type, wanted.type);
    EXPECT_EQ(part.target, wanted.target);
    EXPECT_EQ(int(part.dev_id), wanted.device);
    EXPECT_EQ(part.addr, wanted.address);
    EXPECT_EQ(part.bin_nb, wanted.copies);
    EXPECT_EQ(part.part_id, wanted.part);
  }
}

TEST(FlashLayoutText, ErrorMessagesNameTheLine) {
  const struct {
    const char *line, *message;
  } cases[] = {
      {"E\t1\ta\tFIP\tmmc0\t0", "Layout line 3: missing 'P' in option E"},
      {"PX\t1\ta\tFIP\tmmc0\t0", "Layout line 3: invalid option 'X' in PX)"},
      {"P\t241\ta\tFIP\tmmc0\t0", "Layout line 3: invalid phase value = 241"},
      {"P\t1x\ta\tFIP\tmmc0\t0", "Layout line 3: invalid phase value = 1x"},
      {"P\t1\tseventeen letters\tFIP\tmmc0\t0", "Layout line 3: partition name too long [17]: seventeen letters"},
      {"P\t1\ta\tBinary2\tmmc0\t0", "Layout line 3: type parsing error : 'Binary2'"},
      {"P\t1\ta\tBinary(\tmmc0\t0", "Layout line 3: type parsing error : 'Binary('"},
      {"P\t1\ta\tFIP\tmmc12\t0", "Layout line 3: ip parsing error: 'mmc12'"},
      {"P\t1\ta\tFIP\ttape0\t0", "Layout line 3: ip parsing error: 'tape0'"},
      {"P\t1\ta\tFIP\tmmc0\t0x100000", "Layout line 3: invalid offset '0x100000'"},
      {"P\t1\ta\tFIP\tmmc0\tboot3", "Layout line 3: invalid part 'boot3'"},
      {"P\t1\ta\tFIP\tmmc0", "Layout line 3: no enought column"},
      {"#", "Layout: no partition found"},
  };
  FlashLayout layout;
  for (const auto &[line, message] : cases) {
    // The remark and the empty line before each case must be counted, so the faulty line is number
    // 3.
    EXPECT_LT(parse(std::string("# first\n\n") + line + "\n", &layout), 0) << line;
    EXPECT_EQ(reported, message);
    // The layout is shared by all cases, so a failed parse must leave no entries from itself or an
    // earlier one.
    EXPECT_EQ(layout.count, 0);
  }
  std::string many;
  // 240 rows are the limit. With a line end after the last row, the parser reports a 241st; once
  // pop_back() has removed it, the same rows are accepted.
  for (int id = 1; id <= 240; id++) many += "P\t" + std::to_string(id) + "\ta\tFIP\tmmc0\t0\n";
  EXPECT_EQ(parse(many, &layout), -1);
  EXPECT_EQ(reported, "Layout: too many partition (241)");
  many.pop_back();
  EXPECT_EQ(parse(many, &layout), 0) << reported;
  EXPECT_EQ(layout.count, 240);
}

TEST(FlashLayoutText, MayHaveAHeader) {
  const std::string text = "P\t1\ta\tFIP\tmmc0\t0";
  // The header takes 256 bytes, with the checksum at 68 and the length of the text at 76. The
  // checksum is the plain sum of the text's bytes, taken as unsigned.
  std::string file(256, '\0');
  auto put = [&](size_t at, u32 value) { memcpy(&file[at], &value, 4); };
  memcpy(file.data(), "VXA2", 4);
  u32 sum = 0;
  for (char c : text) sum += u8(c);
  put(68, sum), put(72, 0x10000), put(76, u32(text.size()));
  FlashLayout layout;
  // The text ends where the header says, so what follows it is neither parsed nor included in the
  // checksum.
  EXPECT_EQ(parse(file + text + "rubbish", &layout), 0) << reported;
  EXPECT_EQ(layout.count, 1);
  // The first length is one byte more than there is. The second would wrap around if the header's
  // size were added in 32 bits: 0xffffffff + 256 gives 255, which would seem to fit.
  for (u32 length : {u32(text.size()) + 1, 0xffffffffu}) {
    put(76, length);
    EXPECT_EQ(parse(file + text, &layout), -EINVAL);
  }
  // The length is valid again, so only the checksum can be the reason for the failure.
  put(76, u32(text.size())), put(68, sum + 1);
  EXPECT_EQ(parse(file + text, &layout), -EIO);
  EXPECT_TRUE(reported.starts_with("Layout: invalid checksum : 0x"));
}

}  // namespace
}  // namespace tarn
