// Events and their notifications. A notification function may belong to an application, and may close any event. Code
// that iterates over a list therefore only queues notifications, and the queue is processed afterwards.
#include "efi/core/event.h"

#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "efi/core/bracket.h"
#include "efi/core/protocol_notify.h"
#include "efi/memory/given_up.h"
#include "efi/memory/memory.h"
#include "efi/runtime/section.h"

namespace tarn {

// In run-time memory, because events for SetVirtualAddressMap() are signalled through this list when the loader has
// already ended.
EFI_RUNTIME_DATA constinit list_head efi_events = {&efi_events, &efi_events};
constinit size_t efi_tpl = TPL_APPLICATION;
constinit bool timers_enabled = true;

namespace {

constinit list_head efi_event_queue = {&efi_event_queue, &efi_event_queue};

auto all_events() { return list_range<&efi_event::link>(&efi_events); }

bool is_queued(const efi_event *event) { return event->queue_link.next; }

void leave_queue(efi_event *event) {
  list_del(&event->queue_link);
  event->queue_link = {};
}

// Inserts the event after all others of the same or a higher priority.
void enter_queue(efi_event *event) {
  if (!event->notify_function || is_queued(event)) return;
  for (efi_event &other : list_range<&efi_event::queue_link>(&efi_event_queue)) {
    if (other.notify_tpl < event->notify_tpl) return list_add_tail(&event->queue_link, &other.queue_link);
  }
  list_add_tail(&event->queue_link, &efi_event_queue);
}

bool in_group(const efi_event &event, const efi_guid_t &group) { return event.group && *event.group == group; }

void notify(efi_event *event) {
  leave_queue(event);
  size_t old_tpl = std::exchange(efi_tpl, event->notify_tpl);
  efi_call(event->notify_function, event, event->notify_context);
  efi_tpl = old_tpl;
  if (efi_is_event(event) == EFI_SUCCESS && event->type == EVT_NOTIFY_SIGNAL) event->is_signaled = false;
}

bool is_known_type(u32 type) {
  switch (type) {
    case 0:
    case EVT_NOTIFY_WAIT:
    case EVT_NOTIFY_SIGNAL:
    case EVT_SIGNAL_EXIT_BOOT_SERVICES:
    case EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE:
    case EVT_TIMER:
    case EVT_TIMER | EVT_NOTIFY_WAIT:
    case EVT_TIMER | EVT_NOTIFY_SIGNAL: return true;
    default: return false;
  }
}

// Whether the timer has expired. If so, a periodic timer is set to its next expiry, and any other is stopped.
bool timer_fires(efi_event &event, u64 now) {
  if (!timers_enabled || !(event.type & EVT_TIMER) || event.trigger_next > now) return false;
  if (event.trigger_type == EFI_TIMER_STOP) return false;
  if (event.trigger_type == EFI_TIMER_RELATIVE) event.trigger_type = EFI_TIMER_STOP;
  else event.trigger_next += event.trigger_time;
  return true;
}

// Finds an event whose function efi_close_events() has removed. All other events for notifications have a function.
efi_event *find_silenced() {
  for (efi_event &event : all_events()) {
    if (event.type & (EVT_NOTIFY_WAIT | EVT_NOTIFY_SIGNAL) && !event.notify_function) return &event;
  }
  return nullptr;
}

}  // namespace

efi_status_t efi_is_event(const efi_event *event) {
  for (const efi_event &known : all_events()) {
    if (&known == event) return EFI_SUCCESS;
  }
  return EFI_INVALID_PARAMETER;
}

efi_status_t efi_create_event(u32 type, size_t notify_tpl, efi_notify_function function, void *context,
                              const efi_guid_t *group, efi_event **event) {
  if (!event || !is_known_type(type)) return EFI_INVALID_PARAMETER;
  if (type & (EVT_NOTIFY_WAIT | EVT_NOTIFY_SIGNAL) &&
      (!function || (notify_tpl != TPL_CALLBACK && notify_tpl != TPL_NOTIFY)))
    return EFI_INVALID_PARAMETER;
  void *memory;
  int memory_type = type == EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE ? EFI_RUNTIME_SERVICES_DATA : EFI_BOOT_SERVICES_DATA;
  if (efi_status_t status = efi_allocate_pool(memory_type, sizeof(efi_event), &memory)) return status;
  auto *created = static_cast<efi_event *>(memory);
  *created = {.type = type,
              .notify_tpl = notify_tpl,
              .notify_function = function,
              .notify_context = context,
              .trigger_next = UINT64_MAX};
  if (group) {
    created->group_guid = *group;
    created->group = &created->group_guid;
  }
  list_add_tail(&created->link, &efi_events);
  *event = created;
  return EFI_SUCCESS;
}

efi_status_t efi_close_event(efi_event *event) {
  if (efi_is_event(event) != EFI_SUCCESS) return EFI_INVALID_PARAMETER;
  forget_protocol_notify(event);
  if (is_queued(event)) leave_queue(event);
  list_del(&event->link);
  efi_free_pool(event);
  return EFI_SUCCESS;
}

void efi_mark_signaled(efi_event *event) {
  if (event->is_signaled) return;
  event->is_signaled = true;
  if (!event->group) return enter_queue(event);
  for (efi_event &member : all_events()) {
    if (!in_group(member, *event->group)) continue;
    member.is_signaled = true;
    enter_queue(&member);
  }
}

void efi_signal_event(efi_event *event) {
  efi_mark_signaled(event);
  efi_process_event_queue();
}

void efi_signal_event_group(const efi_guid_t &group) {
  for (efi_event &event : all_events()) {
    if (in_group(event, group)) return efi_signal_event(&event);
  }
}

void efi_queue_event(efi_event *event) {
  enter_queue(event);
  efi_process_event_queue();
}

void efi_process_event_queue() {
  while (!list_empty(&efi_event_queue)) {
    efi_event *first = container_of<&efi_event::queue_link>(efi_event_queue.next);
    if (first->notify_tpl <= efi_tpl) return;
    notify(first);
  }
}

efi_status_t efi_set_timer(efi_event *event, efi_timer_delay type, u64 trigger_time) {
  if (efi_is_event(event) != EFI_SUCCESS || !(event->type & EVT_TIMER)) return EFI_INVALID_PARAMETER;
  u64 microseconds = trigger_time / 10;
  switch (type) {
    case EFI_TIMER_STOP: event->trigger_next = UINT64_MAX; break;
    case EFI_TIMER_PERIODIC:
    case EFI_TIMER_RELATIVE: event->trigger_next = timer_get_us() + microseconds; break;
    default: return EFI_INVALID_PARAMETER;
  }
  event->trigger_type = type;
  event->trigger_time = microseconds;
  event->is_signaled = false;
  return EFI_SUCCESS;
}

void efi_timer_check() {
  u64 now = timer_get_us();
  for (efi_event &event : all_events()) {
    if (!timer_fires(event, now)) continue;
    event.is_signaled = false;
    efi_mark_signaled(&event);
  }
  efi_process_event_queue();
  schedule();
}

// Closing an event frees memory, which signals the events for changes of the memory map. The program's functions must
// not be called any more, so they are removed from all events first.
void efi_close_events(const GivenUpMemory &memory) {
  for (efi_event &event : all_events()) {
    if (!memory.holds(reinterpret_cast<const void *>(event.notify_function))) continue;
    if (is_queued(&event)) leave_queue(&event);
    event.notify_function = nullptr;
  }
  while (efi_event *silenced = find_silenced()) efi_close_event(silenced);
}

void efi_drop_boot_events() {
  for (efi_event &event : all_events()) {
    if (event.type != EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE) list_del(&event.link);
  }
}

}  // namespace tarn
