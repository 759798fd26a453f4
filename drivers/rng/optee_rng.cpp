// Random numbers from the secure OS, if it offers that service.
#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/rng/rng.h"
#include "drivers/tee/optee/optee_service.h"
#include "drivers/tee/optee/trusted_applications.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Takes random bytes from a trusted application of the secure OS, reached through the parent TEE
// device. Probing opens a session and closes it again, so the device only comes up if the
// application answers. Each read then opens its own session and one shared buffer, asks for
// entropy until the caller's buffer is full, and releases both on every return.
constexpr size_t kLargestRequest = 4096;

int open_session_ta_hwrng(udevice *dev, u32 *session) {
  tee_open_session_arg arg{.clnt_login = LOGIN_PUBLIC};
  tee_optee_ta_uuid_to_octets(arg.uuid, &TA_HWRNG_UUID);
  int error = tee_open_session(dev_get_parent(dev), &arg, 0, nullptr);
  // A call that got through can still carry a refusal in `arg.ret`. Both kinds of failure end up
  // in `error`, so the session number is only meaningful when 0 is returned.
  if (!error && arg.ret) error = -EIO;
  if (error) dev_err(dev, "can't open session: %d\n", error);
  *session = arg.session;
  return error;
}

// Fills the buffer with at most `wanted` bytes. An empty result is an error, because the caller would ask forever.
int get_entropy(udevice *dev, u32 session, tee_shm *buffer, size_t wanted, size_t *delivered) {
  tee_invoke_arg arg{.func = TA_CMD_GET_ENTROPY, .session = session};
  tee_param param{.attr = PARAM_MEMREF_INOUT, .memref = {.size = wanted, .shm = buffer}};
  int error = tee_invoke_func(dev_get_parent(dev), &arg, 1, &param);
  *delivered = param.memref.size;
  // The size field carries the request in and the delivered count out. A count above `wanted` must
  // be refused: the caller copies that many bytes and subtracts them from its unsigned remainder.
  if (!error && (arg.ret || !*delivered || *delivered > wanted)) error = -EPROTO;
  if (error) dev_err(dev, "TA_CMD_GET_ENTROPY invoke err: %d 0x%x\n", error, arg.ret);
  return error;
}

int optee_rng_read(udevice *dev, void *buf, size_t len) {
  udevice *tee = dev_get_parent(dev);
  u32 session;
  if (int error = open_session_ta_hwrng(dev, &session)) return error;
  ScopeExit close_session{[&] { tee_close_session(tee, session); }};
  tee_shm *shared;
  if (int error = tee_shm_alloc(tee, kLargestRequest, 0, &shared)) {
    dev_err(dev, "tee_shm_alloc failed: %d\n", error);
    return error;
  }
  // Declared after `close_session`, so it runs first: the buffer is freed while the session is
  // still open.
  ScopeExit free_shared{[&] { tee_shm_free(shared); }};

  u8 *next = static_cast<u8 *>(buf);
  while (len) {
    size_t delivered;
    // 10000 bytes take requests of 4096, 4096 and 1808 if each is filled; a shorter answer only
    // adds rounds.
    if (int error = get_entropy(dev, session, shared, std::min(len, kLargestRequest), &delivered)) return error;
    memcpy(next, shared->addr, delivered);
    next += delivered;
    len -= delivered;
  }
  return 0;
}

int optee_rng_probe(udevice *dev) {
  u32 session;
  if (int error = open_session_ta_hwrng(dev, &session)) return error;
  tee_close_session(dev_get_parent(dev), session);
  return 0;
}

constexpr dm_rng_ops optee_rng_ops = {.read = optee_rng_read};

}  // namespace

DRIVER(optee_rng) = {
    .name = "optee-rng",
    .id = UCLASS_RNG,
    .probe = optee_rng_probe,
    .ops = &optee_rng_ops,
};

OPTEE_SERVICE(optee_rng) = {"optee-rng", TA_HWRNG_UUID};

}  // namespace tarn
