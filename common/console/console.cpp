// Routes standard input, output and error. Before the console exists, output is dropped. Then characters go directly to
// the serial port and, later in start-up, to the set of devices that each of the three files has.
#include "common/console/console.h"

#include <cstdarg>
#include <cstring>

#include "arch/global_data.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kCtrlC = 3;

stdio_dev **console_devices[MAX_FILES];  // the sets of devices, on the heap
int cd_count[MAX_FILES];
stdio_dev *tstcdev;  // the input device that last had a character

// Also used before relocation, when zero-initialised variables must not be written.
[[gnu::section(".data")]] int ctrlc_was_pressed = 0;
[[gnu::section(".data")]] int ctrlc_disabled = 0;

bool output_enabled() { return gd && !(gd->flags & (GD_FLG_SILENT | GD_FLG_DISABLE_CONSOLE)) && gd->have_console; }
bool input_enabled() { return !(gd->flags & GD_FLG_DISABLE_CONSOLE) && gd->have_console; }
bool sets_in_use() { return gd->flags & GD_FLG_DEVINIT; }

void console_putc(int file, char c) {
  for (stdio_dev *dev : console_file_devices(file)) {
    if (dev->putc) dev->putc(dev, c);
  }
}

void console_puts(int file, const char *text) {
  for (stdio_dev *dev : console_file_devices(file)) {
    if (dev->puts) dev->puts(dev, text);
  }
}

void console_flush(int file) {
  for (stdio_dev *dev : console_file_devices(file)) {
    if (dev->flush) dev->flush(dev);
  }
}

int console_tstc(int file) {
  // The device's function may wait, and must not consume a character by checking for Ctrl-C meanwhile.
  int previous = disable_ctrlc(1);
  ScopeExit restore{[=] { disable_ctrlc(previous); }};
  for (stdio_dev *dev : console_file_devices(file)) {
    if (!dev->tstc) continue;
    if (int ret = dev->tstc(dev); ret > 0) {
      tstcdev = dev;
      return ret;
    }
  }
  return 0;
}

int console_getc(int file) {
  for (;;) {
    schedule();
    if (tstcdev || console_tstc(file)) break;
    udelay(1);
  }
  stdio_dev *dev = std::exchange(tstcdev, nullptr);
  return u8(dev->getc(dev));
}

// A device that another file uses is neither started nor stopped.
bool console_needs_start_stop(int file, const stdio_dev *dev) {
  for (int other = 0; other < MAX_FILES; other++) {
    if (other != file && iomux_match_device(console_devices[other], cd_count[other], dev) >= 0) return false;
  }
  return true;
}

int console_start(int file, stdio_dev *dev) {
  if (!dev->start || !console_needs_start_stop(file, dev)) return 0;
  int ret = dev->start(dev);
  return ret < 0 ? ret : 0;
}

void console_stop(int file, stdio_dev *dev) {
  if (dev->stop && console_needs_start_stop(file, dev)) dev->stop(dev);
}

}  // namespace

std::span<stdio_dev *const> console_file_devices(int file) { return {console_devices[file], size_t(cd_count[file])}; }

void putc(char c) {
  if (!output_enabled()) return;
  if (sets_in_use()) console_putc(stdout_file, c);
  else the_console_port().putc(c);
}

void puts(const char *text) {
  if (!output_enabled()) return;
  if (sets_in_use()) console_puts(stdout_file, text);
  else the_console_port().puts(text);
}

void flush() {
  if (!output_enabled()) return;
  if (sets_in_use()) console_flush(stdout_file);
  else the_console_port().flush();
}

void begin_fatal_message() {
  const bool had_console = std::exchange(gd->have_console, 1);  // first, because the next line may crash, too
  if (!had_console) the_console_port().use_running();
}

int tstc() {
  if (!input_enabled()) return 0;
  return sets_in_use() ? console_tstc(stdin_file) : the_console_port().tstc();
}

int getchar() {
  if (!input_enabled()) return 0;
  return sets_in_use() ? console_getc(stdin_file) : the_console_port().getc();
}

std::optional<char> term_get_char(ulong patience_us) {
  if (!wait_until([] { return tstc() != 0; }, patience_us)) return {};
  return char(getchar());
}

void fputs(int file, const char *text) {
  if (file >= 0 && file < MAX_FILES) console_puts(file, text);
}

int ctrlc() {
  schedule();  // every long operation calls this function
  if (ctrlc_disabled || !gd->have_console || !tstc()) return 0;
  if (getchar() != kCtrlC) return 0;
  ctrlc_was_pressed = 1;
  return 1;
}

int disable_ctrlc(int disable) { return std::exchange(ctrlc_disabled, disable); }
int had_ctrlc() { return ctrlc_was_pressed; }
void clear_ctrlc() { ctrlc_was_pressed = 0; }

int confirm_yesno() {
  while (tstc()) getchar();
  char answer[6] = {};
  for (int i = 0; i < 5; i++) {
    answer[i] = getchar();
    if (answer[i] == '\n') answer[i] = '\r';
    putc(answer[i]);
    if (answer[i] == '\r') break;
  }
  putc('\n');
  for (const char *yes : {"y\r", "Y\r", "yes\r", "YES\r"}) {
    if (!strncmp(answer, yes, strlen(yes))) return 1;
  }
  return 0;
}

int stdio_file_to_flags(int file) {
  switch (file) {
    case stdin_file: return STDIO_DEV_INPUT;
    case stdout_file:
    case stderr_file: return STDIO_DEV_OUTPUT;
  }
  return -EINVAL;
}

stdio_dev *console_search_dev(int flags, const char *name) {
  stdio_dev *dev = stdio_get_by_name(name);
  return dev && dev->flags & flags ? dev : nullptr;
}

int iomux_match_device(stdio_dev *const *set, int count, const stdio_dev *dev) {
  for (int i = 0; i < count; i++) {
    if (set[i] == dev) return i;
  }
  return -2;
}

int iomux_doenv(int file, const char *device_names) {
  int flags = stdio_file_to_flags(file);
  if (flags < 0 || !device_names) return 1;
  HeapPtr<char> names{strdup(device_names)};
  if (!names) return 1;
  size_t count = 1;
  for (const char *c = names.get(); *c; c++) count += *c == ',';
  auto set = HeapPtr<stdio_dev *>::zeroed(count);
  if (!set) return 1;

  int used = 0;
  for (char *name = names.get(), *next; name; name = next) {
    next = strchr(name, ',');
    if (next) *next++ = 0;
    stdio_dev *dev = console_search_dev(flags, name);
    if (!dev || iomux_match_device(set.get(), used, dev) >= 0) continue;
    if (console_start(file, dev)) continue;
    set[used++] = dev;
  }
  if (!used) return 1;

  // The new set must be in place before the devices that are no longer used are stopped: stopping may print.
  HeapPtr<stdio_dev *> old{std::exchange(console_devices[file], set.release())};
  int old_count = std::exchange(cd_count[file], used);
  for (int i = 0; i < old_count; i++) {
    if (iomux_match_device(console_devices[file], used, old[i]) < 0) console_stop(file, old[i]);
  }
  return 0;
}

}  // namespace tarn
