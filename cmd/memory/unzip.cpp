// Commands that decompress data in memory: "unzip", "unlz4" and "lzmadec" to memory, "gzwrite" directly to a block
// device.
#include <algorithm>
#include <optional>

#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/decompress/decompress.h"
#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "env/env.h"
#include "memory_map/ram.h"
#include "shell/command.h"
#include "shell/numbers.h"
#include "storage/gzwrite.h"

namespace tarn {
namespace {

struct Unpacking {
  const u8 *input;
  ulong input_room;  // up to the end of memory: the commands aren't told how long their input is
  u8 *output;
  ulong output_room;  // up to the end of writable memory, or less if the user gave a size
};

// Parses "source target [size]". Returns nothing after printing a message.
std::optional<Unpacking> read_operands(int argc, char *const argv[]) {
  Numbers numbers{argc, argv};
  ulong source = numbers.hex(1), target = numbers.hex(2), most = numbers.hex(3, ~0ul);
  if (numbers.refused()) return {};
  if (!check_memory(source, 1) || !check_target(target, 1)) return {};
  return Unpacking{reinterpret_cast<u8 *>(source), mapped_at(source), reinterpret_cast<u8 *>(target),
                   std::min(writable_memory_at(target), most)};
}

int do_unzip(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  auto job = read_operands(argc, argv);
  if (!job) return CMD_RET_FAILURE;
  ulong length = job->input_room;
  if (gunzip(job->output, job->output_room, job->input, &length)) return CMD_RET_FAILURE;
  printf("Uncompressed size: %lu = 0x%lX\n", length, length);
  env_set_hex("filesize", length);
  return CMD_RET_SUCCESS;
}

int do_gzwrite(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 5) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  ulong address = numbers.hex(3), buffer_size = numbers.hex(5, 1 * MiB);
  u32 length = u32(numbers.hex(4));
  u64 offset = numbers.hex(6), expected = numbers.hex(7);
  if (numbers.refused()) return CMD_RET_FAILURE;
  blk_desc *device;
  if (blk_get_device_by_str(argv[1], argv[2], &device) < 0) {
    printf("Can't write to %s %s\n", argv[1], argv[2]);
    return CMD_RET_FAILURE;
  }
  if (!check_memory(address, length)) return CMD_RET_FAILURE;
  auto data = reinterpret_cast<u8 *>(address);
  return gzwrite(data, length, device, buffer_size, offset, expected) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_unlz4(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  auto job = read_operands(argc, argv);
  if (!job) return CMD_RET_FAILURE;
  size_t length = job->output_room;
  if (int ret = ulz4fn(job->input, job->input_room, job->output, &length)) {
    printf("Uncompressed err :%d\n", ret);
    return CMD_RET_FAILURE;
  }
  printf("Uncompressed size: %zd = 0x%zX\n", length, length);
  env_set_hex("filesize", length);
  return CMD_RET_SUCCESS;
}

int do_lzmadec(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  auto job = read_operands(argc, argv);
  if (!job) return CMD_RET_FAILURE;
  size_t length = job->output_room;
  if (lzmaBuffToBuffDecompress(job->output, &length, job->input, job->input_room)) return CMD_RET_FAILURE;
  printf("Uncompressed size: %ld = %#lX\n", length, length);
  env_set_hex("filesize", length);
  return CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(unzip) = {.name = "unzip",
                  .maxargs = 4,
                  .cmd_rep = cmd_always_repeatable,
                  .cmd = do_unzip,
                  .usage = "unzip a memory region",
                  .help = "srcaddr dstaddr [dstsize]"};

COMMAND(gzwrite) = {.name = "gzwrite",
                    .maxargs = 8,
                    .cmd_rep = cmd_never_repeatable,
                    .cmd = do_gzwrite,
                    .usage = "unzip and write memory to block device",
                    .help =
                        "<interface> <dev> <addr> length [wbuf=1M [offs=0 [outsize=0]]]\n"
                        "\twbuf is the size in bytes (hex) of write buffer\n"
                        "\t\tand should be padded to erase size for SSDs\n"
                        "\toffs is the output start offset in bytes (hex)\n"
                        "\toutsize is the size of the expected output (hex bytes)\n"
                        "\t\tand is required for files with uncompressed lengths\n"
                        "\t\t4 GiB or larger\n"};

COMMAND(unlz4) = {.name = "unlz4",
                  .maxargs = 4,
                  .cmd_rep = cmd_always_repeatable,
                  .cmd = do_unlz4,
                  .usage = "lz4 uncompress a memory region",
                  .help =
                      "srcaddr dstaddr dstsize\n"
                      "NOTE: Specify the destination size that is sufficiently larger\n"
                      " than the source size.\n"};

COMMAND(lzmadec) = {.name = "lzmadec",
                    .maxargs = 4,
                    .cmd_rep = cmd_always_repeatable,
                    .cmd = do_lzmadec,
                    .usage = "lzma uncompress a memory region",
                    .help = "srcaddr dstaddr [dstsize]"};

}  // namespace tarn
