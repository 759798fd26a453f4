// The driver of the OP-TEE secure OS: makes sure that it is there and turns the class's operations into messages.
#include <cstring>

#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"
#include "optee_private.h"

namespace tarn {
namespace {

// A message to the secure OS, in shared memory that the destructor frees.
class Message {
 public:
  // The record and its parameters share one allocation: four parameters take 32 + 4 * 32 = 160
  // bytes. If it fails, shm_ stays null, so callers must test the message before they use arg() or
  // send().
  Message(udevice *dev, u32 cmd, uint num_params) : dev_{dev} {
    // SHM_SECURE_REGISTERED must stay out of the flags: registering a buffer itself needs a
    // Message, so the constructor would recurse through optee_shm_register().
    if (__tee_shm_add(dev, 4096, nullptr, optee_msg_size(num_params), SHM_OWNED, &shm_)) return;
    // Heap memory has arbitrary contents. Zeroing it lets the operations set only the fields that
    // they need.
    memset(shm_->addr, 0, shm_->size);
    arg()->cmd = cmd;
    arg()->num_params = num_params;
  }
  // A copy would free the same shared memory a second time.
  Message(const Message &) = delete;
  ~Message() { tee_shm_free(shm_); }

  explicit operator bool() const { return shm_; }
  optee_msg_arg *arg() const { return static_cast<optee_msg_arg *>(shm_->addr); }
  optee_msg_arg *operator->() const { return arg(); }
  // Returns only whether the message was accepted. The result of the command is in arg()->ret,
  // which counts only if this is zero.
  u32 send() { return optee_call_with_arg(dev_, shm_); }

