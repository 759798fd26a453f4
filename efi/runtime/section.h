// The run-time section stays in memory when an operating system runs and the rest of the loader is gone. Code in it
// must not call or access anything outside, including global data, heap and console; its constants and variables are in
// the section, too. The build rejects an image that violates this. Source files with a line that starts with
// EFI_RUNTIME_CODE are compiled with options that prevent implicit calls of memcpy() and jump tables.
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
