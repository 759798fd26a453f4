// "env print -e" lists UEFI variables.
#include <cstring>

#include "cmd/efi/env_efi.h"
#include "common/heap/owner.h"
#include "common/text/charset.h"
#include "common/text/format.h"
#include "efi/setup/setup.h"
#include "efi/variable/variable.h"
#include "efi/variable/variable_names.h"
#include "lib/calendar.h"
#include "lib/text/uuid.h"
#include "shell/command.h"

namespace tarn {
namespace {

struct AttributeName {
  u32 bit;
  const char *text;
};
constexpr AttributeName efi_var_attrs[] = {
    {EFI_VARIABLE_NON_VOLATILE, "NV"},
    {EFI_VARIABLE_BOOTSERVICE_ACCESS, "BS"},
    {EFI_VARIABLE_RUNTIME_ACCESS, "RT"},
    {EFI_VARIABLE_AUTHENTICATED_WRITE_ACCESS, "AW"},
    {EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS, "AT"},
    {EFI_VARIABLE_READ_ONLY, "RO"},
};

// Which variables to print, and whether to dump their values.
struct Selection {
  std::span<char *const> names;  // empty: all
  bool any_guid = true, dump = true;
  efi_guid_t guid;

  bool includes(const char16_t *name, const efi_guid_t &vendor) const {
    if (!any_guid && vendor != guid) return false;
    if (names.empty()) return true;
    HeapPtr<char> text{utf16_utf8_strdup(name)};
    if (!text) return false;
    for (const char *wanted : names)
      if (!strcmp(wanted, text.get())) return true;
    return false;
  }
};

void print_attributes(u32 attributes) {
  const char *separator = "";
  for (const AttributeName &attribute : efi_var_attrs) {
    if (!(attributes & attribute.bit)) continue;
    printf("%s%s", separator, attribute.text);
    separator = "|";
  }
}

void efi_dump_single_var(const char16_t *name, const efi_guid_t &guid, bool dump) {
  u32 attributes;
  u64 time;
  size_t size = 0;
  efi_status_t status = efi_get_variable_int(name, &guid, &attributes, &size, nullptr, &time);
  HeapPtr<u8> data{status == EFI_BUFFER_TOO_SMALL ? static_cast<u8 *>(efi_get_var(name, &guid, &size)) : nullptr};
  if (!data) {
    printf("Error: \"%ls\" not defined\n", name);
    return;
  }
  printf("%ls:\n    %pUl (%pUs)\n", name, &guid, &guid);
  if (attributes & EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS) {
    rtc_time date;
    rtc_to_tm(time, &date);
    printf("    %04d-%02d-%02d %02d:%02d:%02d\n", date.tm_year, date.tm_mon, date.tm_mday, date.tm_hour, date.tm_min,
           date.tm_sec);
  }
  printf("    ");
  print_attributes(attributes);
  printf(", DataSize = 0x%zx\n", size);
  if (dump) print_hex_dump("    ", DUMP_PREFIX_OFFSET, 16, 1, data.get(), size, true);
}

int print_selected(const Selection &selection) {
  bool found = false;
  for (VariableNames variables; variables.next();) {
    if (!selection.includes(variables.name(), variables.guid())) continue;
    found = true;
    efi_dump_single_var(variables.name(), variables.guid(), selection.dump);
  }
  if (found || selection.names.size() != 1) return CMD_RET_SUCCESS;
  printf("Error: \"%s\" not defined\n", selection.names[0]);
  return CMD_RET_FAILURE;
}

}  // namespace

bool efi_is_available() {
  efi_status_t status = efi_init_obj_list();
  if (status != EFI_SUCCESS) printf("Error: Cannot initialize UEFI sub-system, r = %lu\n", efi_error_number(status));
  return status == EFI_SUCCESS;
}

int do_env_print_efi(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (!efi_is_available()) return CMD_RET_FAILURE;
  Selection selection{.names{argv + 1, size_t(argc - 1)}};
  auto take = [&] {
    const char *word = selection.names[0];
    selection.names = selection.names.subspan(1);
    return word;
  };
  while (!selection.names.empty() && selection.names[0][0] == '-') {
    const char *option = take();
    if (!strcmp(option, "-n")) {
      selection.dump = false;
    } else if (!strcmp(option, "-guid") && !selection.names.empty() &&
               !uuid_str_to_bin(take(), selection.guid.b, UUID_STR_FORMAT_GUID)) {
      selection.any_guid = false;
    } else {
      return CMD_RET_USAGE;
    }
  }
  return print_selected(selection);
}

}  // namespace tarn
