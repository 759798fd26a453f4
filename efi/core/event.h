// Events, their notifications and timers. Nothing interrupts the loader: time passes for an application when a service
// looks at the clock.
#pragma once

#include "efi/api/boot_services.h"
#include "lib/containers/list.h"

namespace tarn {

class GivenUpMemory;

struct efi_event {
  list_head link;
  list_head queue_link;  // null pointers while it isn't queued
  u32 type;
  size_t notify_tpl;
  efi_notify_function notify_function;
  void *notify_context;
  const efi_guid_t *group;         // null, or `group_guid`
  efi_guid_t group_guid;           // a copy, because callers keep theirs on the stack
  u64 trigger_next, trigger_time;  // us
  efi_timer_delay trigger_type;
  bool is_signaled;
};

// In the run-time section, where code must not look its address up in a table.
[[gnu::visibility("hidden")]] extern list_head efi_events;
extern size_t efi_tpl;
extern bool timers_enabled;

[[nodiscard]] efi_status_t efi_create_event(u32 type, size_t notify_tpl, efi_notify_function function, void *context,
                                            const efi_guid_t *group, efi_event **event);
efi_status_t efi_close_event(efi_event *event);
[[nodiscard]] efi_status_t efi_set_timer(efi_event *event, efi_timer_delay type, u64 trigger_time);  // 100 ns
efi_status_t efi_is_event(const efi_event *event);
void efi_signal_event(efi_event *event);
// Signals all events of the group; nothing when there is none.
void efi_signal_event_group(const efi_guid_t &group);
// For those who walk a list: the notifications wait until efi_process_event_queue() is called behind the walk.
void efi_mark_signaled(efi_event *event);
void efi_queue_event(efi_event *event);
void efi_process_event_queue();
// Fires the timers that are due. Long operations that an application waits for call it.
void efi_timer_check();
// Those whose notification function is gone.
void efi_close_events(const GivenUpMemory &memory);
// When the boot services end: only what an operating system's change of addresses signals remains.
void efi_drop_boot_events();

}  // namespace tarn
