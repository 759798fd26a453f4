// Functions that the linked libraries need from a C library, apart from string and memory functions. The libraries were
// compiled for a hosted system with a stack protector.
#include "common/panic/panic.h"
#include "common/text/format.h"
#include "efi/efi_loader.h"

extern "C" {

[[gnu::used]] unsigned long __stack_chk_guard = 0x9d2f00c76ba1e4ull;

[[noreturn, gnu::used]] void __stack_chk_fail() {
  tarn::efi_restore_gd();  // the library may have changed x18
  tarn::panic_str("Stack overwritten in a library");
}

unsigned long strtoul(const char *text, char **end, int base) noexcept {
  return tarn::simple_strtoul(text, end, unsigned(base));
}

// Libraries that were compiled as C23 call strtoul() by this name.
[[gnu::alias("strtoul")]] unsigned long __isoc23_strtoul(const char *text, char **end, int base) noexcept;

// The libraries refer to these functions, but never call them: the loader gives zlib its memory, and uses no other
// library function that allocates any. The loader's heap couldn't be used here, because a library may have changed x18,
// which holds the address of the global data.
void *malloc(size_t) noexcept { return nullptr; }
void *calloc(size_t, size_t) noexcept { return nullptr; }
void free(void *) noexcept {}

}  // extern "C"