 private:
  udevice *dev_;
  tee_shm *shm_ = nullptr;
};

// Both range checks rely on the numbering of tee_param_attr: values are 1 to 3 and memory is 5 to
// 7. Type 4 and the page-list type 10 match neither, so the converters reject them.
bool is_value(u64 type) { return type >= PARAM_VALUE_IN && type <= PARAM_VALUE_INOUT; }
bool is_memory(u64 type) { return type >= PARAM_MEMREF_IN && type <= PARAM_MEMREF_INOUT; }

// Output parameters are copied like inputs, since a memory output must tell the secure OS where
// its buffer is and how large. An unknown type fails before anything is sent.
int to_msg_param(optee_msg_param *to, const tee_param *from, uint count) {
  for (uint i = 0; i < count; i++) {
    to[i] = {.attr = from[i].attr, .value = {}};
    if (is_value(from[i].attr)) to[i].value = from[i].value;
    else if (is_memory(from[i].attr))
      to[i].rmem = {from[i].memref.shm_offs, from[i].memref.size, shm_handle(from[i].memref.shm)};
    else if (from[i].attr != PARAM_NONE) return -EINVAL;
  }
  return 0;
}

// Overwrites the caller's parameters in place, so after -EINVAL those before the bad one already
// hold results. A null handle becomes a null buffer with offset 0, but the size is kept, because
// it can tell the caller how much memory is needed.
int from_msg_param(tee_param *to, const optee_msg_param *from, uint count) {
  for (uint i = 0; i < count; i++) {
    u64 type = from[i].attr & OPTEE_MSG_ATTR_TYPE_MASK;
    to[i] = {.attr = type, .value = {}};
    if (is_value(type)) to[i].value = from[i].value;
    else if (is_memory(type)) {
      tee_shm *shm = shm_from_handle(from[i].rmem.shm_ref);
      to[i].memref = {shm ? ulong(from[i].rmem.offs) : 0, ulong(from[i].rmem.size), shm};
    } else if (type != PARAM_NONE) return -EINVAL;
  }
  return 0;
}

// Sends the message and stores the results in `arg` and `param`. Returns false if the returned parameters are invalid.
template <class Arg>
bool exchange(Message &message, Arg *arg, uint first_param, uint num_param, tee_param *param) {
  // The secure OS did not accept the message, so it holds no results. The caller's parameters and
  // session stay as they were, and the failure is reported only in arg->ret.
  if (u32 failure = message.send()) {
    arg->ret = failure;
    arg->ret_origin = TEE_ORIGIN_COMMS;
    return true;
  }
  // arg->session is not set on this path. A caller that needs the session must take it from the
  // message.
  if (from_msg_param(param, message->params + first_param, num_param)) {
    arg->ret = TEE_ERROR_COMMUNICATION;
    arg->ret_origin = TEE_ORIGIN_COMMS;
    return false;
  }
  arg->session = message->session;
  arg->ret = message->ret;
  arg->ret_origin = message->ret_origin;
  return true;
}

void optee_get_version(udevice *dev, tee_version_data *vers) { vers->gen_caps = CAP_GP_CLIENT | CAP_REGISTERED_MEMORY; }

// The answer of the secure OS is ignored: the only error is that no message could be allocated.
int optee_close_session(udevice *dev, u32 session) {
  Message message{dev, OPTEE_MSG_CMD_CLOSE_SESSION, 0};
  if (!message) return -ENOMEM;
  message->session = session;
  message.send();
  return 0;
}

int optee_open_session(udevice *dev, tee_open_session_arg *arg, uint num_param, tee_param *param) {
  constexpr uint kMetaParams = 2;
  // The two meta parameters come first, so the caller's parameter 0 travels as params[2]. With one
  // caller parameter the message has three.
  Message message{dev, OPTEE_MSG_CMD_OPEN_SESSION, num_param + kMetaParams};
  if (!message) return -ENOMEM;
  message->params[0].attr = message->params[1].attr = u64{PARAM_VALUE_IN} | OPTEE_MSG_ATTR_META;
  memcpy(&message->params[0].value, arg->uuid, sizeof(arg->uuid));
  memcpy(&message->params[1].value, arg->clnt_uuid, sizeof(arg->clnt_uuid));
  // The client's UUID fills the 16 bytes of a and b, which leaves c for the login type.
  message->params[1].value.c = arg->clnt_login;
  if (int error = to_msg_param(message->params + kMetaParams, param, num_param)) return error;
  // The secure OS has opened the session, but the caller sees a communication error and won't
  // close it. Without this call the session would stay open.
  if (!exchange(message, arg, kMetaParams, num_param, param) && !message->ret)
    optee_close_session(dev, message->session);
  return 0;
}

int optee_invoke_func(udevice *dev, tee_invoke_arg *arg, uint num_param, tee_param *param) {
  Message message{dev, OPTEE_MSG_CMD_INVOKE_COMMAND, num_param};
  if (!message) return -ENOMEM;
  message->func = arg->func;
  message->session = arg->session;
  if (int error = to_msg_param(message->params, param, num_param)) return error;
  // The return value adds nothing here: invalid results are already reported in arg->ret, and the
  // session remains the caller's to close.
  exchange(message, arg, 0, num_param, param);
  return 0;
}

// The page list is needed only during the call and is freed on return. The handle that it
// registers is the address of `shm`, so the tee_shm must not move while it is registered.
int optee_shm_register(udevice *dev, tee_shm *shm) {
  PageList pages = make_page_list(shm);
  if (!pages) return -ENOMEM;
  Message message{dev, OPTEE_MSG_CMD_REGISTER_SHM, 1};
  if (!message) return -ENOMEM;
  refer_to_pages(message->params, shm, pages);
  // message->ret is read only if the message was accepted. Both kinds of failure give -EINVAL.
  return message.send() || message->ret ? -EINVAL : 0;
}

int optee_shm_unregister(udevice *dev, tee_shm *shm) {
  Message message{dev, OPTEE_MSG_CMD_UNREGISTER_SHM, 1};
  if (!message) return -ENOMEM;
  message->params[0].attr = PARAM_MEMREF_IN;
  // The handle alone identifies the buffer, so no page list is built.
  message->params[0].rmem.shm_ref = shm_handle(shm);
  return message.send() || message->ret ? -EINVAL : 0;
}

constexpr tee_driver_ops optee_ops = {
    .get_version = optee_get_version,
    .open_session = optee_open_session,
    .close_session = optee_close_session,
    .invoke_func = optee_invoke_func,
    .shm_register = optee_shm_register,
    .shm_unregister = optee_shm_unregister,
};

// Queries that the secure OS answers in registers, without a message.
enum FastCall : ulong {
  kCallsUid = 0xbf00ff01,
  kCallsRevision = 0xbf00ff03,
  kOsRevision = 0xb2000001,
  kExchangeCapabilities = 0xb2000009,
};

// Calls through the function that optee_of_to_plat() has chosen, so that must have succeeded
// first.
arm_smccc_res ask(udevice *dev, FastCall question, ulong a1 = 0) {
  arm_smccc_res res;
  plat<optee_pdata>(dev)->invoke_fn(question, a1, 0, 0, 0, 0, 0, 0, &res);
  return res;
}

// Each part of the UID is a 32-bit word, so the upper halves of the registers are ignored.
bool is_optee(udevice *dev) {
  arm_smccc_res uid = ask(dev, kCallsUid);
  return u32(uid.a0) == 0x384fb3e0 && u32(uid.a1) == 0xe7f811e3 && u32(uid.a2) == 0xaf630002 &&
         u32(uid.a3) == 0xa5d5c51b;
}

void print_os_revision(udevice *dev) {
  auto [major, minor, build, unused] = ask(dev, kOsRevision);
  if (build) dev_info(dev, "OP-TEE: revision %lu.%lu (%08lx)\n", major, minor, build);
  else dev_info(dev, "OP-TEE: revision %lu.%lu\n", major, minor);
}

// The major revision must be exactly 2, while any minor revision from 0 up will do. The signed
// comparison rejects a minor word such as 0xffffffff, which reads as -1.
bool is_api_compatible(udevice *dev) {
  arm_smccc_res revision = ask(dev, kCallsRevision);
  return u32(revision.a0) == 2 && s32(revision.a1) >= 0;
}

// The first register must be zero and bit 2 of the second set: 0x5 passes, 0x3 does not. The
// driver depends on this capability because its buffers are ordinary memory, registered at run
// time.
bool has_needed_capabilities(udevice *dev) {
  constexpr ulong kUniprocessor = 1, kDynamicSharedMemory = 1 << 2;
  arm_smccc_res capabilities = ask(dev, kExchangeCapabilities, kUniprocessor);
  return !u32(capabilities.a0) && capabilities.a1 & kDynamicSharedMemory;
}

int refuse(udevice *dev, const char *what) {
  dev_err(dev, "OP-TEE %s mismatch\n", what);
  return -ENOENT;
}

// The UID comes first, because the other answers mean something only if OP-TEE is what replies. A
// failed enumeration is only a warning: the device can still open sessions without the service
// drivers.
int optee_probe(udevice *dev) {
  if (!is_optee(dev)) return refuse(dev, "api uid");
  print_os_revision(dev);
  if (!is_api_compatible(dev)) return refuse(dev, "api revision");
  if (!has_needed_capabilities(dev)) return refuse(dev, "capabilities");
  if (int error = optee_bind_services(dev)) dev_warn(dev, "optee service enumeration failed: %d\n", error);
  return 0;
}

// This and the HVC variant give both conduits the signature of optee_invoke_fn, so that the rest
// of the driver need not know which one is in use.
void optee_smccc_smc(ulong a0, ulong a1, ulong a2, ulong a3, ulong a4, ulong a5, ulong a6, ulong a7,
                     arm_smccc_res *res) {
  __arm_smccc_smc(a0, a1, a2, a3, a4, a5, a6, a7, res, nullptr);
}

void optee_smccc_hvc(ulong a0, ulong a1, ulong a2, ulong a3, ulong a4, ulong a5, ulong a6, ulong a7,
                     arm_smccc_res *res) {
  __arm_smccc_hvc(a0, a1, a2, a3, a4, a5, a6, a7, res, nullptr);
}

// The conduit must match the level at which the secure OS is reached, so there is no default: a
// missing property gives -ENXIO and an unknown method -EINVAL.
int optee_of_to_plat(udevice *dev) {
  const char *method = dev_read_string(dev, "method");
  if (!method) return -ENXIO;
  auto *data = plat<optee_pdata>(dev);
  if (!strcmp(method, "hvc")) data->invoke_fn = optee_smccc_hvc;
  else if (!strcmp(method, "smc")) data->invoke_fn = optee_smccc_smc;
  else return -EINVAL;
  return 0;
}

// Probe the device right after binding, because its probe binds the devices for the services of the secure OS.
int optee_bind(udevice *dev) {
  dev->flags_ |= DEVF_PROBE_AFTER_BIND;
  return 0;
}

constexpr udevice_id optee_match[] = {{"linaro,optee-tz"}, {}};

}  // namespace

DRIVER(optee) = {
    .name = "optee",
    .id = UCLASS_TEE,
    .of_match = optee_match,
    .bind = optee_bind,
    .probe = optee_probe,
    .of_to_plat = optee_of_to_plat,
    .plat_auto = sizeof(optee_pdata),
    .ops = &optee_ops,
};

}  // namespace tarn
