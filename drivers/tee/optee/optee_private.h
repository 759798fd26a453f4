// What the parts of the OP-TEE driver share.
#pragma once

#include "arch/arm/cpu/armv8/smccc.h"
#include "drivers/tee/optee/optee_message.h"
#include "drivers/tee/optee/page_list.h"

namespace tarn {

using optee_invoke_fn = void(ulong a0, ulong a1, ulong a2, ulong a3, ulong a4, ulong a5, ulong a6, ulong a7,
                             arm_smccc_res *res);

struct optee_pdata {
  optee_invoke_fn *invoke_fn;
};

// Hands a message to the secure OS and serves what that asks for until it is done. Gives a result code of the trusted
// world: whether the message itself was taken.
u32 optee_call_with_arg(udevice *dev, tee_shm *message);

// Serves a request that the secure OS has put into `shm`. A page list that the answer refers to is left in `pages`;
// it may go when the secure OS has been called again.
void optee_suppl_cmd(udevice *dev, tee_shm *shm, PageList *pages);

// Binds drivers to the services that the secure OS offers.
[[nodiscard]] int optee_bind_services(udevice *dev);

}  // namespace tarn
