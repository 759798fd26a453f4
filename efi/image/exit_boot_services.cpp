// The end of the boot services: an operating system takes over the machine, and only the run-time services remain.
#include "board/board.h"
#include "boot/bootm.h"
#include "common/time/cyclic.h"
#include "efi/core/event.h"
#include "efi/image/image.h"
#include "efi/memory/memory.h"
#include "efi/runtime/runtime.h"
#include "efi/setup/setup.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

// Applications may use events of type EVT_SIGNAL_EXIT_BOOT_SERVICES instead of events in the group. Events of this type
// are added to the group here, so that all are signalled together.
void signal_exit() {
  for (efi_event &event : list_range<&efi_event::link>(&efi_events)) {
    if (event.type == EVT_SIGNAL_EXIT_BOOT_SERVICES) event.group = &efi_guid_event_group_exit_boot_services;
  }
  efi_signal_event_group(efi_guid_event_group_exit_boot_services);
}

void stop_devices() {
  bootm_disable_interrupts();
  board_quiesce_devices();
  bootm_remove_devices();
}

void close_system_table() {
  systab.con_in_handle = systab.con_out_handle = systab.stderr_handle = nullptr;
  systab.con_in = nullptr;
  systab.con_out = systab.std_err = nullptr;
  systab.boottime = nullptr;
  efi_update_table_header_crc32(&systab.hdr);
}

}  // namespace

efi_status_t efi_exit_boot_services(efi_handle_t, size_t map_key) {
  if (map_key != efi_memory_map_key) return EFI_INVALID_PARAMETER;
  if (!systab.boottime) return EFI_SUCCESS;
  efi_signal_event_group(efi_guid_event_group_before_exit_boot_services);
  timers_enabled = false;
  signal_exit();
  efi_tpl = TPL_HIGH_LEVEL;  // no notification runs from now on
  efi_variables_boot_exit_notify();
  efi_drop_boot_events();
  if (!efi_st_keep_devices) stop_devices();
  efi_runtime_detach();
  close_system_table();
  (void)efi_set_watchdog(0);  // stopping it never fails
  schedule();
  return EFI_SUCCESS;
}

}  // namespace tarn
