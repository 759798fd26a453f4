// libfdt rejects trees that are not aligned to 8 bytes. Trees inside other images can be at any address, and apart from
// two checks, libfdt can handle them. The linker redirects calls of these checks to the functions here, which check an
// aligned copy of the header. It also redirects fdt_move, whose own call of a check can't be redirected.
#include <cstring>

#include <libfdt.h>

extern "C" {

int __real_fdt_check_header(const void *fdt);
int32_t __real_fdt_ro_probe_(const void *fdt);

int __wrap_fdt_check_header(const void *fdt) {
  alignas(8) fdt_header header;
  if (!fdt) return -FDT_ERR_BADMAGIC;
  memcpy(&header, fdt, sizeof header);
  return __real_fdt_check_header(&header);
}

int32_t __wrap_fdt_ro_probe_(const void *fdt) {
  if (uintptr_t(fdt) % 8 == 0) return __real_fdt_ro_probe_(fdt);
  alignas(8) fdt_header header;
  memcpy(&header, fdt, sizeof header);
  return __real_fdt_ro_probe_(&header);
}

// Rejects trees of older versions, whose nodes have a path instead of a name: libfdt would follow a null pointer in
// some of them. Such trees haven't been made for twenty years.
int __real_fdt_check_full(const void *fdt, size_t size);
int __wrap_fdt_check_full(const void *fdt, size_t size) {
  constexpr uint32_t kOldestVersion = 16;
  if (size < sizeof(fdt_header)) return -FDT_ERR_TRUNCATED;
  if (fdt_magic(fdt) == FDT_MAGIC && fdt_version(fdt) < kOldestVersion) return -FDT_ERR_BADVERSION;
  return __real_fdt_check_full(fdt, size);
}

int __wrap_fdt_move(const void *fdt, void *buffer, int size) {
  if (size < 0) return -FDT_ERR_NOSPACE;
  if (int error = __wrap_fdt_check_header(fdt)) return error;
  if (fdt_totalsize(fdt) > uint32_t(size)) return -FDT_ERR_NOSPACE;
  memmove(buffer, fdt, fdt_totalsize(fdt));
  return 0;
}
}
