// Dates in certificates and messages.
#include <algorithm>

#include "efi/crypto/x509.h"
#include "lib/calendar.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {

// Converts the two date formats of X.509 to seconds since 1970. The length, the final Z and the
// digits are checked first, so that two_digits can then walk through the text without checks of
// its own.
std::expected<s64, int> x509_decode_time(const asn1_element &time) {
  auto *text = reinterpret_cast<const char *>(time.value.data());
  bool general = time.tag == ASN1_GENERALIZED_TIME;
  size_t length = general ? 15 : 13;
  if ((!general && time.tag != ASN1_UTC_TIME) || time.value.size() != length || text[length - 1] != 'Z' ||
      !std::all_of(text, text + length - 1, is_digit))
    return std::unexpected(-EBADMSG);

  auto two_digits = [&] {
    uint number = uint(text[0] - '0') * 10 + uint(text[1] - '0');
    text += 2;
    return number;
  };
  uint year = two_digits();
  if (general) {
    year = year * 100 + two_digits();
    // Years that fit the short format must use it.
    if (year >= 1950 && year <= 2049) return std::unexpected(-EBADMSG);
  } else {
    // 49 means 2049 and 50 means 1950, though years before 1970 are refused below.
    year += year < 50 ? 2000 : 1900;
  }
  uint month = two_digits(), day = two_digits(), hour = two_digits(), minute = two_digits(), second = two_digits();
  // Hour 24 and second 60 are allowed, for the end of a day and for leap seconds.
  if (year < 1970 || month < 1 || month > 12 || day < 1 || day > uint(rtc_month_days(month - 1, year)) || hour > 24 ||
      minute > 59 || second > 60)
    return std::unexpected(-EBADMSG);
  return s64(mktime64(year, month, day, hour, minute, second));
}

}  // namespace tarn
