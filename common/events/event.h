// Events: a producer announces that something happened, and listeners run in a fixed order until one returns non-zero.
#pragma once

#include "lib/containers/linker_list.h"
#include "lib/containers/list.h"

namespace tarn {

struct bootm_headers;
struct device_node;
struct udevice;

enum event_t : int {
  EVT_NONE,
  EVT_TEST,
  EVT_DM_POST_INIT_F,
  EVT_DM_POST_INIT_R,
  EVT_DM_PRE_PROBE,
  EVT_DM_POST_PROBE,
  EVT_DM_PRE_REMOVE,
  EVT_DM_POST_REMOVE,
  EVT_MISC_INIT_F,
  EVT_FPGA_LOAD,
  EVT_FT_FIXUP,
  EVT_MAIN_LOOP,
  EVT_COUNT,
};

struct event_dm {
  udevice *dev;
};

// The device tree that is being prepared for an operating system; `tree` is an oftree's pointer.
struct event_ft_fixup {
  void *tree;
  bootm_headers *images;
};

union event_data {
  event_dm dm;
  event_ft_fixup ft_fixup;
  u8 bytes[24];
};

struct event {
  event_t type;
  event_data data;
};

using event_handler_t = int (*)(void *context, event *event);

// A listener known at build time; it is called with a null context.
struct evspy_info {
  event_handler_t func;
  event_t type;
};
LINKER_LIST(evspy_info, evspy_info)
#define EVENT_LISTENER(event_type, handler) \
  LINKER_LIST_ENTRY(::tarn::evspy_info, evspy_info, handler) = {handler, event_type}

// Listeners registered at run time, in order of registration.
struct event_state {
  list_head spy_head;
};

int event_init();
int event_register(const char *id, event_t type, event_handler_t func, void *ctx);
int event_notify(event_t type, const void *data, int size);
int event_notify_null(event_t type);

}  // namespace tarn
