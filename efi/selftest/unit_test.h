// What the self-test's units are made of. A unit uses nothing of the loader but the tables that the application was
// given; neither the heap nor the log nor anything else that needs the loader's global data.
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
  EFI_SETTING_VIRTUAL_ADDRESS_MAP,  // the same, when all others are through
};

// The steps return 0 for success and 1 for failure. The same unit may run many times between two restarts, so its setup
// begins with clearing what an earlier run has left.
struct efi_unit_test {
  const char *name;
  efi_test_phase phase = EFI_EXECUTE_BEFORE_BOOTTIME_EXIT;
  int (*setup)() = nullptr;
  int (*execute)() = nullptr;
  int (*teardown)() = nullptr;
  bool on_request = false;  // runs only when it is asked for by name
};
LINKER_LIST(efi_unit_test, efi_unit_test)
#define EFI_UNIT_TEST(entry) LINKER_LIST_ENTRY(::tarn::efi_unit_test, efi_unit_test, entry)

// The tables as they were handed over. The console stays usable after ExitBootServices, when the system table no longer
// names it.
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

// Formats: %d %u %x (32 bits), %s, %p, %pm (MAC address), %ps (UTF-16 text), %pU (GUID), and a number's least count of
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

// A message that knows which line it comes from.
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
// Returns 1, the result of a step that failed.
template <class... Arguments>
[[gnu::always_inline]] inline int efi_st_error(CheckedReport<std::type_identity_t<Arguments>...> report,
                                               Arguments... arguments) {
  return efi_st_error_unchecked(report, arguments...);
}
// A known gap, which is no failure.
template <class... Arguments>
[[gnu::always_inline]] inline void efi_st_todo(CheckedReport<std::type_identity_t<Arguments>...> report,
                                               Arguments... arguments) {
  efi_st_todo_unchecked(report, arguments...);
}

// --- Helpers ---

// A step that only shows in the log.
[[nodiscard]] int efi_st_nothing_to_do();
// Counts in the u32 that the context points to.
void efi_st_notify(efi_event *event, void *context);
char16_t efi_st_get_key();
int efi_st_strcmp_16_8(const char16_t *buf1, const char *buf2);
const char16_t *efi_st_translate_char(u16 code);
const char16_t *efi_st_translate_code(u16 code);
void *efi_st_get_config_table(const efi_guid_t &guid);  // null when there is none
void efi_st_exit_boot_services();

// An interface on a handle, or the first one of its kind; null when there is none.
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

// The memory map in a pool buffer with room for some more descriptors. Reports by itself what fails.
struct MemoryMap {
  efi_mem_desc *descriptors;
  size_t size, key, descriptor_size;
  u32 version;
};
[[nodiscard]] int efi_st_get_memory_map(MemoryMap &map, size_t more_descriptors);

}  // namespace tarn
