// Every character the loader prints or reads: named character devices, of which each of the three standard files uses
// a set, and the C-like functions over them. Before the sets exist, characters go straight to the console's port.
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
inline constexpr const char *stdio_names[MAX_FILES] = {"stdin", "stdout", "stderr"};  // their variables, too

// Every operation but getc of an input device may be absent.
struct stdio_dev {
  int flags;
  int ext;
  char name[32];
  int (*start)(stdio_dev *dev);  // joins its first file
  void (*stop)(stdio_dev *dev);  // has left its last file
  void (*putc)(stdio_dev *dev, char c);
  void (*puts)(stdio_dev *dev, const char *text);
  void (*flush)(stdio_dev *dev);
  int (*tstc)(stdio_dev *dev);
  int (*getc)(stdio_dev *dev);
  void *priv;
  list_head list;
};

// Where characters go before the sets exist, and what the device "serial" stands for. It works before relocation.
struct console_port {
  void (*putc)(char c);
  void (*puts)(const char *text);
  void (*flush)();
  int (*getc)();
  int (*tstc)();
};
LINKER_LIST(console_port, console_port)
#define CONSOLE_PORT(entry) LINKER_LIST_ENTRY(::tarn::console_port, console_port, entry)
inline const console_port &the_console_port() { return console_port_entries().front(); }

// Brings devices into being that are only looked for when somebody names them: registers the device, or returns false.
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
std::optional<char> term_get_char(ulong patience_us);  // what the terminal sends by itself, behind other characters
void fputs(int file, const char *text);                // also while the console is silent

// Ctrl-C. Asking consumes one waiting character, whatever it is.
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
