// Installs the device tree for whatever is started through UEFI: a copy with all fix-ups, in memory that an operating
// system may keep.
#include <cstring>
#include <utility>

#include <libfdt.h>

#include "boot/bootm.h"
#include "boot/image.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "efi/api/system_table.h"
#include "efi/image/run_image.h"
#include "efi/memory/held_pages.h"
#include "efi/memory/memory.h"
#include "efi/setup/setup.h"
#include "env/env.h"
#include "memory_map/fdt_check.h"
#include "memory_map/lmb.h"

namespace tarn {
namespace {

constexpr u64 kRoomForFixups = 0x3000;

// The installed copy. It stays installed when a program returns, and is freed when another tree is installed.
struct {
  u64 address, pages;
} last_copy;

efi_status_t choose_tree(void **fdt) {
  const char *address = env_get("fdt_addr");
  if (!address) address = env_get("fdtcontroladdr");
  if (!address) {
    log_err(LOGC_EFI, "ERROR: need device tree\n");
    return EFI_NOT_FOUND;
  }
  *fdt = reinterpret_cast<void *>(hextoul(address, nullptr));
  if (*fdt) return EFI_SUCCESS;
  log_err(LOGC_EFI, "ERROR: invalid $fdt_addr or $fdtcontroladdr\n");
  return EFI_LOAD_ERROR;
}

efi_status_t copy_tree(const void *fdt, void **copy) {
  LargeLmb reserved;  // what the tree reserves isn't in the memory map yet
  fdt_reserve_rest(&reserved, fdt);
  const HeldPages original{fdt, fdt_length_without_room(fdt)}, others{reserved};
  const u64 pages = efi_size_in_pages(fdt_totalsize(fdt) + kRoomForFixups);
  u64 address = 0;
  if (efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_ACPI_RECLAIM_MEMORY, pages, &address) != EFI_SUCCESS) {
    log_err(LOGC_EFI, "ERROR: Failed to reserve space for FDT\n");
    log_err(LOGC_EFI, "ERROR: out of memory\n");
    return EFI_OUT_OF_RESOURCES;
  }
  *copy = reinterpret_cast<void *>(address);
  memcpy(*copy, fdt, fdt_totalsize(fdt));
  fdt_set_totalsize(*copy, u32(pages << EFI_PAGE_SHIFT));
  return EFI_SUCCESS;
}

// Applies the fix-ups and installs the copy in the configuration table, where programs and operating systems find it.
efi_status_t install_copy(void *copy) {
  bootm_headers no_image{};
  if (image_setup_libfdt(&no_image, copy, 0, nullptr)) {
    log_err(LOGC_EFI, "ERROR: failed to process device tree\n");
    return EFI_LOAD_ERROR;
  }
  efi_carve_out_dt_rsv(copy);
  efi_try_purge_kaslr_seed(copy);
  efi_status_t status = efi_install_configuration_table(&efi_guid_fdt, copy);
  if (status != EFI_SUCCESS) log_err(LOGC_EFI, "ERROR: failed to install device tree\n");
  return status;
}

}  // namespace

efi_status_t efi_install_fdt(void *fdt) {
  if (!fdt) {
    if (efi_get_configuration_table(efi_guid_fdt)) return EFI_SUCCESS;
    if (efi_status_t status = choose_tree(&fdt)) return status;
  }
  if (fdt_check_readable_tree(fdt)) {
    log_err(LOGC_EFI, "ERROR: invalid device tree\n");
    return EFI_LOAD_ERROR;
  }
  void *copy;
  if (efi_status_t status = copy_tree(fdt, &copy)) return status;
  decltype(last_copy) unused = {reinterpret_cast<u64>(copy), efi_size_in_pages(fdt_totalsize(copy))};
  efi_status_t status = install_copy(copy);
  if (status == EFI_SUCCESS) std::swap(last_copy, unused);
  if (unused.pages) efi_free_pages(unused.address, unused.pages);
  return status;
}

}  // namespace tarn
