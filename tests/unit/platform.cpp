// What the portable sources need from the platform, for unit tests: global data, heap memory of the host, a console in
// memory, and a clock that only advances when code reads it or polls for a key.
#include "platform.h"

#include <cstdlib>
#include <malloc.h>

#include <gtest/gtest.h>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/panic/panic.h"
#include "drivers/mmc/mmc.h"
#include "drivers/serial/serial.h"
#include "env/env.h"
#include "shell/command.h"

// Makes the host's tools accept names in UTF-8, whatever the machine's settings are.
static const int utf8_names = setenv("LC_ALL", "C.UTF-8", 1);

// Allows tests to replace definitions of the loader.
extern "C" const char *__asan_default_options() { return "detect_odr_violation=0"; }

// The loader never frees what it registers for its whole run.
extern "C" const char *__lsan_default_options() { return "print_suppressions=0"; }
extern "C" const char *__lsan_default_suppressions() {
  return "leak:tarn::event_register\n"
         "leak:tarn::log_init\n"
         "leak:tarn::log_add_filter_flags\n"
         "leak:tarn::stdio_register_dev\n"
         "leak:tarn::iomux_doenv\n";
}

namespace tarn {

static global_data native_global_data = {.have_console = 1};
global_data *gd = &native_global_data;

void *malloc(size_t bytes) { return ::malloc(bytes); }
void *calloc(size_t count, size_t size) { return ::calloc(count, size); }
bool heap_is_low;
alignas(4096) static u8 low_heap[1 << 20];  // static data is below 4 GiB here
static size_t low_heap_used;
void *memalign(size_t alignment, size_t bytes) {
  if (!heap_is_low) return ::memalign(alignment, bytes);
  size_t start = align_up(low_heap_used, alignment);
  if (start + bytes > sizeof low_heap) return nullptr;
  low_heap_used = start + bytes;
  return low_heap + start;
}
size_t most_reallocated = ~size_t{0};
void *realloc(void *block, size_t bytes) { return bytes > most_reallocated ? nullptr : ::realloc(block, bytes); }
void free(void *block) {
  if (block < low_heap || block >= low_heap + sizeof low_heap) ::free(block);
}
char *strdup(const char *text) { return text ? ::strdup(text) : nullptr; }
char *strndup(const char *text, size_t length) { return ::strndup(text, length); }

u64 clock_us;
u64 clock_step_us = 1;
void panic_unchecked(const char *format, ...) {
  ADD_FAILURE() << "panic: " << format;
  abort();
}

std::string console_output, console_input;
void serial_putc(char c) { console_output += c; }
void serial_puts(const char *text) { console_output += text; }
void serial_flush() {}
int serial_tstc() {
  if (console_input.empty()) clock_us += 100;
  return !console_input.empty();
}
void (*on_idle_console)();
int serial_getc() {
  if (console_input.empty() && on_idle_console) on_idle_console();
  if (console_input.empty()) return 0;
  int c = u8(console_input.front());
  console_input.erase(0, 1);
  return c;
}
CONSOLE_PORT(platform) = {serial_putc, serial_puts, serial_flush, serial_getc, serial_tstc};

// Clears input, hooks and settings that the previous test has left.
struct FreshConsole : testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo &) override {
    console_input.clear();
    on_idle_console = nullptr;
    on_cache_maintenance = nullptr;
    on_clock = nullptr;
    heap_is_low = false;
    low_heap_used = 0;
    clear_ctrlc();
  }
};
static const bool consoles_are_fresh = (testing::UnitTest::GetInstance()->listeners().Append(new FreshConsole), true);

void (*on_cache_maintenance)(ulong start, ulong stop, bool fresh);
void flush_dcache_range(ulong start, ulong stop) {
  if (on_cache_maintenance) on_cache_maintenance(start, stop, false);
}
void flush_cache(ulong start, ulong size) { flush_dcache_range(start, start + size); }
void invalidate_dcache_range(ulong start, ulong stop) {
  if (on_cache_maintenance) on_cache_maintenance(start, stop, true);
}

void invalidate_icache_all() {}

ulong get_tbclk() { return 1'000'000; }
void (*on_clock)();
unsigned long long get_ticks() {
  if (on_clock) on_clock();
  return clock_us += clock_step_us;
}

ulong timer_get_boot_us() { return ++clock_us; }

}  // namespace tarn
