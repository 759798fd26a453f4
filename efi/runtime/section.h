// The run-time section stays with the operating system when everything else of the loader is gone. Code there calls
// nothing outside it, uses no global data, no heap and no console, and its only constants are those marked here.
#pragma once

// The compiler must not turn a loop that copies bytes into a call of memcpy(), which lies outside.
#ifdef __aarch64__
#define EFI_RUNTIME_CODE \
  [[gnu::section(".text.efi_runtime"), gnu::optimize("no-tree-loop-distribute-patterns", "no-jump-tables")]]
#define EFI_RUNTIME_DATA [[gnu::section(".data.efi_runtime")]]
#else
#define EFI_RUNTIME_CODE
#define EFI_RUNTIME_DATA
#endif
