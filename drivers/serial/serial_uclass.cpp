// The serial class: picks the console's port, converts line ends, buffers what was received, and makes every port a
// device that the console can use.
#include <algorithm>
#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/panic/panic.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "devicetree/fdtdec.h"
#include "devicetree/live_tree/live_tree.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/serial/serial.h"
#include "env/env_attributes.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr int kRingSize = 4096;
constexpr ulong kBaudrateSettleMs = 50;
constexpr ulong kBaudrates[] = {9600, 19200, 38400, 57600, 115200};

bool is_baudrate(ulong rate) { return std::ranges::find(kBaudrates, rate) != std::end(kBaudrates); }

const dm_serial_ops *ops(const udevice *dev) { return driver_ops<dm_serial_ops>(dev); }

// --- Characters of one port ---

int __serial_getc(udevice *dev) {
  int ch;
  while ((ch = ops(dev)->getc(dev)) == -EAGAIN) schedule();
  return ch < 0 ? 0 : ch;  // a damaged character reads as 0
}

int _serial_getc(udevice *dev) {
  auto *ring = uclass_priv<serial_dev_priv>(dev);
  if (ring->rd_ptr == ring->wr_ptr) return __serial_getc(dev);
  u8 ch = ring->buf[ring->rd_ptr];
  ring->rd_ptr = (ring->rd_ptr + 1) % kRingSize;
  return ch;
}

// Moves received characters into the ring buffer, because the hardware can only hold a few. Those that do not fit stay
// in the hardware.
int _serial_tstc(udevice *dev) {
  auto *ring = uclass_priv<serial_dev_priv>(dev);
  if (!ring->buf) return ops(dev)->pending(dev, true) != 0;
  for (;;) {
    int next = (ring->wr_ptr + 1) % kRingSize;
    if (next == ring->rd_ptr || !ops(dev)->pending(dev, true)) break;
    ring->buf[ring->wr_ptr] = char(__serial_getc(dev));
    ring->wr_ptr = next;
  }
  return ring->rd_ptr != ring->wr_ptr;
}

void _serial_putc(udevice *dev, char ch) {
  if (ch == '\n') _serial_putc(dev, '\r');
  while (ops(dev)->putc(dev, ch) == -EAGAIN) {
    schedule();               // on a slow line, a long text can take minutes
    (void)_serial_tstc(dev);  // keeps what arrives meanwhile, such as the next lines of pasted text
  }
}

void _serial_puts(udevice *dev, const char *text) {
  while (*text) _serial_putc(dev, *text++);
}

void _serial_flush(udevice *dev) {
  while (ops(dev)->pending(dev, false) > 0) {
  }
}

udevice *port(const stdio_dev *sdev) { return static_cast<udevice *>(sdev->priv); }
void serial_stub_putc(stdio_dev *sdev, char ch) { _serial_putc(port(sdev), ch); }
void serial_stub_puts(stdio_dev *sdev, const char *text) { _serial_puts(port(sdev), text); }
void serial_stub_flush(stdio_dev *sdev) { _serial_flush(port(sdev)); }
int serial_stub_getc(stdio_dev *sdev) { return _serial_getc(port(sdev)); }
int serial_stub_tstc(stdio_dev *sdev) { return _serial_tstc(port(sdev)); }

// --- Choice of the console's port ---

// Finds the node given by "stdout-path", ignoring options after a colon, or else by the alias "console".
int stdout_node(const void *blob) {
  if (auto *path = static_cast<const char *>(fdtdec_get_chosen_prop(blob, "stdout-path"))) {
    int node = fdt_path_offset_namelen(blob, path, int(strcspn(path, ":")));
    if (node >= 0) return node;
  }
  return fdt_path_offset(blob, "console");
}

udevice *console_from_flat_tree(const void *blob) {
  int node = stdout_node(blob);
  udevice *dev = nullptr;
  if (node >= 0 && !uclass_get_device_by_of_offset(UCLASS_SERIAL, node, &dev)) return dev;

  // The node may lack the property that makes it bind before relocation: bind it now.
  if (node <= 0 || lists_bind_fdt(dm_root(), offset_to_ofnode(node), &dev, nullptr, false) || !dev) return nullptr;
  return device_get_uclass_id(dev) == UCLASS_SERIAL && !device_probe(dev) ? dev : nullptr;
}

udevice *console_from_live_tree() {
  udevice *dev;
  device_node *np = of_get_stdout();
  return np && !uclass_get_device_by_ofnode(UCLASS_SERIAL, {.np = np}, &dev) ? dev : nullptr;
}

