// The list of character devices that the console can use.
#include <cstring>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/serial/serial.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

list_head devs;

// Probing a display registers its text console.
bool probe_video_console(const char *name) {
  long seq = trailing_strtoln(name, nullptr);
  udevice *dev;
  int ret = uclass_get_device_by_seq(UCLASS_VIDEO, seq == -1 ? 0 : int(seq), &dev);
  if (ret == -ENODEV) ret = uclass_first_device_err(UCLASS_VIDEO, &dev);
  return ret == 0;
}

void serial_device_putc(stdio_dev *, char c) { serial_putc(c); }
void serial_device_puts(stdio_dev *, const char *text) { serial_puts(text); }
void serial_device_flush(stdio_dev *) { serial_flush(); }
int serial_device_getc(stdio_dev *) { return serial_getc(); }
int serial_device_tstc(stdio_dev *) { return serial_tstc(); }

}  // namespace

int stdio_init_tables() {
  INIT_LIST_HEAD(&devs);
  return 0;
}

list_head *stdio_get_list() { return &devs; }

int stdio_register_dev(const stdio_dev *dev, stdio_dev **devp) {
  if (!dev) return -ENODEV;
  auto copy = HeapPtr<stdio_dev>::zeroed();
  if (!copy) return -ENODEV;
  *copy = *dev;
  if (!devs.next) stdio_init_tables();  // a port probed before the console's own start-up
  list_add_tail(&copy->list, &devs);
  if (devp) *devp = copy.get();
  copy.release();
  return 0;
}

int stdio_register(const stdio_dev *dev) { return stdio_register_dev(dev, nullptr); }

stdio_dev *stdio_get_by_name(const char *name) {
  if (!name) return nullptr;
  for (stdio_dev &dev : list_range<&stdio_dev::list>(&devs)) {
    if (!strcmp(dev.name, name)) return &dev;
  }
  if (strncmp(name, "vidconsole", 10) || strchr(name, ',')) return nullptr;
  if (!probe_video_console(name) || list_empty(&devs)) return nullptr;
  stdio_dev *newest = container_of<&stdio_dev::list>(devs.prev);
  return strcmp(newest->name, name) ? nullptr : newest;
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
  stdio_register(&serial);
  serial_stdio_init();
  return 0;
}

}  // namespace tarn
