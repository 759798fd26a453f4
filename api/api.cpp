// The numbered calls that standalone programs can make, and the record through which a program finds their entry point.
#include <cstring>

#include "api_private.h"
#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/hash/checksum.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/sysreset/sysreset.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int api_getc(Arguments &args) {
  int *c = args.next<int *>();
  if (!c) return API_EINVAL;
  *c = getchar();
  return API_OK;
}

int api_putc(Arguments &args) {
  char *c = args.next<char *>();
  if (!c) return API_EINVAL;
  putc(*c);
  return API_OK;
}

int api_tstc(Arguments &args) {
  int *available = args.next<int *>();
  if (!available) return API_EINVAL;
  *available = tstc();
  return API_OK;
}

int api_puts(Arguments &args) {
  char *text = args.next<char *>();
  if (!text) return API_EINVAL;
  puts(text);
  return API_OK;
}

int api_reset(Arguments &) { return do_reset(nullptr, 0, 0, nullptr); }

int api_get_sys_info(Arguments &args) {
  sys_info *info = args.next<sys_info *>();
  if (!info) return API_ENOMEM;
  const auto &bank = gd->bd->bi_dram[0];
  if (!info->mr || !bank.size) return API_OK;
  for (int i = 0; i < info->mr_no; i++) {
    if (info->mr[i].flags) continue;
    info->mr[i] = {.start = bank.start, .size = bank.size, .flags = MR_ATTR_DRAM};
    break;
  }
  return API_OK;
}

int api_udelay(Arguments &args) {
  ulong *microseconds = args.next<ulong *>();
  if (!microseconds) return API_EINVAL;
  udelay(*microseconds);
  return API_OK;
}

int api_get_timer(Arguments &args) {
  ulong *current = args.next<ulong *>();
  ulong *base = args.next<ulong *>();
  if (!current || !base) return API_EINVAL;
  *current = get_timer(*base);
  return API_OK;
}

int api_dev_enum(Arguments &args) {
  device_info *info = args.next<device_info *>();
  return info ? dev_enum_storage(info) : API_EINVAL;
}

int api_dev_open(Arguments &args) {
  device_info *info = args.next<device_info *>();
  if (!info) return API_EINVAL;
  if (info->state == DEV_STA_OPEN) return API_EBUSY;
  if (!info->cookie || !(info->type & DEV_TYP_STOR)) return API_ENODEV;
  int ret = dev_open_stor(info->cookie);
  if (!ret) info->state = DEV_STA_OPEN;
  return ret;
}

int api_dev_close(Arguments &args) {
  device_info *info = args.next<device_info *>();
  if (!info) return API_EINVAL;
  if (info->state == DEV_STA_CLOSED) return API_OK;
  if (!info->cookie || !(info->type & DEV_TYP_STOR)) return API_ENODEV;
  info->state = DEV_STA_CLOSED;
  return API_OK;
}

int api_dev_read(Arguments &args) {
  device_info *info = args.next<device_info *>();
  void *buffer = args.next<void *>();
  if (!info || !buffer) return API_EINVAL;
  if (!info->cookie) return API_ENODEV;

  if (info->type & DEV_TYP_STOR) {
    ulong *count = args.next<ulong *>();
    ulong *start = args.next<ulong *>();
    ulong *done = args.next<ulong *>();
    if (!count || !*count || !start || !done) return API_EINVAL;
    *done = dev_read_stor(info->cookie, buffer, *count, *start);
    return API_OK;
  }
  if (info->type & DEV_TYP_NET) {
    int *length = args.next<int *>();
    int *done = args.next<int *>();
    if (!length || *length <= 0 || !done) return API_EINVAL;
    *done = API_ENODEV;
    return API_OK;
  }
  return API_ENODEV;
}

int api_dev_write(Arguments &args) {
  device_info *info = args.next<device_info *>();
  void *buffer = args.next<void *>();
  if (!info || !buffer) return API_EINVAL;
  if (!info->cookie) return API_ENODEV;

  if (info->type & DEV_TYP_STOR) {
    ulong *count = args.next<ulong *>();
    ulong *start = args.next<ulong *>();
    if (!count || !*count || !start) return API_EINVAL;
    return dev_write_stor(info->cookie, buffer, *count, *start) == *count ? API_OK : API_EIO;
  }
  if (info->type & DEV_TYP_NET) {
    int *length = args.next<int *>();
    if (!length || *length <= 0) return API_EINVAL;
  }
  return API_ENODEV;
}

