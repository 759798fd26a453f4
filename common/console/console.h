// Console input and output. Each of the three standard files uses a set of named character devices; the functions are
// similar to those of C. Before the sets exist, characters go directly to the console's port.
#pragma once

#include <optional>
#include <span>

#include "lib/containers/linker_list.h"
#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

enum stdio_flags : int {
  STDIO_DEV_INPUT = 0x1,
  STDIO_DEV_OUTPUT = 0x2,
  STDIO_DEV_DM = 0x4,  // `priv` is a device of the driver model
};

enum stdio_file : int { stdin_file, stdout_file, stderr_file, MAX_FILES };
// These are also the names of the environment variables that list the devices of each file.
inline constexpr const char *stdio_names[MAX_FILES] = {"stdin", "stdout", "stderr"};

// Operations are optional, except `tstc` and `getc` of an input device.
struct stdio_dev {
  int flags;
  int ext;
  char name[32];
  int (*start)(stdio_dev *dev);  // whenever a file gets a set with it, unless another file uses it
  void (*stop)(stdio_dev *dev);  // after the last file has stopped using it
  void (*putc)(stdio_dev *dev, char c);
  void (*puts)(stdio_dev *dev, const char *text);
  void (*flush)(stdio_dev *dev);
  int (*tstc)(stdio_dev *dev);
  int (*getc)(stdio_dev *dev);
  void *priv;
  list_head list;
};

// The port that is used before the sets exist, and by the device "serial". It works before relocation.
struct console_port {
  void (*putc)(char c);
  void (*puts)(const char *text);
  void (*flush)();
  int (*getc)();
  int (*tstc)();
  void (*use_running)();  // chooses a port that can already send, for a fatal message before there is a console
};
LINKER_LIST(console_port, console_port)
#define CONSOLE_PORT(entry) LINKER_LIST_ENTRY(::tarn::console_port, console_port, entry)
inline const console_port &the_console_port() { return console_port_entries().front(); }

// Finds devices that are only registered when they are asked for by name. `find` registers the device or returns false.
struct console_finder {
  bool (*find)(const char *name);
};
LINKER_LIST(console_finder, console_finder)
#define CONSOLE_FINDER(entry) LINKER_LIST_ENTRY(::tarn::console_finder, console_finder, entry)

// Standard output and input.
void putc(char c);
void puts(const char *text);
void flush();
int tstc();
int getchar();
// Returns the next character if it arrives in time. For characters that a terminal sends in one go, such as the rest of
// an escape sequence.
std::optional<char> term_get_char(ulong patience_us);
void fputs(int file, const char *text);  // even if the console is silent

void begin_fatal_message();  // makes output possible even before there is a console

// Returns 1 if Ctrl-C was pressed. Consumes one waiting character, whichever it is.
int ctrlc();
int disable_ctrlc(int disable);  // returns the previous setting
int had_ctrlc();
void clear_ctrlc();
int confirm_yesno();

// The registered devices.
int stdio_init_tables();
[[nodiscard]] int stdio_add_devices();
[[nodiscard]] int stdio_register_dev(const stdio_dev *dev, stdio_dev **devp);  // registers a copy
[[nodiscard]] int stdio_register(const stdio_dev *dev);
list_head *stdio_get_list();
stdio_dev *stdio_get_by_name(const char *name);

// The sets of the standard files.
int stdio_file_to_flags(int file);
stdio_dev *console_search_dev(int flags, const char *name);
[[nodiscard]] int iomux_doenv(int file, const char *device_names);  // comma-separated; 0 success, 1 failure
int iomux_match_device(stdio_dev *const *set, int count, const stdio_dev *dev);
std::span<stdio_dev *const> console_file_devices(int file);

}  // namespace tarn
