// The device tree that the "fdt" command works on. Starting a system sets it to the tree of that system.
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "env/env.h"

namespace tarn {

void *working_fdt;

void set_working_fdt_addr(ulong addr) {
  printf("Working FDT set to %lx\n", addr);
  working_fdt = reinterpret_cast<void *>(addr);
  env_set_hex("fdtaddr", addr);
}

}  // namespace tarn
