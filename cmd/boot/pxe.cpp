// "pxe" fetches the board's boot configuration from a network server and boots from it; "sysboot" boots from one in a
// file system.
#include <cstring>

#include "boot/pxe/pxe_utils.h"
#include "boot/standard/bootmeth.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "net/net.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

constexpr ulong kLongestMenu = 1 * MiB;

bool parse_address(const char *text, ulong *address) { return parse_ulong(text, 16, address); }

const char *configuration_address() { return from_env("pxefile_addr_r"); }

int invalid_address(const char *text) {
  printf("Invalid pxefile address: %s\n", text);
  return CMD_RET_FAILURE;
}

int do_pxe_get(const cmd_tbl *, int, int argc, char *const[]) {
  if (argc != 1) return CMD_RET_USAGE;
  const char *text = configuration_address();
  ulong address, size;
  if (!text || !parse_address(text, &address)) return CMD_RET_FAILURE;
  char *file;
  int error = pxe_get(address, &file, &size, false);
  if (!error) printf("Config file '%s' found\n", file ? file : "");
  else puts(error == -ENOMEM ? "Out of memory\n" : "Config file not found\n");
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_pxe_boot(const cmd_tbl *cmdtp, int, int argc, char *const argv[]) {
  if (argc > 2) return CMD_RET_USAGE;
  const char *text = argc == 2 ? argv[1] : configuration_address();
  if (!text) return CMD_RET_FAILURE;
  ulong address;
  if (!parse_address(text, &address)) return invalid_address(text);
  const ulong room = std::min(kLongestMenu, memory_at(address));
  if (!check_range(address, 1, room)) return CMD_RET_FAILURE;
  if (strnlen(reinterpret_cast<const char *>(address), room) == room) {
    printf("The configuration at 0x%lx has no terminating zero byte\n", address);
    return CMD_RET_FAILURE;
  }
  pxe_context ctx;
  if (pxe_setup_ctx(&ctx, cmdtp, do_get_tftp, nullptr, false, env_get("bootfile"), false)) {
    printf("Out of memory\n");
    return CMD_RET_FAILURE;
  }
  int result = pxe_process(&ctx, address, false);
  pxe_destroy_ctx(&ctx);
  if (result) return CMD_RET_FAILURE;
  copy_filename(net_boot_file_name, "", sizeof net_boot_file_name);
  return CMD_RET_SUCCESS;
}

constinit const cmd_tbl pxe_subcommands[] = {
    {.name = "get", .maxargs = 2, .cmd_rep = cmd_always_repeatable, .cmd = do_pxe_get},
    {.name = "boot", .maxargs = 3, .cmd_rep = cmd_always_repeatable, .cmd = do_pxe_boot},
};

int run_pxe(const cmd_tbl *, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(pxe_subcommands, flag, argc, argv, repeatable);
}

struct Partition {
  const char *interface, *device;
  int fs_type;
};

int sysboot_read_file(pxe_context *ctx, const char *file_path, char *file_addr, ulong *filesizep) {
  auto &partition = *static_cast<const Partition *>(ctx->userdata);
  auto volume = fs::open(partition.interface, partition.device, partition.fs_type);
  if (!volume) return volume.error();
  *filesizep = kLargestBootFile;
  return read_boot_file(*volume, file_path, leading_hex(file_addr), filesizep);
}

int fs_type_of(const char *name) {
  if (strstr(name, "ext2")) return FS_TYPE_EXT;
  if (strstr(name, "fat")) return FS_TYPE_FAT;
  return strstr(name, "any") ? FS_TYPE_ANY : -1;
}

int do_sysboot(const cmd_tbl *cmdtp, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  bool prompt = strstr(argv[1], "-p");
  std::span<char *const> args{argv + 1 + prompt, size_t(argc - 1 - prompt)};
  if (args.size() < 3) return CMD_RET_USAGE;

  const char *address_text = args.size() > 3 ? args[3] : configuration_address();
  if (!address_text) return CMD_RET_FAILURE;
  if (args.size() > 4) env_set("bootfile", args[4]);
  const char *file = args.size() > 4 ? args[4] : env_get("bootfile");
  if (!file) {
    printf("No file name: give one, or set bootfile\n");
    return CMD_RET_FAILURE;
  }
  Partition partition{args[0], args[1], fs_type_of(args[2])};
  if (partition.fs_type < 0) {
    printf("Invalid filesystem: %s\n", args[2]);
    return CMD_RET_FAILURE;
  }
  ulong address;
  if (!parse_address(address_text, &address)) return invalid_address(address_text);

  // The value of "bootfile" can change while the menu runs.
  HeapPtr<char> name{strdup(file)};
  pxe_context ctx;
  if (!name || pxe_setup_ctx(&ctx, cmdtp, sysboot_read_file, &partition, true, name.get(), false)) {
    printf("Out of memory\n");
    return CMD_RET_FAILURE;
  }
  ScopeExit destroy{[&] { pxe_destroy_ctx(&ctx); }};
  // Paths in the configuration are relative to its folder, but its own path isn't.
  char nowhere[] = "";
  pxe_context from_root = ctx;
  from_root.bootdir = nowhere;
  if (get_pxe_file(&from_root, name.get(), address) < 0) {
    printf("Error reading config file\n");
    return CMD_RET_FAILURE;
  }
  return pxe_process(&ctx, address, prompt) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(pxe) = {.name = "pxe",
                .maxargs = 4,
                .cmd_rep = run_pxe,
                .cmd = cmd_discard_repeatable,
                .usage = "commands to get and boot from pxe files\nTo use IPv6 add -ipv6 parameter",
                .help =
                    "get [-ipv6] - try to retrieve a pxe file using tftp\n"
                    "pxe boot [pxefile_addr_r] [-ipv6] - boot from the pxe file at pxefile_addr_r"};

COMMAND(sysboot) = {.name = "sysboot",
                    .maxargs = 7,
                    .cmd_rep = cmd_always_repeatable,
                    .cmd = do_sysboot,
                    .usage = "command to get and boot from syslinux files",
                    .help =
                        "[-p] <interface> <dev[:part]> <ext2|fat|any> [addr] [filename]\n"
                        "    - load and parse syslinux menu file 'filename' from ext2, fat\n"
                        "      or any filesystem on 'dev' on 'interface' to address 'addr'"};

}  // namespace tarn
