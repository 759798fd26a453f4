// Parses a FlashLayout. The text comes from a host tool, so errors are reported with their line.
#include "download/vexaprog/flash_layout.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "common/text/format.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Turns the text of a layout into an array of partitions. parse_flash_layout removes an optional
// image header, copies the text, and splits the copy into lines; parse_line splits those at tabs
// and hands each Field to the parser of its column, which fills in one part of the partition. The
// parsers rely on a zeroed partition. The caller's layout is emptied first and filled only after
// every line was accepted, so it stays empty after an error.
struct Field {
  const char *text;  // ended by a zero byte
  int line;
  ReportError report;
};

int parse_option(const Field &field, vexaprog_part_t *part) {
  if (!strcmp(field.text, "-")) return 0;
  constexpr char kLetters[] = "PED";  // in the order of the options' bits
  for (const char *letter = field.text; *letter; letter++) {
    const char *found = strchr(kLetters, *letter);
    if (!found) {
      field.report("Layout line %d: invalid option '%c' in %s)", field.line, *letter, field.text);
      return -EINVAL;
    }
    // The letter's position is its bit: E is at index 1 and sets 2, which is OPT_EMPTY, so "PE"
    // gives 3.
    part->option |= 1 << (found - kLetters);
  }
  // E and D only qualify P, so "E" alone is an error. An entry that isn't to be programmed has
  // "-".
  if (part->selected()) return 0;
  field.report("Layout line %d: missing 'P' in option %s", field.line, field.text);
  return -EINVAL;
}

int parse_id(const Field &field, vexaprog_part_t *part) {
  ulong value;
  // Base 0 also accepts hexadecimal, as in "0x04". The limit is checked before the value is
  // narrowed to int.
  if (strict_strtoul(field.text, 0, &value) || value > kLastPartitionPhase) {
    field.report("Layout line %d: invalid phase value = %s", field.line, field.text);
    return -EINVAL;
  }
  part->id = int(value);
  return 0;
}

int parse_name(const Field &field, vexaprog_part_t *part) {
  size_t length = strlen(field.text);
  // At most 16 characters, which leaves space for the zero byte.
  if (length >= sizeof part->name) {
    field.report("Layout line %d: partition name too long [%zd]: %s", field.line, length, field.text);
    return -EINVAL;
  }
  strcpy(part->name, field.text);
  return 0;
}

// Accepts "Binary", or "Binary(2)" for two copies.
bool parse_binary(const char *text, vexaprog_part_t *part) {
  constexpr char kBinary[] = "Binary";
  if (strncmp(text, kBinary, strlen(kBinary))) return false;
  text += strlen(kBinary);
  part->bin_nb = 1;
  if (!*text) return true;
  if (*text != '(') return false;
  char *end;
  ulong copies = simple_strtoul(text + 1, &end, 10);
  part->bin_nb = int(copies);
  // Rejects "Binary(0)", "Binary(2" and "Binary(2)x". The upper limit also catches numbers that
  // the cast above would cut.
  return copies && copies <= 0xffff && !strcmp(end, ")");
}

int parse_type(const Field &field, vexaprog_part_t *part) {
  constexpr struct {
    const char *word;
    vexaprog_part_type type;
  } kTypes[] = {
      {"FIP", PART_FIP},       {"FWU_MDATA", PART_FWU_MDATA},   {"ENV", PART_ENV},
      {"System", PART_SYSTEM}, {"FileSystem", PART_FILESYSTEM}, {"ESP", PART_ESP},
      {"RawImage", RAW_IMAGE},
  };
  if (parse_binary(field.text, part)) return 0;
  // parse_binary may have set a count before it failed, as it does for "BinaryX".
  part->bin_nb = 0;
  for (const auto &[word, type] : kTypes) {
    if (strcmp(word, field.text)) continue;
    part->part_type = type;
    return 0;
  }
  field.report("Layout line %d: type parsing error : '%s'", field.line, field.text);
  return -EINVAL;
}

int parse_ip(const Field &field, vexaprog_part_t *part) {
  constexpr struct {
    const char *word;
    vexaprog_target target;
  } kTargets[] = {
      {"mmc", VEXAPROG_MMC}, {"nor", VEXAPROG_NOR}, {"nand", VEXAPROG_NAND}, {"spi-nand", VEXAPROG_SPI_NAND}};
  if (!strcmp(field.text, "none")) return 0;
  if (!strncmp(field.text, "ram", 3)) {
    part->target = VEXAPROG_RAM;
    return 0;
  }
  for (const auto &[word, target] : kTargets) {
    size_t length = strlen(word);
    const char *digit = field.text + length;
    // Exactly one digit must follow the word: "mmc1" is device 1, while "mmc" and "mmc12" fail.
    // The first digit is tested before the character after it, so nothing beyond the end of the
    // text is read.
    if (strncmp(field.text, word, length) || *digit < '0' || *digit > '9' || digit[1]) continue;
    part->target = target;
    part->dev_id = u8(*digit - '0');
    return 0;
  }
  field.report("Layout line %d: ip parsing error: '%s'", field.line, field.text);
  return -EINVAL;
}

