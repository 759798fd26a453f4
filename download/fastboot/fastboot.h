// Fastboot: a host tool sends one command line at a time and gets one answer, "OKAY", "FAIL" or "DATA" with a text. The
// protocol knows nothing of the wire that carries it.
#pragma once

#include "common/text/checked_format.h"
#include "lib/types.h"

namespace tarn {

constexpr size_t FASTBOOT_RESPONSE_LEN = 64;  // with its terminating zero
constexpr ulong FASTBOOT_BUF_ADDR = 0x89800000;
constexpr u32 FASTBOOT_BUF_SIZE = 0x2000000;

// In the order of the command table.
enum fastboot_command : int {
  FASTBOOT_COMMAND_GETVAR,
  FASTBOOT_COMMAND_DOWNLOAD,
  FASTBOOT_COMMAND_FLASH,
  FASTBOOT_COMMAND_ERASE,
  FASTBOOT_COMMAND_BOOT,
  FASTBOOT_COMMAND_CONTINUE,
  FASTBOOT_COMMAND_REBOOT,
  FASTBOOT_COMMAND_REBOOT_BOOTLOADER,
  FASTBOOT_COMMAND_REBOOT_FASTBOOTD,
  FASTBOOT_COMMAND_REBOOT_RECOVERY,
  FASTBOOT_COMMAND_SET_ACTIVE,
  FASTBOOT_COMMAND_OEM_FORMAT,
  FASTBOOT_COMMAND_OEM_PARTCONF,
  FASTBOOT_COMMAND_OEM_BOOTBUS,
  FASTBOOT_COMMAND_OEM_RUN,
  FASTBOOT_COMMAND_ACMD,
  FASTBOOT_COMMAND_UCMD,
  FASTBOOT_COMMAND_COUNT,
};

enum fastboot_reboot_reason : int {
  FASTBOOT_REBOOT_REASON_BOOTLOADER,
  FASTBOOT_REBOOT_REASON_FASTBOOTD,
  FASTBOOT_REBOOT_REASON_RECOVERY,
  FASTBOOT_REBOOT_REASONS_COUNT,
};

// The memory for downloads; 0 takes the default.
void fastboot_init(ulong buf_addr, u32 buf_size);

u32 fastboot_buffer_size();

// Runs a command line and writes the answer. Returns the command, or -1 for one that is not known or not supported.
[[nodiscard]] int fastboot_handle_command(char *cmd_string, char *response);

// After a "DATA" answer: the bytes still to come, and what to do with them. An answer left empty is not sent.
u32 fastboot_data_remaining();
void fastboot_data_download(const void *data, u32 len, char *response);
void fastboot_data_complete(char *response);

// Starts what was downloaded.
void fastboot_boot();

// Serves a host over the device controller until it or the user ends that, and does what it asked for in the end.
[[nodiscard]] int run_fastboot(int controller);

// --- Answers ---

void fastboot_response_unchecked(const char *tag, char *response, const char *format, ...);
template <class... Arguments>
[[gnu::always_inline]] inline void fastboot_response(const char *tag, char *response, Format<Arguments...> format,
                                                     Arguments... arguments) {
  fastboot_response_unchecked(tag, response, format.text, arguments...);
}
void fastboot_okay(const char *reason, char *response);  // without a reason: null
void fastboot_fail(const char *reason, char *response);

// --- What the commands are made of ---

void fastboot_getvar(char *parameter, char *response);
void fastboot_oem_format(char *parameter, char *response);
void fastboot_oem_partconf(char *parameter, char *response);
void fastboot_oem_bootbus(char *parameter, char *response);

}  // namespace tarn
