// The format of requests and responses in the memory that agent and server share: either a channel, whose status word
// tells whose turn it is, or a plain buffer that is passed with a call.
#pragma once

#include "drivers/firmware/scmi/scmi.h"

namespace tarn {

struct scmi_smt {
  u8 *buf;
  size_t size;
};

// Finds the shared memory that the "shmem" property of the device's node refers to.
[[nodiscard]] int scmi_dt_get_smt_buffer(udevice *dev, scmi_smt *smt);

[[nodiscard]] int scmi_write_msg_to_smt(udevice *dev, scmi_smt *smt, scmi_msg *msg);
[[nodiscard]] int scmi_read_resp_from_smt(udevice *dev, scmi_smt *smt, scmi_msg *msg);
[[nodiscard]] int scmi_wait_resp_from_smt(udevice *dev, scmi_smt *smt, scmi_msg *msg, ulong timeout_us);
void scmi_clear_smt_channel(scmi_smt *smt);

// The first function writes a request and stores its size in `buf_size`, the second reads a response of `buf_size`
// bytes.
[[nodiscard]] int scmi_msg_to_smt_msg(scmi_smt *smt, scmi_msg *msg, size_t *buf_size);
[[nodiscard]] int scmi_msg_from_smt_msg(scmi_smt *smt, scmi_msg *msg, size_t buf_size);

}  // namespace tarn
