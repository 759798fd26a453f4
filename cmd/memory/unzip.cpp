// Commands that unpack memory: "unzip", "unlz4", "lzmadec", and "gzwrite" straight onto a block device.
#include <algorithm>
#include <optional>

#include "arch/global_data.h"
#include "arch/init.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/decompress/decompress.h"
#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "env/env.h"
#include "shell/command.h"
#include "shell/numbers.h"
#include "storage/gzwrite.h"

namespace tarn {
namespace {

u8 *at(const char *address) { return reinterpret_cast<u8 *>(hextoul(address, nullptr)); }

ulong free_memory_at(ulong address) {
  ulong free = free_ram_at(address);
  return dram_make_usable(address, free) ? free : 0;
}

struct Input {
  const u8 *data;
  ulong room;  // the commands are not told how long their input is
};

std::optional<Input> input_at(const char *text) {
  ulong address = hextoul(text, nullptr), end = gd->ram_base + gd->ram_size;
  if (!check_memory(address, 1)) return {};
  ulong room = free_memory_at(address);
  if (!room) room = address >= gd->ram_base && address < end ? end - address : ~0ul;
  return Input{at(text), room};
}

// How much may be unpacked to an address: all that is free there, or less when the user says so. 0 after a message.
ulong output_room(const char *text, const char *size) {
  ulong address = hextoul(text, nullptr), room = free_memory_at(address);
  if (!room) printf("There is no free memory at 0x%lx\n", address);
  return size ? std::min(room, hextoul(size, nullptr)) : room;
}

int do_unzip(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  auto input = input_at(argv[1]);
  ulong room = output_room(argv[2], argv[3]);
  if (!input || !room) return CMD_RET_FAILURE;
  ulong length = input->room;
  if (gunzip(at(argv[2]), room, input->data, &length)) return CMD_RET_FAILURE;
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
  if (blk_get_device_by_str(argv[1], argv[2], &device) < 0) return CMD_RET_FAILURE;
  if (!check_memory(address, length)) return CMD_RET_FAILURE;
  auto data = reinterpret_cast<u8 *>(address);
  return gzwrite(data, length, device, buffer_size, offset, expected) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_unlz4(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  auto input = input_at(argv[1]);
  size_t length = output_room(argv[2], argv[3]);
  if (!input || !length) return CMD_RET_FAILURE;
  if (int ret = ulz4fn(input->data, input->room, at(argv[2]), &length)) {
    printf("Uncompressed err :%d\n", ret);
    return CMD_RET_FAILURE;
  }
  printf("Uncompressed size: %zd = 0x%zX\n", length, length);
  env_set_hex("filesize", length);
  return CMD_RET_SUCCESS;
}

int do_lzmadec(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  auto input = input_at(argv[1]);
  size_t length = output_room(argv[2], argv[3]);
  if (!input || !length) return CMD_RET_FAILURE;
  if (lzmaBuffToBuffDecompress(at(argv[2]), &length, input->data, input->room)) return CMD_RET_FAILURE;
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
