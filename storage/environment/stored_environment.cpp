// The block in which the environment is stored: creating and checking it, choosing between two copies, and importing
// it.
#include <cstring>

#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/dma/dma.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "env_private.h"
#include "lib/error_codes.h"

namespace tarn {

u8 env_counter;
Unread env_unread;

namespace {

const environment_s &block_at(const char *buf) { return *reinterpret_cast<const environment_s *>(buf); }

bool is_intact(const environment_s &block) { return crc32(0, block.data, ENV_SIZE) == block.crc; }

// The counter wraps: 0 follows 255.
bool second_is_newer(u8 first, u8 second) {
  if (first == 255 && second == 0) return true;
  if (second == 255 && first == 0) return false;
  return second > first;
}

}  // namespace

void env_set_default(const char *s, int flags) {
  env_unread = Unread::kNothing;  // lets "saveenv" work after "env default"; set again after read errors
  if (s) {
    if (flags & HF_INTERACTIVE) puts(s);
    else printf("*** Warning - %s, using default environment\n\n", s);
  }
  if (!himport_r(&env_htab, default_environment, default_environment_size, '\0', flags | HF_DEFAULT, 0, 0, nullptr)) {
    log_err(LOGC_NONE, "## Error: Environment import failed: errno = %d\n", env_errno);
    return;
  }
  gd->flags |= GD_FLG_ENV_READY | GD_FLG_ENV_DEFAULT;
}

int env_set_default_vars(int nvars, char *const vars[], int flags) {
  return himport_r(&env_htab, default_environment, default_environment_size, '\0', flags | HF_NOCLEAR | HF_DEFAULT, 0,
                   nvars, vars);
}

int env_import(const char *buf, int check, int flags) {
  const environment_s &block = block_at(buf);
  if (check && !is_intact(block)) {
    env_set_default("bad CRC", 0);
    return -ENOMSG;
  }
  if (himport_r(&env_htab, block.data, ENV_SIZE, '\0', flags, 0, 0, nullptr)) {
    gd->flags |= GD_FLG_ENV_READY;
    return 0;
  }
  log_err(LOGC_NONE, "Cannot import environment: errno = %d\n", env_errno);
  env_set_default("import failed", 0);
  return -EIO;
}

env_valid env_current_copy(const environment_s *first, const environment_s *second) {
  bool first_good = first && is_intact(*first), second_good = second && is_intact(*second);
  if (!first_good && !second_good) return ENV_INVALID;
  bool use_second = second_good && (!first_good || second_is_newer(first->flags, second->flags));
  return use_second ? ENV_REDUND : ENV_VALID;
}

HeapPtr<environment_s> EnvironmentCopies::allocate() { return dma_zeroed<environment_s>(); }

int EnvironmentCopies::import() const {
  auto text = [&](int copy) { return reinterpret_cast<const char *>(block[copy].get()); };
  int result = env_import_redund(text(0), !readable[0], text(1), !readable[1], HF_EXTERNAL);
  env_unread = !unknown ? Unread::kNothing : result ? Unread::kEverything : Unread::kOneCopy;
  return result;
}

bool EnvironmentCopies::find_current() const {
  env_valid current = env_current_copy(readable[0] ? block[0].get() : nullptr, readable[1] ? block[1].get() : nullptr);
  const bool none = current == ENV_INVALID;
  const u8 counter = none ? env_counter : block[current == ENV_REDUND]->flags;
  const bool seen = none ? !unknown : env_unread == Unread::kOneCopy && counter == env_counter;
  if (env_unread != Unread::kNothing && !seen) {
    printf("\n** The stored environment could not be read: reset the board to retry, or run \"env erase\" **\n");
    return false;
  }
  if (none) return true;
  gd->env_valid = current;
  env_counter = counter;
  return true;
}

int env_check_redund(const char *buf1, int buf1_read_fail, const char *buf2, int buf2_read_fail) {
  if (buf1_read_fail && buf2_read_fail) {
    puts("*** Error - No Valid Environment Area found\n");
    return -EIO;
  }
  if (buf1_read_fail || buf2_read_fail)
    puts("*** Warning - some problems detected reading environment; recovered successfully\n");
  gd->env_valid =
      env_current_copy(buf1_read_fail ? nullptr : &block_at(buf1), buf2_read_fail ? nullptr : &block_at(buf2));
  return gd->env_valid == ENV_INVALID ? -ENOMSG : 0;
}

int env_import_redund(const char *buf1, int buf1_read_fail, const char *buf2, int buf2_read_fail, int flags) {
  int result = env_check_redund(buf1, buf1_read_fail, buf2, buf2_read_fail);
  if (result) {
    env_set_default(result == -EIO ? "bad env area" : "bad CRC", 0);
    return result;
  }
  const char *current = gd->env_valid == ENV_VALID ? buf1 : buf2;
  env_counter = block_at(current).flags;
  return env_import(current, 0, flags);
}

int env_export(environment_s *env_out) {
  char *data = env_out->data;
  if (hexport_r(&env_htab, '\0', 0, &data, ENV_SIZE, 0, nullptr) < 0) {
    log_err(LOGC_NONE, "Cannot export environment: errno = %d\n", env_errno);
    return 1;
  }
  env_out->crc = crc32(0, env_out->data, ENV_SIZE);
  env_out->flags = ++env_counter;
  return 0;
}

}  // namespace tarn
