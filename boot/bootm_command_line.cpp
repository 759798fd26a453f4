// Silences the kernel's console through its command line.
#include <cstring>

#include "arch/global_data.h"
#include "boot/bootm.h"
#include "common/heap/owner.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// "silent_linux" decides. If it isn't set, the kernel's console is silenced when the loader's is.
bool wants_silent_console() {
  int choice = env_get_yesno("silent_linux");
  return choice == -1 ? gd->flags & GD_FLG_SILENT : choice == 1;
}

}  // namespace

int bootm_process_cmdline(char *buf, int maxlen, int flags) {
  constexpr char kSilent[] = "console=ttynull";
  constexpr size_t kSilentLength = sizeof kSilent - 1;
  if (!(flags & BMCL_SILENT) || !wants_silent_console()) return 0;

  // Strings longer than half the buffer are rejected, even if the result would fit.
  size_t length = strlen(buf), size = length + 1, room = maxlen;
  if (!length) {
    if (room < sizeof kSilent) return -ENOSPC;
    memcpy(buf, kSilent, sizeof kSilent);
    return 0;
  }
  if (2 * size > room || size + sizeof kSilent > room) return -ENOSPC;

  char *word = strstr(buf, "console=");
  if (!word) {
    buf[length++] = ' ';
    memcpy(buf + length, kSilent, sizeof kSilent);
  } else {
    char *rest = strchr(word, ' ');
    if (!rest) rest = buf + length;
    memmove(word + kSilentLength, rest, buf + size - rest);
    memcpy(word, kSilent, kSilentLength);
  }
  return strlen(buf) >= room - size ? -ENOSPC : 0;
}

int bootm_process_cmdline_env(int flags) {
  constexpr size_t kLongest = 4096;
  if (!(flags & BMCL_SILENT)) return 0;
  const char *bootargs = env_get("bootargs");
  size_t length = bootargs ? strlen(bootargs) : 0;
  if (length >= kLongest) return -E2BIG;
  HeapPtr<char> buffer = HeapPtr<char>::zeroed(kLongest);
  if (!buffer) return -ENOMEM;
  if (bootargs) memcpy(buffer.get(), bootargs, length);
  if (int ret = bootm_process_cmdline(buffer.get(), kLongest, flags)) return ret;
  int ret = env_set("bootargs", buffer.get());
  return ret == -ENOENT ? 0 : ret;
}

}  // namespace tarn
