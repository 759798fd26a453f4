// Finding, adding and removing variables. All but the initialisation must also work while an operating system runs.
#include "efi/variable/store.h"

#include "efi/core/event.h"
#include "efi/memory/memory.h"
#include "efi/runtime/runtime.h"
#include "efi/runtime/section.h"

namespace tarn {

// Entries have no fixed addresses: they move when an earlier one is deleted, and the whole store
// gets a new address when the operating system maps it. This pointer is the one from which the
// others are derived.
EFI_RUNTIME_DATA efi_var_file *efi_var_buf = nullptr;
// The variable that was found last, because callers first ask for a variable's size and then for its data.
EFI_RUNTIME_DATA static efi_var_entry *efi_current_var = nullptr;

namespace {

EFI_RUNTIME_CODE efi_var_entry *entry_at(u32 offset) {
  return reinterpret_cast<efi_var_entry *>(reinterpret_cast<u8 *>(efi_var_buf) + offset);
}
EFI_RUNTIME_CODE u32 offset_of(const void *place) {
  return u32(static_cast<const u8 *>(place) - reinterpret_cast<u8 *>(efi_var_buf));
}
// Counts bytes, including the terminator: a name of two characters takes (2 + 1) * 2 = 6.
EFI_RUNTIME_CODE size_t name_size(const char16_t *name) {
  size_t length = 0;
  while (name[length]) length++;
  return (length + 1) * sizeof *name;
}
// Entries start at multiples of 8. Data that ends at offset 61 gives 64, and data that ends at 64
// also gives 64.
EFI_RUNTIME_CODE u32 next_offset(const efi_var_entry *var) {
  return (offset_of(efi_var_data(var)) + var->length + 7) & ~7u;
}
// Each change to the entries must end with this call, after the bytes are in place, because the
// checksum reads them.
EFI_RUNTIME_CODE void set_length(u32 length) {
  efi_var_buf->length = length;
  efi_var_buf->crc32 = efi_crc32_runtime(efi_var_buf->var, length - sizeof(efi_var_file));
}

// Removes the variables without runtime access. After a deletion the offset stays the same,
// because the next entry has moved there, and the length is read again each time since it shrinks.
EFI_RUNTIME_CODE void efi_var_mem_notify_exit_boot_services(efi_event *, void *) {
  u32 offset = sizeof(efi_var_file);
  while (offset < efi_var_buf->length) {
    efi_var_entry *var = entry_at(offset);
    if (var->attr & EFI_VARIABLE_RUNTIME_ACCESS) offset = next_offset(var);
    else efi_var_mem_del(var);
  }
}

EFI_RUNTIME_CODE void efi_var_mem_notify_virtual_address_map(efi_event *, void *) {
  (void)efi_convert_pointer(0, reinterpret_cast<void **>(&efi_var_buf));  // errors can't be reported here
  // Still holds an address from before the change. The next search sets it again.
  efi_current_var = nullptr;
}

}  // namespace

efi_status_t efi_var_mem_init() {
  // Memory of this type is kept when the boot services end, so the operating system can still
  // reach the variables.
  u64 memory;
  efi_status_t status = efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_RUNTIME_SERVICES_DATA,
                                           efi_size_in_pages(kOwnVariablesEnd), &memory);
  if (status != EFI_SUCCESS) return status;
  efi_var_buf = reinterpret_cast<efi_var_file *>(memory);
  efi_current_var = nullptr;
  memset(efi_var_buf, 0, kOwnVariablesEnd);
  efi_var_buf->magic = EFI_VAR_FILE_MAGIC;
  efi_var_buf->length = sizeof(efi_var_file);
  efi_event *event;
  // Registered only now, because the handlers use the store.
  status = efi_create_event(EVT_SIGNAL_EXIT_BOOT_SERVICES, TPL_CALLBACK, efi_var_mem_notify_exit_boot_services, nullptr,
                            nullptr, &event);
  if (status != EFI_SUCCESS) return status;
  return efi_create_event(EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE, TPL_CALLBACK, efi_var_mem_notify_virtual_address_map,
                          nullptr, nullptr, &event);
}

EFI_RUNTIME_CODE const void *efi_var_data(const efi_var_entry *var) {
  return reinterpret_cast<const u8 *>(var->name) + name_size(var->name);
}

// Sets `next` even if the variable doesn't match, as efi_var_mem_find uses it to move on. A match
// is remembered for the following search.
EFI_RUNTIME_CODE bool efi_var_mem_compare(efi_var_entry *var, const efi_guid_t *guid, const char16_t *name,
                                          efi_var_entry **next) {
  if (next) {
    u32 offset = next_offset(var);
    *next = offset < efi_var_buf->length ? entry_at(offset) : nullptr;
  }
  for (size_t i = 0; i < sizeof guid->b; i++)
    if (var->guid.b[i] != guid->b[i]) return false;
  // Stops at the first difference. Reaching the terminator in both names at once means that they
  // are equal.
  for (size_t i = 0; var->name[i] == name[i]; i++) {
    if (name[i]) continue;
    efi_current_var = var;
    return true;
  }
  return false;
}

EFI_RUNTIME_CODE efi_var_entry *efi_var_mem_find(const efi_guid_t *guid, const char16_t *name, efi_var_entry **next) {
  efi_var_entry *var = efi_var_buf->length > sizeof(efi_var_file) ? efi_var_buf->var : nullptr;
  // An empty name starts a listing: `next` is then the first variable, or null if the store is
  // empty.
  if (!*name) {
    if (next) *next = var;
    return nullptr;
  }
  // If the remembered variable is a different one, `next` now holds a wrong value, but each path
  // below sets it again.
  if (efi_current_var && efi_var_mem_compare(efi_current_var, guid, name, next)) return efi_current_var;
  efi_var_entry *behind = nullptr;
  for (; var; var = behind) {
    if (!efi_var_mem_compare(var, guid, name, &behind)) continue;
    if (next) *next = behind;
    return var;
  }
  if (next) *next = nullptr;
  return nullptr;
}

