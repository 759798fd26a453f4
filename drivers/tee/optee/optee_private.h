// Shared by the source files of the OP-TEE driver.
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

// Sends a message to the secure OS, and serves its requests until the call is complete. Returns TEE_SUCCESS if the
// secure OS accepted the message, otherwise another tee_result. The result of the command is in the message.
u32 optee_call_with_arg(udevice *dev, tee_shm *message);

// Serves a request that the secure OS has stored in `shm`. If the answer refers to a page list, this is stored in
// `pages`. It may be freed once the next call to the secure OS has returned.
void optee_suppl_cmd(udevice *dev, tee_shm *shm, PageList *pages);

// Binds drivers to the services that the secure OS offers.
[[nodiscard]] int optee_bind_services(udevice *dev);

}  // namespace tarn
