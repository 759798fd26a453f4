// Variables, before and after the end of the boot services.
#include <cstring>
#include <string_view>

#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

constexpr efi_guid_t vendor0 = "67029eb5-0af2-f6b1-da53-fcb566dd1ce6"_guid;
constexpr efi_guid_t vendor1 = "ff629290-1fc1-d73f-8fb1-32f90ca042ea"_guid;
// Test data. Different parts of it are written, so that a wrong offset or length shows up in the
// comparisons.
constexpr u8 v[16] = {0x5d, 0xd1, 0x5e, 0x51, 0x5a, 0x05, 0xc7, 0x0c, 0x35, 0x4a, 0xae, 0x87, 0xa5, 0xdf, 0x0f, 0x65};
constexpr char16_t var0[] = u"efi_st_var0", var1[] = u"efi_st_var1";
// In bytes, as the firmware counts; the name buffers therefore have 80 / 2 = 40 characters.
constexpr size_t kNameSize = 80;

efi_status_t set(const char16_t *name, const efi_guid_t &vendor, u32 attributes, const u8 *data, size_t size) {
  return efi_st.runtime->set_variable(name, &vendor, attributes, size, data);
}
// On entry `size` is the capacity of `data`; on success it becomes the length of the value.
efi_status_t get(const char16_t *name, const efi_guid_t &vendor, size_t &size, u8 *data) {
  return efi_st.runtime->get_variable(name, &vendor, nullptr, &size, data);
}

// A failing query is only noted as a to-do and doesn't fail the test, but if it succeeds, none of
// the three sizes may be zero.
int check_variable_info() {
  u64 maximum, remaining, maximum_size;
  if (efi_st.runtime->query_variable_info(EFI_VARIABLE_BOOTSERVICE_ACCESS, &maximum, &remaining, &maximum_size)) {
    efi_st_todo("QueryVariableInfo failed\n");
    return 0;
  }
  return maximum && remaining && maximum_size ? 0 : efi_st_error("QueryVariableInfo: wrong info\n");
}

// Creates var0 and reads it into a buffer declared to be exactly as long as the value. The byte
// after those 3 is a marker that must survive.
int check_exact_buffer() {
  if (set(var0, vendor0, EFI_VARIABLE_BOOTSERVICE_ACCESS, v + 4, 3)) return efi_st_error("SetVariable failed\n");
  u8 data[16];
  data[3] = 0xff;
  size_t size = 3;
  if (get(var0, vendor0, size, data)) return efi_st_error("GetVariable failed\n");
  if (memcmp(data, v + 4, 3)) return efi_st_error("GetVariable returned wrong value\n");
  return data[3] == 0xff ? 0 : efi_st_error("GetVariable wrote past the end of the buffer\n");
}

// Creates var1 with the first 8 bytes of `v` and reads it with 16 bytes of room, so `size` must
// shrink to 8.
int check_larger_buffer() {
  if (set(var1, vendor1, EFI_VARIABLE_BOOTSERVICE_ACCESS, v, 8)) return efi_st_error("SetVariable failed\n");
  u8 data[16];
  size_t size = sizeof data;
  if (get(var1, vendor1, size, data)) return efi_st_error("GetVariable failed\n");
  if (size != 8) return efi_st_error("GetVariable returned wrong length %u\n", u32(size));
  return memcmp(data, v, 8) ? efi_st_error("GetVariable returned wrong value\n") : 0;
}

// Needs the 8 bytes that check_larger_buffer stored in var1. Appending the next 7 bytes of `v`
// should give its first 15. A wrong length or value is only noted as a to-do.
int check_appending() {
  constexpr u32 attributes = EFI_VARIABLE_BOOTSERVICE_ACCESS | EFI_VARIABLE_APPEND_WRITE;
  if (set(var1, vendor1, attributes, v + 8, 7)) return efi_st_error("SetVariable(APPEND_WRITE) failed\n");
  u8 data[16];
  size_t size = sizeof data;
  if (get(var1, vendor1, size, data)) return efi_st_error("GetVariable failed\n");
  if (size != 15) efi_st_todo("GetVariable returned wrong length %u\n", u32(size));
  // `size` can't exceed the 16 bytes offered, which is also the length of `v`, so the comparison
  // stays within both arrays.
  if (memcmp(data, v, size)) efi_st_todo("GetVariable returned wrong value\n");
  if (set(u"efi_none", vendor1, attributes, v, 15) != EFI_NOT_FOUND)
    return efi_st_error("SetVariable(APPEND_WRITE) with size 0 to non-existent variable returns wrong code\n");
  return 0;
}

