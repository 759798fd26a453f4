// The class of SCMI transports. Binding one also binds a device for each protocol below its node.
#include "arch/global_data.h"
#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/firmware/scmi/scmi.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct Protocol {
  const char *driver_name;
  ofnode node;
};

// Returns no driver for protocols that we do not use, and an invalid node if a required subnode is missing.
Protocol find_protocol(ofnode node, u32 id) {
  switch (id) {
    case SCMI_PROTOCOL_ID_CLOCK: return {"scmi_clk", node};
    case SCMI_PROTOCOL_ID_RESET_DOMAIN: return {"scmi_reset_domain", node};
    case SCMI_PROTOCOL_ID_VOLTAGE_DOMAIN: return {"scmi_voltage_domain", ofnode_find_subnode(node, "regulators")};
    default: return {nullptr, node};
  }
}

int scmi_bind_protocols(udevice *dev) {
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    u32 id;
    if (!ofnode_is_enabled(node) || ofnode_read_u32(node, "reg", &id)) continue;
    // Regulators aren't needed before relocation, and an error in their description must not stop the board before it
    // has a console.
    if (id == SCMI_PROTOCOL_ID_VOLTAGE_DOMAIN && !(gd->flags & GD_FLG_RELOC)) continue;
    Protocol protocol = find_protocol(node, id);
    if (!protocol.driver_name) continue;
    if (!ofnode_valid(protocol.node)) {
      dev_err(dev, "no regulators node\n");
      return -ENXIO;
    }
    if (int err = device_bind_driver_to_node(dev, protocol.driver_name, ofnode_get_name(node), protocol.node, nullptr))
      return err;
  }
  return 0;
}

udevice *find_scmi_transport_device(udevice *dev) {
  udevice *transport = dev;
  do transport = dev_get_parent(transport);
  while (transport && device_get_uclass_id(transport) != UCLASS_SCMI_AGENT);
  if (!transport) dev_err(dev, "Invalid SCMI device, agent not found\n");
  return transport;
}

}  // namespace

int devm_scmi_of_get_channel(udevice *dev, scmi_channel **channel) {
  udevice *transport = find_scmi_transport_device(dev);
  if (!transport) return -ENODEV;
  *channel = nullptr;
  auto get_channel = driver_ops<scmi_agent_ops>(transport)->of_get_channel;
  return get_channel ? get_channel(transport, channel) : 0;
}

int devm_scmi_process_msg(udevice *dev, scmi_channel *channel, scmi_msg *msg) {
  udevice *transport = find_scmi_transport_device(dev);
  if (!transport) return -ENODEV;
  auto process = driver_ops<scmi_agent_ops>(transport)->process_msg;
  return process ? process(transport, channel, msg) : -EPROTONOSUPPORT;
}

int scmi_to_linux_errno(s32 scmi_errno) {
  constexpr int scmi_linux_errmap[] = {0,      -EOPNOTSUPP, -EINVAL, -EACCES,    -ENOENT, -ERANGE,
                                       -EBUSY, -ECOMM,      -EIO,    -EREMOTEIO, -EPROTO};
  static_assert(std::size(scmi_linux_errmap) == 1 - SCMI_PROTOCOL_ERROR);
  return scmi_errno <= 0 && scmi_errno >= SCMI_PROTOCOL_ERROR ? scmi_linux_errmap[-scmi_errno] : -EPROTO;
}

UCLASS_DRIVER(scmi_agent) = {.name = "scmi_agent", .id = UCLASS_SCMI_AGENT, .post_bind = scmi_bind_protocols};

}  // namespace tarn
