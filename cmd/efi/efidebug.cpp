// "efidebug": shows and changes the state of the UEFI subsystem.
#include "cmd/efi/efidebug.h"

#include <cstring>

#include "cmd/efi/env_efi.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/boot_manager/initrd.h"
#include "efi/efi_loader.h"
#include "efi/image/image.h"
#include "efi/memory/pool_owner.h"
#include "efi/network/network.h"
#include "efi/variable/variable.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int do_efi_test_bootmgr(const cmd_tbl *, int, int, char *const[]) {
  efi_handle_t image;
  void *load_options;
  efi_status_t status = efi_bootmgr_load(&image, &load_options);
  printf("efi_bootmgr_load() returned: %ld\n", efi_error_number(status));
  HeapPtr options{static_cast<u8 *>(load_options)};

  PoolPtr<char16_t> exit_data;
  size_t exit_data_size = 0;
  status = efi_start_image(image, &exit_data_size, exit_data.out());
  printf("efi_start_image() returned: %ld\n", efi_error_number(status));
  efi_restore_gd();
  (void)efi_initrd_deregister();  // an error doesn't matter: the test is over
  efi_net_end_use();
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl cmd_efidebug_test_sub[] = {{.name = "bootmgr", .maxargs = 1, .cmd = do_efi_test_bootmgr}};

int do_efi_test(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  return efidebug_run(cmd_efidebug_test_sub, flag, argc, argv);
}

int do_efi_query_info(const cmd_tbl *, int, int argc, char *const argv[]) {
  struct {
    const char *option;
    u32 bit;
  } constexpr options[] = {{"-nv", EFI_VARIABLE_NON_VOLATILE},
                           {"-bs", EFI_VARIABLE_BOOTSERVICE_ACCESS},
                           {"-rt", EFI_VARIABLE_RUNTIME_ACCESS},
                           {"-at", EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS}};
  u32 attributes = 0;
  for (const char *word : std::span{argv + 1, size_t(argc - 1)})
    for (const auto &option : options)
      if (!strcmp(word, option.option)) attributes |= option.bit;
  u64 maximum, remaining, largest;
  efi_status_t status = efi_query_variable_info_int(attributes, &maximum, &remaining, &largest);
  if (status != EFI_SUCCESS) {
    printf("Error: Cannot query UEFI variables, r = %lu\n", efi_error_number(status));
    return CMD_RET_FAILURE;
  }
  printf("Max storage size %llu\n", maximum);
  printf("Remaining storage size %llu\n", remaining);
  printf("Max variable size %llu\n", largest);
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl cmd_efidebug_sub[] = {
    {.name = "boot", .maxargs = 16, .cmd = do_efi_boot_opt},
    {.name = "capsule", .maxargs = 16, .cmd = do_efi_capsule},
    {.name = "drivers", .maxargs = 1, .cmd = do_efi_show_drivers},
    {.name = "dh", .maxargs = 1, .cmd = do_efi_show_handles},
    {.name = "images", .maxargs = 1, .cmd = do_efi_show_images},
    {.name = "memmap", .maxargs = 1, .cmd = do_efi_show_memmap},
    {.name = "tables", .maxargs = 1, .cmd = do_efi_show_tables},
    {.name = "test", .maxargs = 16, .cmd = do_efi_test},
    {.name = "query", .maxargs = 16, .cmd = do_efi_query_info},
};

int do_efidebug(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  return efi_is_available() ? efidebug_run(cmd_efidebug_sub, flag, argc, argv) : CMD_RET_FAILURE;
}

}  // namespace

int efidebug_run(std::span<const cmd_tbl> table, int flag, int argc, char *const argv[]) {
  const cmd_tbl *command = argc < 2 ? nullptr : find_cmd_tbl(argv[1], table.data(), int(table.size()));
  return command ? command->cmd(command, flag, argc - 1, argv + 1) : CMD_RET_USAGE;
}

bool efidebug_number(const char *text, u16 *number) {
  ulong value;
  bool valid = parse_ulong(text, 16, &value) && value <= UINT16_MAX;
  *number = u16(value);
  return valid;
}

COMMAND(efidebug) = {
    .name = "efidebug",
    .maxargs = 16,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_efidebug,
    .usage = "Configure UEFI environment",
    .help =
        "boot add - set UEFI BootXXXX variable\n"
        "  -b|-B <bootid> <label> <interface> <devnum>[:<part>] <file path>\n"
        "  -i|-I <interface> <devnum>[:<part>] <initrd file path>\n"
        "  (-b, -i for short form device path)\n"
        "  -s '<optional data>'\n"
        "efidebug boot rm <bootid#1> [<bootid#2> [<bootid#3> [...]]] - delete UEFI BootXXXX variables\n"
        "efidebug boot dump - dump all UEFI BootXXXX variables\n"
        "efidebug boot next <bootid> - set UEFI BootNext variable\n"
        "efidebug boot order [<bootid#1> [<bootid#2> [<bootid#3> [...]]]] - set/show UEFI boot order\n"
        "efidebug capsule update [-v] <capsule address> - process a capsule\n"
        "efidebug capsule disk-update - update a capsule from disk\n"
        "efidebug capsule show <capsule address> - show capsule information\n"
        "efidebug capsule result [<capsule result var>] - show a capsule update result\n"
        "efidebug capsule esrt - print the ESRT\n"
        "efidebug drivers - show UEFI drivers\n"
        "efidebug dh - show UEFI handles\n"
        "efidebug images - show loaded images\n"
        "efidebug memmap - show UEFI memory map\n"
        "efidebug tables - show UEFI configuration tables\n"
        "efidebug test bootmgr - run simple bootmgr for test\n"
        "efidebug query [-nv][-bs][-rt][-at] - show size of UEFI variables store",
};

}  // namespace tarn
