// Checks device trees whose addresses come from users or images: nothing is read where there is no memory.
#include "memory_map/fdt_check.h"

#include <libfdt.h>

#include "common/text/format.h"
#include "memory_map/mapped_flash.h"
#include "memory_map/ram.h"

namespace tarn {

int fdt_check_readable_tree(const void *fdt) {
  const phys_size_t room = memory_at(ulong(fdt));
  if (room < sizeof(fdt_header)) return -FDT_ERR_TRUNCATED;
  if (int error = fdt_check_header(fdt)) return error;
  const ulong size = fdt_totalsize(fdt);
  return size <= room ? fdt_check_full(fdt, size) : -FDT_ERR_TRUNCATED;
}

int fdt_check_tree(const void *fdt) {
  return mapped_flash_at(ulong(fdt)) ? -FDT_ERR_TRUNCATED : fdt_check_readable_tree(fdt);
}

int fdt_valid(void **blobp) {
  const void *blob = *blobp;
  if (!blob) {
    printf("The address of the fdt is invalid (NULL).\n");
    return 0;
  }
  int error = fdt_check_readable_tree(blob);
  if (!error) return 1;
  printf("libfdt fdt_check_header(): %s", fdt_strerror(error));
  if (error == -FDT_ERR_BADVERSION) {
    if (fdt_version(blob) < FDT_FIRST_SUPPORTED_VERSION) {
      printf(" - too old, fdt %d < %d", fdt_version(blob), FDT_FIRST_SUPPORTED_VERSION);
    }
    if (fdt_last_comp_version(blob) > FDT_LAST_SUPPORTED_VERSION) {
      printf(" - too new, fdt %d > %d", fdt_version(blob), FDT_LAST_SUPPORTED_VERSION);
    }
  }
  printf("\n");
  *blobp = nullptr;
  return 0;
}

}  // namespace tarn
