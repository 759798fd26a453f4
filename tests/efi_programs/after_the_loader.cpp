// Acts as an operating system: ends the boot services, overwrites their memory, and goes on calling the run-time
// services.
#include "efi/api/boot_services.h"
#include "efi/api/runtime_services.h"
#include "efi/api/system_table.h"

using namespace tarn;

namespace {

// Leaves the boot services, destroys the memory they used, and then checks that the run-time
// services still work, first at the old addresses and again after a new address map. `efi_main`
// fetches the memory map and changes to its own stack, and `become_the_system` does the rest and
// ends with a reset. The memory map stays in a global buffer, because both the overwriting and the
// new address map read it after the boot services are gone.
efi_system_table *table;
alignas(64) u8 map[16384];
size_t map_size, descriptor_size;

// Prints on the console's serial port, which keeps the loader's settings.
void say(const char *text) {
  constexpr u64 kStatus = 0x400e001c, kData = 0x400e0028;
  constexpr u32 kEmpty = 1 << 7;
  for (; *text; ++text) {
    // Waits until bit 7 of the status register is set, so no character is lost. There is no time
    // limit.
    while (!(*reinterpret_cast<volatile u32 *>(kStatus) & kEmpty)) {
    }
    *reinterpret_cast<volatile u32 *>(kData) = u8(*text);
  }
}

void check(bool good, const char *what) {
  say(what);
  say(good ? ": ok\r\n" : ": FAILED\r\n");
}

bool end_boot_services(efi_handle_t image) {
  size_t key;
  u32 version;
  // Ending the services fails if the memory map has changed since the key was made, so each try
  // fetches a new map and key. `map_size` must be reset every time, because the call replaces the
  // buffer's size with the map's.
  for (int i = 0; i < 3; ++i) {
    map_size = sizeof map;
    efi_boot_services *boot = table->boottime;
    if (boot->get_memory_map(&map_size, reinterpret_cast<efi_mem_desc *>(map), &key, &descriptor_size, &version))
      return false;
    if (boot->exit_boot_services(image, key) == EFI_SUCCESS) return true;
  }
  return false;
}

bool belongs_to_firmware(u32 type) { return type == EFI_RUNTIME_SERVICES_CODE || type == EFI_RUNTIME_SERVICES_DATA; }

// Memory of type EFI_LOADER_CODE is this program itself: nothing else was loaded.
void overwrite_memory() {
  // The firmware's descriptors may be longer than the struct, so the steps use the size it
  // reported, not `sizeof`.
  for (size_t i = 0; i < map_size; i += descriptor_size) {
    auto &range = *reinterpret_cast<efi_mem_desc *>(map + i);
    if (belongs_to_firmware(range.type) || range.type == EFI_LOADER_CODE || range.type == EFI_RESERVED_MEMORY_TYPE ||
        range.type == EFI_CONVENTIONAL_MEMORY)
      continue;  // free memory has nothing that the firmware still needs
    auto *word = reinterpret_cast<volatile u64 *>(range.physical_start);
    // A page has 4096 bytes, or 512 words of 8 bytes.
    for (u64 left = range.num_pages * 512; left--;) *word++ = 0xdead0000dead0000;
  }
}

void move_to_own_addresses() {
  efi_runtime_services *services = table->runtime;
  for (size_t i = 0; i < map_size; i += descriptor_size) {
    auto &range = *reinterpret_cast<efi_mem_desc *>(map + i);
    // Virtual addresses equal the physical ones, so the program's pointers to the services stay
    // valid after the change. The firmware may accept a map only once, hence the second call.
    range.virtual_start = range.physical_start;
  }
  auto *descriptors = reinterpret_cast<efi_mem_desc *>(map);
  check(services->set_virtual_address_map(map_size, descriptor_size, 1, descriptors) == EFI_SUCCESS, "addresses");
  check(services->set_virtual_address_map(map_size, descriptor_size, 1, descriptors) == EFI_UNSUPPORTED, "only once");
}

void read_variables(const char *when) {
  u8 value[8];
  size_t size = sizeof value;
  u32 attributes;
  efi_runtime_services *services = table->runtime;
  efi_status_t status = services->get_variable(u"PlatformLang", &efi_global_variable_guid, &attributes, &size, value);
  // The value is "en-US" with its final zero, 6 bytes in all, so byte 4 is the S.
  check(status == EFI_SUCCESS && size == 6 && value[0] == 'e' && value[4] == 'S', when);
  char16_t name[64] = {};
  efi_guid_t vendor{};
  int count = 0;
  for (;; ++count) {
    // The call overwrites `size`, so it is restored for each name. The empty name starts the list,
    // and each result is the input for the next call.
    size = sizeof name;
    if ((status = services->get_next_variable_name(&size, name, &vendor))) break;
  }
  check(status == EFI_NOT_FOUND && count > 3, "names");
  check(services->get_time(nullptr, nullptr) == EFI_UNSUPPORTED, "time");
}

}  // namespace

extern "C" [[noreturn, gnu::used]] void become_the_system() {
  overwrite_memory();
  // x18 is the platform register, in which a system may keep a value of its own. The services must
  // work whatever they find there.
  asm volatile("mov x18, #0x5a5a" : : : "x18");
  read_variables("variables");
  move_to_own_addresses();
  read_variables("variables at new addresses");
  say("and a reset\r\n");
  table->runtime->reset_system(EFI_RESET_COLD, EFI_SUCCESS, 0, nullptr);
  say("FAILED\r\n");
  for (;;) {
  }
}

// The stack grows down, so sp starts at the end of the array. It must be a multiple of 16 on
// AArch64.
alignas(16) u8 own_stack[16384];

// Returning is possible only while the boot services exist. After that the code branches away for
// good. Clearing bits 0 and 2 of sctlr_el2 turns off the MMU and the data cache, and listing x0 as
// overwritten keeps the stack's address out of it.
extern "C" efi_status_t efi_main(efi_handle_t image, efi_system_table *system) {
  table = system;
  if (!end_boot_services(image)) return EFI_ABORTED;
  // The loader's stack and translation tables are about to be overwritten, so use another stack, and switch off MMU and
  // caches.
  asm volatile(
      "mrs x0, sctlr_el2\n"
      "and x0, x0, #~1\n"
      "and x0, x0, #~4\n"
      "msr sctlr_el2, x0\n"
      "isb\n"
      "mov sp, %0\n"
      "b become_the_system"
      :
      : "r"(own_stack + sizeof own_stack)
      : "x0", "memory");
  __builtin_unreachable();
}
