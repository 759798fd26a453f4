// Selects the console's devices by the variables "stdin", "stdout" and "stderr", and silences it if "silent" is set: at
// start-up, and when a user changes them.
#include <cstdarg>
#include <cstring>

#include "api/application_interface.h"
#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/serial/serial.h"
#include "env/env.h"
#include "env/env_attributes.h"
#include "startup/run_steps.h"

namespace tarn {
namespace {

// Connects the console's files to the devices named in the environment. console_init_f() only
// enables the console and applies "silent". console_init_r() first gives standalone programs the
// serial port, then attaches devices to each file and sets GD_FLG_DEVINIT. From then on
// on_console() passes changed variables to use_devices(), the same path as at start-up.
void console_update_silent() {
  if (env_get("silent")) gd->flags |= GD_FLG_SILENT;
  else gd->flags &= ~GD_FLG_SILENT;
}

int serial_printf(const char *fmt, ...) {
  char text[kPrintBufferSize];
  va_list args;
  va_start(args, fmt);
  // Longer text is cut to fit the buffer, and the length returned is that of the text kept.
  int length = vscnprintf(text, sizeof(text), fmt, args);
  va_end(args);
  serial_puts(text);
  return length;
}

// Once `file` has devices, standalone programs use the console for it instead of the serial port.
void offer_to_programs(int file) {
  if (console_file_devices(file).empty()) return;
  if (file == stdin_file) {
    gd->jt->getc = getchar;
    gd->jt->tstc = tstc;
  } else if (file == stdout_file) {
    gd->jt->putc = putc;
    gd->jt->puts = puts;
    gd->jt->flush = flush;
    gd->jt->printf = printf_unchecked;
  }
}

int use_devices(int file, const char *names) {
  int failed = iomux_doenv(file, names);
  // Called even after a failure, since it checks for itself whether the file has devices.
  offer_to_programs(file);
  return failed;
}

void report_device(const char *label, int file) {
  const char *name = env_get(stdio_names[file]);
  std::span devices = console_file_devices(file);
  if (!name) name = devices.empty() ? "No devices available!" : devices.back()->name;
  puts(label);
  printf("%s\n", name);
}

int on_console(const char *name, const char *value, env_op op, int flags) {
  int file = 0;
  while (file < MAX_FILES && strcmp(name, stdio_names[file])) file++;
  // Before GD_FLG_DEVINIT is set, a change is accepted without effect; console_init_r() reads the
  // variables later.
  if (file == MAX_FILES || !(gd->flags & GD_FLG_DEVINIT)) return 0;

  switch (op) {
    case env_op_create:
    case env_op_overwrite: return use_devices(file, value);
    case env_op_delete:
      // Forcing the deletion only leaves out the message; the result is 1 either way.
      if (!(flags & HF_FORCE)) printf("Can't delete \"%s\"\n", name);
      return 1;
  }
  return 0;
}
ENV_CALLBACK(console, on_console);

int on_silent(const char *, const char *value, env_op, int flags) {
  // Changes that no user made are left to console_update_silent(), which reads the variable at
  // start-up.
  if (!(flags & HF_INTERACTIVE)) return 0;
  // Any value silences the console, even "0"; only a null value ends the silence.
  if (value) gd->flags |= GD_FLG_SILENT;
  else gd->flags &= ~GD_FLG_SILENT;
  return 0;
}
ENV_CALLBACK(silent, on_silent);

}  // namespace

int console_init_f() {
  gd->have_console = 1;
  console_update_silent();
  return 0;
}

int console_init_r() {
  console_update_silent();
  gd->jt->getc = serial_getc;
  gd->jt->tstc = serial_tstc;
  gd->jt->putc = serial_putc;
  gd->jt->puts = serial_puts;
  gd->jt->printf = serial_printf;

  // A file whose named devices can't be used falls back to the serial port.
  for (int file = 0; file < MAX_FILES; file++)
    if (use_devices(file, env_get(stdio_names[file]))) use_devices(file, "serial");

  report_device("In:    ", stdin_file);
  report_device("Out:   ", stdout_file);
  report_device("Err:   ", stderr_file);
  gd->flags |= GD_FLG_DEVINIT;
  return 0;
}

}  // namespace tarn
