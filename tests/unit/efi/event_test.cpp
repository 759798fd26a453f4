/*
 * Tests how UEFI events are created, signalled, fired by timers and closed. The tests make their
 * events with create(), and note() appends its context to the shared console_output, which thereby
 * records what ran and in which order. They clear that string before they compare it. Time and
 * priority only change when a test sets clock_us or efi_tpl, and timers fire when
 * efi_timer_check() is called.
 */
#include "efi/core/event.h"

#include "platform.h"
#include "uefi_memory.h"

namespace tarn {
namespace {

struct Events : UefiMemory {
  static constexpr efi_guid_t kGroup = "11111111-2222-3333-4444-555555555555"_guid;

  static efi_event *create(u32 type, size_t tpl, efi_notify_function function, void *context = nullptr,
                           const efi_guid_t *group = nullptr) {
    efi_event *event = nullptr;
    EXPECT_EQ(efi_create_event(type, tpl, function, context, group, &event), EFI_SUCCESS);
    return event;
  }
};

void note(efi_event *, void *context) { console_output += static_cast<const char *>(context); }

TEST_F(Events, NotificationsOfAGroupRunByPriority) {
  efi_guid_t group = kGroup;  // the caller may change it afterwards
  // Four strings in one array, two bytes apart: `names + 2` is "b".
  char names[] = "a\0b\0c\0d";
  efi_event *events[] = {create(EVT_NOTIFY_SIGNAL, TPL_CALLBACK, note, names, &group),
                         create(EVT_NOTIFY_SIGNAL, TPL_NOTIFY, note, names + 2, &group),
                         create(EVT_NOTIFY_SIGNAL, TPL_CALLBACK, note, names + 4, &group),
                         create(EVT_NOTIFY_SIGNAL, TPL_NOTIFY, note, names + 6, &group)};
  group = {};
  console_output.clear();
  // Signalling one event reaches its whole group. The higher level, TPL_NOTIFY, comes first with b
  // and d, then TPL_CALLBACK with a and c. Events of the same level run in the order of their
  // creation.
  efi_signal_event(events[2]);
  EXPECT_EQ(console_output, "bdac");

  console_output.clear();
  efi_tpl = TPL_CALLBACK;  // notifications of the same level have to wait
  efi_signal_event_group(kGroup);
  EXPECT_EQ(console_output, "bd");
  efi_tpl = TPL_APPLICATION;
  // Assigning efi_tpl runs nothing by itself, so the queue has to be processed for the waiting a
  // and c.
  efi_process_event_queue();
  EXPECT_EQ(console_output, "bdac");
  for (efi_event *event : events) efi_close_event(event);
}

// The notification runs while the lists of events are being walked. The memory of closed events is overwritten at once,
// to reveal later accesses.
TEST_F(Events, ANotificationMayCloseAnyEvent) {
  // Static, because a lambda that is used as a plain function pointer can't capture anything.
  static efi_event *events[4];
  auto close_all = [](efi_event *, void *) {
    for (efi_event *&event : events) {
      // This also closes the event whose notification is running. The null pointers keep a further
      // notification from closing an event twice.
      if (event) efi_close_event(event);
      event = nullptr;
    }
    std::ranges::fill(memory(), 0xff);
  };
  for (bool by_timer : {false, true}) {
    u32 type = by_timer ? EVT_TIMER | EVT_NOTIFY_SIGNAL : EVT_NOTIFY_SIGNAL;
    for (efi_event *&event : events)
      event = create(type, TPL_CALLBACK, close_all, nullptr, by_timer ? nullptr : &kGroup);
    if (by_timer) {
      // With a period of 0, the timers are due at the next check, without moving the clock.
      for (efi_event *event : events) (void)efi_set_timer(event, EFI_TIMER_PERIODIC, 0);
      efi_timer_check();
    } else {
      efi_signal_event(events[1]);
    }
    // Shows that a notification has run at all.
    EXPECT_EQ(events[0], nullptr);
  }
}

TEST_F(Events, TimersFireWhenTheyAreChecked) {
  char name[] = "x";
  efi_event *timer = create(EVT_TIMER | EVT_NOTIFY_SIGNAL, TPL_CALLBACK, note, name);
  console_output.clear();
  (void)efi_set_timer(timer, EFI_TIMER_RELATIVE, 10'000'000);
  efi_timer_check();
  EXPECT_EQ(console_output, "");
  // UEFI's timers count in units of 100 ns, the clock in microseconds: 10'000'000 units are 1 s,
  // just like 1'000'000 µs.
  clock_us += 1'000'000;
  efi_timer_check();
  efi_timer_check();
  EXPECT_EQ(console_output, "x") << "must fire once";
  (void)efi_set_timer(timer, EFI_TIMER_PERIODIC, 5);  // shorter than the clock's step: fires at each check
  for (int i = 0; i < 3; ++i) efi_timer_check();
  // One x is from the relative timer, three are from the checks in the loop.
  EXPECT_EQ(console_output, "xxxx");
  (void)efi_set_timer(timer, EFI_TIMER_STOP, 0);
  efi_timer_check();
  EXPECT_EQ(console_output, "xxxx");
  efi_close_event(timer);
  // The pointer is stale here. The event must be recognised as unknown.
  EXPECT_EQ(efi_set_timer(timer, EFI_TIMER_STOP, 0), EFI_INVALID_PARAMETER);
}

TEST_F(Events, InvalidEventTypesAreRejected) {
  // In turn: a level that is too low, one that is too high, a missing function, two kinds of
  // notification at once, and EVT_RUNTIME on its own.
  struct {
    u32 type;
    size_t tpl;
    efi_notify_function function;
  } cases[] = {{EVT_NOTIFY_SIGNAL, TPL_APPLICATION, note},
               {EVT_NOTIFY_SIGNAL, TPL_HIGH_LEVEL, note},
               {EVT_NOTIFY_WAIT, TPL_CALLBACK, nullptr},
               {EVT_NOTIFY_WAIT | EVT_NOTIFY_SIGNAL, TPL_CALLBACK, note},
               {EVT_RUNTIME, TPL_CALLBACK, note}};
  efi_event *event;
  for (auto &c : cases)
    EXPECT_EQ(efi_create_event(c.type, c.tpl, c.function, nullptr, nullptr, &event), EFI_INVALID_PARAMETER);
  // An event without a notification needs neither a function nor a level.
  efi_close_event(create(0, 0, nullptr));
}

}  // namespace
}  // namespace tarn
