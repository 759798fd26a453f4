// The device tree's graph: which panel lies behind which bridge.
#include "devicetree/ofnode.h"
#include "drivers/core/device_read.h"
#include "drivers/video/panel/panel.h"
#include "lib/error_codes.h"

namespace tarn {

ofnode video_remote_endpoint(ofnode endpoint) {
  u32 phandle;
  if (ofnode_read_u32(endpoint, "remote-endpoint", &phandle)) return ofnode_null();
  return ofnode_get_by_phandle(phandle);
}

bool video_device_around(ofnode node, uclass_id id, udevice **devp) {
  for (; ofnode_valid(node); node = ofnode_get_parent(node))
    if (!uclass_find_device_by_ofnode(id, node, devp)) return true;
  return false;
}

int video_bridge_find_panel(udevice *bridge, udevice **panelp) {
  ofnode ports = dev_read_subnode(bridge, "ports");
  if (!ofnode_valid(ports)) return -EINVAL;
  int error = -EINVAL;
  for (ofnode port : ofnode_subnodes(ports)) {
    ofnode remote = video_remote_endpoint(ofnode_first_subnode(port));
    if (!ofnode_valid(remote)) error = -ENOENT;
    else if (video_device_around(remote, UCLASS_PANEL, panelp)) return 0;
  }
  return error;
}

}  // namespace tarn
