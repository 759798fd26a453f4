// The clocks that the secure firmware controls. Each becomes a child of the SCMI protocol's device, so that clocks fed
// by it can be its own children.
#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "drivers/clk/clk_provider.h"
#include "drivers/firmware/scmi/scmi_protocols.h"

namespace tarn {
namespace {

constexpr uint kProtocol = SCMI_PROTOCOL_ID_CLOCK;

struct ProtocolAttributes {
  le32 status, attributes;
  u32 clock_count() const { return attributes & 0xffff; }
};

struct ClockId {
  le32 clock_id;
};

struct ClockAttributes {
  le32 status, attributes;
  char clock_name[16];  // has no terminating zero if the name fills it
};

struct ClockRate {
  le32 status, rate_lsb, rate_msb;
};

struct ClockRateSet {
  le32 flags, clock_id, rate_lsb, rate_msb;
};
constexpr u32 kClosestRate = 2 << 2;

struct ClockConfigSet {
  le32 clock_id, attributes;
};
struct ClockConfigSet3 {
  le32 clock_id, attributes, extended_config;
};

struct scmi_clk_priv {
  scmi_channel *channel;
};

// Only the protocol's device has a channel, so a clock's own device uses that of its parent.
udevice *protocol_device(clk *clock) {
  udevice *parent = dev_get_parent(clock->dev);
  return device_get_uclass_id(parent) == UCLASS_CLK ? parent : clock->dev;
}

template <class In, class... Out>
int call(clk *clock, uint message, const In &in, Out *...out) {
  udevice *dev = protocol_device(clock);
  return scmi_call(dev, priv<scmi_clk_priv>(dev)->channel, kProtocol, message, in, out...);
}

u32 number(const clk *clock) { return u32(clk_get_id(clock)); }

bool is_on(clk *clock) {
  ClockAttributes answer;
  return !call(clock, SCMI_CLOCK_ATTRIBUTES, ClockId{number(clock)}, &answer) && answer.attributes & 1;
}

int switch_clock(clk *clock, u32 on) {
  int err = call(clock, SCMI_CLOCK_CONFIG_SET, ClockConfigSet{number(clock), on});
  // Servers with version 3 of the protocol refuse a request without its new last word.
  if (err == -EPROTO) err = call(clock, SCMI_CLOCK_CONFIG_SET, ClockConfigSet3{number(clock), on, 0});
  // A server may refuse to switch a clock that others need, too. That doesn't matter while the clock is on.
  return err == -EACCES && is_on(clock) ? 0 : err;
}
int scmi_clk_enable(clk *clock) { return switch_clock(clock, 1); }
int scmi_clk_disable(clk *clock) { return switch_clock(clock, 0); }

ulong scmi_clk_get_rate(clk *clock) {
  ClockRate rate;
  if (int err = call(clock, SCMI_CLOCK_RATE_GET, ClockId{number(clock)}, &rate)) return err;
  return u64{rate.rate_msb} << 32 | rate.rate_lsb;
}

ulong scmi_clk_set_rate(clk *clock, ulong rate) {
  ClockRateSet request{kClosestRate, number(clock), u32(rate), u32(rate >> 32)};
  if (int err = call(clock, SCMI_CLOCK_RATE_SET, request)) return err;
  return scmi_clk_get_rate(clock);
}

int register_clock(udevice *dev, u32 id, const char *wire_name) {
  HeapPtr<char> name{strndup(wire_name, sizeof ClockAttributes{}.clock_name)};
  auto clock = HeapPtr<clk>::zeroed();
  if (!name || !clock) return -ENOMEM;
  if (int err = clk_register_below(clock.get(), dev->driver, name.get(), dev)) return err;
  device_set_name_alloced(clock->dev);
  name.release();
  clock.release()->id = clk_provider_id(dev, id);
  return 0;
}

int scmi_clk_probe(udevice *dev) {
  if (device_get_uclass_id(dev_get_parent(dev)) == UCLASS_CLK) return 0;
  scmi_channel *&channel = priv<scmi_clk_priv>(dev)->channel;
  if (int err = devm_scmi_of_get_channel(dev, &channel)) return err;
  ProtocolAttributes protocol;
  if (int err = scmi_call(dev, channel, kProtocol, SCMI_PROTOCOL_ATTRIBUTES, scmi_nothing_in{}, &protocol)) return err;
  for (u32 id = 0; id < protocol.clock_count(); ++id) {
    ClockAttributes clock;
    if (scmi_call(dev, channel, kProtocol, SCMI_CLOCK_ATTRIBUTES, ClockId{id}, &clock) || !clock.clock_name[0])
      continue;
    if (int err = register_clock(dev, id, clock.clock_name)) return err;
  }
  return 0;
}

constexpr clk_ops scmi_clk_ops = {
    .get_rate = scmi_clk_get_rate,
    .set_rate = scmi_clk_set_rate,
    .enable = scmi_clk_enable,
    .disable = scmi_clk_disable,
};

}  // namespace

DRIVER(scmi_clk) = {
    .name = "scmi_clk",
    .id = UCLASS_CLK,
    .probe = scmi_clk_probe,
    .priv_auto = sizeof(scmi_clk_priv),
    .ops = &scmi_clk_ops,
};

}  // namespace tarn
