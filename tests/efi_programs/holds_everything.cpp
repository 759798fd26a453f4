// Ends the boot services while it still has all disks open and the network runs, then switches the board off.
#include "efi/api/block_io.h"
#include "efi/api/boot_services.h"
#include "efi/api/network.h"
#include "efi/api/runtime_services.h"
#include "efi/api/system_table.h"

using namespace tarn;

namespace {

// Holds disks, starts the network and ends the boot services in this order; the first step that
// fails makes efi_main return EFI_ABORTED. The memory map comes last, because its key is valid
// only until the map changes next, and the earlier steps may allocate memory. Afterwards only a
// runtime service is called, since the boot services are gone.
bool hold_disks(efi_boot_services *boot, efi_handle_t image) {
  size_t count;
  efi_handle_t *disks;
  if (boot->locate_handle_buffer(BY_PROTOCOL, &efi_block_io_guid, nullptr, &count, &disks)) return false;
  for (size_t i = 0; i < count; ++i) {
    void *interface;
    // Two ways of opening a protocol that prevent its removal.
    const u32 attributes = i % 2 ? EFI_OPEN_PROTOCOL_BY_CHILD_CONTROLLER : EFI_OPEN_PROTOCOL_EXCLUSIVE;
    if (boot->open_protocol(disks[i], &efi_block_io_guid, &interface, image, image, attributes)) return false;
  }
  return true;
}

bool start_network(efi_boot_services *boot) {
  void *interface;
  if (boot->locate_protocol(&efi_net_guid, nullptr, &interface)) return false;
  auto *network = static_cast<efi_simple_network *>(interface);
  return !network->start(network) && !network->initialize(network, 0, 0);
}

alignas(64) u8 map[16384];

bool end_boot_services(efi_boot_services *boot, efi_handle_t image) {
  size_t size = sizeof map, key, descriptor_size;
  u32 version;
  // The map goes into a static buffer, so that nothing is allocated between the two calls, which
  // could make the key stale. If the map doesn't fit, the first call fails and the second isn't
  // tried.
  return !boot->get_memory_map(&size, reinterpret_cast<efi_mem_desc *>(map), &key, &descriptor_size, &version) &&
         !boot->exit_boot_services(image, key);
}

}  // namespace

extern "C" efi_status_t efi_main(efi_handle_t image, efi_system_table *system) {
  efi_boot_services *boot = system->boottime;
  if (!hold_disks(boot, image) || !start_network(boot) || !end_boot_services(boot, image)) return EFI_ABORTED;
  // Clears bits 0 and 2 of SCTLR_EL2, which turns off address translation and the data cache at
  // EL2. The barrier makes this take effect before reset_system is called.
  asm volatile(
      "mrs x0, sctlr_el2\n"
      "and x0, x0, #~1\n"
      "and x0, x0, #~4\n"
      "msr sctlr_el2, x0\n"
      "isb\n"
      :
      :
      : "x0", "memory");
  system->runtime->reset_system(EFI_RESET_SHUTDOWN, EFI_SUCCESS, 0, nullptr);
  for (;;) {
  }
}
