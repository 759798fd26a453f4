// What the portable sources need from the platform when they run natively: global data, heap memory of the host, a
// console in memory and a clock that only moves when it is read.
#include "platform.h"

#include "command.h"
#include "console.h"
#include "cpu.h"
#include "cyclic.h"
#include "env.h"
#include "global_data.h"
#include "heap.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <malloc.h>

namespace tarn {

static global_data native_global_data;
global_data *gd = &native_global_data;

void *malloc(size_t bytes) { return ::malloc(bytes); }
void *calloc(size_t count, size_t size) { return ::calloc(count, size); }
void *memalign(size_t alignment, size_t bytes) { return ::memalign(alignment, bytes); }
void *realloc(void *block, size_t bytes) { return ::realloc(block, bytes); }
void free(void *block) { ::free(block); }
char *strdup(const char *text) { return ::strdup(text); }
char *strndup(const char *text, size_t length) { return ::strndup(text, length); }

u64 clock_us;
std::string console_output, console_input;
void putc(char c) { console_output += c; }
void puts(const char *text) { console_output += text; }
void flush() {}
int tstc() {
  if (console_input.empty()) clock_us += 100;
  return !console_input.empty();
}
int getchar() {
  if (console_input.empty()) return 0;
  int c = u8(console_input.front());
  console_input.erase(0, 1);
  return c;
}
static bool ctrlc_was_pressed;
int ctrlc() {
  bool pressed = tstc() && getchar() == 3;
  ctrlc_was_pressed |= pressed;
  return pressed;
}
int had_ctrlc() { return ctrlc_was_pressed; }
void clear_ctrlc() { ctrlc_was_pressed = false; }

void flush_dcache_range(ulong, ulong) {}

ulong get_tbclk() { return 1'000'000; }
unsigned long long get_ticks() { return ++clock_us; }
int schedule_calls;
[[gnu::weak]] void schedule() { ++schedule_calls; }

// Where a test needs these, it adds the real ones.
[[gnu::weak]] env_location env_get_location(env_operation, int prio) { return prio ? ENVL_UNKNOWN : ENVL_NOWHERE; }
[[gnu::weak]] int do_bootd(const cmd_tbl *, int, int, char *const[]) { return CMD_RET_FAILURE; }
ulong timer_get_boot_us() { return ++clock_us; }

}  // namespace tarn
