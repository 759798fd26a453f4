// The secure OS's service for auxiliary processors: it checks their firmware before it loads it.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

struct rproc_optee {
  udevice *tee;  // null while there is no session
  u32 proc_id;
  u32 session;
};

[[nodiscard]] int rproc_optee_open(rproc_optee *trproc);
int rproc_optee_close(rproc_optee *trproc);
[[nodiscard]] int rproc_optee_load(rproc_optee *trproc, ulong addr, ulong size);
[[nodiscard]] int rproc_optee_start(rproc_optee *trproc);
[[nodiscard]] int rproc_optee_stop(rproc_optee *trproc);
[[nodiscard]] int rproc_optee_get_rsc_table(rproc_optee *trproc, ulong *rsc_addr, ulong *rsc_size);

}  // namespace tarn
