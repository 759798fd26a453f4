// The list of character devices that the console can use.
#include <cstring>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Zero until stdio_init_tables() runs, so a null `next` tells stdio_register_dev() that the list
// isn't set up yet.
list_head devs;

void serial_device_putc(stdio_dev *, char c) { the_console_port().putc(c); }
void serial_device_puts(stdio_dev *, const char *text) { the_console_port().puts(text); }
void serial_device_flush(stdio_dev *) { the_console_port().flush(); }
int serial_device_getc(stdio_dev *) { return the_console_port().getc(); }
int serial_device_tstc(stdio_dev *) { return the_console_port().tstc(); }

}  // namespace

int stdio_init_tables() {
  INIT_LIST_HEAD(&devs);
  return 0;
}

list_head *stdio_get_list() { return &devs; }

// Links a heap copy instead of the caller's object, so `dev` may be short-lived, like the constant
// in stdio_add_devices(). If `devp` is given, it receives the copy that is on the list.
int stdio_register_dev(const stdio_dev *dev, stdio_dev **devp) {
  if (!dev) return -ENODEV;
  auto copy = HeapPtr<stdio_dev>::zeroed();
  if (!copy) return -ENODEV;
  *copy = *dev;
  if (!devs.next) stdio_init_tables();  // a port was probed before the console was set up
  list_add_tail(&copy->list, &devs);
  if (devp) *devp = copy.get();
  // The list keeps the copy from here on. Without this, it would be freed on return while still
  // linked.
  copy.release();
  return 0;
}

int stdio_register(const stdio_dev *dev) { return stdio_register_dev(dev, nullptr); }

stdio_dev *stdio_get_by_name(const char *name) {
  if (!name) return nullptr;
  for (stdio_dev &dev : list_range<&stdio_dev::list>(&devs)) {
    if (!strcmp(dev.name, name)) return &dev;
  }
  for (const console_finder &finder : console_finder_entries()) {
    // With an empty list, `prev` leads back to the head, which is not inside a stdio_dev.
    if (!finder.find(name) || list_empty(&devs)) continue;
    // Registration appends, so a device that was registered during the search is the last one. The
    // name is compared because that entry can also be an unrelated, older device.
    stdio_dev *newest = container_of<&stdio_dev::list>(devs.prev);
    if (!strcmp(newest->name, name)) return newest;
  }
  return nullptr;
}

int stdio_add_devices() {
  constexpr stdio_dev serial = {
      .flags = STDIO_DEV_INPUT | STDIO_DEV_OUTPUT,
      .name = "serial",
      .putc = serial_device_putc,
      .puts = serial_device_puts,
      .flush = serial_device_flush,
      .tstc = serial_device_tstc,
      .getc = serial_device_getc,
  };
  return stdio_register(&serial);
}

}  // namespace tarn