int parse_offset(const Field &field, vexaprog_part_t *part) {
  if (!strncmp(field.text, "boot", 4)) {
    const char *number = field.text + 4;
    if (!strcmp(number, "1")) part->part_id = kBoot1;
    else if (!strcmp(number, "2")) part->part_id = kBoot2;
    else field.report("Layout line %d: invalid part '%s'", field.line, field.text);
    // part_id was 0 before, so it is still 0 exactly if neither number matched.
    return part->part_id ? 0 : -EINVAL;
  }
  // simple_strtoull stops quietly at the first character that isn't a digit and would read "0x100"
  // as 0, so all characters are checked.
  bool decimal = std::ranges::all_of(std::string_view{field.text}, [](char c) { return c >= '0' && c <= '9'; });
  part->addr = simple_strtoull(field.text, nullptr, 10);
  if (decimal) return 0;
  field.report("Layout line %d: invalid offset '%s'", field.line, field.text);
  return -EINVAL;
}

// The order is that of the columns in a line; parse_line picks the parser by its index.
constexpr int (*kColumns[])(const Field &field, vexaprog_part_t *part) = {parse_option, parse_id, parse_name,
                                                                          parse_type,   parse_ip, parse_offset};
constexpr int kColumnCount = std::size(kColumns);

// Parses a line without its line end. Returns 1 for a partition, 0 for a comment or a line without fields, or a
// negative error.
int parse_line(char *text, int number, vexaprog_part_t *part, ReportError report) {
  if (*text == '#') return 0;
  int column = 0;
  while (const char *field = strsep(&text, "\t")) {
    // Empty fields don't count as columns, so several tabs may separate two columns. Fields after
    // the last known column are ignored.
    if (!*field || column == kColumnCount) continue;
    if (int error = kColumns[column++]({field, number, report}, part)) return error;
  }
  if (!column || column == kColumnCount) return column ? 1 : 0;
  report("Layout line %d: no enought column", number);
  return -EINVAL;
}

// A copy of the text without carriage returns.
HeapPtr<char> copy_text(ByteView file) {
  const char *text = reinterpret_cast<const char *>(file.data());
  // Stops at a zero byte, so padding after the text is dropped. The extra byte of the zeroed copy
  // ends the string.
  size_t length = strnlen(text, file.size());
  auto copy = HeapPtr<char>::zeroed(length + 1);
  if (copy) std::remove_copy(text, text + length, copy.get(), '\r');
  return copy;
}

// Gives an upper limit for the number of partitions, not the exact number: the first line counts
// even if it is a comment, and so does the empty rest after a final line end. "#Opt\nP\n" gives 3.
int count_lines(const char *text) {
  int count = 1;
  for (; *text; text++) count += text[0] == '\n' && text[1] != '#';
  return count;
}

int strip_header(ByteView *file, ReportError report) {
  image_header_s header = vexaprog_header_check(*file);
  // Anything without a version 1 header is taken as plain text from its first byte.
  if (header.type != HEADER_VEXA_V1) return 0;
  // Can't wrap around, because a version 1 header is only recognised if the file contains all of
  // it.
  if (header.image_length > file->size() - header.length) return -EINVAL;
  *file = file->subspan(header.length, header.image_length);
  // The checksum is the sum of the image's bytes, modulo 2^32: 0x01 and 0xff give 0x100.
  u32 sum = 0;
  for (std::byte byte : *file) sum += u8(byte);
  if (sum == header.image_checksum) return 0;
  report("Layout: invalid checksum : 0x%x expected 0x%x", sum, header.image_checksum);
  return -EIO;
}

}  // namespace

int parse_flash_layout(ByteView file, FlashLayout *layout, ReportError report) {
  *layout = {};
  if (int error = strip_header(&file, report)) return error;
  if (file.empty()) return -EINVAL;
  HeapPtr<char> text = copy_text(file);
  // Counted before strsep cuts the text up. If the copy failed, the room is 0 and the failure is
  // reported below.
  int room = text ? count_lines(text.get()) : 0;
  if (room > kLastPartitionPhase) {
    report("Layout: too many partition (%d)", room);
    return -1;
  }
  HeapPtr<vexaprog_part_t> parts = text ? HeapPtr<vexaprog_part_t>::zeroed(size_t(room)) : HeapPtr<vexaprog_part_t>{};
  if (!parts) {
    report("Layout: alloc failed");
    return -ENOMEM;
  }
  int count = 0, number = 1;
  char *rest = text.get();
  // Comments and empty lines are numbered too, so that errors name the line as the user sees it.
  for (; char *line = strsep(&rest, "\n"); number++) {
    vexaprog_part_t part = {};
    int found = parse_line(line, number, &part, report);
    if (found < 0) return found;
    if (found) parts[size_t(count++)] = part;  // there is space for every line that isn't a comment
  }
  if (!count) {
    report("Layout: no partition found");
    return -ENODEV;
  }
  layout->parts = std::move(parts);
  layout->count = count;
  return 0;
}

}  // namespace tarn
