// "efidebug capsule": applies firmware updates and shows their results.
#include <cstring>

#include "cmd/efi/efidebug.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/capsule/capsule.h"
#include "efi/setup/setup.h"
#include "efi/variable/variable.h"
#include "memory_map/ram.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Returns the capsule at the address that the user typed, or null after printing a message if it isn't completely
// within memory.
efi_capsule_header *find_capsule(const char *text) {
  ulong address;
  bool valid = parse_ulong(text, 16, &address);
  auto *capsule = reinterpret_cast<efi_capsule_header *>(address);
  const phys_size_t room = valid ? memory_at(address) : 0;
  if (sizeof *capsule <= room && capsule->capsule_image_size <= room) return capsule;
  printf("Invalid address: %s", text);
  return nullptr;
}

void show_header(const efi_capsule_header &capsule) {
  printf("Capsule guid: %pUl\n", &capsule.capsule_guid);
  printf("Capsule flags: 0x%x\n", u32{capsule.flags});
  printf("Capsule header size: 0x%x\n", u32{capsule.header_size});
  printf("Capsule image size: 0x%x\n", u32{capsule.capsule_image_size});
}

int do_efi_capsule_update(const cmd_tbl *, int, int argc, char *const argv[]) {
  bool verbose = argc == 3;
  if (argc < 2 || argc > 3 || (verbose && strcmp(argv[1], "-v"))) return CMD_RET_USAGE;
  efi_capsule_header *capsule = find_capsule(argv[argc - 1]);
  if (!capsule) return CMD_RET_FAILURE;
  if (verbose) show_header(*capsule);
  if (efi_update_capsule(&capsule, 1, 0) == EFI_SUCCESS) return CMD_RET_SUCCESS;
  printf("Cannot handle a capsule at %p\n", capsule);
  return CMD_RET_FAILURE;
}

int do_efi_capsule_on_disk_update(const cmd_tbl *, int, int, char *const[]) {
  return efi_launch_capsules() == EFI_SUCCESS ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
}

int do_efi_capsule_show(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 2) return CMD_RET_USAGE;
  efi_capsule_header *capsule = find_capsule(argv[1]);
  if (!capsule) return CMD_RET_FAILURE;
  show_header(*capsule);
  return CMD_RET_SUCCESS;
}

constexpr const char *efi_fw_type_str[] = {"unknown", "system FW", "device FW", "UEFI driver"};
constexpr const char *efi_update_status_str[] = {
    "success",    "unsuccessful",     "insufficient resources", "incorrect version",        "invalid format",
    "auth error", "power event (AC)", "power event (batt)",     "unsatisfied dependencies",
};
template <size_t count>
const char *name_of(const char *const (&names)[count], u32 number) {
  return number < count ? names[number] : "error";
}

void show_resource(int number, const efi_system_resource_entry &entry) {
  printf("[entry %d]==============================\n", number);
  printf("ESRT: fw_class=%pUL\n", &entry.fw_class);
  printf("ESRT: fw_type=%s\n", name_of(efi_fw_type_str, entry.fw_type));
  printf("ESRT: fw_version=%d\n", entry.fw_version);
  printf("ESRT: lowest_supported_fw_version=%d\n", entry.lowest_supported_fw_version);
  printf("ESRT: capsule_flags=%d\n", entry.capsule_flags);
  printf("ESRT: last_attempt_version=%d\n", entry.last_attempt_version);
  printf("ESRT: last_attempt_status=%s\n", name_of(efi_update_status_str, entry.last_attempt_status));
}

int do_efi_capsule_esrt(const cmd_tbl *, int, int argc, char *const[]) {
  if (argc != 1) return CMD_RET_USAGE;
  auto *esrt = static_cast<const efi_system_resource_table *>(efi_get_configuration_table(efi_esrt_guid));
  if (!esrt) {
    log_info(LOGC_EFI, "ESRT: table not present\n");
    return CMD_RET_SUCCESS;
  }
  constexpr char kLine[] = "========================================\n";
  printf("%s", kLine);
  printf("ESRT: fw_resource_count=%d\n", esrt->fw_resource_count);
  printf("ESRT: fw_resource_count_max=%d\n", esrt->fw_resource_count_max);
  printf("ESRT: fw_resource_version=%lld\n", esrt->fw_resource_version);
  for (u32 i = 0; i < esrt->fw_resource_count; i++) show_resource(int(i), esrt->entries[i]);
  printf("%s", kLine);
  return CMD_RET_SUCCESS;
}

using CapsuleName = char16_t[sizeof "Capsule0000"];

bool read_last_name(CapsuleName &name) {
  size_t size = sizeof name - sizeof *name;  // stored without a terminating zero
  name[std::size(name) - 1] = 0;
  efi_status_t status = efi_get_variable_int(u"CapsuleLast", &efi_guid_capsule_report, nullptr, &size, name, nullptr);
  if (status == EFI_NOT_FOUND) printf("CapsuleLast doesn't exist\n");
  else if (status != EFI_SUCCESS) printf("Failed to get CapsuleLast\n");
  else printf("CapsuleLast is %ls\n", name);
  return status == EFI_SUCCESS;
}

int do_efi_capsule_res(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc > 2) return CMD_RET_USAGE;
  CapsuleName name{};
  u16 index;
  if (argc == 2) {
    if (!efidebug_number(argv[1], &index)) return CMD_RET_USAGE;
    efi_create_indexed_name(name, sizeof name, "Capsule", index);
  } else if (!read_last_name(name)) {
    return CMD_RET_FAILURE;
  }
  efi_capsule_result_variable_header result;
  size_t size = sizeof result;
  if (efi_get_variable_int(name, &efi_guid_capsule_report, nullptr, &size, &result, nullptr) != EFI_SUCCESS ||
      size != sizeof result) {
    printf("Failed to get %ls\n", name);
    return CMD_RET_FAILURE;
  }
  const efi_time &time = result.capsule_processed;
  printf("Result total size: 0x%x\n", result.variable_total_size);
  printf("Capsule guid: %pUl\n", &result.capsule_guid);
  printf("Time processed: %04d-%02d-%02d %02d:%02d:%02d\n", time.year, time.month, time.day, time.hour, time.minute,
         time.second);
  printf("Capsule status: 0x%lx\n", result.capsule_status);
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl cmd_efidebug_capsule_sub[] = {
    {.name = "update", .maxargs = 3, .cmd = do_efi_capsule_update},
    {.name = "show", .maxargs = 2, .cmd = do_efi_capsule_show},
    {.name = "esrt", .maxargs = 1, .cmd = do_efi_capsule_esrt},
    {.name = "disk-update", .maxargs = 1, .cmd = do_efi_capsule_on_disk_update},
    {.name = "result", .maxargs = 2, .cmd = do_efi_capsule_res},
};

}  // namespace

int do_efi_capsule(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  return efidebug_run(cmd_efidebug_capsule_sub, flag, argc, argv);
}

}  // namespace tarn
