// Delivery of events: first to the listeners known at build time, then to those registered at run time.
#include "common/events/event.h"

#include <cstring>

#include "arch/global_data.h"
#include "common/heap/owner.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct event_spy {
  list_head sibling_node;
  const char *id;
  event_t type;
  event_handler_t func;
  void *ctx;
};

}  // namespace

// Must run before the first event_register or event_notify, as both follow the pointers of this
// list head.
int event_init() {
  INIT_LIST_HEAD(&gd->event_state.spy_head);
  return 0;
}

int event_register(const char *id, event_t type, event_handler_t func, void *ctx) {
  auto spy = HeapPtr<event_spy>::zeroed();
  if (!spy) return -ENOMEM;
  *spy = {.id = id, .type = type, .func = func, .ctx = ctx};
  // From here on the list owns the spy. Adding at the tail makes listeners run in the order of
  // their registration.
  list_add_tail(&spy.release()->sibling_node, &gd->event_state.spy_head);
  return 0;
}

// Listeners share one copy of the data: what one changes in it, the next one sees, but the caller
// does not.
int event_notify(event_t type, const void *data, int size) {
  event event{.type = type, .data = {.bytes = {}}};
  // As unsigned, a negative size becomes huge and is refused too: -1 turns into 4294967295.
  if (uint(size) > sizeof(event.data)) return -E2BIG;
  // event_notify_null passes a null pointer, which memcpy must not get even for 0 bytes.
  if (size) memcpy(&event.data, data, size);

  for (const evspy_info &spy : evspy_info_entries()) {
    if (spy.type != type) continue;
    if (int ret = spy.func(nullptr, &event)) return ret;
  }
  for (event_spy &spy : list_range<&event_spy::sibling_node>(&gd->event_state.spy_head)) {
    if (spy.type != type) continue;
    if (int ret = spy.func(spy.ctx, &event)) return ret;
  }
  return 0;
}

int event_notify_null(event_t type) { return event_notify(type, nullptr, 0); }

}  // namespace tarn
