// Access to the trusted execution environment of the secure world: sessions with trusted applications, calls of their
// commands, and memory buffers that are shared with them.
#pragma once

#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

struct udevice;

enum tee_shm_flags : u32 {
  SHM_LISTED = 0x1,             // freed when the device is removed, if not earlier
  SHM_SECURE_REGISTERED = 0x2,  // registered with the secure world, and unregistered before it is freed
  SHM_OWNED = 0x4,              // the class has allocated the buffer, and frees it
};

struct tee_shm {
  udevice *dev;
  list_head link;
  void *addr;
  ulong size;
  u32 flags;
};

enum tee_param_attr : u64 {
  PARAM_NONE = 0,
  PARAM_VALUE_IN = 1,
  PARAM_VALUE_OUT = 2,
  PARAM_VALUE_INOUT = 3,
  PARAM_MEMREF_IN = 5,
  PARAM_MEMREF_OUT = 6,
  PARAM_MEMREF_INOUT = 7,
};

struct tee_param_value {
  u64 a, b, c;
};

struct tee_param_memref {
  ulong shm_offs;
  ulong size;  // after a call: the size that the trusted application has used or needs
  tee_shm *shm;
};

struct tee_param {
  u64 attr;
  union {
    tee_param_value value;
    tee_param_memref memref;
  };
};

enum tee_login : u32 {
  LOGIN_PUBLIC = 0,
  LOGIN_KERNEL = 0x80000000,
};

// Result codes of the trusted world.
enum tee_result : u32 {
  TEE_SUCCESS = 0,
  TEE_ERROR_STORAGE_NOT_AVAILABLE = 0xf0100003,
  TEE_ERROR_GENERIC = 0xffff0000,
  TEE_ERROR_BAD_PARAMETERS = 0xffff0006,
  TEE_ERROR_NOT_IMPLEMENTED = 0xffff0009,
  TEE_ERROR_OUT_OF_MEMORY = 0xffff000c,
  TEE_ERROR_COMMUNICATION = 0xffff000e,
  TEE_ERROR_SHORT_BUFFER = 0xffff0010,
};
constexpr u32 TEE_ORIGIN_COMMS = 2;  // the result comes from this side or the transport, not from the application

constexpr int TEE_UUID_LEN = 16;

struct tee_open_session_arg {
  u8 uuid[TEE_UUID_LEN];
  u8 clnt_uuid[TEE_UUID_LEN];
  u32 clnt_login;
  u32 session;
  u32 ret;
  u32 ret_origin;
};

struct tee_invoke_arg {
  u32 func;
  u32 session;
  u32 ret;
  u32 ret_origin;
};

struct tee_optee_ta_uuid {
  u32 time_low;
  u16 time_mid;
  u16 time_hi_and_version;
  u8 clock_seq_and_node[8];
};

enum tee_capabilities : u32 {
  CAP_GP_CLIENT = 0x1,
  CAP_REGISTERED_MEMORY = 0x2,
};

struct tee_version_data {
  u32 gen_caps;
};

struct tee_driver_ops {
  void (*get_version)(udevice *dev, tee_version_data *vers);
  int (*open_session)(udevice *dev, tee_open_session_arg *arg, uint num_param, tee_param *param);
  int (*close_session)(udevice *dev, u32 session);
  int (*invoke_func)(udevice *dev, tee_invoke_arg *arg, uint num_param, tee_param *param);
  int (*shm_register)(udevice *dev, tee_shm *shm);
  int (*shm_unregister)(udevice *dev, tee_shm *shm);
};

// Returns the first device after `start` (null: of all) that can be probed and that `match` accepts (null: any device).
udevice *tee_find_device(udevice *start, int (*match)(tee_version_data *vers, const void *data), const void *data,
                         tee_version_data *vers);

// These return an error only if the message could not be created. Every other result, including that of a failed
// transfer to the secure world, is in `arg->ret`.
[[nodiscard]] int tee_open_session(udevice *dev, tee_open_session_arg *arg, uint num_param, tee_param *param);
[[nodiscard]] int tee_invoke_func(udevice *dev, tee_invoke_arg *arg, uint num_param, tee_param *param);
int tee_close_session(udevice *dev, u32 session);

[[nodiscard]] int __tee_shm_add(udevice *dev, ulong align, void *addr, ulong size, u32 flags, tee_shm **shmp);
[[nodiscard]] int tee_shm_alloc(udevice *dev, ulong size, u32 flags, tee_shm **shmp);
[[nodiscard]] int tee_shm_register(udevice *dev, void *addr, ulong length, u32 flags, tee_shm **shmp);
void tee_shm_free(tee_shm *shm);
void tee_flush_all_shm_dcache(udevice *dev);

void tee_optee_ta_uuid_to_octets(u8 *d, const tee_optee_ta_uuid *s);

}  // namespace tarn
