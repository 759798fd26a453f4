// libfdt refuses trees that are not aligned to 8 bytes, but trees inside other images often are aligned to 4 only, and
// nothing else in the library minds. The linker sends all calls of its header check here.
#include <libfdt.h>

#include <cstring>

extern "C" {

int __real_fdt_check_header(const void *fdt);

int __wrap_fdt_check_header(const void *fdt) {
  alignas(8) fdt_header header;
  if (!fdt || reinterpret_cast<uintptr_t>(fdt) % 4) return -FDT_ERR_ALIGNMENT;
  memcpy(&header, fdt, sizeof header);
  return __real_fdt_check_header(&header);
}
}
