// What the libraries linked into the loader expect of a C library besides text and memory functions. They were compiled
// for a hosted system with a stack protector.
#include "common/panic/panic.h"
#include "common/text/format.h"
#include "efi/efi_loader.h"

extern "C" {

[[gnu::used]] unsigned long __stack_chk_guard = 0x9d2f00c76ba1e4ull;

[[noreturn, gnu::used]] void __stack_chk_fail() {
  tarn::efi_restore_gd();  // the library may have used its register
  tarn::panic_str("Stack overwritten in a library");
}

unsigned long strtoul(const char *text, char **end, int base) noexcept {
  return tarn::simple_strtoul(text, end, unsigned(base));
}

// Every caller brings its own work area; the loader's allocator must not be entered from a library that has changed the
// register of the global data.
void *malloc(size_t) noexcept { return nullptr; }
void *calloc(size_t, size_t) noexcept { return nullptr; }
void free(void *) noexcept {}

}  // extern "C"
