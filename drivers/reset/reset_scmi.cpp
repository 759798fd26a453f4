// The reset lines that the secure firmware controls.
#include "drivers/firmware/scmi/scmi_protocols.h"
#include "drivers/reset/reset.h"

namespace tarn {
namespace {

constexpr uint kProtocol = SCMI_PROTOCOL_ID_RESET_DOMAIN;

struct DomainId {
  le32 domain_id;
};

struct DomainAttributes {
  le32 status, attributes, latency;
  char name[16];
};

struct DomainReset {
  le32 domain_id, flags, reset_state;
};
constexpr u32 kAssert = 1 << 1;

struct scmi_reset_priv {
  scmi_channel *channel;
};

scmi_channel *channel_of(const reset_ctl *ctl) { return priv<scmi_reset_priv>(ctl->dev)->channel; }

// Fails if the server does not know the line or does not let us use it.
int scmi_reset_request(reset_ctl *ctl) {
  DomainAttributes domain;
  return scmi_call(ctl->dev, channel_of(ctl), kProtocol, SCMI_RESET_DOMAIN_ATTRIBUTES, DomainId{u32(ctl->id)}, &domain);
}

int scmi_reset_set_level(reset_ctl *ctl, u32 flags) {
  return scmi_call(ctl->dev, channel_of(ctl), kProtocol, SCMI_RESET_DOMAIN_RESET, DomainReset{u32(ctl->id), flags, 0});
}

int scmi_reset_assert(reset_ctl *ctl) { return scmi_reset_set_level(ctl, kAssert); }
int scmi_reset_deassert(reset_ctl *ctl) { return scmi_reset_set_level(ctl, 0); }

int scmi_reset_probe(udevice *dev) { return devm_scmi_of_get_channel(dev, &priv<scmi_reset_priv>(dev)->channel); }

constexpr reset_ops scmi_reset_domain_ops = {
    .request = scmi_reset_request,
    .rst_assert = scmi_reset_assert,
    .rst_deassert = scmi_reset_deassert,
};

}  // namespace

DRIVER(scmi_reset_domain) = {
    .name = "scmi_reset_domain",
    .id = UCLASS_RESET,
    .probe = scmi_reset_probe,
    .priv_auto = sizeof(scmi_reset_priv),
    .ops = &scmi_reset_domain_ops,
};

}  // namespace tarn