// Passes null for each parameter in turn, and then sizes that are too small for the name given.
int check_name_parameters() {
  char16_t name[kNameSize / 2]{};
  efi_guid_t guid{};
  size_t size = kNameSize, one = 1, too_short = 16;
  auto next = efi_st.runtime->get_next_variable_name;
  bool refused =
      next(nullptr, name, &guid) == EFI_INVALID_PARAMETER && next(&size, nullptr, &guid) == EFI_INVALID_PARAMETER &&
      next(&size, name, nullptr) == EFI_INVALID_PARAMETER && next(&one, name, &guid) == EFI_INVALID_PARAMETER;
  // This name takes 12 characters with its terminating zero, or 24 bytes, so a declared size of 16
  // can't hold it and the call must be refused.
  memcpy(name, var1, sizeof var1);
  refused = refused && next(&too_short, name, &guid) == EFI_INVALID_PARAMETER;
  return refused ? 0 : efi_st_error("GetNextVariableName missing parameter check\n");
}

// Walks through all variables. An empty name starts the walk, and each call replaces `name` and
// `guid` with the next variable's, so they must be passed on unchanged to find the one after it.
int check_enumeration() {
  char16_t name[kNameSize / 2]{};
  efi_guid_t guid{};
  bool found0 = false, found1 = false;
  for (;;) {
    // Set anew for every call, because the firmware overwrites it with the length of the name
    // found.
    size_t size = kNameSize;
    efi_status_t status = efi_st.runtime->get_next_variable_name(&size, name, &guid);
    if (status == EFI_NOT_FOUND) break;
    if (status) return efi_st_error("GetNextVariableName failed (%u)\n", u32(status));
    // The view makes the comparisons below look at the characters; comparing the arrays would
    // compare addresses.
    std::u16string_view text{name};
    found1 |= text == var1 && guid == vendor1;
    if (text != var0 || guid != vendor0) continue;
    found0 = true;
    // The length is in bytes and includes the terminating zero: 12 characters of 2 bytes are 24.
    if (size != sizeof var0)
      return efi_st_error("GetNextVariableName report wrong length %u, expected 24\n", u32(size));
  }
  return found0 && found1 ? 0 : efi_st_error("GetNextVariableName did not return all variables\n");
}

// Writing a value of size 0 deletes the variable, after which reading it must give EFI_NOT_FOUND.
int check_deletion(const char16_t *name, const efi_guid_t &vendor) {
  if (set(name, vendor, 0, nullptr, 0)) return efi_st_error("SetVariable failed\n");
  u8 data[16];
  size_t size = sizeof data;
  return get(name, vendor, size, data) == EFI_NOT_FOUND ? 0 : efi_st_error("Variable was not deleted\n");
}

// The order matters: var0 and var1 are created by the buffer checks, appending extends var1, and
// the enumeration must find both before they are deleted.
int execute() {
  return check_variable_info() || check_exact_buffer() || check_larger_buffer() || check_appending() ||
         check_name_parameters() || check_enumeration() || check_deletion(var1, vendor1) ||
         check_deletion(var0, vendor0);
}

// An operating system can read variables, but not change them.
int execute_at_runtime() {
  u64 maximum, remaining, maximum_size;
  if (efi_st.runtime->query_variable_info(EFI_VARIABLE_BOOTSERVICE_ACCESS, &maximum, &remaining, &maximum_size) !=
      EFI_UNSUPPORTED)
    return efi_st_error("QueryVariableInfo failed\n");
  constexpr u32 attributes = EFI_VARIABLE_BOOTSERVICE_ACCESS | EFI_VARIABLE_RUNTIME_ACCESS;
  // Here EFI_UNSUPPORTED is the right answer, and success would fail the test.
  if (set(var0, efi_global_variable_guid, attributes, v + 4, 3) != EFI_UNSUPPORTED)
    return efi_st_error("SetVariable failed\n");
  u8 data[16];
  size_t size = sizeof data;
  if (get(u"PlatformLangCodes", efi_global_variable_guid, size, data)) return efi_st_error("GetVariable failed\n");
  char16_t name[kNameSize / 2]{};
  efi_guid_t guid{};
  // The variable held the length of the language codes until now, so it is set to the capacity of
  // the name buffer. With an empty name, the call asks for the first variable.
  size = kNameSize;
  return efi_st.runtime->get_next_variable_name(&size, name, &guid) ? efi_st_error("GetNextVariableName failed\n") : 0;
}

}  // namespace

EFI_UNIT_TEST(variables) = {.name = "variables", .setup = efi_st_nothing_to_do, .execute = execute};
// Runs after the boot services have ended, so execute_at_runtime may use only the runtime table.
EFI_UNIT_TEST(variables_run) = {.name = "variables at runtime",
                                .phase = EFI_SETUP_BEFORE_BOOTTIME_EXIT,
                                .setup = efi_st_nothing_to_do,
                                .execute = execute_at_runtime};

}  // namespace tarn
