// Fastboot: a host tool sends one command line at a time and gets one answer, which is "OKAY", "FAIL" or "DATA"
// followed by a text. The protocol is independent of the transport.
#pragma once

#include "common/text/checked_format.h"
#include "lib/types.h"

namespace tarn {

constexpr size_t FASTBOOT_RESPONSE_LEN = 64;  // with its terminating zero
constexpr ulong FASTBOOT_BUF_ADDR = 0x89800000;
constexpr u32 FASTBOOT_BUF_SIZE = 0x2000000;

// In the order of the command table in fb_command.cpp.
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

// Sets the memory for downloads; 0 selects the default address or size.
void fastboot_init(ulong buf_addr, u32 buf_size);

u32 fastboot_buffer_size();

// Runs a command line and writes the answer. Returns the command, or -1 if it is unknown or not supported.
[[nodiscard]] int fastboot_handle_command(char *cmd_string, char *response);

// After a "DATA" answer: the number of bytes still expected, and the functions to call for each piece and after the
// last one. If they leave `response` empty, no answer is sent.
u32 fastboot_data_remaining();
void fastboot_data_download(const void *data, u32 len, char *response);
void fastboot_data_complete(char *response);

// Boots the downloaded image, or runs the script in the variable "fastboot_bootcmd" if it is set.
void fastboot_boot();

// Serves a host over a USB device controller until the host or the user ends the session. Then boots or resets the
// board if the host has asked for that.
[[nodiscard]] int run_fastboot(int controller);

// --- Answers ---

void fastboot_response_unchecked(const char *tag, char *response, const char *format, ...);
template <class... Arguments>
[[gnu::always_inline]] inline void fastboot_response(const char *tag, char *response, Format<Arguments...> format,
                                                     Arguments... arguments) {
  fastboot_response_unchecked(tag, response, format.text, arguments...);
}
void fastboot_okay(const char *reason, char *response);  // `reason` may be null
void fastboot_fail(const char *reason, char *response);

// --- Handlers of commands ---

void fastboot_getvar(char *parameter, char *response);
void fastboot_oem_format(char *parameter, char *response);
void fastboot_oem_partconf(char *parameter, char *response);
void fastboot_oem_bootbus(char *parameter, char *response);

}  // namespace tarn
