// Finds the device tree that describes the hardware to the loader.
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "devicetree/fdtdec.h"
#include "devicetree/ofnode.h"
#include "drivers/soc/soc.h"
#include "env/env.h"
#include "startup/run_steps.h"

namespace tarn {

int fdtdec_setup() {
  gd->fdt_blob = _end;  // where a tree may be appended
  gd->fdt_src = FDTSRC_SEPARATE;
  int error;
  gd->fdt_blob = board_fdt_blob_setup(&error);
  if (error) return error;
  gd->fdt_src = FDTSRC_BOARD;

  if (ulong address = env_get_hex("fdtcontroladdr", 0)) {
    gd->fdt_blob = reinterpret_cast<void *>(address);
    gd->fdt_src = FDTSRC_ENV;
  }

  error = fdtdec_prepare_fdt();
  if (!error) error = fdtdec_board_setup(gd->fdt_blob);
  oftree_reset();
  return error;
}

}  // namespace tarn
