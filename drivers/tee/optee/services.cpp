// Finds out which services the secure OS offers, and binds their drivers.
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "optee_private.h"
#include "optee_service.h"
#include "trusted_applications.h"

namespace tarn {
namespace {

// `result` can be zero, if the call failed before the secure OS gave a result.
int report_failure(udevice *dev, u32 command, u32 result) {
  dev_err(dev, "Enumeration command 0x%x failed: 0x%x\n", command, result);
  return -EINVAL;
}

// Gets the UUIDs of the services that `command` lists. Sets *listp to null if there are none; otherwise the caller
// frees it.
int enum_services(udevice *dev, u32 session, u32 command, tee_shm **listp, ulong *size) {
  *listp = nullptr;
  // The first call passes no buffer and only learns the size, so TEE_ERROR_SHORT_BUFFER is an
  // expected answer here.
  tee_invoke_arg arg{.func = command, .session = session};
  tee_param param{.attr = PARAM_MEMREF_OUT, .memref = {}};
  if (tee_invoke_func(dev, &arg, 1, &param) || (arg.ret && arg.ret != TEE_ERROR_SHORT_BUFFER))
    return report_failure(dev, command, arg.ret);
  *size = param.memref.size;
  if (!*size) return 0;

  tee_shm *list;
  if (int error = tee_shm_alloc(dev, *size, 0, &list)) {
    dev_err(dev, "Failed to allocated shared memory: %d\n", error);
    return error;
  }
  // The first call has overwritten `param`, so it is built again, now with the buffer.
  param = {.attr = PARAM_MEMREF_OUT, .memref = {.size = *size, .shm = list}};
  // A size larger than the buffer is refused, as the caller would read past its end. A smaller one
  // is accepted and becomes the length of the list.
  if (tee_invoke_func(dev, &arg, 1, &param) || arg.ret || param.memref.size > *size) {
    tee_shm_free(list);
    return report_failure(dev, command, arg.ret);
  }
  *size = param.memref.size;
  *listp = list;
  return 0;
}

// Compares UUIDs as octets, the form in which the secure OS lists them. A service without a driver
// is skipped silently, and a failed binding does not stop the others.
void bind_service(udevice *dev, const u8 *uuid) {
  for (const optee_service &service : optee_service_entries()) {
    u8 known[TEE_UUID_LEN];
    tee_optee_ta_uuid_to_octets(known, &service.uuid);
    if (memcmp(uuid, known, sizeof(known))) continue;
    const char *name = service.driver_name;
    if (int error = device_bind_driver_to_node(dev, name, name, dev_ofnode(dev), nullptr))
      dev_warn(dev, "%s was not bound: %d, ignored\n", name, error);
    return;
  }
}

int bind_services_of(udevice *dev, u32 session, u32 command) {
  tee_shm *list;
  ulong size;
  if (int error = enum_services(dev, session, command, &list, &size)) return error;
  if (!list) return 0;
  // An incomplete UUID at the end is ignored: 40 bytes give the offsets 0 and 16.
  for (ulong offset = 0; offset + TEE_UUID_LEN <= size; offset += TEE_UUID_LEN)
    bind_service(dev, static_cast<u8 *>(list->addr) + offset);
  tee_shm_free(list);
  return 0;
}

}  // namespace

int optee_bind_services(udevice *dev) {
  tee_open_session_arg arg{.clnt_login = LOGIN_PUBLIC};
  tee_optee_ta_uuid_to_octets(arg.uuid, &PTA_DEVICE_ENUM_UUID);
  if (int error = tee_open_session(dev, &arg, 0, nullptr)) return error;
  // A zero return value means only that the message was created. The refusal of a session shows up
  // in arg.ret.
  if (arg.ret) return -EIO;
  // The second list is fetched even if the first fails, so that one error does not hide the other
  // services. The session is closed in either case, and the first error takes precedence.
  int error = bind_services_of(dev, arg.session, PTA_CMD_GET_DEVICES);
  int second_error = bind_services_of(dev, arg.session, PTA_CMD_GET_DEVICES_SUPP);
  tee_close_session(dev, arg.session);
  return error ? error : second_error;
}

}  // namespace tarn
