// Prepares device trees for operating systems that are started through UEFI.
#include "efi/setup/dt_fixup.h"

#include <algorithm>

#include <libfdt.h>

#include "boot/bootm.h"
#include "boot/image.h"
#include "common/console/log.h"
#include "devicetree/fdtdec.h"
#include "efi/api/rng.h"
#include "efi/api/system_table.h"
#include "efi/core/bracket.h"
#include "efi/core/object.h"
#include "efi/memory/memory.h"
#include "efi/setup/setup.h"
#include "memory_map/fdt_check.h"
#include "memory_map/lmb.h"

namespace tarn {
namespace {

// Reserves only the part that is RAM: trees also reserve memory-mapped flash. An operating system would take that for
// RAM if it were in the memory map, and would waste real memory on managing it.
void reserve(u64 addr, u64 size, bool nomap) {
  const lmb_property ram = part_in_ram(addr, size);
  if (!ram.size) return;
  // Boot services data becomes ordinary memory once the operating system takes over, so a no-map
  // range needs the reserved type, which withholds it for good.
  if (efi_reserve_memory(ram.base, ram.size, nomap ? EFI_RESERVED_MEMORY_TYPE : EFI_BOOT_SERVICES_DATA) != EFI_SUCCESS)
    log_err(LOGC_EFI, "Reserved memory mapping failed addr %llx size %llx\n", static_cast<unsigned long long>(addr),
            static_cast<unsigned long long>(size));
}

// The space that fix-ups may need in a tree.
constexpr size_t kRoomForFixups = 0x3000;

efi_status_t apply_fixups(void *dtb, size_t *buffer_size) {
  // If the strings end at 0x9000, the tree needs 0xc000 bytes, or its present total size if that
  // is larger. A caller with less gets this number back, and its tree is unchanged.
  size_t needed =
      std::max<size_t>(fdt_totalsize(dtb), fdt_off_dt_strings(dtb) + fdt_size_dt_strings(dtb) + kRoomForFixups);
  if (*buffer_size < needed) {
    *buffer_size = needed;
    return EFI_BUFFER_TOO_SMALL;
  }
  // libfdt grows a tree only up to its total size, so this opens the whole buffer to the fix-ups.
  // The cap is there because libfdt counts in signed integers.
  fdt_set_totalsize(dtb, uint(std::min<size_t>(*buffer_size, INT32_MAX)));
  bootm_headers no_image{};
  if (!image_setup_libfdt(&no_image, dtb, 0, nullptr)) return EFI_SUCCESS;
  log_err(LOGC_EFI, "failed to process device tree\n");
  return EFI_INVALID_PARAMETER;
}

efi_status_t efi_dt_fixup(efi_dt_fixup_protocol *self, void *dtb, size_t *buffer_size, u32 flags) {
  constexpr u32 kAllFlags = EFI_DT_APPLY_FIXUPS | EFI_DT_RESERVE_MEMORY | EFI_DT_INSTALL_TABLE;
  // The tree is checked last, when dtb is known not to be null.
  if (self != &efi_dt_fixup_prot || !dtb || !buffer_size || !flags || flags & ~kAllFlags || fdt_check_tree(dtb))
    return EFI_INVALID_PARAMETER;
  if (flags & EFI_DT_APPLY_FIXUPS) {
    // The fix-ups run first, so that the reservations and the installed table reflect the finished
    // tree. If they fail, neither step follows.
    if (efi_status_t status = apply_fixups(dtb, buffer_size)) return status;
  }
  if (flags & EFI_DT_RESERVE_MEMORY) efi_carve_out_dt_rsv(dtb);
  if (flags & EFI_DT_INSTALL_TABLE) {
    if (efi_status_t status = efi_install_configuration_table(&efi_guid_fdt, dtb)) {
      log_err(LOGC_EFI, "failed to install device tree\n");
      return status;
    }
  }
  return EFI_SUCCESS;
}

}  // namespace

constinit efi_dt_fixup_protocol efi_dt_fixup_prot = {EFI_DT_FIXUP_PROTOCOL_REVISION, efi_service<efi_dt_fixup>};

// Reservations come from two places: the tree's memory reservation block, whose entries are all
// treated as no-map, and the enabled children of /reserved-memory, where each node decides this
// itself.
void efi_carve_out_dt_rsv(void *fdt) {
  for (int i = 0; i < fdt_num_mem_rsv(fdt); ++i) {
    u64 address, size;
    if (!fdt_get_mem_rsv(fdt, i, &address, &size)) reserve(address, size, true);
  }
  int parent = fdt_path_offset(fdt, "/reserved-memory");
  int node;
  fdt_for_each_subnode(node, fdt, parent) {
    if (!fdtdec_get_is_enabled(fdt, node)) continue;
    for (int i = 0;; i++) {  // a region may have several ranges
      fdt_size_t size;
      // The index selects one range in reg: with two ranges, 0 and 1 are reserved, and 2 ends the
      // loop.
      fdt_addr_t address = fdtdec_get_addr_size_auto_parent(fdt, parent, node, "reg", i, &size, false);
      if (address == FDT_ADDR_T_NONE) break;
      reserve(address, size, must_stay_unmapped(fdt, node));
    }
  }
}

void efi_try_purge_kaslr_seed(void *fdt) {
  if (efi_search_protocol(efi_root, &efi_guid_rng_protocol, nullptr) != EFI_SUCCESS) return;
  int chosen = fdt_path_offset(fdt, "/chosen");
  // A missing node and a missing property both give -FDT_ERR_NOTFOUND, which isn't reported.
  int error = chosen < 0 ? chosen : fdt_delprop(fdt, chosen, "kaslr-seed");
  if (error < 0 && error != -FDT_ERR_NOTFOUND) log_err(LOGC_EFI, "Error deleting kaslr-seed\n");
}

}  // namespace tarn
