// Prints sizes and the loader's banner.
#include <cstring>

#include "common/text/format.h"
#include "lib/version.h"

namespace tarn {

void print_size(u64 size, const char *suffix) {
  static constexpr char units[] = {'E', 'P', 'T', 'G', 'M', 'K'};
  int unit = 0, shift = 60;
  for (; shift && !(size >> shift); shift -= 10) ++unit;
  if (!shift) {
    printf("%u Bytes%s", uint(size), suffix);
    return;
  }
  u64 whole = size >> shift;
  u64 rest = size & ((u64{1} << shift) - 1);
  u64 tenths = (10 * rest + (u64{1} << (shift - 1))) >> shift;
  if (tenths >= 10) {
    tenths -= 10;
    ++whole;
    if (whole == 1024 && unit > 0) {
      whole = 1;
      --unit;
    }
  }
  printf("%lu", whole);
  if (tenths) printf(".%ld", tenths);
  printf(" %ciB%s", units[unit], suffix);
}

char *display_options_get_banner_priv(bool newlines, const char *build_tag, char *buffer, int size) {
  if (size <= 0) return buffer;
  int length = snprintf(buffer, size_t(size), "%s%s", newlines ? "\n\n" : "", version_string);
  if (build_tag && length < size) length += snprintf(buffer + length, size_t(size - length), ", Build: %s", build_tag);
  if (length > size - 3) length = size - 3;
  if (length >= 0) strcpy(buffer + length, "\n\n");
  return buffer;
}

char *display_options_get_banner(bool newlines, char *buffer, int size) {
  return display_options_get_banner_priv(newlines, nullptr, buffer, size);
}

int display_options() {
  char buffer[200];
  printf("%s", display_options_get_banner(true, buffer, sizeof buffer));
  return 0;
}

}  // namespace tarn
