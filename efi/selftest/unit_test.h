// The interface between the self-test and its units. Units call the firmware only through the tables passed to the
// application. They don't use the heap, the log, or anything else that needs the loader's global data.
#pragma once

#include <span>
#include <string_view>

#include "common/text/checked_format.h"
#include "efi/api/boot_services.h"
#include "efi/api/console.h"
#include "efi/api/runtime_services.h"
#include "efi/api/system_table.h"
#include "lib/containers/linker_list.h"

namespace tarn {

enum efi_test_phase : int {
  EFI_EXECUTE_BEFORE_BOOTTIME_EXIT = 1,
  EFI_SETUP_BEFORE_BOOTTIME_EXIT,   // executed after ExitBootServices
  EFI_SETTING_VIRTUAL_ADDRESS_MAP,  // the same, but after all other units
};

// The steps return 0 for success and 1 for failure. A unit may run several times without a restart of the loader, so
// its setup has to clear what an earlier run has left in static variables.
struct efi_unit_test {
  const char *name;
  efi_test_phase phase = EFI_EXECUTE_BEFORE_BOOTTIME_EXIT;
  int (*setup)() = nullptr;
  int (*execute)() = nullptr;
  int (*teardown)() = nullptr;
  bool on_request = false;  // runs only if selected by name
};
LINKER_LIST(efi_unit_test, efi_unit_test)
#define EFI_UNIT_TEST(entry) LINKER_LIST_ENTRY(::tarn::efi_unit_test, efi_unit_test, entry)

// What the application was given. The console's protocols are copied, since ExitBootServices removes them from the
// system table although the self-test goes on using them.
struct SelfTest {
  efi_handle_t image;
  efi_system_table *system;
  efi_boot_services *boot;
  efi_runtime_services *runtime;
  efi_simple_text_output_protocol *con_out;
  efi_simple_text_input_protocol *con_in;
  efi_status_t (*calculate_crc32)(const void *data, size_t size, u32 *crc32);  // works after ExitBootServices, too
};
extern SelfTest efi_st;

// --- Output ---

constexpr int EFI_LIGHTGRAY = 0x07, EFI_LIGHTBLUE = 0x09, EFI_LIGHTGREEN = 0x0a, EFI_LIGHTRED = 0x0c, EFI_YELLOW = 0x0e,
              EFI_WHITE = 0x0f;

// Formats: %d %u %x (32 bits), %s, %p, %pm (MAC address), %ps (UTF-16 string), %pU (GUID), and a minimum number of
// digits as in %.2u.
void efi_st_printc_unchecked(int color, const char *format, ...);
template <class... Arguments>
[[gnu::always_inline]] inline void efi_st_printc(int color, Format<Arguments...> format, Arguments... arguments) {
  efi_st_printc_unchecked(color, format.text, arguments...);
}
void efi_st_printf_unchecked(const char *format, ...);
template <class... Arguments>
[[gnu::always_inline]] inline void efi_st_printf(Format<Arguments...> format, Arguments... arguments) {
  efi_st_printf_unchecked(format.text, arguments...);
}

// A message and the line of source code that prints it.
struct Report {
  const char *format, *file;
  u32 line;
};
template <class... Arguments>
struct CheckedReport : Report {
  consteval CheckedReport(const char *text, const char *in_file = __builtin_FILE(), u32 in_line = __builtin_LINE())
      : Report{CheckedFormat<Arguments...>{text}.text, in_file, in_line} {}
  CheckedReport(RuntimeFormat text, const char *in_file = __builtin_FILE(), u32 in_line = __builtin_LINE())
      : Report{text.text, in_file, in_line} {}
};
int efi_st_error_unchecked(Report report, ...);
void efi_st_todo_unchecked(Report report, ...);
// Prints an error message. Returns 1, so that a failing step can return the result.
template <class... Arguments>
[[gnu::always_inline]] inline int efi_st_error(CheckedReport<std::type_identity_t<Arguments>...> report,
                                               Arguments... arguments) {
  return efi_st_error_unchecked(report, arguments...);
}
// Reports a known gap of the firmware, which doesn't count as a failure.
template <class... Arguments>
[[gnu::always_inline]] inline void efi_st_todo(CheckedReport<std::type_identity_t<Arguments>...> report,
                                               Arguments... arguments) {
  efi_st_todo_unchecked(report, arguments...);
}

// --- Helpers ---

// An empty step. Unlike a null pointer, it makes the self-test print the messages for the step.
[[nodiscard]] int efi_st_nothing_to_do();
// An event's notification function. Increments the u32 that `context` points to, if any.
void efi_st_notify(efi_event *event, void *context);
char16_t efi_st_get_key();
int efi_st_strcmp_16_8(const char16_t *buf1, const char *buf2);
const char16_t *efi_st_translate_char(u16 code);
const char16_t *efi_st_translate_code(u16 code);
void *efi_st_get_config_table(const efi_guid_t &guid);  // null if not found
void efi_st_exit_boot_services();

// Returns the interface of a protocol: efi_st_open() that of a handle, efi_st_locate() the first one found on any
// handle. Null if there is none.
template <class Interface>
Interface *efi_st_open(efi_handle_t handle, const efi_guid_t &protocol) {
  void *interface = nullptr;
  if (efi_st.boot->open_protocol(handle, &protocol, &interface, nullptr, nullptr, EFI_OPEN_PROTOCOL_GET_PROTOCOL))
    return nullptr;
  return static_cast<Interface *>(interface);
}
template <class Interface>
Interface *efi_st_locate(const efi_guid_t &protocol) {
  void *interface = nullptr;
  return efi_st.boot->locate_protocol(&protocol, nullptr, &interface) ? nullptr : static_cast<Interface *>(interface);
}
template <class T>
T *efi_st_allocate(size_t size) {
  void *buffer = nullptr;
  return efi_st.boot->allocate_pool(EFI_LOADER_DATA, size, &buffer) ? nullptr : static_cast<T *>(buffer);
}

// The memory map, in a buffer that the caller has to free, with space for `more_descriptors` additional descriptors.
// efi_st_get_memory_map() returns 1 after printing a message if it fails.
struct MemoryMap {
  efi_mem_desc *descriptors;
  size_t size, key, descriptor_size;
  u32 version;
};
[[nodiscard]] int efi_st_get_memory_map(MemoryMap &map, size_t more_descriptors);

}  // namespace tarn
