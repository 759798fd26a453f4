// Memory shown as hexadecimal numbers and text.
#include <algorithm>
#include <bit>
#include <cstring>

#include "common/console/console.h"
#include "common/text/format.h"
#include "lib/error_codes.h"
#include "lib/memory_access.h"
#include "text_output.h"

namespace tarn {
namespace {

constexpr uint kMaxLineBytes = 64, kDefaultLineBytes = 16;

char printable(u8 byte) { return byte >= ' ' && byte < 0x7f ? char(byte) : '.'; }

uint items_per_line(uint width, uint line_length) {
  if (!line_length) return kDefaultLineBytes / width;
  return line_length > kMaxLineBytes / width ? kMaxLineBytes / width : line_length;
}

int row_bytes(int row_size) {
  return row_size <= 0 ? int(kDefaultLineBytes) : row_size > int(kMaxLineBytes) ? int(kMaxLineBytes) : row_size;
}

}  // namespace

int hexdump_line(ulong address, const void *data, uint width, uint count, uint line_length, char *line, int size) {
  line_length = items_per_line(width, line_length);
  if (size < int(4 * width * line_length + 12)) return -ENOSPC;
  if (count > line_length) count = line_length;
  TextOutput out{line, size_t(size)};
  out.put_hex(address, std::max(8u, (uint(std::bit_width(address)) + 3) / 4));
  out.put(':');
  u8 bytes[kMaxLineBytes];
  for (uint i = 0; i < count; ++i) {
    u64 item = read_memory(ulong(data) + i * width, int(width));
    memcpy(bytes + i * width, &item, width);
    out.put(' ');
    out.put_hex(item, 2 * width);
  }
  out.pad(' ', long(line_length - count) * (2 * width + 1) + 2);
  for (uint i = 0; i < count * width; ++i) out.put(printable(bytes[i]));
  out.terminate();
  return int(count);
}

int print_buffer(ulong address, const void *data, uint width, uint count, uint line_length) {
  char line[4 * kMaxLineBytes + 12 + 8];
  while (count) {
    int items = hexdump_line(address, data, width, count, line_length, line, sizeof line);
    if (items < 0) return items;
    puts(line);
    puts("\n");
    data = static_cast<const u8 *>(data) + uint(items) * width;
    address += uint(items) * width;
    count -= uint(items);
    if (ctrlc()) return -EINTR;
  }
  return 0;
}

int hex_dump_to_buffer(const void *data, size_t length, int row_size, int group_size, char *line, size_t line_size,
                       bool ascii) {
  row_size = row_bytes(row_size);
  if (length > size_t(row_size)) length = size_t(row_size);
  bool known = group_size == 1 || group_size == 2 || group_size == 4 || group_size == 8;
  uint group = known && length % size_t(group_size) == 0 ? uint(group_size) : 1;
  TextOutput out{line, line_size};
  auto *bytes = static_cast<const u8 *>(data);
  for (size_t i = 0; i < length; i += group) {
    u64 value = 0;
    memcpy(&value, bytes + i, group);
    if (i) out.put(' ');
    out.put_hex(value, 2 * group);
  }
  if (ascii && length) {
    out.pad(' ', 2 * row_size + row_size / int(group) + 1 - long(out.length()));
    for (size_t i = 0; i < length; ++i) out.put(printable(bytes[i]));
  }
  out.terminate();
  return int(out.length());
}

int print_hex_dump(const char *prefix, int prefix_type, int row_size, int group_size, const void *data, size_t length,
                   bool ascii) {
  row_size = row_bytes(row_size);
  char line[259];
  for (size_t offset = 0; offset < length; offset += size_t(row_size)) {
    auto *row = static_cast<const u8 *>(data) + offset;
    hex_dump_to_buffer(row, length - offset, row_size, group_size, line, sizeof line, ascii);
    if (prefix_type == DUMP_PREFIX_ADDRESS) printf("%s%0*lx: %s\n", prefix, 16, ulong(row), line);
    else if (prefix_type == DUMP_PREFIX_OFFSET) printf("%s%.8x: %s\n", prefix, uint(offset), line);
    else printf("%s%s\n", prefix, line);
    if (ctrlc()) return -EINTR;
  }
  return 0;
}

void print_hex_dump_bytes(const char *prefix, int prefix_type, const void *data, size_t length) {
  print_hex_dump(prefix, prefix_type, 16, 1, data, length, true);
}

}  // namespace tarn
