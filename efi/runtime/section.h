// The run-time section stays with the operating system when everything else of the loader is gone. Code there calls
// nothing outside it and uses no global data, no heap and no console; its constants and variables lie there too. The
// build refuses an image in which it reaches outside. Files with such code have "runtime" in their path, which keeps
// the compiler from making calls of memcpy() and tables for switches.
#pragma once

#ifdef __aarch64__
#define EFI_RUNTIME_CODE [[gnu::section(".text.efi_runtime")]]
#define EFI_RUNTIME_DATA [[gnu::section(".data.efi_runtime")]]
#define EFI_RUNTIME_CONSTANT [[gnu::section(".rodata.efi_runtime")]]
#else
#define EFI_RUNTIME_CODE
#define EFI_RUNTIME_DATA
#define EFI_RUNTIME_CONSTANT
#endif

extern "C" {
[[gnu::visibility("hidden")]] extern char __efi_runtime_start[], __efi_runtime_stop[];
}
