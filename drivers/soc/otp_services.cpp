// See otp_services.h.
#include "drivers/soc/otp_services.h"

#include <iterator>

#include "arch/arm/cpu/armv8/smccc.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {

int otp_open_session(udevice *tee, const tee_optee_ta_uuid &application, tee_login login, u32 *session) {
  tee_open_session_arg arg{.clnt_login = login};
  tee_optee_ta_uuid_to_octets(arg.uuid, &application);
  if (tee_open_session(tee, &arg, 0, nullptr) || arg.ret) return -ENODEV;
  *session = arg.session;
  return 0;
}

int otp_run_command(const OtpCommand &command, void *memory, ulong size, const udevice *reporter, const char *name) {
  tee_shm *shared;
  if (int error = tee_shm_register(command.tee, memory, size, 0, &shared)) return error;
  ScopeExit release{[&] { tee_shm_free(shared); }};
  tee_invoke_arg arg{.func = command.command, .session = command.session};
  tee_param param[] = {
      {.attr = PARAM_VALUE_IN, .value = command.value},
      {.attr = command.reads ? PARAM_MEMREF_OUT : PARAM_MEMREF_IN, .memref = {.size = size, .shm = shared}},
  };
  int error = tee_invoke_func(command.tee, &arg, std::size(param), param);
  if (!error && !arg.ret) return 0;
  dev_err(reporter, "%s invoke failed TEE err: %x, err:%x\n", name, arg.ret, error);
  return error ? error : -EIO;
}

int otp_call_firmware(OtpFirmwareCall call, ulong target, ulong value, ulong *answer, log_category_t category,
                      const char *reporter) {
  constexpr ulong kService = 0x82001003;
  arm_smccc_res result;
  __arm_smccc_smc(kService, ulong(call), target, value, 0, 0, 0, 0, &result, nullptr);
  *answer = result.a1;
  if (!result.a0) return 0;
  log_err(category, "%s: Failed to exec svc=%lx op=%lx in secure mode (err = %ld)\n", reporter, kService, ulong(call),
          result.a0);
  return -EINVAL;
}

}  // namespace tarn
