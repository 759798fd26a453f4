// Checks names for new files and finds short names that are free.
#include "fs/fat/names.h"

#include <algorithm>
#include <array>

#include "common/text/format.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr std::string_view kSeparators = "/\\";

// Converts `text`, up to a dot, to characters that are allowed in short names, until `to` is full. Returns the length.
size_t convert(std::string_view text, std::span<u8> to) {
  size_t length = 0;
  for (char c : text) {
    if (c == '.' || length == to.size()) break;
    if (c == ' ') continue;
    if (u8(c) >= 0x80 || std::string_view{"+,;=[]"}.contains(c)) c = '_';
    to[length++] = u8(c >= 'a' && c <= 'z' ? c - 32 : c);
  }
  return length;
}

std::string_view text_of(std::span<const u8> bytes) {
  return {reinterpret_cast<const char *>(bytes.data()), bytes.size()};
}

// Collects the numbers in use in short names such as LONGNA~1.TXT. There are more numbers than a directory can have
// entries, so that one is always free.
class Tails {
 public:
  Tails(std::string_view base, std::string_view extension) : base_{base}, extension_{extension} {}

  void add(std::string_view name) {
    size_t dot = name.rfind('.');
    std::string_view extension = dot == name.npos ? std::string_view{} : name.substr(dot + 1);
    std::string_view stem = name.substr(0, dot);
    size_t tilde = stem.rfind('~');
    if (tilde == stem.npos || stem.size() > 8 || !equal_names(extension, extension_)) return;
    u32 number = 0;
    for (char digit : stem.substr(tilde + 1)) {
      if (!is_digit(digit)) return;
      number = number * 10 + u32(digit - '0');
    }
    if (number < kNumbers && equal_names(stem.substr(0, tilde), start_for(number))) {
      taken_[number / 64] |= u64{1} << number % 64;
    }
  }

  u32 first_free() const {
    u32 number = 1;
    while (taken_[number / 64] >> number % 64 & 1) ++number;
    return number;
  }

  // The part of the base that fits before a tail with this number, such as "~1".
  std::string_view start_for(u32 number) const {
    size_t tail = 2;
    for (; number >= 10; number /= 10) ++tail;
    return base_.substr(0, 8 - tail);
  }

 private:
  static constexpr u32 kNumbers = 65536 + 64;
  std::string_view base_, extension_;
  std::array<u64, kNumbers / 64> taken_{};
};

}  // namespace

std::string_view trimmed_name(std::string_view name) {
  name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
  return name == "." || name == ".." ? name : name.substr(0, name.find_last_not_of(" .") + 1);
}

PathParts split_path(std::string_view path) {
  path = path.substr(0, path.find_last_not_of(kSeparators) + 1);
  size_t separator = path.find_last_of(kSeparators);
  bool in_root = separator == path.npos;
  PathParts parts{path.substr(0, in_root ? 0 : separator), path.substr(in_root ? 0 : separator + 1)};
  parts.name = trimmed_name(parts.name);
  return parts;
}

bool is_legal_name(std::string_view name) {
  auto forbidden = [](char c) { return u8(c) < 0x20 || std::string_view{"<>:\"/\\|?*"}.contains(c); };
  if (!name.empty() && name.size() <= kLongestName && name.back() != '.' && std::ranges::none_of(name, forbidden)) {
    return true;
  }
  printf("FAT: illegal filename (%.*s)\n", int(name.size()), name.data());
  return false;
}

std::expected<ShortName, int> make_short_name(const FatVolume &volume, AllocationTable &table,
                                              const dir_entry &directory, std::string_view name) {
  ShortName result{};
  std::ranges::fill(result.name.name, ' ');
  std::ranges::fill(result.name.ext, ' ');
  size_t dot = name.rfind('.');
  bool hidden = name[0] == '.', has_extension = dot != name.npos && !hidden;
  size_t extension = has_extension ? convert(name.substr(dot + 1), result.name.ext) : 0;
  size_t length = convert(hidden ? name.substr(dot + 1) : name, result.name.name);
  if (!length) result.name.name[length++] = '_';

  // `text` contains the blanks that pad a short or missing extension. So names like "A.C" always get a number and a
  // long form, although they could do without.
  char text[13];
  snprintf(text, sizeof text, "%.*s.%.3s", int(length), result.name.name, result.name.ext);
  result.sufficient = name == text;
  if (equal_names(name, text)) return result;

  std::array<u8, 8> base = std::to_array(result.name.name);
  HeapPtr<Tails> tails{static_cast<Tails *>(malloc(sizeof(Tails)))};
  if (!tails) return std::unexpected{-ENOMEM};
  *tails = Tails{text_of(std::span{base}.first(length)), text_of(std::span{result.name.ext}.first(extension))};
  DirectoryReader reader{volume, table, first_cluster(volume, directory)};
  FatDirectoryEntry entry;
  int error;
  while (!(error = reader.next(entry))) {
    tails->add(entry.short_name);
    if (*entry.long_name) tails->add(entry.long_name);
  }
  if (error != -ENOENT) return std::unexpected{error};

  u32 number = tails->first_free();
  char tailed[9];
  std::string_view start = tails->start_for(number);
  int size = snprintf(tailed, sizeof tailed, "%.*s~%u", int(start.size()), start.data(), number);
  std::ranges::fill(result.name.name, ' ');
  std::copy_n(tailed, size, result.name.name);
  return result;
}

}  // namespace tarn