udevice *find_console() {
  udevice *dev = nullptr;
  if (gd->fdt_blob) dev = of_live_active() ? console_from_live_tree() : console_from_flat_tree(gd->fdt_blob);
  if (dev) return dev;
  if (!uclass_get_device_by_seq(UCLASS_SERIAL, 0, &dev) || !uclass_get_device(UCLASS_SERIAL, 0, &dev)) return dev;
  uclass_first_device(UCLASS_SERIAL, &dev);
  return dev;
}

// --- Hooks ---

int serial_post_probe(udevice *dev) {
  if (auto setbrg = ops(dev)->setbrg) {
    int ret = setbrg(dev, gd->baudrate);
    // The stored baud rate may be impossible on the console's port.
    if (ret && !gd->cur_serial_dev) ret = setbrg(dev, gd->baudrate = kUsualBaudrate);
    if (ret) return ret;
  }
  if (!(gd->flags & GD_FLG_RELOC)) return 0;

  stdio_dev sdev = {
      .flags = STDIO_DEV_INPUT | STDIO_DEV_OUTPUT | STDIO_DEV_DM,
      .putc = serial_stub_putc,
      .puts = serial_stub_puts,
      .flush = serial_stub_flush,
      .tstc = serial_stub_tstc,
      .getc = serial_stub_getc,
      .priv = dev,
  };
  strlcpy(sdev.name, dev->name, sizeof(sdev.name));
  auto *ring = uclass_priv<serial_dev_priv>(dev);
  ring->buf = static_cast<char *>(malloc(kRingSize));  // without it characters are read from the hardware
  (void)stdio_register_dev(&sdev, &ring->sdev);        // on failure, the port can't be selected by name
  return 0;
}

int serial_pre_remove(udevice *) { return 0; }

int on_baudrate(const char *, const char *value, env_op op, int flags) {
  if (op == env_op_delete) {
    printf("## Baudrate may not be deleted\n");
    return 1;
  }
  if (op != env_op_create && op != env_op_overwrite) return 0;

  ulong baudrate = dectoul(value, nullptr);
  if (baudrate == gd->baudrate) return 0;
  if (!is_baudrate(baudrate)) {
    if (!(flags & HF_FORCE)) printf("## Baudrate %d bps not supported\n", int(baudrate));
    return 1;
  }
  bool interactive = flags & HF_INTERACTIVE;
  if (interactive) {
    printf("## Switch baudrate to %d bps and press ENTER ...\n", int(baudrate));
    mdelay(kBaudrateSettleMs);
    flush();
  }
  gd->baudrate = baudrate;
  serial_setbrg();
  mdelay(kBaudrateSettleMs);
  while (interactive && getchar() != '\r') {
  }
  return 0;
}

}  // namespace

int serial_init() {
  udevice *dev = find_console();
  if (!dev) panic_str("No serial driver found");
  gd->cur_serial_dev = dev;
  gd->flags |= GD_FLG_SERIAL_READY;
  serial_setbrg();
  return 0;
}

int serial_initialize() { return serial_init(); }

void serial_putc(char ch) {
  if (gd->cur_serial_dev) _serial_putc(gd->cur_serial_dev, ch);
}

void serial_puts(const char *text) {
  if (gd->cur_serial_dev) _serial_puts(gd->cur_serial_dev, text);
}

void serial_flush() {
  if (gd->cur_serial_dev) _serial_flush(gd->cur_serial_dev);
}

int serial_getc() { return gd->cur_serial_dev ? _serial_getc(gd->cur_serial_dev) : 0; }
int serial_tstc() { return gd->cur_serial_dev ? _serial_tstc(gd->cur_serial_dev) : 0; }

void serial_setbrg() {
  udevice *dev = gd->cur_serial_dev;
  if (dev && ops(dev)->setbrg) ops(dev)->setbrg(dev, gd->baudrate);
}

int serial_getinfo(udevice *dev, serial_device_info *info) {
  if (!info) return -EINVAL;
  info->baudrate = gd->baudrate;
  return ops(dev)->getinfo ? ops(dev)->getinfo(dev, info) : -EINVAL;
}

// The earlier boot stage may have left a port ready to send. Takes the first one: others may have no clock.
static void use_running_port() {
  if (!gd->uclass_root) return;
  for (udevice &dev : devices(UCLASS_SERIAL)) {
    if (device_of_to_plat(&dev) || ops(&dev)->pending(&dev, false) < 0) continue;
    gd->cur_serial_dev = &dev;
    return;
  }
}

CONSOLE_PORT(serial) = {serial_putc, serial_puts, serial_flush, serial_getc, serial_tstc, use_running_port};

ENV_CALLBACK(baudrate, on_baudrate);

UCLASS_DRIVER(serial) = {
    .name = "serial",
    .id = UCLASS_SERIAL,
    .post_probe = serial_post_probe,
    .pre_remove = serial_pre_remove,
    .per_device_auto = sizeof(serial_dev_priv),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