// Returns the position in the table of the variable whose name is the part of `text` before the '=', if any. Returns 0
// if there is none.
int find_variable(const char *text) {
  HeapPtr<char> name{strndup(text, strcspn(text, "="))};
  env_entry *found;
  return name ? hsearch_r({.key = name.get()}, ENV_FIND, &found, &env_htab, 0) : 0;
}

int api_env_enum(Arguments &args) {
  static char *text;
  const char *previous = args.next<const char *>();
  char **next = args.next<char **>();
  if (!next) return API_EINVAL;
  *next = nullptr;

  int index = 0;
  if (previous && !(index = find_variable(previous))) return API_EINVAL;
  env_entry *entry;
  if (!hmatch_r("", index, &entry, &env_htab)) return API_OK;

  size_t size = strlen(entry->key) + strlen(entry->data) + sizeof("=");
  char *larger = static_cast<char *>(realloc(text, size));
  if (!larger) return API_ENOMEM;
  text = larger;
  snprintf(text, size, "%s=%s", entry->key, entry->data);
  *next = text;
  return API_OK;
}

int api_env_get(Arguments &args) {
  const char *name = args.next<const char *>();
  char **value = args.next<char **>();
  if (!name || !value) return API_EINVAL;
  *value = env_get(name);
  return API_OK;
}

int api_env_set(Arguments &args) {
  const char *name = args.next<const char *>();
  const char *value = args.next<const char *>();
  if (!name || !value) return API_EINVAL;
  env_set(name, value);
  return API_OK;
}

// Standalone programs can't use the display.
int api_display_get_info(Arguments &args) {
  args.next<int>();
  return args.next<display_info *>() ? API_ENODEV : API_EINVAL;
}
int api_display_draw_bitmap(Arguments &args) { return args.next<ulong>() ? API_ENODEV : API_EINVAL; }
int api_display_clear(Arguments &) { return API_OK; }

using Handler = int (*)(Arguments &args);
constexpr Handler calls_table[API_MAXCALL] = {
    [API_RSVD] = nullptr,
    [API_GETC] = api_getc,
    [API_PUTC] = api_putc,
    [API_TSTC] = api_tstc,
    [API_PUTS] = api_puts,
    [API_RESET] = api_reset,
    [API_GET_SYS_INFO] = api_get_sys_info,
    [API_UDELAY] = api_udelay,
    [API_GET_TIMER] = api_get_timer,
    [API_DEV_ENUM] = api_dev_enum,
    [API_DEV_OPEN] = api_dev_open,
    [API_DEV_CLOSE] = api_dev_close,
    [API_DEV_READ] = api_dev_read,
    [API_DEV_WRITE] = api_dev_write,
    [API_ENV_ENUM] = api_env_enum,
    [API_ENV_GET] = api_env_get,
    [API_ENV_SET] = api_env_set,
    [API_DISPLAY_GET_INFO] = api_display_get_info,
    [API_DISPLAY_DRAW_BITMAP] = api_display_draw_bitmap,
    [API_DISPLAY_CLEAR] = api_display_clear,
};

}  // namespace

int syscall(int call, int *retval, ...) {
  if (call < 0 || call >= API_MAXCALL || !calls_table[call]) return 0;
  Arguments args;
  va_start(args.list, retval);
  int result = calls_table[call](args);
  va_end(args.list);
  if (retval) *retval = result;
  return 1;
}

int api_init() {
  dev_stor_init();
  auto signature = HeapPtr<api_signature>::zeroed();
  if (!signature) {
    printf("API: could not allocate memory for the signature!\n");
    return -ENOMEM;
  }
  env_set_hex("api_address", ulong(signature.get()));
  memcpy(signature->magic, API_SIG_MAGIC, sizeof(signature->magic));
  signature->version = API_SIG_VERSION;
  signature->syscall = syscall;
  signature->checksum = crc32(0, signature.get(), sizeof(*signature));
  signature.release();  // never freed: programs use it
  return 0;
}

}  // namespace tarn
