#include "fdt_values.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "common/console/console.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

bool is_printable(char c) { return c >= ' ' && c <= '~'; }

std::span<const be32> cells_of(ByteView value) {
  return {reinterpret_cast<const be32 *>(value.data()), value.size() / 4};
}

// Reads several arguments as if they were one string, with blanks between them.
class ArgumentText {
 public:
  explicit ArgumentText(std::span<char *const> arguments) : arguments_{arguments}, text_{arguments.front()} {}

  char peek() const { return *text_; }
  const char *text() const { return text_; }
  void skip(size_t count = 1) { text_ += count; }
  void skip_blanks() {
    while (true) {
      while (*text_ == ' ') text_++;
      if (*text_ || next_ == arguments_.size()) return;
      text_ = arguments_[next_++];
    }
  }
  bool take_number(uint base, ulong *number) {
    char *end;
    *number = simple_strtoul(text_, &end, base);
    bool found = end != text_;
    text_ = end;
    return found;
  }

 private:
  std::span<char *const> arguments_;
  const char *text_;
  size_t next_ = 1;
};

int finish(const ArgumentText &in, char closing) {
  if (in.peek() == closing) return 0;
  const char found[] = {in.peek(), 0};
  printf("Unexpected character '%s'\n", found);
  return -EINVAL;
}

int parse_cells(ArgumentText in, Writer &out) {
  in.skip();
  for (in.skip_blanks(); in.peek() && in.peek() != '>'; in.skip_blanks()) {
    if (in.peek() == '?') {
      in.skip();
      out.skip(4);  // keeps the old value's cell
      continue;
    }
    ulong number;
    if (!in.take_number(0, &number)) {
      printf("Sorry, I could not convert \"%s\"\n", in.text());
      return -EINVAL;
    }
    out.put(be32{u32(number)});
  }
  return finish(in, '>');
}

// A group of digits is either a single digit or has an even number of them.
int parse_bytes(ArgumentText in, Writer &out) {
  in.skip();
  for (in.skip_blanks(); isxdigit(u8(in.peek())); in.skip_blanks()) {
    if (in.peek() == '0' && (in.text()[1] == 'x' || in.text()[1] == 'X')) in.skip(2);
    size_t digits = strspn(in.text(), "0123456789abcdefABCDEF");
    if (digits > 1 && digits % 2) {
      printf("Odd number of hexadecimal digits in \"%s\"\n", in.text());
      return -EINVAL;
    }
    for (size_t i = 0; i < digits; i += 2) {
      const char text[] = {in.text()[0], digits > 1 ? in.text()[1] : '\0', '\0'};
      out.put(u8(leading_hex(text)));
      in.skip(strlen(text));
    }
  }
  return finish(in, ']');
}

// Lets Ctrl-C stop the output: printing a large property, such as a payload in a FIT image, would take hours.
bool interrupted(size_t printed) { return printed % 256 == 0 && ctrlc(); }

}  // namespace

bool is_string_list(ByteView value) {
  Reader in{value};
  while (in.left()) {
    auto text = in.take_string();
    if (!text || text->empty() || !std::all_of(text->begin(), text->end(), is_printable)) return false;
  }
  return !value.empty();
}

void print_property_value(ByteView value) {
  if (is_string_list(value)) {
    const char *separator = "\"";
    for (Reader in{value}; in.left(); separator = "\", \"") {
      puts(separator);
      puts(in.take_string()->data());
    }
    puts("\"");
    return;
  }
  if (value.size() > env_get_hex("fdt_max_dump", ~0ul)) {
    printf("* 0x%p [0x%08x]", value.data(), uint(value.size()));
    return;
  }
  const char *separator = "";
  size_t printed = 0;
  if (value.size() % 4 == 0) {
    puts("<");
    for (u32 cell : cells_of(value)) {
      printf("%s0x%08x", separator, cell);
      separator = " ";
      if (interrupted(++printed)) break;
    }
    puts(">");
  } else {
    puts("[");
    for (std::byte byte : value) {
      printf("%s%02x", separator, uint(byte));
      separator = " ";
      if (interrupted(++printed)) break;
    }
    puts("]");
  }
}

int store_property_value(ByteView value, const char *variable, int index) {
  if (value.empty()) return env_set(variable, "") ? 1 : 0;
  if (is_string_list(value)) {
    Reader in{value};
    for (int i = 0; i < index && in.left(); i++) in.take_string();
    auto text = in.take_string();
    return !text || env_set(variable, text->data()) ? 1 : 0;
  }

  constexpr size_t kMaxPlainValue = 20;
  char text[2 * kMaxPlainValue + 1];
  auto cells = cells_of(value);
  if (value.size() % 4 == 0 && (index >= 0 || value.size() == 4)) {
    if (value.size() == 4) index = 0;
    if (size_t(index) >= cells.size()) return 1;
    snprintf(text, sizeof text, "0x%08X", u32(cells[size_t(index)]));
  } else if (value.size() % 4 == 0 && value.size() <= kMaxPlainValue) {
    // Scripts expect the cells as a little-endian processor reads them, with swapped bytes.
    char *end = text;
    for (u32 cell : cells) end += sprintf(end, "%08x", __builtin_bswap32(cell));
  } else {
    printf("error: unprintable value\n");
    return 1;
  }
  return env_set(variable, text) ? 1 : 0;
}

int parse_property_value(std::span<char *const> arguments, ByteSpan buffer) {
  Writer out{buffer};
  int err = 0;
  if (arguments.front()[0] == '<') err = parse_cells(ArgumentText{arguments}, out);
  else if (arguments.front()[0] == '[') err = parse_bytes(ArgumentText{arguments}, out);
  else
    for (const char *text : arguments) out.put_string(text);
  if (err) return err;
  if (!out.overflowed()) return int(out.position());
  printf("The value doesn't fit in %d bytes!\n", int(buffer.size()));
  return -ENOSPC;
}

}  // namespace tarn
