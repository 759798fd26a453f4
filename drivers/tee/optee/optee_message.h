// The records that this driver and the secure OS exchange in shared memory.
#pragma once

#include "drivers/tee/tee.h"

namespace tarn {

enum optee_msg_cmd : u32 {
  OPTEE_MSG_CMD_OPEN_SESSION = 0,
  OPTEE_MSG_CMD_INVOKE_COMMAND = 1,
  OPTEE_MSG_CMD_CLOSE_SESSION = 2,
  OPTEE_MSG_CMD_REGISTER_SHM = 4,
  OPTEE_MSG_CMD_UNREGISTER_SHM = 5,
};

// The low eight bits are the parameter's type. For values and registered memory, it is a tee_param_attr.
enum optee_msg_attr : u64 {
  OPTEE_MSG_ATTR_TYPE_MASK = 0xff,
  OPTEE_MSG_ATTR_TYPE_TMEM_OUTPUT = 10,
  OPTEE_MSG_ATTR_META = 0x100,       // for opening the session, not passed to the trusted application
  OPTEE_MSG_ATTR_NONCONTIG = 0x200,  // the address is that of a page list
};

struct optee_msg_param {
  u64 attr;
  union {
    tee_param_value value;
    struct {
      u64 buf_ptr, size, shm_ref;
    } tmem;
    struct {
      u64 offs, size, shm_ref;
    } rmem;
  };
};
static_assert(sizeof(optee_msg_param) == 32);

struct optee_msg_arg {
  u32 cmd;
  u32 func;
  u32 session;
  u32 cancel_id;
  u32 pad;
  u32 ret;
  u32 ret_origin;
  u32 num_params;
  optee_msg_param params[];
};
static_assert(sizeof(optee_msg_arg) == 32);

constexpr ulong optee_msg_size(ulong num_params) {
  return sizeof(optee_msg_arg) + num_params * sizeof(optee_msg_param);
}

// The secure OS identifies shared memory by the address of its tee_shm.
inline u64 shm_handle(const tee_shm *shm) { return reinterpret_cast<u64>(shm); }
inline tee_shm *shm_from_handle(u64 handle) { return reinterpret_cast<tee_shm *>(handle); }

}  // namespace tarn
