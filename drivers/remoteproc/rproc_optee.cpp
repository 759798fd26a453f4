// See rproc_optee.h.
#include "rproc_optee.h"

#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/tee/optee/trusted_applications.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

tee_param processor(const rproc_optee *trproc) { return {.attr = PARAM_VALUE_IN, .value = {.a = trproc->proc_id}}; }

// The first parameter of every command is the processor.
template <size_t N>
int invoke(rproc_optee *trproc, u32 command, tee_param (&param)[N], const char *name) {
  tee_invoke_arg arg{.func = command, .session = trproc->session};
  param[0] = processor(trproc);
  int error = tee_invoke_func(trproc->tee, &arg, N, param);
  if (!error && !arg.ret) return 0;
  dev_err(trproc->tee, "%s invoke failed TEE err: %x, err:%x\n", name, arg.ret, error);
  return error ? error : -EIO;
}

constexpr u64 joined(const tee_param_value &value) { return value.b << 32 | u32(value.a); }

}  // namespace

int rproc_optee_open(rproc_optee *trproc) {
  if (!trproc) return -EINVAL;
  udevice *tee = tee_find_device(nullptr, nullptr, nullptr, nullptr);
  if (!tee) return -ENODEV;
  tee_open_session_arg arg{.clnt_login = LOGIN_PUBLIC};
  tee_optee_ta_uuid_to_octets(arg.uuid, &TA_REMOTEPROC_UUID);
  tee_param param = processor(trproc);
  if (int error = tee_open_session(tee, &arg, 1, &param)) return error;
  if (arg.ret) return -EIO;
  trproc->tee = tee;
  trproc->session = arg.session;
  return 0;
}

int rproc_optee_close(rproc_optee *trproc) {
  if (!trproc->tee) return -ENODEV;
  if (int error = tee_close_session(trproc->tee, trproc->session)) return error;
  trproc->tee = nullptr;
  trproc->session = 0;
  return 0;
}

int rproc_optee_load(rproc_optee *trproc, ulong addr, ulong size) {
  tee_shm *image;
  if (int error = tee_shm_register(trproc->tee, reinterpret_cast<void *>(addr), size, 0, &image)) return error;
  tee_param param[2] = {{}, {.attr = PARAM_MEMREF_IN, .memref = {.size = size, .shm = image}}};
  int error = invoke(trproc, TA_RPROC_FW_CMD_LOAD_FW, param, "TA_RPROC_FW_CMD_LOAD_FW");
  tee_shm_free(image);
  return error;
}

int rproc_optee_start(rproc_optee *trproc) {
  tee_param param[1];
  return invoke(trproc, TA_RPROC_FW_CMD_START_FW, param, "TA_RPROC_FW_CMD_START_FW");
}

int rproc_optee_stop(rproc_optee *trproc) {
  tee_param param[1];
  return invoke(trproc, TA_RPROC_FW_CMD_STOP_FW, param, "TA_RPROC_FW_CMD_STOP_FW");
}

int rproc_optee_get_rsc_table(rproc_optee *trproc, ulong *rsc_addr, ulong *rsc_size) {
  tee_param param[3] = {{}, {.attr = PARAM_VALUE_OUT, .value = {}}, {.attr = PARAM_VALUE_OUT, .value = {}}};
  if (int error = invoke(trproc, TA_RPROC_FW_CMD_GET_RSC_TABLE, param, "TA_RPROC_FW_CMD_GET_RSC_TABLE")) return error;
  *rsc_addr = joined(param[1].value);
  *rsc_size = joined(param[2].value);
  return 0;
}

}  // namespace tarn
