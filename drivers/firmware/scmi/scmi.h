// The agent's side of SCMI, the System Control and Management Interface: messages to the server in the secure world,
// which controls clocks, reset lines and regulators. A device of class "scmi_agent" is a transport; the devices of the
// protocols are its children.
#pragma once

#include "drivers/core/device.h"

namespace tarn {

struct scmi_channel {};  // base class of the transports' own records

enum scmi_std_protocol : uint {
  SCMI_PROTOCOL_ID_BASE = 0x10,
  SCMI_PROTOCOL_ID_POWER_DOMAIN,
  SCMI_PROTOCOL_ID_SYSTEM,
  SCMI_PROTOCOL_ID_PERF,
  SCMI_PROTOCOL_ID_CLOCK,
  SCMI_PROTOCOL_ID_SENSOR,
  SCMI_PROTOCOL_ID_RESET_DOMAIN,
  SCMI_PROTOCOL_ID_VOLTAGE_DOMAIN,
};

enum scmi_status_code : s32 {
  SCMI_SUCCESS = 0,
  SCMI_NOT_SUPPORTED = -1,
  SCMI_INVALID_PARAMETERS = -2,
  SCMI_DENIED = -3,
  SCMI_NOT_FOUND = -4,
  SCMI_OUT_OF_RANGE = -5,
  SCMI_BUSY = -6,
  SCMI_COMMS_ERROR = -7,
  SCMI_GENERIC_ERROR = -8,
  SCMI_HARDWARE_ERROR = -9,
  SCMI_PROTOCOL_ERROR = -10,
};

struct scmi_msg {
  uint protocol_id;
  uint message_id;
  const u8 *in_msg;
  size_t in_msg_sz;
  u8 *out_msg;
  size_t out_msg_sz;  // capacity; after the exchange, the number of bytes received
};

struct scmi_agent_ops {
  int (*of_get_channel)(udevice *dev, scmi_channel **channel);
  int (*process_msg)(udevice *dev, scmi_channel *channel, scmi_msg *msg);
};

// Both look for the transport among the ancestors of `dev`, which is usually a protocol's device.
[[nodiscard]] int devm_scmi_of_get_channel(udevice *dev, scmi_channel **channel);
[[nodiscard]] int devm_scmi_process_msg(udevice *dev, scmi_channel *channel, scmi_msg *msg);

int scmi_to_linux_errno(s32 scmi_errno);

}  // namespace tarn