EFI_RUNTIME_CODE efi_status_t efi_var_mem_ins(const char16_t *variable_name, const efi_guid_t *vendor, u32 attributes,
                                              size_t size1, const void *data1, size_t size2, const void *data2,
                                              u64 time, u32 end) {
  u32 start = (efi_var_buf->length + 7) & ~7u;
  // If the store already reaches beyond the limit, the room is 0 instead of a wrapped, huge
  // number.
  size_t name_bytes = name_size(variable_name), room = start < end ? end - start : 0;
  // Checked one after the other, because the sum of an application's sizes could overflow.
  if (room < sizeof(efi_var_entry) || room - sizeof(efi_var_entry) < name_bytes) return EFI_OUT_OF_RESOURCES;
  room -= sizeof(efi_var_entry) + name_bytes;
  // With room for 100 bytes and pieces of 60 and 50, 40 bytes are left after the first, so the
  // second is refused.
  if (room < size1 || room - size1 < size2) return EFI_OUT_OF_RESOURCES;

  efi_var_entry *var = entry_at(start);
  var->length = u32(size1 + size2);
  var->attr = attributes;
  var->time = time;
  efi_memcpy_runtime(&var->guid, vendor, sizeof(efi_guid_t));
  efi_memcpy_runtime(var->name, variable_name, name_bytes);
  u8 *data = reinterpret_cast<u8 *>(var->name) + name_bytes;
  // The first piece may be the data of an existing entry, when a value is appended to. That is
  // fine, because the new entry lies behind all existing ones.
  efi_memcpy_runtime(data, data1, size1);
  efi_memcpy_runtime(data + size1, data2, size2);
  // Only this makes the entry part of the store, so it comes after all the copying.
  set_length(next_offset(var));
  return EFI_SUCCESS;
}

// Pointers to this entry and to later ones are no longer valid afterwards. Null is allowed, so
// callers can pass a variable that didn't exist.
EFI_RUNTIME_CODE void efi_var_mem_del(efi_var_entry *var) {
  if (!var) return;
  // Later entries move, so a remembered one must be forgotten too. Earlier ones stay where they
  // are.
  if (efi_current_var >= var) efi_current_var = nullptr;
  u32 start = offset_of(var), next = next_offset(var), length = efi_var_buf->length;
  u32 rest = next < length ? length - next : 0;
  efi_memcpy_runtime(var, entry_at(next), rest);  // copies forwards, as needed for moving data towards the start
  set_length(start + rest);
}

// The fixed part of one more entry is already subtracted; its name and data must share the result.
// It is 0 if the firmware's own variables reach beyond the limit.
EFI_RUNTIME_CODE u64 efi_var_mem_free() {
  u32 used = efi_var_buf->length + sizeof(efi_var_entry);
  return used < EFI_VAR_BUF_SIZE ? EFI_VAR_BUF_SIZE - used : 0;
}

EFI_RUNTIME_CODE efi_status_t efi_get_variable_mem(const char16_t *variable_name, const efi_guid_t *vendor,
                                                   u32 *attributes, size_t *data_size, void *data, u64 *timep) {
  if (!variable_name || !vendor || !data_size) return EFI_INVALID_PARAMETER;
  const efi_var_entry *var = efi_var_mem_find(vendor, variable_name, nullptr);
  if (!var) return EFI_NOT_FOUND;
  if (attributes) *attributes = var->attr;
  if (timep) *timep = var->time;
  size_t room = *data_size;
  *data_size = var->length;
  // Comes before the check for a null buffer, so that callers can ask for the size with a length
  // of 0 and no buffer. The size and attributes are already set at this point.
  if (room < var->length) return EFI_BUFFER_TOO_SMALL;
  if (!data) return EFI_INVALID_PARAMETER;
  efi_memcpy_runtime(data, efi_var_data(var), var->length);
  return EFI_SUCCESS;
}

EFI_RUNTIME_CODE efi_status_t efi_get_next_variable_name_mem(size_t *variable_name_size, char16_t *variable_name,
                                                             efi_guid_t *vendor) {
  if (!variable_name_size || !variable_name || !vendor) return EFI_INVALID_PARAMETER;
  // The name must end within the buffer. A size of 7 bytes gives 3 whole characters, and one of
  // them must be the terminator.
  size_t units = *variable_name_size / sizeof *variable_name, length = 0;
  while (length < units && variable_name[length]) length++;
  if (length == units) return EFI_INVALID_PARAMETER;

  efi_var_entry *next;
  // A name that isn't found is an error, except for the empty one, for which the search returns
  // null by design.
  if (!efi_var_mem_find(vendor, variable_name, &next) && length) return EFI_INVALID_PARAMETER;
  if (!next) return EFI_NOT_FOUND;
  size_t room = *variable_name_size;
  *variable_name_size = name_size(next->name);
  // Name and GUID are still unchanged here, so the caller can try again with a larger buffer and
  // continue from the same variable.
  if (room < *variable_name_size) return EFI_BUFFER_TOO_SMALL;
  efi_memcpy_runtime(variable_name, next->name, *variable_name_size);
  efi_memcpy_runtime(vendor, &next->guid, sizeof *vendor);
  return EFI_SUCCESS;
}

}  // namespace tarn
