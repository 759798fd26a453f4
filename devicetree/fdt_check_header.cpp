// libfdt refuses trees that are not aligned to 8 bytes, but trees inside other images often are aligned to 4 only, and
// nothing but its two checks minds. The linker sends the calls of both here, which look at an aligned copy of the
// header, and those of the one function that checks without a call that the linker could redirect.
#include <cstring>

#include <libfdt.h>

extern "C" {

int __real_fdt_check_header(const void *fdt);
int32_t __real_fdt_ro_probe_(const void *fdt);

int __wrap_fdt_check_header(const void *fdt) {
  alignas(8) fdt_header header;
  if (!fdt || reinterpret_cast<uintptr_t>(fdt) % 4) return -FDT_ERR_ALIGNMENT;
  memcpy(&header, fdt, sizeof header);
  return __real_fdt_check_header(&header);
}

// libfdt has no text for this one.
const char *__real_fdt_strerror(int error);
const char *__wrap_fdt_strerror(int error) {
  return error == -FDT_ERR_ALIGNMENT ? "FDT_ERR_ALIGNMENT" : __real_fdt_strerror(error);
}

int32_t __wrap_fdt_ro_probe_(const void *fdt) {
  if (reinterpret_cast<uintptr_t>(fdt) % 8 == 0) return __real_fdt_ro_probe_(fdt);
  alignas(8) fdt_header header;
  memcpy(&header, fdt, sizeof header);
  return __real_fdt_ro_probe_(&header);
}

int __wrap_fdt_move(const void *fdt, void *buffer, int size) {
  if (size < 0) return -FDT_ERR_NOSPACE;
  if (int error = __wrap_fdt_check_header(fdt)) return error;
  if (fdt_totalsize(fdt) > uint32_t(size)) return -FDT_ERR_NOSPACE;
  memmove(buffer, fdt, fdt_totalsize(fdt));
  return 0;
}
}
