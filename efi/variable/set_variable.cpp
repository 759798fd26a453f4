// Changes variables: checks whether the standard and the variable's protection allow it, and saves non-volatile
// variables in the file.
#include <algorithm>

#include "common/heap/owner.h"
#include "efi/security/auth_variable.h"
#include "efi/variable/file.h"
#include "efi/variable/store.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

constexpr u32 kNv = EFI_VARIABLE_NON_VOLATILE, kBs = EFI_VARIABLE_BOOTSERVICE_ACCESS, kRt = EFI_VARIABLE_RUNTIME_ACCESS,
              kHardwareError = EFI_VARIABLE_HARDWARE_ERROR_RECORD,
              kAuthenticated = EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS,
              kEveryBit = kNv | kBs | kRt | kHardwareError | EFI_VARIABLE_AUTHENTICATED_WRITE_ACCESS | kAuthenticated |
                          EFI_VARIABLE_APPEND_WRITE;

}  // namespace

efi_status_t efi_check_variable_attributes(u32 attributes) {
  if (attributes & EFI_VARIABLE_AUTHENTICATED_WRITE_ACCESS) return EFI_UNSUPPORTED;
  if ((attributes & (kRt | kBs)) == kRt || (attributes & kEveryBit) == kNv) return EFI_INVALID_PARAMETER;
  if (attributes & kHardwareError && (attributes & (kNv | kBs | kRt)) != (kNv | kBs | kRt))
    return EFI_INVALID_PARAMETER;
  return EFI_SUCCESS;
}

namespace {

// Whether the variable that exists may be changed in this way.
efi_status_t check_existing(const efi_var_entry &var, u32 attributes, bool remove, bool ro_check) {
  if (ro_check && var.attr & EFI_VARIABLE_READ_ONLY) return EFI_WRITE_PROTECTED;
  u32 differences = (attributes ^ var.attr) & (ro_check ? ~0u : ~EFI_VARIABLE_READ_ONLY);
  return !remove && differences ? EFI_INVALID_PARAMETER : EFI_SUCCESS;
}

bool is_same(const efi_var_entry &old, u32 attributes, ByteView value, u64 time) {
  return old.attr == attributes && old.time == time && old.length == value.size() &&
         !memcmp(efi_var_data(&old), value.data(), value.size());
}

// Appends the new entry before the old one is deleted, so that there is always one of them, even if something fails. An
// unchanged variable keeps its place: the file then stays the same, and isn't written.
efi_status_t replace(efi_var_entry *old, const char16_t *name, const efi_guid_t *vendor, u32 attributes, bool append,
                     ByteView value, u64 time, u32 end) {
  if (old && !append && is_same(*old, attributes, value, time)) return EFI_SUCCESS;
  efi_status_t status = efi_var_mem_ins(name, vendor, attributes, append ? old->length : 0,
                                        append ? efi_var_data(old) : nullptr, value.size(), value.data(), time, end);
  if (status == EFI_SUCCESS) efi_var_mem_del(old);
  return status;
}

}  // namespace

