// The message numbers of the SCMI protocols that we use, and functions to exchange a message.
#pragma once

#include "drivers/firmware/scmi/scmi.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {

enum scmi_common_message_id : uint { SCMI_PROTOCOL_ATTRIBUTES = 1 };

enum scmi_clk_message_id : uint {
  SCMI_CLOCK_ATTRIBUTES = 3,
  SCMI_CLOCK_RATE_SET = 5,
  SCMI_CLOCK_RATE_GET = 6,
  SCMI_CLOCK_CONFIG_SET = 7,
};

enum scmi_reset_message_id : uint { SCMI_RESET_DOMAIN_ATTRIBUTES = 3, SCMI_RESET_DOMAIN_RESET = 4 };

enum scmi_voltage_message_id : uint {
  SCMI_VOLTAGE_DOMAIN_ATTRIBUTES = 3,
  SCMI_VOLTAGE_DOMAIN_CONFIG_SET = 5,
  SCMI_VOLTAGE_DOMAIN_CONFIG_GET = 6,
  SCMI_VOLTAGE_DOMAIN_LEVEL_SET = 7,
  SCMI_VOLTAGE_DOMAIN_LEVEL_GET = 8,
};

// Every response begins with the server's status.
struct scmi_status_out {
  le32 status;
};

struct scmi_nothing_in {};

// Returns only the transport's errors; the server's status is in `out`.
template <class In, class Out>
[[nodiscard]] int scmi_exchange(udevice *dev, scmi_channel *channel, uint protocol, uint message, const In &in,
                                Out *out) {
  *out = {};
  constexpr size_t in_size = std::is_empty_v<In> ? 0 : sizeof in;
  scmi_msg msg{protocol, message, reinterpret_cast<const u8 *>(&in), in_size, reinterpret_cast<u8 *>(out), sizeof *out};
  int err = devm_scmi_process_msg(dev, channel, &msg);
  return !err && msg.out_msg_sz < sizeof out->status ? -EPROTO : err;
}

// Returns errors of both the transport and the server.
template <class In, class Out>
[[nodiscard]] int scmi_call(udevice *dev, scmi_channel *channel, uint protocol, uint message, const In &in, Out *out) {
  int err = scmi_exchange(dev, channel, protocol, message, in, out);
  return err ?: scmi_to_linux_errno(s32(u32(out->status)));
}

template <class In>
[[nodiscard]] int scmi_call(udevice *dev, scmi_channel *channel, uint protocol, uint message, const In &in) {
  scmi_status_out out;
  return scmi_call(dev, channel, protocol, message, in, &out);
}

}  // namespace tarn
