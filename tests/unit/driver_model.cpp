#include "driver_model.h"

#include <utility>

#include "arch/global_data.h"
#include "common/heap/heap.h"
#include "device_tree.h"
#include "devicetree/live_tree/live_tree.h"
#include "devicetree/ofnode.h"
#include "platform.h"

namespace tarn {

DriverModelTest::DriverModelTest() {
  gd->flags = GD_FLG_RELOC;
  take_output();
}

int DriverModelTest::try_start(const std::string &tree, bool live) {
  stop();
  blob_ = compile_tree(tree);
  gd->fdt_blob = blob_.data();
  if (live)
    if (int err = of_live_build(gd->fdt_blob, &gd->of_root)) return err;
  oftree_reset();
  return dm_init_and_scan(!(gd->flags & GD_FLG_RELOC));
}

void stop_driver_model() {
  if (gd->dm_root) {
    // Removes the devices in the same way as the loader. The loader never frees the classes and the live tree, so this
    // is done here.
    EXPECT_EQ(device_remove(gd->dm_root, DM_REMOVE_NORMAL), 0);
    EXPECT_EQ(device_unbind(gd->dm_root), 0);
    gd->dm_root = nullptr;
    for (uclass &uc : list_range<&uclass::sibling_node>(gd->uclass_root)) {
      free(uc.priv_);
      free(&uc);
    }
    gd->uclass_root = nullptr;
  }
  free(gd->of_root);
  gd->of_root = nullptr;
  gd->fdt_blob = nullptr;
}

std::string DriverModelTest::take_output() { return std::exchange(console_output, {}); }

}  // namespace tarn