efi_status_t efi_set_variable_int(const char16_t *name, const efi_guid_t *vendor, u32 attributes, size_t data_size,
                                  const void *data, bool ro_check) {
  if (!name || !*name || !vendor || (data_size && !data)) return EFI_INVALID_PARAMETER;
  if (efi_status_t status = efi_check_variable_attributes(attributes); status != EFI_SUCCESS) return status;

  efi_var_catch_up(true);
  efi_var_entry *var = efi_var_mem_find(vendor, name, nullptr);
  bool append = attributes & EFI_VARIABLE_APPEND_WRITE;
  attributes &= ~EFI_VARIABLE_APPEND_WRITE;
  bool remove = !append && (!data_size || !attributes);
  efi_auth_var_type type = efi_auth_var_get_type(name, vendor);
  u64 time = efi_auth_deletion_times[type];
  if (var) {
    if (efi_status_t status = check_existing(*var, attributes, remove, ro_check); status != EFI_SUCCESS) return status;
    time = var->time;
  } else if (append || remove) {
    return EFI_NOT_FOUND;
  }

  if (type >= EFI_AUTH_VAR_PK && !(attributes & kAuthenticated)) return EFI_INVALID_PARAMETER;
  // A deletion needs no matching attributes, but a signed variable must not be deleted without a signature.
  if (ro_check && efi_secure_boot_enabled() && var && var->attr & kAuthenticated && !(attributes & kAuthenticated))
    return EFI_SECURITY_VIOLATION;
  ByteView payload = bytes_at(data, data_size);
  if (attributes & kAuthenticated) {
    u64 previous = time;
    auto authenticated = efi_variable_authenticate(name, vendor, attributes, payload, &time);
    if (!authenticated) return EFI_SECURITY_VIOLATION;
    // While secure boot is off, appended data may have no time stamp. The variable then keeps the previous one, so that
    // older changes are still rejected later.
    if (append) time = std::max(time, previous);
    payload = *authenticated;
    remove = !append && payload.empty();
    if (remove && !var) return EFI_NOT_FOUND;
  }

  if (remove) {
    attributes = var->attr;
    efi_var_mem_del(var);
    if (type >= EFI_AUTH_VAR_PK) efi_auth_deletion_times[type] = time;
  } else if (efi_status_t status = replace(var, name, vendor, attributes, append, payload, time,
                                           ro_check ? EFI_VAR_BUF_SIZE : kOwnVariablesEnd);
             status != EFI_SUCCESS) {
    return status;
  }
  // Errors are ignored, because the variable is set at least until the next reset. Both functions report errors
  // themselves.
  if (type == EFI_AUTH_VAR_PK) (void)efi_init_secure_state();
  // Keys for secure boot are never read from the file, so boards set them at each start. That must not write the file.
  if (attributes & kNv && type < EFI_AUTH_VAR_PK) (void)efi_var_to_file(!ro_check);
  return EFI_SUCCESS;
}

efi_status_t efi_query_variable_info_int(u32 attributes, u64 *maximum_storage, u64 *remaining_storage,
                                         u64 *maximum_size) {
  if (!attributes) return EFI_INVALID_PARAMETER;
  if (attributes & EFI_VARIABLE_AUTHENTICATED_WRITE_ACCESS || !(attributes & kEveryBit)) return EFI_UNSUPPORTED;
  if (attributes == kNv || (attributes & (kRt | kBs)) == kRt || attributes & ~kEveryBit) return EFI_INVALID_PARAMETER;
  *maximum_storage = EFI_VAR_BUF_SIZE - sizeof(efi_var_file);
  *remaining_storage = efi_var_mem_free();
  *maximum_size = EFI_VAR_BUF_SIZE - sizeof(efi_var_file) - sizeof(efi_var_entry);
  return EFI_SUCCESS;
}

efi_status_t efi_get_variable_int(const char16_t *name, const efi_guid_t *vendor, u32 *attributes, size_t *data_size,
                                  void *data, u64 *timep) {
  efi_var_catch_up();
  return efi_get_variable_mem(name, vendor, attributes, data_size, data, timep);
}

efi_status_t efi_get_next_variable_name_int(size_t *name_size, char16_t *name, efi_guid_t *vendor) {
  efi_var_catch_up();
  return efi_get_next_variable_name_mem(name_size, name, vendor);
}

void *efi_get_var(const char16_t *name, const efi_guid_t *vendor, size_t *size) {
  size_t length = 0;
  if (size) *size = 0;
  if (efi_get_variable_int(name, vendor, nullptr, &length, nullptr, nullptr) != EFI_BUFFER_TOO_SMALL) return nullptr;
  auto data = HeapPtr<u8>::zeroed(length);
  if (!data || efi_get_variable_int(name, vendor, nullptr, &length, data.get(), nullptr) != EFI_SUCCESS) return nullptr;
  if (size) *size = length;
  return data.release();
}

}  // namespace tarn
