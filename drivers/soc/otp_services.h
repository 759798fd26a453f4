// The secure world's services for the one-time-programmable words, to which only it has access: trusted applications of
// the secure OS, and calls of the secure firmware.
#pragma once

#include "common/console/log.h"
#include "drivers/tee/tee.h"

namespace tarn {

// Returns -ENODEV for every failure.
[[nodiscard]] int otp_open_session(udevice *tee, const tee_optee_ta_uuid &application, tee_login login, u32 *session);

struct OtpCommand {
  udevice *tee;
  u32 session, command;
  bool reads;  // reads words into `memory`; otherwise writes them from there
  tee_param_value value{};
};
// `reporter` and `name` are the device and the application that an error message names.
[[nodiscard]] int otp_run_command(const OtpCommand &command, void *memory, ulong size, const udevice *reporter,
                                  const char *name);

enum class OtpFirmwareCall : ulong {
  kReadShadow = 1,
  kProgramFuse = 2,
  kWriteShadow = 3,
  kReadFuse = 4,
  kReadAll = 5,
  kWriteAll = 6,
  kLockPermanently = 7,
};
[[nodiscard]] int otp_call_firmware(OtpFirmwareCall call, ulong target, ulong value, ulong *answer,
                                    log_category_t category, const char *reporter);

}  // namespace tarn
