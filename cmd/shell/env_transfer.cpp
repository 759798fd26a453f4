// Exports variables to memory, and imports them from there: as text, as consecutive zero-terminated strings, or in the
// format in which media store the environment, with a checksum.
#include "env_transfer.h"

#include <algorithm>
#include <cstring>

#include "arch/global_data.h"
#include "cmd/memory_operand.h"
#include "common/console/log.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "env/env.h"

namespace tarn {

namespace {

// Moves variables between env_htab and a memory area that the user names. Import parses its
// options, finds or checks the size of the area, strips and verifies the header of the checksummed
// format, and hands the rest to himport_r. Export goes the other way: it checks and clears the
// area, lets hexport_r fill it, adds the checksum and leaves the size in the variable "filesize".
// Both check the memory before they touch it.
constexpr size_t kLongestImport = 1 << 20;
constexpr size_t kBlockHeader = offsetof(environment_s, data);

// The value `none` means that no format letter has been seen. Both commands use it to notice a
// second letter and to fall back to text.
enum class EnvFormat { none, text, binary, checksummed };

EnvFormat format_of(char letter) {
  switch (letter) {
    case 't': return EnvFormat::text;
    case 'b': return EnvFormat::binary;
    case 'c': return EnvFormat::checksummed;
    default: return EnvFormat::none;
  }
}

char separator_of(EnvFormat format) { return format == EnvFormat::text ? '\n' : '\0'; }

// Returns the size of an environment in memory. It ends with a separator and a zero byte, which are included.
size_t find_size(const char *data, char separator) {
  constexpr size_t kEnd = 2;
  // Keeps two bytes in reserve, so that reading data[size + 1] in the loop stays within the mapped
  // memory. If a single byte is mapped, `longest` is 0 and the loop reads nothing.
  const size_t room = std::min(mapped_at(ulong(data)), kLongestImport + kEnd), longest = room - std::min(room, kEnd);
  size_t size = 0;
  while (size < longest && (data[size] != separator || data[size + 1])) ++size;
  if (size == longest) printf("## Warning: Input data exceeds %d bytes - truncated\n", int(longest));
  // Adds the separator and the zero byte at which the loop stopped. For the binary data "a=1" and
  // two zero bytes, it stops at 3 and the size is 5.
  size = std::min(size + kEnd, room);
  printf("## Info: input data size = %zu = 0x%zX\n", size, size);
  return size;
}

int invalid_size(size_t size) {
  printf("## Error: Invalid size 0x%zX\n", size);
  return 1;
}

int export_failed() {
  log_err(LOGC_NONE, "## Error: Cannot export environment: errno = %d\n", env_errno);
  return 1;
}

}  // namespace

int do_env_import(const cmd_tbl *, int, int argc, char *const argv[]) {
  const char *command = *argv;
  EnvFormat format = EnvFormat::none;
  bool delete_first = false;
  for (++argv, --argc; argc > 0 && **argv == '-'; ++argv, --argc) {
    for (const char *letter = *argv + 1; *letter; ++letter) {
      if (*letter == 'd') {
        delete_first = true;
      } else if (*letter == 'r') {
        continue;  // text may always have the line ends of other systems
      } else if (format_of(*letter) == EnvFormat::none) {
        return CMD_RET_USAGE;
      } else if (format != EnvFormat::none) {
        // A repeated letter counts as a second format as well, so "-tt" is refused.
        printf("## %s: only one of \"-b\", \"-c\" or \"-t\" allowed\n", command);
        return 1;
      } else {
        format = format_of(*letter);
      }
    }
  }
  if (argc < 1) return CMD_RET_USAGE;
  if (format == EnvFormat::none) {
    printf("## Warning: defaulting to text format\n");
    format = EnvFormat::text;
  }

  Numbers numbers{argc, argv};
  const char *data = reinterpret_cast<const char *>(numbers.hex(0));
  // A "-" in place of the size asks for it to be found, which allows names to follow without
  // knowing the size.
  bool has_size = argc >= 2 && strcmp(argv[1], "-");
  size_t size = has_size ? numbers.hex(1) : 0;
  if (numbers.refused()) return 1;
  if (has_size) {
    if (!check_memory(ulong(data), size)) return 1;
  } else if (format == EnvFormat::checksummed) {
    printf("## Error: external checksum format must pass size\n");
    return 1;
  } else {
    // One byte is enough here, because find_size limits itself to what is mapped.
    if (!check_memory(ulong(data), 1)) return 1;
    size = find_size(data, separator_of(format));
  }
  if (format == EnvFormat::checksummed) {
    // Requires at least one byte of data after the header, and so keeps the subtraction below from
    // wrapping around.
    if (size <= kBlockHeader) return invalid_size(size);
    auto &block = *reinterpret_cast<const environment_s *>(data);
    size -= kBlockHeader;
    data = block.data;
    // The checksum covers the data without the header and up to the given size, so the size must
    // span the same bytes as when the checksum was made.
    if (crc32(0, data, size) != block.crc) {
      printf("## Error: bad CRC, import failed\n");
      return 1;
    }
  }

  // Names start after the address and the size; with an address alone, argc - 2 is -1 and becomes
  // 0.
  int names = std::max(argc - 2, 0);
  // With "-d", the import may create read-only variables, like loading the environment at start-up.
  if (!himport_r(&env_htab, data, size, separator_of(format), delete_first ? HF_EXTERNAL : HF_NOCLEAR,
                 format == EnvFormat::text, names, argv + 2)) {
    log_err(LOGC_NONE, "## Error: Environment import failed: errno = %d\n", env_errno);
    return 1;
  }
  // Reached only after a successful import; from then on "editenv", for one, agrees to work.
  gd->flags |= GD_FLG_ENV_READY;
  return 0;
}

int do_env_export(const cmd_tbl *cmdtp, int, int argc, char *const argv[]) {
  const char *command = *argv;
  EnvFormat format = EnvFormat::none;
  size_t size = 0;  // of the area at the address; 0 when not given
  for (++argv, --argc; argc > 0 && **argv == '-'; ++argv, --argc) {
    for (const char *letter = *argv + 1; *letter; ++letter) {
      if (*letter == 's') {
        if (argc < 2) {
          cmd_usage(cmdtp);
          return 1;
        }
        // The size is the next argument, so "-ts 100 addr" works. The `break` is needed because
        // `letter` still points into the argument before it; other letters after "s" are ignored.
        if (!parse_number(*++argv, &size)) return 1;
        --argc;
        break;
      }
      if (format_of(*letter) == EnvFormat::none) return CMD_RET_USAGE;
      if (format != EnvFormat::none) {
        printf("## Error: %s: only one of \"-b\", \"-c\" or \"-t\" allowed\n", command);
        return 1;
      }
      format = format_of(*letter);
    }
  }
  if (argc < 1) return CMD_RET_USAGE;
  if (format == EnvFormat::none) format = EnvFormat::text;

  ulong address;
  if (!parse_number(argv[0], &address)) return 1;
  char *area = reinterpret_cast<char *>(address);
  size_t header = format == EnvFormat::checksummed ? kBlockHeader : 0;
  if (size && size <= header) return invalid_size(size);
  // Checks the whole area before the first write. Without a size, it assumes a header and a full
  // environment.
  if (!check_target(ulong(area), size ? size : kBlockHeader + ENV_SIZE)) return 1;
  // Clears what the export won't fill, so that the checksum below covers zeros there and not
  // leftovers.
  if (size) memset(area, 0, size);

  int names = argc - 1;
  char *data = area + header;
  size_t limit = size;
  // For the formats that aren't text, the data may not exceed ENV_SIZE, however large the area is.
  if (format != EnvFormat::text) limit = size ? std::min(ENV_SIZE, size - header) : ENV_SIZE;
  ssize_t length =
      hexport_r(&env_htab, separator_of(format), HF_MATCH_KEY | HF_MATCH_IDENT, &data, limit, names, argv + 1);
  if (length < 0) return export_failed();

  if (format == EnvFormat::text) {
    // Room for the 16 hexadecimal digits of a 64-bit size and the terminator.
    char text[17];
    snprintf(text, sizeof text, "%zX", size_t(length));
    env_set("filesize", text);
    return 0;
  }
  if (format == EnvFormat::checksummed) {
    auto &block = *reinterpret_cast<environment_s *>(area);
    // Must follow the export, as it reads the finished data. The flags lie outside the checksum
    // and can be set afterwards.
    block.crc = crc32(0, block.data, size ? size - header : ENV_SIZE);
    block.flags = ENV_REDUND_ACTIVE;
  }
  env_set_hex("filesize", length + kBlockHeader);
  return 0;
}

}  // namespace tarn
