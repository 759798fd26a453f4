// Events, their notifications and timers. There are no interrupts: timers only expire when a service calls
// efi_timer_check().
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
  efi_guid_t group_guid;           // a copy, because the caller's may be on the stack
  u64 trigger_next, trigger_time;  // us
  efi_timer_delay trigger_type;
  bool is_signaled;
};

// Hidden, because code in the run-time section must not load addresses from the global offset table.
[[gnu::visibility("hidden")]] extern list_head efi_events;
extern size_t efi_tpl;
extern bool timers_enabled;

[[nodiscard]] efi_status_t efi_create_event(u32 type, size_t notify_tpl, efi_notify_function function, void *context,
                                            const efi_guid_t *group, efi_event **event);
efi_status_t efi_close_event(efi_event *event);
// `trigger_time` is in units of 100 ns.
[[nodiscard]] efi_status_t efi_set_timer(efi_event *event, efi_timer_delay type, u64 trigger_time);
efi_status_t efi_is_event(const efi_event *event);
void efi_signal_event(efi_event *event);
// Signals all events of the group, if there are any.
void efi_signal_event_group(const efi_guid_t &group);
// For code that iterates over a list: signals the event, but leaves the notifications in the queue until
// efi_process_event_queue() is called afterwards.
void efi_mark_signaled(efi_event *event);
void efi_queue_event(efi_event *event);
void efi_process_event_queue();
// Signals the events of expired timers. Long operations that an application waits for must call it, too.
void efi_timer_check();
// Closes the events whose notification functions are in memory that a program has given up.
void efi_close_events(const GivenUpMemory &memory);
// Called when the boot services end: removes all events except those for SetVirtualAddressMap().
void efi_drop_boot_events();

}  // namespace tarn
