// Parses the parameters with which a user attaches a flash partition.
#include <array>
#include <cstring>
#include <limits>
#include <string_view>

#include "common/text/format.h"
#include "lib/error_codes.h"
#include "ubi_device.h"

namespace tarn {
namespace {

constexpr size_t kLongestParameter = 64;
constexpr int kFields = 3;

// A null-terminated copy of one field.
struct Field {
  char text[kLongestParameter];
  // copy() returns the number of characters copied, at most 63, which is where the terminator
  // belongs.
  explicit Field(std::string_view content) { text[content.copy(text, sizeof(text) - 1)] = 0; }
};

int unit_shift(char unit) {
  switch (unit) {
    case 0: return 0;
    case 'K': return 10;
    case 'M': return 20;
    case 'G': return 30;
    default: return -1;
  }
}

int bytes_str_to_int(std::string_view content, int *bytes) {
  // Base 0 also accepts hexadecimal: 18 characters are 0x and 16 digits, which is exactly 64 bits.
  constexpr ptrdiff_t kLongestNumber = 18;  // always fits into 64 bits
  constexpr u64 kLimit = 0x7ffffffe;
  Field field{content};
  char *end;
  u64 number = simple_strtoull(field.text, &end, 0);
  bool is_number = end != field.text && end - field.text <= kLongestNumber;
  int shift = unit_shift(*end);
  // The number is limited before it is shifted, so the shift can't overflow: 31 bits moved by at
  // most 30 stay within 64. 1G is accepted, while 2G is 0x80000000 and refused. An empty field is
  // no number.
  if (!is_number || shift < 0 || number > kLimit || number << shift > kLimit) {
    log_err(LOGC_NONE, "UBI error: incorrect bytes count: \"%s\"\n", field.text);
    return -EINVAL;
  }
  *bytes = int(number << shift);
  return 0;
}

int decimal_to_int(std::string_view content, const char *name, int *value) {
  Field field{content};
  long number = simple_strtol(field.text, nullptr, 10);
  if (number < std::numeric_limits<int>::min() || number > std::numeric_limits<int>::max()) {
    log_err(LOGC_NONE, "UBI error: bad value for %s parameter: %s\n", name, field.text);
    return -EINVAL;
  }
  *value = int(number);
  return 0;
}

}  // namespace

// `param` is reset first and filled field by field, so after an error it may be partly set.
// Without a third field, ubi_num stays -1.
int ubi_mtd_param_parse(const char *mtd_name, const char *fields, mtd_dev_param *param) {
  *param = {.ubi_num = -1};
  std::string_view rest = fields ? fields : "";
  const char *comma = fields ? "," : "";
  // Since the whole parameter has at most 63 characters, no field is cut off when copied into a
  // Field.
  if (strlen(mtd_name) + strlen(comma) + rest.size() >= kLongestParameter) {
    log_err(LOGC_NONE, "UBI error: parameter \"%s%s%s\" is too long, max. is %d\n", mtd_name, comma, rest.data(),
            int(kLongestParameter));
    return -EINVAL;
  }
  if (!fields) return 0;

  std::array<std::string_view, kFields> field;
  int count = 0;
  // The condition only assigns `length` and is always true; the loop ends at the last field or
  // with an error. "2048,20,1" gives three fields, and another comma after it starts a fourth,
  // which is refused.
  for (size_t length; length = rest.find(','), true; rest.remove_prefix(length + 1)) {
    if (count == kFields) {
      log_err(LOGC_NONE, "UBI error: too many arguments at \"%s,%s\"\n", mtd_name, fields);
      return -EINVAL;
    }
    field[size_t(count++)] = rest.substr(0, length);
    if (length == rest.npos) break;
  }
  if (int err = bytes_str_to_int(field[0], &param->vid_hdr_offs)) return err;
  if (count > 1) {
    if (int err = decimal_to_int(field[1], "max_beb_per1024", &param->max_beb_per1024)) return err;
  }
  return count > 2 ? decimal_to_int(field[2], "ubi_num", &param->ubi_num) : 0;
}

}  // namespace tarn
