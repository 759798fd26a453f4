// What the loader offers to the standalone programs that it starts: a table of functions, found through the global
// data, and an entry point for numbered calls, found through an api_signature in memory.
#pragma once

#include <cstdarg>

#include "lib/types.h"

namespace tarn {

struct cmd_tbl;
struct spi_slave;

constexpr ulong XF_VERSION = 9;

// Programs are built against this layout: the order of the entries must not change.
struct jt_funcs {
  ulong (*get_version)();
  int (*getc)();
  int (*tstc)();
  void (*putc)(char c);
  void (*puts)(const char *text);
  void (*flush)();
  int (*printf)(const char *fmt, ...);
  void (*install_hdlr)(int irq, void (*handler)(void *), void *arg);
  void (*free_hdlr)(int irq);
  void *(*malloc)(size_t bytes);
  void (*free)(void *block);
  void (*udelay)(ulong microseconds);
  ulong (*get_timer)(ulong base);
  int (*vprintf)(const char *fmt, va_list args);
  int (*do_reset)(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
  char *(*env_get)(const char *name);
  int (*env_set)(const char *name, const char *value);
  ulong (*simple_strtoul)(const char *text, char **end, uint base);
  int (*strict_strtoul)(const char *text, uint base, ulong *result);
  long (*simple_strtol)(const char *text, char **end, uint base);
  int (*strcmp)(const char *left, const char *right);
  void (*i2c_write)();
  void (*i2c_read)();
  void (*spi_setup_slave)();
  void (*spi_free_slave)();
  int (*spi_claim_bus)(spi_slave *slave);
  void (*spi_release_bus)(spi_slave *slave);
  int (*spi_xfer)(spi_slave *slave, uint bit_length, const void *out, void *in, ulong flags);
  ulong (*ustrtoul)(const char *text, char **end, uint base);
  unsigned long long (*ustrtoull)(const char *text, char **end, uint base);
  char *(*strcpy)(char *to, const char *from);
  void (*mdelay)(ulong milliseconds);
  void *(*memset)(void *block, int value, size_t size);
};

enum api_call : int {
  API_RSVD,
  API_GETC,
  API_PUTC,
  API_TSTC,
  API_PUTS,
  API_RESET,
  API_GET_SYS_INFO,
  API_UDELAY,
  API_GET_TIMER,
  API_DEV_ENUM,
  API_DEV_OPEN,
  API_DEV_CLOSE,
  API_DEV_READ,
  API_DEV_WRITE,
  API_ENV_ENUM,
  API_ENV_GET,
  API_ENV_SET,
  API_DISPLAY_GET_INFO,
  API_DISPLAY_DRAW_BITMAP,
  API_DISPLAY_CLEAR,
  API_MAXCALL,
};

enum api_result : int { API_OK, API_EINVAL, API_ENODEV, API_ENOMEM, API_EBUSY, API_EIO };

using api_syscall_t = int (*)(int call, int *retval, ...);

constexpr char API_SIG_MAGIC[] = "QTarnAPI";  // stored without the terminator
constexpr u16 API_SIG_VERSION = 1;

struct api_signature {
  char magic[8];
  u16 version;
  u16 unused;
  u32 checksum;  // CRC-32 of the record with this field 0
  api_syscall_t syscall;
};

constexpr int MR_ATTR_DRAM = 2;

struct mem_region {
  ulong start, size;
  int flags;  // 0: free slot
};

struct sys_info {
  ulong clk_bus, clk_cpu, bar;
  mem_region *mr;
  int mr_no;
};

enum device_type : int {
  DEV_TYP_NET = 0x1,
  DEV_TYP_STOR = 0x2,
  DT_STOR_USB = 0x40,
  DT_STOR_MMC = 0x80,
};

enum device_state : int { DEV_STA_CLOSED, DEV_STA_OPEN };

struct device_info {
  int type;
  void *cookie;
  struct {
    ulong block_count, block_size;
  } stor;
  int state;
};

struct display_info {
  int type, pixel_width, pixel_height, screen_rows, screen_cols;
};

static_assert(sizeof(api_signature) == 24 && sizeof(sys_info) == 40 && sizeof(mem_region) == 24 &&
              sizeof(device_info) == 40 && sizeof(display_info) == 20);

[[nodiscard]] int jumptable_init();
[[nodiscard]] int api_init();
int syscall(int call, int *retval, ...);

}  // namespace tarn
