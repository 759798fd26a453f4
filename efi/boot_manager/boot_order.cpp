// Boot option numbers: the names of their variables, finding an unused number, and the boot order.
#include <algorithm>

#include "common/console/log.h"
#include "common/text/charset.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

constexpr char16_t kHexDigits[] = u"0123456789ABCDEF";

efi_status_t write_order(const u16 *order, size_t count) {
  return efi_set_variable_int(u"BootOrder", &efi_global_variable_guid, kLastingVariable, count * sizeof *order, order,
                              false);
}

}  // namespace

char16_t *efi_create_indexed_name(char16_t *buffer, size_t buffer_size, const char *name, uint index) {
  size_t length = utf8_utf16_strnlen(name, SIZE_MAX);
  if (buffer_size < (length + 5) * sizeof *buffer) return nullptr;
  char16_t *end = buffer;
  utf8_utf16_strcpy(&end, name);
  for (int shift = 12; shift >= 0; shift -= 4) *end++ = kHexDigits[index >> shift & 0xf];
  *end = 0;
  return end;
}

bool efi_varname_is_load_option(const char16_t *var_name16, int *index) {
  if (u16_strncmp(var_name16, u"Boot", 4)) return false;
  int number = 0;
  for (int i = 4; i < 8; i++) {
    const char16_t *digit = std::find(kHexDigits, kHexDigits + 16, var_name16[i]);
    if (digit == kHexDigits + 16) return false;
    number = number << 4 | int(digit - kHexDigits);
  }
  if (var_name16[8]) return false;
  if (index) *index = number;
  return true;
}

bool efi_search_bootorder(const u16 *bootorder, size_t num, u32 target, u32 *index) {
  const u16 *found = std::find(bootorder, bootorder + num, target);
  if (found == bootorder + num) return false;
  if (index) *index = u32(found - bootorder);
  return true;
}

efi_status_t efi_bootmgr_get_unused_bootoption(char16_t *buf, size_t buf_size, uint *index) {
  if (buf_size < sizeof(OptionName)) return EFI_BUFFER_TOO_SMALL;
  for (*index = 0; *index <= UINT16_MAX; ++*index) {
    efi_create_indexed_name(buf, buf_size, "Boot", *index);
    size_t size = 0;
    if (efi_get_variable_int(buf, &efi_global_variable_guid, nullptr, &size, nullptr, nullptr) == EFI_NOT_FOUND)
      return EFI_SUCCESS;
  }
  return EFI_OUT_OF_RESOURCES;
}

efi_status_t efi_bootmgr_append_bootorder(u16 index) {
  size_t size;
  HeapPtr<u16> order{static_cast<u16 *>(efi_get_var(u"BootOrder", &efi_global_variable_guid, &size))};
  size_t count = size / sizeof index;
  auto longer = HeapPtr<u16>::zeroed(count + 1);
  if (!longer) return EFI_OUT_OF_RESOURCES;
  std::copy(order.get(), order.get() + count, longer.get());
  longer[count] = index;
  return write_order(longer.get(), count + 1);
}

efi_status_t efi_bootmgr_delete_boot_option(u16 boot_index) {
  OptionName name;
  efi_create_indexed_name(name, sizeof name, "Boot", boot_index);
  if (efi_status_t status = efi_set_variable_int(name, &efi_global_variable_guid, 0, 0, nullptr, false);
      status != EFI_SUCCESS) {
    log_err(LOGC_EFI, "delete boot option(%ls) failed\n", name);
    return status;
  }
  size_t size;
  HeapPtr<u16> order{static_cast<u16 *>(efi_get_var(u"BootOrder", &efi_global_variable_guid, &size))};
  u16 *end = order.get() + size / sizeof boot_index, *place = std::find(order.get(), end, boot_index);
  if (place == end) return EFI_SUCCESS;
  return write_order(order.get(), size_t(std::copy(place + 1, end, place) - order.get()));
}

std::optional<u16> efi_read_boot_number(const char16_t *name, efi_status_t *status) {
  u16 number;
  size_t size = sizeof number;
  efi_status_t result = efi_get_variable_int(name, &efi_global_variable_guid, nullptr, &size, &number, nullptr);
  if (status) *status = result;
  return result == EFI_SUCCESS && size == sizeof number ? std::optional{number} : std::nullopt;
}

}  // namespace tarn
