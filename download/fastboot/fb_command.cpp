// The fastboot commands, and the memory that receives downloads.
#include <cstdarg>
#include <cstring>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "download/fastboot/fastboot.h"
#include "download/fastboot/fb_mmc.h"
#include "drivers/core/device.h"
#include "drivers/sysreset/sysreset.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "shell/cli.h"
#include "shell/command.h"

namespace tarn {
namespace {

ulong fastboot_buf_addr;
u32 fastboot_buf_size;
u32 fastboot_bytes_expected, fastboot_bytes_received;
u32 image_size;  // of the last complete download

void okay(char *, char *response) { fastboot_okay(nullptr, response); }

void download(char *parameter, char *response) {
  if (!parameter) {
    fastboot_fail("Expected command parameter", response);
    return;
  }
  ulong size = hextoul(parameter, nullptr);
  if (!size) {
    fastboot_fail("Expected nonzero image size", response);
    return;
  }
  if (size > fastboot_buf_size) {
    fastboot_fail(parameter, response);
    return;
  }
  // From here on the previous image is being overwritten.
  image_size = fastboot_bytes_received = 0;
  fastboot_bytes_expected = u32(size);
  printf("Starting download of %d bytes\n", fastboot_bytes_expected);
  fastboot_response("DATA", response, "%s", parameter);
}

void flash(char *parameter, char *response) {
  if (image_size) fastboot_mmc_flash_write(parameter, {fastboot_buf_addr, image_size}, response);
  else fastboot_fail("no image downloaded", response);
}

void erase(char *parameter, char *response) { fastboot_mmc_erase(parameter, response); }

// No reason for the reboot is passed on to the next start.
int fastboot_set_reboot_flag(fastboot_reboot_reason reason) {
  return reason < FASTBOOT_REBOOT_REASONS_COUNT ? -EOPNOTSUPP : -EINVAL;
}

void reboot_for(fastboot_reboot_reason reason, const char *failure, char *response) {
  if (fastboot_set_reboot_flag(reason)) fastboot_fail(failure, response);
  else fastboot_okay(nullptr, response);
}
void reboot_bootloader(char *, char *response) {
  reboot_for(FASTBOOT_REBOOT_REASON_BOOTLOADER, "Cannot set reboot flag", response);
}
void reboot_fastbootd(char *, char *response) {
  reboot_for(FASTBOOT_REBOOT_REASON_FASTBOOTD, "Cannot set fastboot flag", response);
}
void reboot_recovery(char *, char *response) {
  reboot_for(FASTBOOT_REBOOT_REASON_RECOVERY, "Cannot set recovery flag", response);
}

struct Command {
  const char *name;
  void (*dispatch)(char *parameter, char *response);  // null: known, but not supported
};
// The transport carries out "boot", "continue" and "reboot" after it has sent their answer.
constexpr Command commands[FASTBOOT_COMMAND_COUNT] = {
    {"getvar", fastboot_getvar},
    {"download", download},
    {"flash", flash},
    {"erase", erase},
    {"boot", okay},
    {"continue", okay},
    {"reboot", okay},
    {"reboot-bootloader", reboot_bootloader},
    {"reboot-fastboot", reboot_fastbootd},
    {"reboot-recovery", reboot_recovery},
    {"set_active", okay},
    {"oem format", fastboot_oem_format},
    {"oem partconf", fastboot_oem_partconf},
    {"oem bootbus", fastboot_oem_bootbus},
    {"oem run", nullptr},
    {"ACmd", nullptr},
    {"UCmd", nullptr},
};

void show_progress(u32 before, u32 now) {
  constexpr u32 kDotShift = 17, kDotsPerLine = 74;
  if (before >> kDotShift == now >> kDotShift) return;
  putc('.');
  if ((now >> kDotShift) % kDotsPerLine == 0) putc('\n');
}

}  // namespace

void fastboot_response_unchecked(const char *tag, char *response, const char *format, ...) {
  strncpy(response, tag, FASTBOOT_RESPONSE_LEN - 1);
  if (!format) return;
  size_t length = strlen(response);
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(response + length, FASTBOOT_RESPONSE_LEN - length, format, arguments);
  va_end(arguments);
}

void fastboot_okay(const char *reason, char *response) {
  fastboot_response("OKAY", response, runtime_format(reason ? "%s" : nullptr), reason);
}
void fastboot_fail(const char *reason, char *response) { fastboot_response("FAIL", response, "%s", reason); }

void fastboot_init(ulong buf_addr, u32 buf_size) {
  fastboot_buf_addr = buf_addr ? buf_addr : FASTBOOT_BUF_ADDR;
  fastboot_buf_size = buf_size ? buf_size : FASTBOOT_BUF_SIZE;
  image_size = fastboot_bytes_expected = fastboot_bytes_received = 0;
}

u32 fastboot_buffer_size() { return fastboot_buf_size; }

int fastboot_handle_command(char *cmd_string, char *response) {
  char *parameter = cmd_string;
  const char *name = strsep(&parameter, ":");
  for (int i = 0; i < FASTBOOT_COMMAND_COUNT; i++) {
    if (strcmp(name, commands[i].name)) continue;
    if (commands[i].dispatch) {
      commands[i].dispatch(parameter, response);
      return i;
    }
    log_err(LOGC_NONE, "command %s not supported.\n", name);
    fastboot_fail("Unsupported command", response);
    return -1;
  }
  log_err(LOGC_NONE, "command %s not recognized.\n", name);
  fastboot_fail("unrecognized command", response);
  return -1;
}

u32 fastboot_data_remaining() { return fastboot_bytes_expected - fastboot_bytes_received; }

void fastboot_data_download(const void *data, u32 len, char *response) {
  if (!len || len > fastboot_data_remaining()) {
    fastboot_bytes_expected = fastboot_bytes_received = 0;
    fastboot_fail("Received invalid data length", response);
    return;
  }
  memcpy(reinterpret_cast<void *>(fastboot_buf_addr + fastboot_bytes_received), data, len);
  show_progress(fastboot_bytes_received, fastboot_bytes_received + len);
  fastboot_bytes_received += len;
  *response = '\0';
}

void fastboot_data_complete(char *response) {
  fastboot_okay(nullptr, response);
  printf("\ndownloading of %d bytes finished\n", fastboot_bytes_received);
  image_size = fastboot_bytes_received;
  env_set_hex("filesize", image_size);
  fastboot_bytes_expected = fastboot_bytes_received = 0;
}

void fastboot_boot() {
  if (const char *script = env_get("fastboot_bootcmd")) {
    (void)run_command(script, CMDF_FROM_ENV);  // the host already has its answer
    return;
  }
  char address[20], name[] = "bootm";
  snprintf(address, sizeof(address), "0x%p", reinterpret_cast<void *>(fastboot_buf_addr));
  printf("Booting kernel at %s...\n\n\n", address);
  char *const bootm_args[] = {name, address, nullptr};
  const cmd_tbl *bootm = find_cmd(name);
  if (bootm) bootm->cmd(bootm, 0, 2, bootm_args);
  // After a failed boot, the loader may not be in a state to continue.
  do_reset(nullptr, 0, 0, nullptr);
}

}  // namespace tarn
