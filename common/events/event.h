// Events: a producer announces that something happened, and listeners run in a fixed order until one returns non-zero.
#pragma once

#include "lib/containers/linker_list.h"
#include "lib/containers/list.h"

namespace tarn {

struct bootm_headers;
struct device_node;
struct lmb;
struct mtd_info;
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
  EVT_DM_SCANNED,      // devices without a device-tree node can be bound now
  EVT_MEDIUM_BOUND,    // event_dm: a block device or a network port that a system can be started from
  EVT_FILE_LOADED,     // event_file_loaded
  EVT_DHCP_REPLY,      // event_dhcp_reply
  EVT_MEMORY_CLAIMED,  // event_memory_claimed
  EVT_SYSTEM_STARTS,   // an operating system takes over the devices: listeners must release theirs
  EVT_FLASH_CHANGES,   // event_flash_change
  EVT_COUNT,
};

struct event_dm {
  udevice *dev;
};

// The device tree that is being prepared for an operating system. `tree` is a flat tree, registered with
// oftree_from_fdt() so that the ofnode functions can be used on it.
struct event_ft_fixup {
  void *tree;
  bootm_headers *images;
};

// A file was loaded into memory by a command or a boot method. The strings name the device and the file as the user
// would in a command.
struct event_file_loaded {
  const char *device, *unit, *path;
  void *buffer;
  size_t size;
};

// A DHCP server's message that the client has accepted: an offer or the acknowledgement.
struct event_dhcp_reply {
  const void *message;
  int length;
};

// Before memory is allocated, a list of the RAM that is in use is prepared. Listeners reserve the memory that they use
// in this list.
struct event_memory_claimed {
  tarn::lmb *lmb;
};

// A range of a flash memory is about to be erased or written. Listeners must drop what they remember of its contents.
struct event_flash_change {
  const mtd_info *flash;  // the whole device, never a partition
  u64 offset, length;
};

union event_data {
  event_dm dm;
  event_ft_fixup ft_fixup;
  event_file_loaded file_loaded;
  event_dhcp_reply dhcp_reply;
  event_memory_claimed memory_claimed;
  event_flash_change flash_change;
  u8 bytes[40];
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

[[nodiscard]] int event_init();
[[nodiscard]] int event_register(const char *id, event_t type, event_handler_t func, void *ctx);
[[nodiscard]] int event_notify(event_t type, const void *data, int size);
[[nodiscard]] int event_notify_null(event_t type);
inline void announce_file_loaded(const event_file_loaded &file) {
  (void)event_notify(EVT_FILE_LOADED, &file, sizeof file);  // listeners can't refuse it
}

}  // namespace tarn
