// The supplies that the secure firmware controls: one regulator for each voltage domain.
#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/firmware/scmi/scmi_protocols.h"
#include "drivers/power/regulator/regulator.h"

namespace tarn {
namespace {

constexpr uint kProtocol = SCMI_PROTOCOL_ID_VOLTAGE_DOMAIN;

struct DomainId {
  le32 domain_id;
};

struct DomainAttributes {
  le32 status, attributes;
  char name[16];
};

struct DomainConfigSet {
  le32 domain_id, config;
};

struct DomainConfig {
  le32 status, config;
};
constexpr u32 kOn = 7, kOff = 0;

struct DomainLevelSet {
  le32 domain_id, flags, voltage_level;
};

struct DomainLevel {
  le32 status, voltage_level;
};

struct scmi_regulator_platdata {
  u32 domain_id;
};

struct scmi_regulator_priv {
  scmi_channel *channel;
};

template <class In, class... Out>
int call(udevice *dev, uint message, const In &in, Out *...out) {
  return scmi_call(dev, priv<scmi_regulator_priv>(dev)->channel, kProtocol, message, in, out...);
}

u32 domain(udevice *dev) { return plat<scmi_regulator_platdata>(dev)->domain_id; }

int scmi_voltd_get_voltage_level(udevice *dev) {
  DomainLevel level;
  int err = call(dev, SCMI_VOLTAGE_DOMAIN_LEVEL_GET, DomainId{domain(dev)}, &level);
  return err ?: int(u32{level.voltage_level});
}

int scmi_voltd_set_voltage_level(udevice *dev, int uV) {
  return call(dev, SCMI_VOLTAGE_DOMAIN_LEVEL_SET, DomainLevelSet{domain(dev), 0, u32(uV)});
}

int scmi_voltd_get_enable(udevice *dev) {
  DomainConfig state;
  int err = call(dev, SCMI_VOLTAGE_DOMAIN_CONFIG_GET, DomainId{domain(dev)}, &state);
  return err ?: state.config == kOn;
}

int scmi_voltd_set_enable(udevice *dev, bool enable) {
  return call(dev, SCMI_VOLTAGE_DOMAIN_CONFIG_SET, DomainConfigSet{domain(dev), enable ? kOn : kOff});
}

int scmi_regulator_of_to_plat(udevice *dev) {
  fdt_addr_t address = dev_read_addr(dev);
  if (address == FDT_ADDR_T_NONE) return -EINVAL;
  plat<scmi_regulator_platdata>(dev)->domain_id = u32(address);
  return 0;
}

int scmi_regulator_probe(udevice *dev) {
  scmi_channel *&channel = priv<scmi_regulator_priv>(dev)->channel;
  if (int err = devm_scmi_of_get_channel(dev_get_parent(dev), &channel)) return err;
  DomainAttributes attributes;
  int err = scmi_exchange(dev, channel, kProtocol, SCMI_VOLTAGE_DOMAIN_ATTRIBUTES, DomainId{domain(dev)}, &attributes);
  if (!err) return 0;
  dev_err(dev, "Failed to query voltage domain %u: %d\n", domain(dev), err);
  return -ENXIO;
}

int scmi_regulator_bind(udevice *dev) {
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev)))
    if (int err = device_bind_driver_to_node(dev, "scmi_regulator", ofnode_get_name(node), node, nullptr)) return err;
  return 0;
}

constexpr dm_regulator_ops scmi_voltd_ops = {
    .get_value = scmi_voltd_get_voltage_level,
    .set_value = scmi_voltd_set_voltage_level,
    .get_enable = scmi_voltd_get_enable,
    .set_enable = scmi_voltd_set_enable,
};

}  // namespace

DRIVER(scmi_regulator) = {
    .name = "scmi_regulator",
    .id = UCLASS_REGULATOR,
    .probe = scmi_regulator_probe,
    .of_to_plat = scmi_regulator_of_to_plat,
    .priv_auto = sizeof(scmi_regulator_priv),
    .plat_auto = sizeof(scmi_regulator_platdata),
    .ops = &scmi_voltd_ops,
};

DRIVER(scmi_voltage_domain) = {.name = "scmi_voltage_domain", .id = UCLASS_NOP, .bind = scmi_regulator_bind};

}  // namespace tarn
