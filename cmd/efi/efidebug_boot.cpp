// "efidebug boot": lists, removes and orders boot options.
#include <optional>

#include "cmd/efi/efidebug.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "efi/api/image.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/device_path/device_path.h"
#include "efi/memory/pool_owner.h"
#include "efi/variable/variable.h"
#include "efi/variable/variable_names.h"
#include "lib/text/uuid.h"
#include "shell/command.h"

namespace tarn {
namespace {

int do_efi_boot_rm(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc == 1) return CMD_RET_USAGE;
  for (const char *text : std::span{argv + 1, size_t(argc - 1)}) {
    u16 id;
    if (!efidebug_number(text, &id)) return CMD_RET_FAILURE;
    OptionName name;
    efi_create_indexed_name(name, sizeof name, "Boot", id);
    if (efi_set_variable_int(name, &efi_global_variable_guid, 0, 0, nullptr, false) == EFI_SUCCESS) continue;
    printf("Cannot remove %ls\n", name);
    return CMD_RET_FAILURE;
  }
  return CMD_RET_SUCCESS;
}

void show_efi_boot_opt(const char16_t *name) {
  StoredOption stored = efi_read_boot_option(name);
  const efi_load_option &option = stored.option;
  if (stored.status != EFI_SUCCESS) {
    printf(runtime_format(stored.value ? "%ls: invalid load option\n" : "ERROR: Out of memory\n"), name);
    return;
  }
  auto letter = [&](u32 bit, char text) { return option.attributes & bit ? text : '-'; };
  printf("%ls:\nattributes: %c%c%c (0x%08x)\n", name, letter(LOAD_OPTION_ACTIVE, 'A'),
         letter(LOAD_OPTION_FORCE_RECONNECT, 'R'), letter(LOAD_OPTION_HIDDEN, 'H'), option.attributes);
  printf("  label: %ls\n", option.label);
  printf("  file_path: %pD\n", option.file_path);
  PoolPtr<efi_device_path> initrd{efi_dp_from_lo(&option, &efi_lf2_initrd_guid)};
  if (initrd) printf("  initrd_path: %pD\n", initrd.get());
  printf("  data:\n");
  print_hex_dump("    ", DUMP_PREFIX_OFFSET, 16, 1, option.optional_data, stored.optional_size, true);
}

int do_efi_boot_dump(const cmd_tbl *, int, int argc, char *const[]) {
  if (argc > 1) return CMD_RET_USAGE;
  VariableNames names;
  while (names.next())
    if (names.guid() == efi_global_variable_guid && efi_varname_is_load_option(names.name(), nullptr))
      show_efi_boot_opt(names.name());
  return names.status() == EFI_SUCCESS ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
}

int invalid_value(const char *text) {
  printf("invalid value: %s\n", text);
  return CMD_RET_FAILURE;
}

int do_efi_boot_next(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 2) return CMD_RET_USAGE;
  u16 id;
  if (!efidebug_number(argv[1], &id)) return invalid_value(argv[1]);
  if (efi_set_variable_int(u"BootNext", &efi_global_variable_guid, kLastingVariable, sizeof id, &id, true) ==
      EFI_SUCCESS)
    return CMD_RET_SUCCESS;
  printf("Cannot set BootNext\n");
  return CMD_RET_FAILURE;
}

int show_efi_boot_order() {
  size_t size;
  HeapPtr<u16> order{static_cast<u16 *>(efi_get_var(u"BootOrder", &efi_global_variable_guid, &size))};
  if (!order) {
    printf("BootOrder not defined\n");
    return CMD_RET_SUCCESS;
  }
  for (size_t i = 0; i < size / sizeof(u16); i++) {
    OptionName name;
    efi_create_indexed_name(name, sizeof name, "Boot", order[i]);
    StoredOption stored = efi_read_boot_option(name);
    if (stored.status == EFI_SUCCESS) {
      printf("%2d: %ls: %ls\n", int(i + 1), name, stored.option.label);
    } else if (!stored.value) {
      printf("%2d: %ls: (not defined)\n", int(i + 1), name);
    } else {
      printf("%ls: invalid load option\n", name);
      return CMD_RET_FAILURE;
    }
  }
  return CMD_RET_SUCCESS;
}

int do_efi_boot_order(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc == 1) return show_efi_boot_order();
  size_t count = size_t(argc - 1);
  auto order = HeapPtr<u16>::zeroed(count);
  if (!order) return CMD_RET_FAILURE;
  for (size_t i = 0; i < count; i++)
    if (!efidebug_number(argv[i + 1], &order[i])) return invalid_value(argv[i + 1]);
  if (efi_set_variable_int(u"BootOrder", &efi_global_variable_guid, kLastingVariable, count * sizeof(u16), order.get(),
                           true) == EFI_SUCCESS)
    return CMD_RET_SUCCESS;
  printf("Cannot set BootOrder\n");
  return CMD_RET_FAILURE;
}

constexpr cmd_tbl cmd_efidebug_boot_sub[] = {
    {.name = "add", .maxargs = 16, .cmd = do_efi_boot_add},     {.name = "rm", .maxargs = 16, .cmd = do_efi_boot_rm},
    {.name = "dump", .maxargs = 1, .cmd = do_efi_boot_dump},    {.name = "next", .maxargs = 2, .cmd = do_efi_boot_next},
    {.name = "order", .maxargs = 16, .cmd = do_efi_boot_order},
};

}  // namespace

int do_efi_boot_opt(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  return efidebug_run(cmd_efidebug_boot_sub, flag, argc, argv);
}

}  // namespace tarn
