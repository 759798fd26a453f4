// libfdt refuses trees that are not aligned to 8 bytes, but trees inside other images often are aligned to 4 only, and
// nothing but its two checks minds. The linker sends the calls of both here, which look at an aligned copy of the header.
#include <libfdt.h>

#include <cstring>

extern "C" {

int __real_fdt_check_header(const void *fdt);
int32_t __real_fdt_ro_probe_(const void *fdt);

int __wrap_fdt_check_header(const void *fdt) {
  alignas(8) fdt_header header;
  if (!fdt || reinterpret_cast<uintptr_t>(fdt) % 4) return -FDT_ERR_ALIGNMENT;
  memcpy(&header, fdt, sizeof header);
  return __real_fdt_check_header(&header);
}

int32_t __wrap_fdt_ro_probe_(const void *fdt) {
  if (reinterpret_cast<uintptr_t>(fdt) % 8 == 0) return __real_fdt_ro_probe_(fdt);
  alignas(8) fdt_header header;
  memcpy(&header, fdt, sizeof header);
  return __real_fdt_ro_probe_(&header);
}
}
