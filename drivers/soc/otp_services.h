// The secure world's services for the one-time-programmable words, which only it may touch: trusted applications of the
// secure OS, and calls of the secure firmware.
#pragma once

#include "common/console/log.h"
#include "drivers/tee/tee.h"

namespace tarn {

// -ENODEV when the secure OS hasn't got the application.
[[nodiscard]] int otp_open_session(udevice *tee, const tee_optee_ta_uuid &application, tee_login login, u32 *session);

struct OtpCommand {
  udevice *tee;
  u32 session, command;
  bool reads;  // into the memory that goes with it
  tee_param_value value{};
};
// A failure is reported in the name of the device and the application.
[[nodiscard]] int otp_run_command(const OtpCommand &command, void *memory, ulong size, const udevice *speaker,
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
                                    log_category_t category, const char *speaker);

}  // namespace tarn
