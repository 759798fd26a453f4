// SCMI transport through a trusted application of the secure OS. Each exchange opens its own session.
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/tee/optee/trusted_applications.h"
#include "lib/error_codes.h"
#include "smt.h"

namespace tarn {
namespace {

// Passes SCMI messages to the secure OS, either in memory fixed by the device tree or in a buffer
// allocated for the exchange. of_to_plat decides between the two once, and dyn_shm records the
// choice. For each message, process_msg opens a session, obtains a channel handle and runs the
// matching exchange. The session object then releases what was acquired, on failure as well as on
// success.
struct scmi_optee_channel : scmi_channel {
  uint channel_id;
  scmi_smt smt;
  bool dyn_shm;  // the device tree gives no shared memory: messages are passed with the call
};

// Owns the session and the optional buffer of one exchange. It can't be copied, since two owners
// would release both twice.
struct channel_session {
  udevice *tee = nullptr;
  u32 tee_session = 0;
  tee_shm *shm = nullptr;
  u32 channel_hdl = 0;

  channel_session() = default;
  channel_session(const channel_session &) = delete;
  // tee stays null until a session is open, so a failed open closes nothing. shm stays null when
  // the fixed memory is used. The buffer goes first, while its session is still open.
  ~channel_session() {
    tee_shm_free(shm);
    if (tee) tee_close_session(tee, tee_session);
  }
};

int invoke(udevice *dev, const channel_session &session, u32 command, std::span<tee_param> parameters) {
  tee_invoke_arg arg{.func = command, .session = session.tee_session};
  int err = tee_invoke_func(session.tee, &arg, parameters.size(), parameters.data());
  // Two results count: err tells whether the call got through, arg.ret what the other side
  // answered. If only the latter is nonzero, the caller gets -EPROTO.
  if (!err && !arg.ret) return 0;
  dev_err(dev, "Invoke failed: %d, 0x%x\n", err, arg.ret);
  return err ?: -EPROTO;
}

int open_channel(udevice *dev, const scmi_optee_channel *channel, channel_session *session) {
  udevice *tee = tee_find_device(nullptr, nullptr, nullptr, nullptr);
  if (!tee) return -ENODEV;
  tee_open_session_arg arg{.clnt_login = LOGIN_KERNEL};
  tee_optee_ta_uuid_to_octets(arg.uuid, &PTA_SCMI_UUID);
  int err = tee_open_session(tee, &arg, 0, nullptr);
  if (!err && arg.ret) err = -EPROTO;
  if (err) {
    dev_err(dev, "can't open session: %d\n", err);
    return err;
  }
  // Set only after the open succeeded. From here on the destructor closes the session, even if the
  // request for the channel below fails.
  session->tee = tee;
  session->tee_session = arg.session;

  // The first value goes in as the channel number and comes back as the handle for later calls.
  // The second tells how messages will be passed.
  tee_param parameter{
      .attr = PARAM_VALUE_INOUT,
      .value = {channel->channel_id, channel->dyn_shm ? PTA_SCMI_MESSAGE_BUFFER : PTA_SCMI_SHARED_MEMORY, 0}};
  err = invoke(dev, *session, PTA_SCMI_CMD_GET_CHANNEL, {&parameter, 1});
  session->channel_hdl = u32(parameter.value.a);
  return err;
}

// Each step runs only if the one before succeeded, but the error bit is cleared in any case.
int exchange_in_channel(udevice *dev, scmi_smt *smt, const channel_session &session, scmi_msg *msg) {
  tee_param parameters[3] = {{.attr = PARAM_VALUE_IN, .value = {session.channel_hdl, 0, 0}}};
  int err = scmi_write_msg_to_smt(dev, smt, msg);
  if (!err) err = invoke(dev, session, PTA_SCMI_CMD_PROCESS_SMT_CHANNEL, parameters);
  if (!err) err = scmi_read_resp_from_smt(dev, smt, msg);
  scmi_clear_smt_channel(smt);
  return err;
}

int exchange_in_buffer(udevice *dev, channel_session *session, scmi_msg *msg) {
  // The header word takes 4 of the 128 bytes, so request and response payloads may have up to 124
  // bytes each; more gives -ETOOSMALL.
  constexpr size_t kBufferSize = 128;
  if (int err = tee_shm_alloc(session->tee, kBufferSize, 0, &session->shm)) {
    dev_err(dev, "Failed to allocated shmem: %d\n", err);
    return err;
  }
  scmi_smt smt{static_cast<u8 *>(session->shm->addr), kBufferSize};
  size_t length;
  if (int err = scmi_msg_to_smt_msg(&smt, msg, &length)) return err;
  // Request and response use the same memory, so the response may overwrite the request. The input
  // size covers only the bytes written, the output size the whole buffer.
  tee_param parameters[] = {
      {.attr = PARAM_VALUE_IN, .value = {session->channel_hdl, 0, 0}},
      {.attr = PARAM_MEMREF_IN, .memref = {.size = length, .shm = session->shm}},
      {.attr = PARAM_MEMREF_OUT, .memref = {.size = kBufferSize, .shm = session->shm}},
  };
  if (int err = invoke(dev, *session, PTA_SCMI_CMD_PROCESS_MSG_CHANNEL, parameters)) return err;
  // After the call, the size in the output parameter is taken as the length of the response,
  // header included.
  return scmi_msg_from_smt_msg(&smt, msg, parameters[2].memref.size);
}

int of_to_plat(udevice *dev) {
  auto *channel = plat<scmi_optee_channel>(dev);
  u32 id;
  if (dev_read_u32(dev, "linaro,optee-channel-id", &id)) {
    dev_err(dev, "Missing property linaro,optee-channel-id\n");
    return -EINVAL;
  }
  channel->channel_id = id;
  // Without "shmem", smt is left unfilled; process_msg then takes the path that doesn't use it.
  channel->dyn_shm = !dev_read_prop(dev, "shmem");
  if (channel->dyn_shm) return 0;
  int err = scmi_dt_get_smt_buffer(dev, &channel->smt);
  if (err) dev_err(dev, "Failed to get smt resources: %d\n", err);
  return err;
}

// Opens a channel and drops it at once, so that a missing secure OS or a refused channel fails the
// probe and not the first message.
int probe(udevice *dev) {
  channel_session session;
  return open_channel(dev, plat<scmi_optee_channel>(dev), &session);
}

int get_channel(udevice *dev, scmi_channel **channel) {
  *channel = plat<scmi_optee_channel>(dev);
  return 0;
}

int process_msg(udevice *dev, scmi_channel *any_channel, scmi_msg *msg) {
  auto *channel = static_cast<scmi_optee_channel *>(any_channel);
  channel_session session;
  if (int err = open_channel(dev, channel, &session)) return err;
  return channel->dyn_shm ? exchange_in_buffer(dev, &session, msg)
                          : exchange_in_channel(dev, &channel->smt, session, msg);
}

constexpr scmi_agent_ops optee_ops = {.of_get_channel = get_channel, .process_msg = process_msg};
constexpr udevice_id optee_ids[] = {{"linaro,scmi-optee"}, {}};

}  // namespace

DRIVER(scmi_over_optee) = {
    .name = "scmi-over-optee",
    .id = UCLASS_SCMI_AGENT,
    .of_match = optee_ids,
    .probe = probe,
    .of_to_plat = of_to_plat,
    .plat_auto = sizeof(scmi_optee_channel),
    .ops = &optee_ops,
    .flags = DRVF_OS_PREPARE,
};

}  // namespace tarn
