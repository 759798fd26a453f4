// Commands that unpack memory: "unzip", "unlz4", "lzmadec", and "gzwrite" straight onto a block device.
#include "common/console/console.h"
#include "common/global_data.h"
#include "common/shell/command.h"
#include "common/startup/init.h"
#include "disk/part.h"
#include "env/env.h"
#include "lib/decompress/decompress.h"
#include "lib/text/format.h"
#include "memory_operand.h"

namespace tarn {
namespace {

constexpr ulong kUnbounded = ~0ul;

u8 *at(const char *address) { return reinterpret_cast<u8 *>(hextoul(address, nullptr)); }

bool check_places(const char *source, const char *destination, ulong room) {
  dram_make_usable(hextoul(destination, nullptr), room);
  return check_memory(hextoul(source, nullptr), 1) && check_memory(hextoul(destination, nullptr), 1);
}

// The commands are not told how long their input is: at most up to the end of the memory.
ulong input_at(const char *address) {
  ulong start = hextoul(address, nullptr), end = gd->ram_base + gd->ram_size;
  return start >= gd->ram_base && start < end ? end - start : kUnbounded;
}

int do_unzip(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  ulong room = argc > 3 ? hextoul(argv[3], nullptr) : kUnbounded, length = input_at(argv[1]);
  if (!check_places(argv[1], argv[2], room)) return CMD_RET_FAILURE;
  if (gunzip(at(argv[2]), room, at(argv[1]), &length)) return CMD_RET_FAILURE;
  printf("Uncompressed size: %lu = 0x%lX\n", length, length);
  env_set_hex("filesize", length);
  return CMD_RET_SUCCESS;
}

int do_gzwrite(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 5) return CMD_RET_USAGE;
  blk_desc *device;
  if (blk_get_device_by_str(argv[1], argv[2], &device) < 0) return CMD_RET_FAILURE;
  u32 length = hextoul(argv[4], nullptr);
  if (!check_memory(hextoul(argv[3], nullptr), length)) return CMD_RET_FAILURE;
  ulong buffer_size = argc > 5 ? hextoul(argv[5], nullptr) : 1 * MiB;
  u64 offset = argc > 6 ? simple_strtoull(argv[6], nullptr, 16) : 0;
  u64 expected = argc > 7 ? simple_strtoull(argv[7], nullptr, 16) : 0;
  return gzwrite(at(argv[3]), length, device, buffer_size, offset, expected) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_unlz4(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  size_t length = hextoul(argv[3], nullptr);
  if (!check_places(argv[1], argv[2], length)) return CMD_RET_FAILURE;
  if (int ret = ulz4fn(at(argv[1]), input_at(argv[1]), at(argv[2]), &length)) {
    printf("Uncompressed err :%d\n", ret);
    return CMD_RET_FAILURE;
  }
  printf("Uncompressed size: %zd = 0x%zX\n", length, length);
  env_set_hex("filesize", length);
  return CMD_RET_SUCCESS;
}

int do_lzmadec(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  size_t length = argc > 3 ? hextoul(argv[3], nullptr) : kUnbounded;
  if (!check_places(argv[1], argv[2], length)) return CMD_RET_FAILURE;
  if (lzmaBuffToBuffDecompress(at(argv[2]), &length, at(argv[1]), input_at(argv[1]))) return CMD_RET_FAILURE;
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
