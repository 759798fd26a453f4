// Follows the device tree's graph from a bridge to its panel.
#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device_read.h"
#include "drivers/video/panel/panel.h"

namespace tarn {

ofnode video_remote_endpoint(ofnode endpoint) {
  u32 phandle;
  if (ofnode_read_u32(endpoint, "remote-endpoint", &phandle)) return ofnode_null();
  return ofnode_get_by_phandle(phandle);
}

udevice *video_device_around(ofnode node, uclass_id id) {
  udevice *dev;
  for (; ofnode_valid(node); node = ofnode_get_parent(node))
    if (!uclass_find_device_by_ofnode(id, node, &dev)) return dev;
  return nullptr;
}

udevice *video_bridge_find_panel(udevice *bridge) {
  ofnode ports = dev_read_subnode(bridge, "ports");
  if (!ofnode_valid(ports)) {
    dev_err(bridge, "Remote bridge subnode\n");
    return nullptr;
  }
  ofnode loose_end = ofnode_null();
  for (ofnode port : ofnode_subnodes(ports)) {
    ofnode remote = video_remote_endpoint(ofnode_first_subnode(port));
    if (udevice *panel = video_device_around(remote, UCLASS_PANEL)) return panel;
    if (!ofnode_valid(remote)) loose_end = port;
  }
  if (ofnode_valid(loose_end))
    dev_err(bridge, "%s(%s): Could not find remote-endpoint property\n", __func__, ofnode_get_name(loose_end));
  return nullptr;
}

}  // namespace tarn
