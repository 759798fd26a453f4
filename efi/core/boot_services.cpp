// The table of boot services, and those services that consist of only a few lines.
#include "efi/core/boot_services.h"

#include <algorithm>
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/hash/checksum.h"
#include "common/time/timing.h"
#include "efi/core/bracket.h"
#include "efi/core/controller.h"
#include "efi/core/event.h"
#include "efi/core/locate.h"
#include "efi/core/multiple_protocols.h"
#include "efi/core/protocol_notify.h"
#include "efi/image/image.h"
#include "efi/memory/memory.h"
#include "efi/setup/setup.h"

namespace tarn {
namespace {

size_t efi_raise_tpl(size_t new_tpl) { return std::exchange(efi_tpl, std::min(new_tpl, TPL_HIGH_LEVEL)); }

void efi_restore_tpl(size_t old_tpl) {
  efi_tpl = std::min(old_tpl, TPL_HIGH_LEVEL);
  efi_timer_check();
}

efi_status_t create_event(u32 type, size_t notify_tpl, efi_notify_function function, void *context, efi_event **event) {
  return efi_create_event(type, notify_tpl, function, context, nullptr, event);
}

efi_status_t efi_create_event_ex(u32 type, size_t notify_tpl, efi_notify_function function, void *context,
                                 const efi_guid_t *group, efi_event **event) {
  if (type == EVT_SIGNAL_EXIT_BOOT_SERVICES || type == EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE) return EFI_INVALID_PARAMETER;
  return efi_create_event(type, notify_tpl, function, context, group, event);
}

efi_status_t signal_event(efi_event *event) {
  if (efi_is_event(event) != EFI_SUCCESS) return EFI_INVALID_PARAMETER;
  efi_signal_event(event);
  return EFI_SUCCESS;
}

// Whether the event was signalled. Clears the signal.
bool take_signal(efi_event *event) { return std::exchange(event->is_signaled, false); }

efi_status_t efi_check_event(efi_event *event) {
  efi_timer_check();
  if (efi_is_event(event) != EFI_SUCCESS || event->type & EVT_NOTIFY_SIGNAL) return EFI_INVALID_PARAMETER;
  if (take_signal(event)) return EFI_SUCCESS;
  efi_queue_event(event);  // runs the notification function, which may signal the event
  return efi_is_event(event) == EFI_SUCCESS && take_signal(event) ? EFI_SUCCESS : EFI_NOT_READY;
}

efi_status_t efi_wait_for_event(size_t count, efi_event **events, size_t *index) {
  if (!count || !events) return EFI_INVALID_PARAMETER;
  if (efi_tpl != TPL_APPLICATION) return EFI_UNSUPPORTED;
  for (size_t i = 0; i < count; ++i) {
    if (efi_is_event(events[i]) != EFI_SUCCESS || !events[i]->type || events[i]->type & EVT_NOTIFY_SIGNAL)
      return EFI_INVALID_PARAMETER;
    if (!events[i]->is_signaled) efi_queue_event(events[i]);
  }
  for (;; efi_timer_check()) {
    for (size_t i = 0; i < count; ++i) {
      // A notification may have closed one of them.
      if (efi_is_event(events[i]) != EFI_SUCCESS) return EFI_INVALID_PARAMETER;
      if (!take_signal(events[i])) continue;
      if (index) *index = i;
      return EFI_SUCCESS;
    }
  }
}

efi_status_t efi_reinstall_protocol_interface(efi_handle_t handle, const efi_guid_t *protocol, void *old_interface,
                                              void *new_interface) {
  if (efi_status_t status = efi_uninstall_protocol(handle, protocol, old_interface, true)) return status;
  if (efi_status_t status = efi_add_protocol(handle, protocol, new_interface)) return status;
  (void)efi_connect_controller(handle, nullptr, nullptr, true);  // it fails if there is no driver for the protocol
  return EFI_SUCCESS;
}

efi_status_t efi_uninstall_protocol_interface(efi_handle_t handle, const efi_guid_t *protocol, void *interface) {
  return efi_uninstall_protocol(handle, protocol, interface, false);
}

efi_status_t efi_handle_protocol(efi_handle_t handle, const efi_guid_t *protocol, void **interface) {
  return efi_open_protocol(handle, protocol, interface, efi_root, nullptr, EFI_OPEN_PROTOCOL_BY_HANDLE_PROTOCOL);
}

// efi_service can't wrap functions with variable arguments, so these two create their EfiEntry themselves.
efi_status_t efi_install_multiple_protocol_interfaces_ext(efi_handle_t *handle, ...) {
  EfiEntry entry;
  ProtocolPairs pairs;
  va_start(pairs.list, handle);
  efi_status_t status = install_protocols(handle, pairs);
  va_end(pairs.list);
  return status;
}

efi_status_t efi_uninstall_multiple_protocol_interfaces_ext(efi_handle_t handle, ...) {
  EfiEntry entry;
  ProtocolPairs pairs;
  va_start(pairs.list, handle);
  efi_status_t status = uninstall_protocols(handle, pairs);
  va_end(pairs.list);
  return status;
}

efi_status_t efi_get_next_monotonic_count(u64 *count) {
  static u64 mono;
  if (!count) return EFI_INVALID_PARAMETER;
  *count = mono++;
  return EFI_SUCCESS;
}

efi_status_t efi_stall(size_t microseconds) {
  u64 start = get_ticks(), duration = usec_to_tick(microseconds);
  do {
    efi_timer_check();
  } while (get_ticks() - start < duration);
  return EFI_SUCCESS;
}

efi_status_t efi_set_watchdog_timer(size_t timeout, u64, size_t, char16_t *) { return efi_set_watchdog(timeout); }

efi_status_t efi_calculate_crc32(const void *data, size_t size, u32 *crc) {
  if (!data || !size || !crc) return EFI_INVALID_PARAMETER;
  *crc = crc32(0, data, uint(size));
  return EFI_SUCCESS;
}

void efi_copy_mem(void *destination, const void *source, size_t length) { memmove(destination, source, length); }
void efi_set_mem(void *buffer, size_t size, u8 value) { memset(buffer, value, size); }

}  // namespace

constinit efi_boot_services efi_boot_services_table = {
    .hdr = {.signature = EFI_BOOT_SERVICES_SIGNATURE,
            .revision = EFI_SPECIFICATION_VERSION,
            .headersize = sizeof(efi_boot_services)},
    .raise_tpl = efi_service<efi_raise_tpl>,
    .restore_tpl = efi_service<efi_restore_tpl>,
    .allocate_pages = efi_service<efi_allocate_pages>,
    .free_pages = efi_service<efi_free_pages>,
    .get_memory_map = efi_service<efi_get_memory_map>,
    .allocate_pool = efi_service<efi_allocate_pool>,
    .free_pool = efi_service<efi_free_pool>,
    .create_event = efi_service<create_event>,
    .set_timer = efi_service<efi_set_timer>,
    .wait_for_event = efi_service<efi_wait_for_event>,
    .signal_event = efi_service<signal_event>,
    .close_event = efi_service<efi_close_event>,
    .check_event = efi_service<efi_check_event>,
    .install_protocol_interface = efi_service<efi_install_protocol_interface>,
    .reinstall_protocol_interface = efi_service<efi_reinstall_protocol_interface>,
    .uninstall_protocol_interface = efi_service<efi_uninstall_protocol_interface>,
    .handle_protocol = efi_service<efi_handle_protocol>,
    .register_protocol_notify = efi_service<efi_register_protocol_notify>,
    .locate_handle = efi_service<efi_locate_handle>,
    .locate_device_path = efi_service<efi_locate_device_path>,
    .install_configuration_table = efi_service<efi_install_configuration_table>,
    .load_image = efi_service<efi_load_image>,
    .start_image = efi_service<efi_start_image>,
    .exit = efi_service<efi_exit>,
    .unload_image = efi_service<efi_unload_image>,
    .exit_boot_services = efi_service<efi_exit_boot_services>,
    .get_next_monotonic_count = efi_service<efi_get_next_monotonic_count>,
    .stall = efi_service<efi_stall>,
    .set_watchdog_timer = efi_service<efi_set_watchdog_timer>,
    .connect_controller = efi_service<efi_connect_controller>,
    .disconnect_controller = efi_service<efi_disconnect_controller>,
    .open_protocol = efi_service<efi_open_protocol>,
    .close_protocol = efi_service<efi_close_protocol>,
    .open_protocol_information = efi_service<efi_open_protocol_information>,
    .protocols_per_handle = efi_service<efi_protocols_per_handle>,
    .locate_handle_buffer = efi_service<efi_locate_handle_buffer_int>,
    .locate_protocol = efi_service<efi_locate_protocol>,
    .install_multiple_protocol_interfaces = efi_install_multiple_protocol_interfaces_ext,
    .uninstall_multiple_protocol_interfaces = efi_uninstall_multiple_protocol_interfaces_ext,
    .calculate_crc32 = efi_service<efi_calculate_crc32>,
    .copy_mem = efi_service<efi_copy_mem>,
    .set_mem = efi_service<efi_set_mem>,
    .create_event_ex = efi_service<efi_create_event_ex>,
};

}  // namespace tarn
